// Opens the application with the page served from its sources, so that a change of the page shows at once.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { fileURLToPath } from 'node:url';
import { startPageServer } from './page/page-server.ts';

const MAIN = fileURLToPath(new URL('../src/main/main.ts', import.meta.url));

const server = await startPageServer();
const application = spawn(process.execPath, [MAIN, ...process.argv.slice(2)], {
  stdio: 'inherit',
  env: { ...process.env, ORVANE_PAGE: server.address },
});
// Passes signals on to the application and waits until it has ended. On Windows the console already sends them to both
// processes, and `kill()` would end the application at once.
const pass = (signal: NodeJS.Signals) => process.platform !== 'win32' && application.kill(signal);
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, pass);
const [code] = await once(application, 'exit');
await server.close();
process.exit(code ?? 1);
