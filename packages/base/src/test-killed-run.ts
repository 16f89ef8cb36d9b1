// For tests: kills a script in the middle of its work, to check what the script leaves behind.
import { spawn } from 'node:child_process';
import { fileURLToPath } from 'node:url';

/**
 * The script must print a line "ID STATUS" after each thing that it has stored. The result has the last printed status
 * of each id.
 */
export async function killedRun(script: URL, ...args: string[]): Promise<Map<string, string>> {
  const child = spawn(process.execPath, [fileURLToPath(script), ...args], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  let output = '';
  child.stdout.on('data', (chunk) => {
    if (output === '') setTimeout(() => child.kill('SIGKILL'), Math.random() * 60);
    output += chunk;
  });
  await new Promise((resolve) => child.on('close', resolve));
  if (child.signalCode !== 'SIGKILL') throw new Error(`The script ended by itself, with ${child.exitCode}`);
  return new Map(output.split('\n').flatMap((line) => (line ? [line.split(' ') as [string, string]] : [])));
}
