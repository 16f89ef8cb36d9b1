// Opens the application on a data directory, and prints how much memory and processor time its main process takes while
// nobody asks for anything. It runs in a process of its own, so that nothing else is counted.
import { setTimeout as sleep } from 'node:timers/promises';
import { openApplication } from '../opened-application.ts';

const [, , dataDir = '', seconds] = process.argv;
const { close } = await openApplication(dataDir);
await sleep(Number(seconds) * 1000);
const memoryMB = process.memoryUsage.rss() / 2 ** 20;
const before = process.cpuUsage();
await sleep(Number(seconds) * 1000);
const { user, system } = process.cpuUsage(before);
console.log(JSON.stringify({ memoryMB, processor: (user + system) / 1e4 / Number(seconds) }));
await close();
