/*
 * Checks that sums kept in the settings table give the same answers as the matches they were made
 * from, and are dropped when those change. A filled store already has its past week summed up,
 * because a fight of a newer week was recorded last. The tests then forge, damage or delete the
 * kept rows: a forged number that appears in an answer proves that the kept text was read, and its
 * disappearance that the matches were read again.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { Store } from '../store.ts';
import { memoryStore, rewritten, sessionMatch } from '../test-matches.ts';
import { withChecksum } from './checksums.ts';
import { fightUnit } from './test-fights.ts';

/**
 * The week of matches 1 to 11. Match 200 belongs to the week after it, which is the newest and
 * therefore not kept.
 */
const PAST_WEEK = '2026-09-20T19:00:00.000Z';

/** A store with eleven matches of a past week, one of them unfinished, and one of the newest week. */
function filledStore(before = ''): Store {
  const store = memoryStore();
  // Runs before anything is stored, so that a trigger given here already meets the first attempt
  // to keep sums.
  store.driver.exec(before);
  store.driver.transaction(() => {
    for (let match = 1; match <= 10; match++) {
      store.ingest(sessionMatch({ matchId: `${match}`, winner: match % 3 === 0 ? 'Ateam' : 'Bteam' }));
      recordFight(store, `${match}`, 10);
    }
    store.ingest(sessionMatch({ matchId: '11', status: 'unfinished', winner: null }));
    store.ingest(sessionMatch({ matchId: '200', startedAt: '2026-09-30T18:00:00.000Z' }));
    // The first fight of another week: recording it has the past week summed up and kept.
    recordFight(store, '200', 10);
  });
  return store;
}

function recordFight(store: Store, matchId: string, damage: number): void {
  // Recording a fight again replaces the earlier one, so a test can change the damage of a match
  // by a second call.
  store.recordFight({ matchId, state: 'summarised', units: [fightUnit({ damage })] });
}

function answers(store: Store): unknown[] {
  const sides = (['self', 'opponent', 'both'] as const).flatMap((side) => [
    store.unitStats({ side }),
    store.compositionStats({ side }),
  ]);
  const others = [store.banStats(), store.firstPickStats(), store.rotationExposure(), store.openingStats()];
  // A single week is asked for as well, since it is looked up by itself and not through the sums
  // of all past weeks.
  return [...sides, ...others, store.fightStatsAll(), store.fightStatsAll({ weekOf: PAST_WEEK })];
}

function keptWeeks({ driver }: Store): string[] {
  return driver
    .prepare<{ key: string }>("SELECT key FROM settings WHERE key LIKE 'week_sums.%'")
    .all()
    .map(({ key }) => key.slice('week_sums.'.length));
}

/** Has some settings keep something else than was read. */
function rewrite(store: Store, keys: string, read: string, other: string): void {
  // The keys are a LIKE pattern, so one call can reach the sums of single weeks and those of all
  // past weeks together.
  const settings = store.driver.prepare<{ key: string; value: string }>(
    'SELECT key, value FROM settings WHERE key LIKE ?',
  );
  for (const { key, value } of settings.all(keys)) store.setSetting(key, rewritten(value, read, other));
}

test('a past week is summed up as soon as a fight of another one is recorded', () => {
  const store = filledStore();
  expect(keptWeeks(store)).toEqual([PAST_WEEK]);
  expect([...store.sumUpPastWeeks()]).toEqual([]);

  // This drops the sums of the past week. Only a fight of a different week would have them made
  // again, so one step is left to do.
  recordFight(store, '7', 20);
  expect([...store.sumUpPastWeeks()]).toHaveLength(1);
  recordFight(store, '8', 20);
  // Match 200 is of another week than match 8, so recording its fight restores the past week and
  // leaves nothing to do.
  recordFight(store, '200', 20);
  expect([...store.sumUpPastWeeks()]).toEqual([]);
});

test('without kept sums the answers are the same, and nothing else is lost', () => {
  const store = filledStore(
    "CREATE TEMP TRIGGER full BEFORE INSERT ON settings BEGIN SELECT RAISE(ABORT, 'the disk is full'); END",
  );
  // Every attempt to keep sums has failed by now, without an error reaching the questions or the
  // recording of fights.
  const before = answers(store);
  expect(before[0]).toMatchObject({ denominators: { matches: 12, qualifying: 11 } });
  expect(keptWeeks(store)).toEqual([]);
  // Here the failure does reach the caller, unlike in the questions. A generator runs nothing
  // before its first step, hence the call of next.
  expect(() => store.sumUpPastWeeks().next()).toThrow('the disk is full');

  store.driver.exec('DROP TRIGGER full');
  expect([...store.sumUpPastWeeks()]).toHaveLength(1);
  expect(keptWeeks(store)).toEqual([PAST_WEEK]);
  expect(answers(store)).toEqual(before);
});

