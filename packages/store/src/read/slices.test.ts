import { join } from 'node:path';
import { expect, test } from 'vitest';
import { memoryStore, sessionMatch } from '../test-matches.ts';

test('the slice of a match is given as it was recorded', () => {
  const store = memoryStore();
  store.ingest(sessionMatch({ matchId: '1', slice: 'evidence/1.pcapng' }));
  store.ingest(sessionMatch({ matchId: '2' }));
  const path = join(store.dataDir, 'evidence', '1.pcapng');
  expect(store.committedSlice('1')).toEqual({ path, bytes: 4096, sha256: null });
  expect(store.recordedSlice('1')).toEqual({ bytes: 4096, sha256: null });
  store.driver.exec('DELETE FROM evidence_files');
  expect(store.committedSlice('1')).toEqual({ path, bytes: null, sha256: null });
  expect(store.recordedSlice('1')).toBeNull();
  for (const id of ['2', '3', 'x']) expect(store.committedSlice(id)).toBeNull();
});
