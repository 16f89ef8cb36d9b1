// Starts the application as the player does.
import { servePage } from './app/page-files.ts';
import { isPackaged } from './app/runtime.ts';
import { endProcess } from './quit.ts';
import { createShell } from './shell/browser-shell.ts';
import { start } from './start.ts';

const packaged = isPackaged();
const code = await start({
  args: process.argv.slice(2),
  shell: createShell(process.env.ORVANE_BROWSER ?? null),
  packaged,
  page: servePage(packaged ? null : (process.env.ORVANE_PAGE ?? null)),
});
// A request on its way, as one to the update feed, must not keep a closed application alive.
await endProcess(code);