test('kept sums are read instead of the matches until one of these or its fight changes', () => {
  const store = filledStore();
  // Fights times average gives back the total damage; rounding removes the fraction that the
  // division may leave.
  const damage = () =>
    store
      .fightStats({ side: 'self' })
      .rows.reduce((sum, { fights, avgDamage }) => Math.round(sum + fights * avgDamage), 0);
  expect(damage()).toBe(110);
  // The ten past fights of 10 damage make 100. Forged to 500, they give 510 with the one fight of
  // the newest week.
  rewrite(store, '%_sums.%', '"damage":100', '"damage":500');
  expect(damage()).toBe(510);
  // Only the newest week changes, so the forged sum stays in use: 500 + 20.
  recordFight(store, '200', 20);
  expect(damage()).toBe(520);

  // Marking a fight as checked changes no figure and must not drop the kept sums.
  store.markFightChecked('7', 1);
  expect(damage()).toBe(520);
  // Now the past week is read from its matches again and the forged 500 is gone: 9 * 10 + 20, and
  // 20 of the newest week.
  recordFight(store, '7', 20);
  expect(damage()).toBe(130);
  // Match 7 no longer counts, which takes its 20 away.
  store.driver.exec('UPDATE matches SET conflict = 1 WHERE match_id = 7');
  expect(damage()).toBe(110);
  // Match 11 was unfinished; stored again it counts, and its fight adds 70.
  store.ingest(sessionMatch({ matchId: '11' }));
  recordFight(store, '11', 70);
  expect(damage()).toBe(180);
  // No fight is recorded for match 12 here, so the new match alone has to make the kept sums
  // obsolete. Of 13 matches only number 7, in conflict, does not qualify.
  store.ingest(sessionMatch({ matchId: '12' }));
  expect(store.statsPopulation()).toMatchObject({ matches: 13, qualifying: 12 });
});

test('the opponents of past weeks are kept too, until one of their matches changes', () => {
  const store = filledStore();
  const record = () =>
    store.opponentRecords().map(({ matches, firstSeen }) => [matches, firstSeen.slice(11, 16)])[0];
  expect(record()).toEqual([12, '18:00']);
  // The forged hour shows up in the next answer, which proves that the kept opponents were read.
  rewrite(store, '%_faced%', 'T18:00', 'T17:00');
  expect(record()).toEqual([12, '17:00']);
  // Without a known own side match 3 has no opponent: one match fewer, and the true hour is back.
  store.driver.exec('UPDATE matches SET self_team = NULL, self_attribution = NULL WHERE match_id = 3');
  expect(record()).toEqual([11, '18:00']);
  store.driver.exec("UPDATE settings SET value = 'damaged' WHERE key LIKE '%_faced%'");
  expect(record()).toEqual([11, '18:00']);
  // A part that was written for another past.
  store.driver.exec(
    `UPDATE settings SET value = hex(randomblob(18)) || ' ${withChecksum('[]')}' WHERE key LIKE 'past_faced_part.%'`,
  );
  expect(record()).toEqual([11, '18:00']);
  // A week is one step, whether its sums, its opponents or both were missing.
  expect([...store.sumUpPastWeeks()]).toHaveLength(1);
});

test('what is kept of all past weeks together follows every change of them', () => {
  const store = filledStore();
  const allAnswers = () => [
    ...answers(store),
    store.statsWeeks(),
    store.opponentRecords(),
    ...[1101, 1201].map((templateId) => store.latestUnitBuild({ templateId, side: 'self' })),
  ];
  const kept = () =>
    store.driver
      .prepare<{ key: string }>("SELECT key FROM settings WHERE key LIKE 'past_%' ORDER BY key")
      .all()
      .map(({ key }) => key);
  // The changes build on each other in one store. Match 300 turns the newest week into a past one,
  // 400 leaves a week without matches in between, and 100 is older than all others. Deleting from
  // 300 on makes an earlier week the newest again, so what is kept reaches too far.
  const changes: (() => unknown)[] = [
    () => store.ingest(sessionMatch({ matchId: '201', startedAt: '2026-10-01T18:00:00.000Z' })),
    () => store.ingest(sessionMatch({ matchId: '300', startedAt: '2026-10-07T18:00:00.000Z' })),
    () => store.ingest(sessionMatch({ matchId: '400', startedAt: '2026-10-21T18:00:00.000Z' })),
    () => store.ingest(sessionMatch({ matchId: '100', startedAt: '2026-09-02T18:00:00.000Z' })),
    () => recordFight(store, '7', 50),
    () => store.driver.exec('UPDATE matches SET conflict = 1 WHERE match_id = 200'),
    () => store.driver.exec('UPDATE matches SET started_at = NULL, week_of = NULL WHERE match_id = 8'),
    () => store.driver.exec('UPDATE matches SET conflict = 1 WHERE match_id = 8'),
    () => store.driver.exec('DELETE FROM matches WHERE match_id >= 300'),
    () => store.driver.exec("UPDATE settings SET value = 'damaged' WHERE key LIKE 'past_%'"),
  ];
  for (const change of changes) {
    // Asked before each change, so that something is kept which the change could leave outdated.
    allAnswers();
    expect(kept()).toEqual([
      expect.stringContaining('past_faced.'),
      'past_faced_part.0',
      expect.stringContaining('past_sums.'),
    ]);
    change();
    const found = allAnswers();
    // With all kept rows gone the second answers come from the matches, and the first ones are
    // measured against them.
    store.driver.exec("DELETE FROM settings WHERE key LIKE 'past_%' OR key LIKE 'week_%'");
    expect(found).toEqual(allAnswers());
  }
});

