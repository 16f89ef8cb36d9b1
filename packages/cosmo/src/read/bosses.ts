// One line for each boss that was ever tried, with the best of every step and EX stage.
import type { SqlInteger, SqliteDriver } from '@orvane/store';
import type { CosmoContext } from '../context.ts';
import type { CosmoBossLine, CosmoSeenRecord, CosmoStageLine } from '../types.ts';
import { BEST_FIRST, type BestRow, bestRefOf, SCORED, type Stage } from './best.ts';
import { ATTEMPT_ORDER_KEY, LAST_SEEN } from './order.ts';
import { type RecordRow, recordOf } from './records.ts';

type Boss = Pick<Stage, 'mode' | 'raid_group'>;

interface StageRow extends Stage {
  attempts: number;
  complete: number;
  gave_up: number;
  cleared: number;
  scored: number;
  last_at: string | null;
}

const STAGE = 'mode, raid_group, step, ex_stage';

/** The latest played first. */
export function bosses({ driver }: CosmoContext): CosmoBossLine[] {
  const stages = driver
    .prepare<StageRow>(
      `SELECT ${STAGE}, count(*) AS attempts, total(status = 'complete') AS complete,
         total(gave_up) AS gave_up, total(cleared) AS cleared,
         count(*) FILTER (WHERE ${SCORED}) AS scored, max(${LAST_SEEN}) AS last_at
       FROM cosmo_attempts GROUP BY ${STAGE} ORDER BY ${STAGE}`,
    )
    .all();
  const bests = bestRows(driver);
  const giveUps = giveUpTurns(driver);
  const records = latestRecords(driver);
  return [...Map.groupBy(stages, bossKey).values()]
    .map((rows): CosmoBossLine => {
      const { mode, raid_group } = rows[0]!;
      const lines = rows.map((row): CosmoStageLine => {
        const best = bests.get(stageKey(row));
        return {
          step: row.step,
          exStage: row.ex_stage,
          attempts: row.attempts,
          scored: row.scored,
          gaveUp: row.gave_up,
          best: best === undefined ? null : bestRefOf(best),
          medianGiveUpTurn: median(giveUps.get(stageKey(row)) ?? []),
          lastAt: row.last_at,
        };
      });
      const sum = (column: 'attempts' | 'complete' | 'gave_up' | 'cleared') =>
        rows.reduce((total, row) => total + row[column], 0);
      const bestScore = greatest(lines.map(({ best }) => best?.score ?? null));
      return {
        mode,
        raidGroup: raid_group,
        attempts: sum('attempts'),
        complete: sum('complete'),
        gaveUp: sum('gave_up'),
        cleared: sum('cleared'),
        bestScore,
        bestExStage: greatest(
          lines.map(({ best, exStage }) => (best !== null && best.score === bestScore ? exStage : null)),
        ),
        lastAt: greatest(lines.map(({ lastAt }) => lastAt)),
        bossTemplateId: bossTemplate(driver, rows[0]!),
        record: records.get(bossKey(rows[0]!)) ?? null,
        bests: lines,
      };
    })
    .sort(latestFirst);
}

function latestFirst(a: CosmoBossLine, b: CosmoBossLine): number {
  if (a.lastAt !== b.lastAt) return (a.lastAt ?? '') < (b.lastAt ?? '') ? 1 : -1;
  return (a.raidGroup ?? -Infinity) - (b.raidGroup ?? -Infinity);
}

function bossKey({ mode, raid_group }: Boss): string {
  return `${mode} ${raid_group}`;
}

function stageKey(stage: Stage): string {
  return `${bossKey(stage)} ${stage.step} ${stage.ex_stage}`;
}

function greatest<Value extends number | string>(values: readonly (Value | null)[]): Value | null {
  return values.reduce((a, b) => (a === null || (b !== null && b > a) ? b : a), null);
}

function median(sorted: readonly number[]): number | null {
  const [low, high] = [sorted[(sorted.length - 1) >> 1], sorted[sorted.length >> 1]];
  return low === undefined || high === undefined ? null : (low + high) / 2;
}

function bestRows(driver: SqliteDriver): Map<string, BestRow> {
  const rows = driver
    .prepare<Stage & BestRow>(
      `SELECT ${STAGE}, battle_uid, score, damage_share_bp, turns FROM (
         SELECT *, row_number() OVER (PARTITION BY ${STAGE} ORDER BY ${BEST_FIRST}) AS place
         FROM cosmo_attempts WHERE ${SCORED}
       ) WHERE place = 1`,
    )
    .all();
  return new Map(rows.map((row) => [stageKey(row), row]));
}

/** By stage, the turns at which attempts were given up, ascending. */
function giveUpTurns(driver: SqliteDriver): Map<string, number[]> {
  const rows = driver
    .prepare<Stage & { turn: number }>(
      `SELECT ${STAGE}, COALESCE(retreat_turn, turns) AS turn FROM cosmo_attempts
       WHERE gave_up = 1 AND turn IS NOT NULL ORDER BY turn`,
    )
    .all();
  const turns = new Map<string, number[]>();
  for (const row of rows) turns.getOrInsertComputed(stageKey(row), () => []).push(row.turn);
  return turns;
}

/** By the boss that a record names, the one told last. At the same instant, an attempt's goes first. */
function latestRecords(driver: SqliteDriver): Map<string, CosmoSeenRecord> {
  type Row = RecordRow & Boss & { seen_at: string | null };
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
  for (const row of ofAttempts) {
    latest.set(bossKey(row), { ...recordOf(row), seenAt: row.seen_at, source: 'attempt' });
  }
  for (const row of ofInfos) {
    const seen = latest.get(bossKey(row));
    if (seen !== undefined && (row.seen_at ?? '') <= (seen.seenAt ?? '')) continue;
    latest.set(bossKey(row), { ...recordOf(row), seenAt: row.seen_at, source: 'info' });
  }
  return latest;
}

/** What the boss was in the latest attempt that told. */
function bossTemplate(driver: SqliteDriver, { mode, raid_group }: Boss): number | null {
  const attempts = driver
    .prepare<{ battle_uid: SqlInteger }>(
      `SELECT battle_uid FROM cosmo_attempts WHERE mode = ? AND raid_group IS ?
       ORDER BY ${ATTEMPT_ORDER_KEY} DESC`,
    )
    .all(mode, raid_group);
  for (const { battle_uid } of attempts) {
    const unit = driver
      .prepare<{ template_id: number }>(
        `SELECT template_id FROM cosmo_attempt_units
         WHERE battle_uid = ? AND side = 'B' AND boss = 1 AND template_id IS NOT NULL ORDER BY ordinal LIMIT 1`,
      )
      .get(battle_uid);
    if (unit !== undefined) return unit.template_id;
  }
  return null;
}
