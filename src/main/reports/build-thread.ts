// A thread of its own that reads the builds of some players, so that the main process goes on answering. The first one
// starts the others, and joins what they all found: alone it would read ten thousand matches for seconds.
import { parentPort, workerData } from 'node:worker_threads';
import { useStatCatalog } from '@orvane/stats';
import { openExisting } from '@orvane/store/builds';
import { type GroupReading, joinReadings, readGroup } from './read-builds.ts';
import { type BuildReaderTask, startReader } from './start-build-thread.ts';

const task: BuildReaderTask = workerData;
const { databasePath, catalog, statCatalog, group } = task;
const { reader, readers } = group;
const others = Array.from({ length: reader === 0 ? readers - 1 : 0 }, (_, place) =>
  startReader<GroupReading>({ ...task, group: { reader: place + 1, readers } }),
);
useStatCatalog(statCatalog);
const driver = openExisting(databasePath);
try {
  const own = readGroup(driver, catalog, group);
  const found = await Promise.all(others.map(({ answer }) => answer));
  parentPort!.postMessage(reader === 0 ? joinReadings([own, ...found], catalog) : own);
} finally {
  driver.close();
}
