/*
 * Checks when the stored sums of a past week are reused and when they are worked out anew. One
 * total over the rows of fightStats shows which happened, because the test alters the stored text
 * by hand between two reads. Each step starts from the data that the last one left, so their order
 * matters.
 */
import { expect, test } from 'vitest';
import { memoryStore, sessionMatch } from '../fixtures.ts';
import type { Store } from '../store.ts';
import { fightUnit } from './fight-fixtures.ts';

const PAST_WEEK = '2026-09-20T19:00:00.000Z';

test('the sums of a past week with many fights are kept until one of its fights changes', () => {
  // Gives each recording its own time, which goes into the week's stamp, so a fight stored again
  // with equal numbers still changes it.
  let clock = 0;
  const store = memoryStore({ now: () => `now ${++clock}` });
  const recordFight = (matchId: string, damage: number) =>
    store.recordFight({ matchId, state: 'summarised', units: [fightUnit({ damage, biggestHit: null })] });
  store.driver.transaction(() => {
    for (let match = 1; match <= 101; match++) {
      store.ingest(sessionMatch({ matchId: `${match}` }));
      recordFight(`${match}`, 10);
    }
    // A later week has to exist, because the newest week is never kept.
    store.ingest(sessionMatch({ matchId: '200', startedAt: '2026-09-30T18:00:00.000Z' }));
    recordFight('200', 10);
  });
  const damage = () =>
    store
      .fightStats({ side: 'self' })
      .rows.reduce((sum, { fights, avgDamage }) => Math.round(sum + fights * avgDamage), 0);

  // Sums that cannot be written are no reason to hold an answer back.
  store.driver.exec(
    "CREATE TEMP TRIGGER full BEFORE INSERT ON settings BEGIN SELECT RAISE(ABORT, 'the disk is full'); END",
  );
  expect(damage()).toBe(1020);
  expect(keptWeeks(store)).toEqual([]);
  store.driver.exec('DROP TRIGGER full');
  recordFight('200', 10);
  expect(damage()).toBe(1020);
  expect(keptWeeks(store)).toEqual([PAST_WEEK]);
  // 5010 plus the 10 of match 200 makes 5020 only if the stored sum is really read.
  store.driver.exec(
    "UPDATE settings SET value = replace(value, ',1010,', ',5010,') WHERE key LIKE 'fight_sums%'",
  );
  expect(damage()).toBe(5020);

  recordFight('200', 20);
  expect(damage()).toBe(5030);
  // Gives the past week another stamp, so the altered text no longer fits: 100 × 10 + 20, plus 20
  // from match 200, is 1040.
  recordFight('7', 20);
  expect(damage()).toBe(1040);
  store.driver.exec('UPDATE matches SET conflict = 1 WHERE match_id = 7');
  expect(damage()).toBe(1020);
  // Match 8 now counts for the opponent, which leaves 99 × 10 + 20 = 1010.
  store.driver.exec("UPDATE matches SET self_team = 'Bteam' WHERE match_id = 8");
  expect(damage()).toBe(1010);
});

function keptWeeks({ driver }: Store): string[] {
  return driver
    .prepare<{ key: string }>("SELECT key FROM settings WHERE key LIKE 'fight_sums.%'")
    .all()
    .map(({ key }) => key.slice('fight_sums.'.length));
}
