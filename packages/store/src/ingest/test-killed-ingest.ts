// Stores matches until this process is killed: each first as unfinished, then as complete. The test that kills it reads
// from the output which matches were stored.
import { writeSync } from 'node:fs';
import { Store } from '../store.ts';
import { sessionMatch } from '../test-matches.ts';

const [dataDir, firstId] = process.argv.slice(2) as [string, string];
const store = Store.open({ dataDir });
for (let id = BigInt(firstId); ; id++) {
  for (const status of ['unfinished', 'complete'] as const) {
    const winner = status === 'complete' ? 'Ateam' : null;
    store.ingest(sessionMatch({ matchId: id.toString(), status, winner }));
    writeSync(1, `${id} ${status}\n`);
  }
}
