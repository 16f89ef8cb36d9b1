// Runs the project's commands on any computer with Node 20 or newer: installs what is missing first,
// then goes on with the Node version that the project pins.
import { HELP, unknownOption } from './help.mjs';
import { LEAN, node, stop } from './pinned-node.mjs';
import { buildPage, installPackages } from './prepare.mjs';
import { installPrograms, windowProblem } from './programs.mjs';

/**
 * Opens the application with the page served from its sources. The scripts of the window around the page come from a
 * build.
 */
async function dev(args) {
  const problem = await windowProblem();
  if (problem !== null) stop(problem);
  return (await buildPage()) || node('tools/dev.ts', args);
}

/** Opens the application. Where no window can be shown, a first look at the matches is given in the terminal. */
async function start(args) {
  const code = await buildPage();
  if (code !== 0) return code;
  const isHidden = args.some((arg) => arg === '--smoke' || arg.startsWith('--screenshot-dir='));
  const problem = isHidden ? null : await windowProblem();
  if (problem === null) return node('src/main/main.ts', args, LEAN);
  // Else a wrong option would come to light only once there is a window.
  const refused = await node('tools/check-options.ts', args);
  if (refused !== 0) return refused;
  console.log(`${problem}\n\nUntil then, here is what it reads from an invented evening:\n`);
  return node('tools/import.ts', [], LEAN);
}

/** Checks the types of every part of the tree, the lint rules, the format and the rooms, all at once. */
async function check(args = []) {
  const typescript = 'node_modules/typescript/bin/tsc';
  const codes = await Promise.all([
    ...['.', 'shared', 'src/page', 'tools/page'].map((project) => node(typescript, ['-p', project])),
    node('tools/check-rooms.ts', []),
    node('node_modules/@biomejs/biome/bin/biome', ['check', '--error-on-warnings', ...args, '.']),
  ]);
  if (codes.at(-1) !== 0) console.error('To put the format right: npm run check -- --write');
  return Math.max(...codes);
}

const [command, ...args] = process.argv.slice(2);
const commands = {
  start: () => start(args),
  dev: () => dev(args),
  import: () => node('tools/import.ts', args, LEAN),
  test: async () =>
    (await check()) || (await buildPage()) || node('node_modules/vitest/vitest.mjs', ['run', ...args]),
  check: () => check(args),
  build: buildPage,
  picture: () => node('tools/page/picture.ts', args),
  trial: async () => (await buildPage()) || node('tools/trial.ts', args),
  bench: () => node('tools/bench/run.ts', args, LEAN),
  generate: () => node('tools/gamedata/generate.ts', args),
};
const tellsItself = ['import', 'picture'].includes(command);
if (command === '--help' || (args.includes('--help') && !tellsItself)) {
  console.log(HELP);
  process.exit();
}
if (!Object.hasOwn(commands, command)) stop(`There is no command "${command ?? ''}".\n\n${HELP}`, 2);
const unknown = command === 'start' || command === 'dev' ? unknownOption(args) : undefined;
if (unknown !== undefined) stop(`The window cannot be opened with "${unknown}".\n\n${HELP}`, 2);
try {
  const code = await installPackages();
  if (code !== 0) process.exit(code);
  if (command === 'test' || command === 'trial') await installPrograms();
  process.exitCode = await commands[command]();
} catch (error) {
  if (error.syscall === undefined) throw error;
  stop(`Orvane could not be prepared in its folder: ${error.message}`);
}
