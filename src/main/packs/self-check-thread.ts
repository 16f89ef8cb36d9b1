// A thread of its own that checks a downloaded data pack, so that the main process goes on answering.
import { parentPort, workerData } from 'node:worker_threads';
import type { PackManifest } from '@orvane/catalog';
import { packFault } from './self-check.ts';

export interface SelfCheckTask {
  folder: string;
  manifest: PackManifest;
}

const { folder, manifest } = workerData as SelfCheckTask;
parentPort!.postMessage(packFault(folder, manifest));
