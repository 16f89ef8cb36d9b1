// One line for each boss that was ever tried, with the best of every step and EX stage.
import type { CosmoStageLine } from '@orvane/shared';
import type { SqliteDriver } from '@orvane/store';
import type { AttemptRow } from '../attempt-row.ts';
import type { CosmoContext } from '../context.ts';
import type { CosmoBossLine, CosmoSeenRecord } from '../types.ts';
import { bestOf } from './best.ts';
import { ATTEMPT_ORDER_KEY, LAST_SEEN } from './order.ts';
import { type RecordRow, recordOf } from './records.ts';

type Attempt = AttemptRow & { last_seen: string | null };

/** The latest played first. */
export function bosses({ driver }: CosmoContext): CosmoBossLine[] {
  const attempts = driver
    .prepare<Attempt>(
      `SELECT *, ${LAST_SEEN} AS last_seen FROM cosmo_attempts
       ORDER BY ${ATTEMPT_ORDER_KEY}, battle_uid`,
    )
    .all();
  const records = latestRecords(driver);
  return [...Map.groupBy(attempts, ({ mode, raid_group }) => bossKey(mode, raid_group))]
    .map(([key, played]) => bossLine(driver, played, records.get(key) ?? null))
    .sort((a, b) => ascending(b.lastAt, a.lastAt) || ascending(a.raidGroup, b.raidGroup));
}

/** `played` has all attempts at one boss, the earliest first. */
function bossLine(driver: SqliteDriver, played: Attempt[], record: CosmoSeenRecord | null): CosmoBossLine {
  const { mode, raid_group } = played[0]!;
  const stages = Map.groupBy(played, ({ step, ex_stage }) => `${step} ${ex_stage}`);
  const bests = [...stages.values()]
    .map((attempts) => stageLine(driver, attempts))
    .sort((a, b) => ascending(a.step, b.step) || ascending(a.exStage, b.exStage));
  const bestScore = highest(bests.map(({ best }) => best?.score ?? null));
  return {
    mode,
    raidGroup: raid_group,
    attempts: played.length,
    complete: played.filter(({ status }) => status === 'complete').length,
    gaveUp: played.filter(({ gave_up }) => gave_up === 1).length,
    cleared: played.filter(({ cleared }) => cleared === 1).length,
    bestScore,
    bestExStage: highest(bests.filter(({ best }) => best?.score === bestScore).map(({ exStage }) => exStage)),
    lastAt: highest(played.map(({ last_seen }) => last_seen)),
    bossTemplateId: bossTemplate(driver, played),
    record,
    bests,
  };
}

function stageLine(driver: SqliteDriver, played: Attempt[]): CosmoStageLine {
  const first = played[0]!;
  const { step, ex_stage } = first;
  const givenUp = played.filter(({ gave_up }) => gave_up === 1);
  return {
    step,
    exStage: ex_stage,
    attempts: played.length,
    // The score of an attempt that was given up does not count.
    scored: played.filter(({ gave_up, score }) => gave_up === 0 && score !== null).length,
    gaveUp: givenUp.length,
    best: bestOf(driver, first),
    medianGiveUpTurn: median(givenUp.map(({ retreat_turn, turns }) => retreat_turn ?? turns)),
    lastAt: highest(played.map(({ last_seen }) => last_seen)),
  };
}

/** The boss's template id in the latest attempt that has one. */
function bossTemplate(driver: SqliteDriver, played: readonly Attempt[]): number | null {
  const boss = driver.prepare<{ template_id: number }>(
    `SELECT template_id FROM cosmo_attempt_units
     WHERE battle_uid = ? AND side = 'B' AND boss = 1 AND template_id IS NOT NULL ORDER BY ordinal LIMIT 1`,
  );
  for (const { battle_uid } of played.toReversed()) {
    const unit = boss.get(battle_uid);
    if (unit !== undefined) return unit.template_id;
  }
  return null;
}

/**
 * The latest record of each boss. At the same instant, the record of an attempt wins. In a query with `max`, SQLite
 * takes the other columns from the row that has the maximum.
 */
function latestRecords(driver: SqliteDriver): Map<string, CosmoSeenRecord> {
  type Row = RecordRow & { mode: string; seen_at: string | null };
  const ofAttempts = driver
    .prepare<Row>(
      `SELECT attempt.mode, record.*, max(attempt.ended_at) AS seen_at
       FROM cosmo_records AS record JOIN cosmo_attempts AS attempt USING (battle_uid)
       GROUP BY attempt.mode, record.raid_group`,
    )
    .all();
  const ofInfos = driver
    .prepare<Row>(
      `SELECT info.mode, record.*, max(info.observed_at) AS seen_at
       FROM cosmo_info_records AS record JOIN cosmo_info AS info ON info.id = record.info_id
       GROUP BY info.mode, record.raid_group`,
    )
    .all();
  const latest = new Map<string, CosmoSeenRecord>();
  const add = (row: Row, source: CosmoSeenRecord['source']) => {
    const key = bossKey(row.mode, row.raid_group);
    const seen = latest.get(key);
    if (seen !== undefined && ascending(seen.seenAt, row.seen_at) >= 0) return;
    latest.set(key, { ...recordOf(row), seenAt: row.seen_at, source });
  };
  for (const row of ofAttempts) add(row, 'attempt');
  for (const row of ofInfos) add(row, 'info');
  return latest;
}

function bossKey(mode: string, raidGroup: number | null): string {
  return `${mode} ${raidGroup}`;
}

/** An absent value comes before every other. */
function ascending<Value extends number | string>(a: Value | null, b: Value | null): number {
  if (a === b) return 0;
  return a === null || (b !== null && a < b) ? -1 : 1;
}

function highest<Value extends number | string>(values: readonly (Value | null)[]): Value | null {
  return values.reduce((top, value) => (ascending(top, value) < 0 ? value : top), null);
}

function median(values: readonly (number | null)[]): number | null {
  const sorted = values.filter((value) => value !== null).sort((a, b) => a - b);
  const [low, high] = [sorted[(sorted.length - 1) >> 1], sorted[sorted.length >> 1]];
  return low === undefined || high === undefined ? null : (low + high) / 2;
}
