// Opens the application on a data directory and tells what its main process takes while nobody asks for anything. In a
// process of its own, which holds nothing else.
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
