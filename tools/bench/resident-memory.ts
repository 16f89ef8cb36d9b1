// Opens the application on a data directory and tells, in MB, what its main process takes of the memory half a minute
// later, and a minute after the import of a capture.
import { setTimeout as sleep } from 'node:timers/promises';
import { openApplication } from './opened-application.ts';

const residentMB = () => process.memoryUsage.rss() / 2 ** 20;

// The other benchmarks are found by importing every file here.
if (import.meta.main) {
  const [, , dataDir = '', capture] = process.argv;
  const { importCapture, close } = await openApplication(dataDir);
  // Without a capture, the application is only opened and closed.
  if (capture !== undefined) {
    await sleep(30_000);
    const started = residentMB();
    await importCapture(capture);
    await sleep(60_000);
    console.log(JSON.stringify({ started, imported: residentMB() }));
  }
  await close();
  process.exit();
}
