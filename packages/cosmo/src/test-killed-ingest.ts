// Stores attempts until it is killed, each first in part and then whole. The test that kills it reads from its output
// which ones were stored.
import { readFileSync, writeSync } from 'node:fs';
import { deserialize } from 'node:v8';
import type { PveAttempt } from '@orvane/engine';
import { CosmoStore } from './store.ts';
import { IDENTITY_KEY } from './test-store.ts';

const [dataDir, attempts, firstUid] = process.argv.slice(2) as [string, string, string];
const halves: PveAttempt[] = deserialize(readFileSync(attempts));
const store = CosmoStore.open({ dataDir, identityKey: IDENTITY_KEY });
for (let uid = BigInt(firstUid); ; uid++) {
  for (const attempt of halves) {
    store.ingest({ ...attempt, battleUid: `${uid}` });
    writeSync(1, `${uid} ${attempt.status}\n`);
  }
}
