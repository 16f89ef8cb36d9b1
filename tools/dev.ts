// Opens the application with the page served from its sources, so that a change of the page shows at once.
import { startPageServer } from './page/page-server.ts';

process.env.ORVANE_PAGE = await startPageServer();
// On this signal, the server would end the process before the application has stored its last match.
process.removeAllListeners('SIGTERM');
await import('../src/main/main.ts');
