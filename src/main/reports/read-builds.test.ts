import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { equipSetContext } from '@orvane/stats';
import { Store } from '@orvane/store';
import { expect, test, vi } from 'vitest';
import { sessionMatch } from '../../../packages/store/src/test-matches.ts';
import { ChampionTallies } from './champion-builds.ts';
import { readBuilds } from './read-builds.ts';

test('builds are read from one state of the store, whatever becomes of a match meanwhile', () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'orvane-builds-'));
  const store = Store.open({ dataDir });
  const other = Store.open({ dataDir });
  for (const matchId of ['1', '2']) store.ingest(sessionMatch({ matchId }));
  const read = () => readBuilds(store.driver, equipSetContext(null));
  const expected = read();
  expect(expected).toMatchObject({
    reach: { counted: 2 },
    champions: expect.arrayContaining([expect.anything()]),
  });
  const { add } = ChampionTallies.prototype;
  vi.spyOn(ChampionTallies.prototype, 'add').mockImplementation(function (this: ChampionTallies, ...build) {
    // Match 2 is read first.
    other.driver.exec('DELETE FROM matches WHERE match_id = 1');
    add.apply(this, build);
  });
  expect(read()).toEqual(expected);
  store.close();
  other.close();
  rmSync(dataDir, { recursive: true });
});
