// A launch of the smallest application there is, for tests that end processes or measure one: run with a data directory.
// A line on its standard input is answered with the processor time that it has used, in milliseconds.
import { join } from 'node:path';
import { createShell } from './browser-shell.ts';

const dataDir = process.argv[2]!;
const shell = createShell();
const claim = shell.claimInstance(dataDir, () => {
  console.log('summoned');
  void window.bringForward();
});
if (claim.state === 'second') {
  claim.summon();
  process.exit(0);
}
const window = await shell.openWindow({
  title: 'Launch',
  width: 500,
  height: 400,
  profile: join(dataDir, 'window'),
  hidden: true,
  page: () => ({ type: 'text/html', body: '<!doctype html><h1>Launch</h1>' }),
  assets: () => null,
  answer: () => Promise.reject(new Error('The page asks nothing')),
  onConsoleError: ({ message }) => console.error(message),
  onFailure: (problem) => console.error(problem),
});
shell.onEnding(() => void window.close());
process.stdin.on('data', () => {
  const { user, system } = process.cpuUsage();
  console.log((user + system) / 1_000);
});
process.stdin.unref();
console.log('open');
console.log(await window.ended);
if (claim.state === 'first') claim.release();
