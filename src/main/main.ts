// Starts the application. The code that shows matches comes first: what is imported before it is not compiled ahead.
import { loadMatchCode } from './catalog/load.ts';

await loadMatchCode();
const [{ createShell }, { servePage }, { isPackaged }, { start }] = await Promise.all([
  import('./shell/browser-shell.ts'),
  import('./app/page-files.ts'),
  import('./app/runtime.ts'),
  import('./start.ts'),
]);

const packaged = isPackaged();
const code = await start({
  args: process.argv.slice(2),
  shell: createShell(process.env.ORVANE_BROWSER ?? null),
  packaged,
  page: servePage(packaged ? null : (process.env.ORVANE_PAGE ?? null)),
});
// A request on its way, as one to the update feed, must not keep a closed application alive.
process.exit(code);
