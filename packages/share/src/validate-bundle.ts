// Checks a bundle as its receiver does: nothing in it is trusted before its form, its privacy and its signature hold.
// The application only writes bundles. Tests and `tools/intake` check them with this.
import { errorMessage, isCalendarInstant, isPlainObject } from '@orvane/base';
import { BUNDLE_VERSION, type ContributionBundle } from './bundle.ts';
import { canonicalBytes } from './canonical-json.ts';
import { contributionPolicyErrors, listed } from './contribution-policy.ts';
import { decodeUtf8, type JsonObject, readJson } from './findings.ts';
import { bundleSchema, validateAgainstSchema } from './json-schema.ts';
import { verifyBytes } from './keypair.ts';

type BundleValidation =
  | { ok: true; errors: []; bundle: ContributionBundle; matchIds: string[] }
  /** `matchIds` has an empty text for a contribution without a readable id. */
  | { ok: false; errors: string[]; bundle: null; matchIds: string[] };

/** Most checks call themselves for each level, so a file with thousands of levels would overflow the stack. */
const MAX_BUNDLE_NESTING = 32;

export function validateBundle(input: string | Uint8Array): BundleValidation {
  const refuse = (findings: readonly string[], matchIds: string[] = []): BundleValidation => {
    return { ok: false, errors: listed('$', findings), bundle: null, matchIds };
  };
  // Bytes that are no text have a finding of their own, so that a receiver can recognise a damaged file.
  let text: string;
  try {
    text = typeof input === 'string' ? input.replace(/^\uFEFF/, '') : decodeUtf8(input);
  } catch {
    return refuse(['$: not valid UTF-8']);
  }
  const read = readJson(text);
  if ('fault' in read) return refuse([read.fault]);
  const { value } = read;
  if (isNestedDeeper(value, MAX_BUNDLE_NESTING)) {
    return refuse([`$: nested more than ${MAX_BUNDLE_NESTING} levels deep`]);
  }
  try {
    const { findings, matchIds } = check(value);
    if (findings.length > 0) return refuse(findings, matchIds);
    return { ok: true, errors: [], bundle: value as ContributionBundle, matchIds };
  } catch (error) {
    // For example when a schema file cannot be read. A bundle that cannot be checked is refused.
    return refuse([`$: could not be validated (${errorMessage(error)})`]);
  }
}

function isNestedDeeper(value: unknown, levels: number): boolean {
  if (typeof value !== 'object' || value === null) return false;
  return levels === 0 || Object.values(value).some((part) => isNestedDeeper(part, levels - 1));
}

function check(value: unknown): { findings: string[]; matchIds: string[] } {
  const findings = validateAgainstSchema(bundleSchema(), value);
  if (!isPlainObject(value) || !Array.isArray(value.contributions) || !isPlainObject(value.installation)) {
    return { findings, matchIds: [] };
  }
  const contributions: unknown[] = value.contributions;
  const { schemaVersion } = value.installation;
  for (const [index, contribution] of contributions.entries()) {
    const at = `$.contributions[${index}]`;
    findings.push(...contributionPolicyErrors(contribution, at));
    if (!isPlainObject(contribution) || !Object.hasOwn(contribution, 'schemaVersion')) continue;
    if (contribution.schemaVersion !== schemaVersion) {
      findings.push(`${at}.schemaVersion: differs from installation.schemaVersion`);
    }
  }
  const matchIds = contributions.map((contribution) => {
    const id = isPlainObject(contribution) ? contribution.matchId : null;
    return typeof id === 'string' ? id : '';
  });
  const seen = new Set<string>();
  for (const id of matchIds) {
    if (id !== '' && seen.has(id)) findings.push(`$.contributions: match ${id} appears more than once`);
    seen.add(id);
  }
  const { createdAt, bundleVersion } = value;
  if (typeof createdAt === 'string' && !isCalendarInstant(createdAt)) {
    findings.push('$.createdAt: is not a valid instant');
  }
  // Another version may sign other members.
  if (bundleVersion === BUNDLE_VERSION) findings.push(...signatureFindings(value, value.installation));
  return { findings, matchIds };
}

function signatureFindings(bundle: JsonObject, { publicKey }: JsonObject): string[] {
  const { bundleVersion, createdAt, installation, contributions, signature } = bundle;
  let signed: Uint8Array;
  try {
    signed = canonicalBytes({ bundleVersion, createdAt, installation, contributions });
  } catch (error) {
    // For example a number like 1e999, which is read as infinite.
    return [errorMessage(error)];
  }
  if (verifyBytes(publicKey, signed, signature)) return [];
  return ['$.signature: does not verify under installation.publicKey'];
}
