// Has python3 and openssl check what this project has signed and written.
import { execFileSync } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import { needs } from '../../../test/this-computer.ts';

const VERIFIER = fileURLToPath(new URL('./test-verifier.py', import.meta.url));

/** Whether the signature of each record holds. */
export function areSigned(records: readonly unknown[]): boolean[] {
  needs('openssl', ['version']);
  return ask({ signed: records });
}

/** Whether each value follows the schema file with this title. */
export function followSchema(
  schema: 'ContributionBundle' | 'RankedMatchContribution',
  values: readonly unknown[],
): boolean[] {
  return ask({ schema, values });
}

function ask(task: object): boolean[] {
  needs('python3', ['-c', 'import jsonschema']);
  return JSON.parse(execFileSync('python3', [VERIFIER], { input: JSON.stringify(task), encoding: 'utf8' }));
}
