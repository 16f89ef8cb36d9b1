// Opens the application on a data directory and tells, in MB, what its main process takes of the memory half a minute
// later, and a minute after the import of a capture.
import { setTimeout as sleep } from 'node:timers/promises';
import { openApplication } from './opened-application.ts';

const residentMB = () => process.memoryUsage.rss() / 2 ** 20;

if (import.meta.main) {
  const [, , dataDir = '', capture = ''] = process.argv;
  const { importCapture, close } = await openApplication(dataDir);
  await sleep(30_000);
  const started = residentMB();
  await importCapture(capture);
  await sleep(60_000);
  const imported = residentMB();
  await close();
  console.log(JSON.stringify({ started, imported }));
  process.exit();
}
