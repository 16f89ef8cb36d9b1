// A thread of its own that reads builds, so that the main process goes on answering.
import { parentPort, workerData } from 'node:worker_threads';
import { type SetContext, type StatCatalog, useStatCatalog } from '@orvane/stats';
import { openDriver } from '@orvane/store';
import { readBuilds, type Share } from './read-builds.ts';

export interface BuildReaderTask {
  databasePath: string;
  catalog: SetContext;
  statCatalog: StatCatalog;
  share: Share;
}

const { databasePath, catalog, statCatalog, share } = workerData as BuildReaderTask;
useStatCatalog(statCatalog);
const driver = openDriver(databasePath);
try {
  parentPort!.postMessage(readBuilds(driver, catalog, share));
} finally {
  driver.close();
}
