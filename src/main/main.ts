// Starts the application as the player does.
import { servePage } from './application/page-files.ts';
import { endProcess } from './application/quit.ts';
import { start } from './application/start.ts';
import { isPackaged } from './contracts/runtime.ts';
import { createShell } from './shell/browser-shell.ts';

const packaged = isPackaged();
const code = await start({
  args: process.argv.slice(2),
  shell: createShell(process.env.ORVANE_BROWSER ?? null),
  packaged,
  page: servePage(packaged ? null : (process.env.ORVANE_PAGE ?? null)),
});
// A request on its way, as one to the update feed, must not keep a closed application alive.
await endProcess(code);
