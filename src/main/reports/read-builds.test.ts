import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { equipSetContext } from '@orvane/stats';
import { Store } from '@orvane/store';
import { ALL_PLAYERS } from '@orvane/store/builds';
import { expect, test, vi } from 'vitest';
import { sessionMatch } from '../../../packages/store/src/test-matches.ts';
import { readGroup } from './read-builds.ts';

test('builds are read from one state of the store, whatever becomes of a match meanwhile', () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'orvane-builds-'));
  const store = Store.open({ dataDir });
  const other = Store.open({ dataDir });
  for (const matchId of ['1', '2']) store.ingest(sessionMatch({ matchId }));
  const read = () => readGroup(store.driver, equipSetContext(null), ALL_PLAYERS);
  const expected = read();
  expect(expected).toMatchObject({
    reach: { counted: 2 },
    tallies: expect.arrayContaining([expect.anything()]),
  });
  const { visit } = store.driver;
  vi.spyOn(store.driver, 'visit').mockImplementation((...question) => {
    visit.apply(store.driver, question);
    other.driver.exec('DELETE FROM matches WHERE match_id = 2');
  });
  expect(read()).toEqual(expected);
  store.close();
  other.close();
  rmSync(dataDir, { recursive: true });
});
