// A thread of its own that makes contributions, so that the main process goes on answering.

import { parentPort, workerData } from 'node:worker_threads';
import { errorMessage } from '@orvane/base';
import { openExisting, readMatch } from '@orvane/store';
import { type Answer, type DatabaseFile, perform, type Task } from './contribution-maker.ts';

const { databasePath, dataDir } = workerData as DatabaseFile;
const driver = openExisting(databasePath);
const reader = { getMatch: (matchId: string) => readMatch({ driver, dataDir }, matchId) };

parentPort!.on('message', async (task: Task) => {
  let answer: Answer;
  try {
    answer = { value: await perform(reader, task) };
  } catch (error) {
    const { code, errcode } = error as { code?: unknown; errcode?: unknown };
    answer = { failure: errorMessage(error), codes: { code, errcode } };
  }
  parentPort!.postMessage(answer);
});