test('all past weeks are summed up before the first question, also with a match that has no week', () => {
  const store = filledStore();
  store.driver.exec('UPDATE matches SET started_at = NULL, week_of = NULL WHERE match_id = 8');
  // The loop has no body; it only drives the generator to its end.
  for (const _ of store.readKeptSums());
  const kept = () => store.driver.prepare("SELECT value FROM settings WHERE key LIKE 'past_sums.%'").all();
  const ahead = kept();
  expect(ahead).toHaveLength(1);
  store.driver.exec("DELETE FROM settings WHERE key LIKE 'past_%'");
  answers(store);
  // Joining ahead in steps and joining during a question have to write the very same text.
  expect(kept()).toEqual(ahead);
});

test('kept sums that were damaged are worked out anew', () => {
  const store = filledStore();
  const before = answers(store);
  // What is left is a text cut off in the middle, then only what stood before the JSON, then valid
  // JSON with a wrong key, which only the checksum can reveal.
  for (const left of [
    'substr(value, 1, 500)',
    "substr(value, 1, instr(value, '{') - 1)",
    // It can still be read, but not as what it was.
    `replace(value, '"units"', '"unitz"')`,
  ]) {
    store.driver.exec(`UPDATE settings SET value = ${left} WHERE key LIKE '%_sums.%'`);
    expect(answers(store)).toEqual(before);
    // The second time reads what the first may have written in place of the damaged rows.
    expect(answers(store)).toEqual(before);
  }
});

test('an answer shows one state of the store, whatever another process stores while it is worked out', () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'orvane-sums-'));
  const store = Store.open({ dataDir });
  const other = Store.open({ dataDir });
  // Commits of this connection no longer wait for the disk, which matters as it stores a match
  // before nearly every query.
  other.driver.exec('PRAGMA synchronous = OFF');
  let matchId = 0;
  const storeAnother = () => void other.ingest(sessionMatch({ matchId: `${++matchId}` }));
  storeAnother();
  const { driver } = store;
  // Taken before the spies replace them, so that the mocks can still call the real methods.
  const { prepare, visit } = driver;
  // Between any two queries.
  vi.spyOn(driver, 'prepare').mockImplementation((sql) => {
    if (!sql.includes('settings')) storeAnother();
    return prepare.call(driver, sql) as never;
  });
  vi.spyOn(driver, 'visit').mockImplementation((...question) => {
    storeAnother();
    visit.apply(driver, question);
  });
  // All matches are alike, so within one state these counts must agree. Had two queries seen
  // different states, one count would include a match that the other lacks.
  const units = store.unitStats({ side: 'self' });
  expect(units.denominators.draftObserved).toBe(units.denominators.qualifying);
  expect(units.rows[0]?.fielded).toBe(units.denominators.qualifying);
  const compositions = store.compositionStats();
  expect(compositions.denominators.complete).toBe(compositions.denominators.qualifying);
  for (const scope of [{}, { weekOf: PAST_WEEK }]) {
    const bans = store.banStats(scope).denominators;
    expect(bans.preBan.complete).toBe(bans.qualifying);
  }
  const picks = store.firstPickStats().denominators;
  expect(picks.observed + picks.unknown).toBe(picks.qualifying);
  const fights = store.fightStats({ side: 'both' }).denominators;
  // No fight was recorded in this test, so every qualifying match is pending.
  expect(fights.pending).toBe(fights.qualifying);
  const builds = store.buildUnits();
  expect(builds.denominators.counted).toBe(builds.denominators.qualifying);
  // A match stored between reading units and equipment would leave units with an empty list.
  expect(builds.rows.every(({ equipment }) => equipment.length > 0)).toBe(true);
  store.close();
  other.close();
  rmSync(dataDir, { recursive: true });
});
