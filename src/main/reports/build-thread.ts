// Reads what players' builds add up to. On a thread of its own, since ten thousand matches take seconds: the main process
// goes on answering.
import { parentPort, workerData } from 'node:worker_threads';
import { useStatCatalog } from '@orvane/stats';
import { openExisting } from '@orvane/store/builds';
import { readBuilds } from './read-builds.ts';
import type { BuildReaderTask } from './start-build-thread.ts';

const { databasePath, catalog, statCatalog }: BuildReaderTask = workerData;
useStatCatalog(statCatalog);
const driver = openExisting(databasePath);
try {
  parentPort!.postMessage(readBuilds(driver, catalog));
} finally {
  driver.close();
}
