// One line for each boss that was ever tried, with the best of every step and EX stage.
import type { SqliteDriver } from '@orvane/store';
import type { CosmoContext } from '../context.ts';
import type { CosmoBossLine, CosmoSeenRecord, CosmoStageLine } from '../types.ts';
import { ATTEMPT_ORDER_KEY, LAST_SEEN } from './order.ts';
import { type RecordRow, recordOf } from './records.ts';

interface Boss {
  line: CosmoBossLine;
  stages: Map<string, Stage>;
  /** The places of its attempts in time. */
  places: string[];
}

interface Stage {
  line: CosmoStageLine;
  bestPlace: string;
  giveUpTurns: number[];
}

/** The latest played first. */
export function bosses({ driver }: CosmoContext): CosmoBossLine[] {
  const found = readBosses(driver);
  const records = latestRecords(driver);
  return [...found]
    .map(([key, { line, stages, places }]) => ({
      ...line,
      bossTemplateId: bossTemplate(driver, places),
      record: records.get(key) ?? null,
      bests: [...stages.values()]
        .map((stage) => ({ ...stage.line, medianGiveUpTurn: median(stage.giveUpTurns) }))
        .sort((a, b) => ascending(a.step, b.step) || ascending(a.exStage, b.exStage)),
    }))
    .sort((a, b) => ascending(b.lastAt, a.lastAt) || ascending(a.raidGroup, b.raidGroup));
}

/** One pass over all attempts: reading them is what takes the time. */
function readBosses(driver: SqliteDriver): Map<string, Boss> {
  const found = new Map<string, Boss>();
  driver.visit(
    `SELECT count(visit(mode, raid_group, step, ex_stage, CAST(battle_uid AS TEXT), ${ATTEMPT_ORDER_KEY},
       ${LAST_SEEN}, status = 'complete', gave_up, cleared, score, damage_share_bp, turns, retreat_turn))
     FROM cosmo_attempts`,
    (
      mode: string,
      raidGroup: number | null,
      step: number | null,
      exStage: number | null,
      battleUid: string,
      began: string,
      lastAt: string | null,
      isComplete: 0 | 1,
      gaveUp: 0 | 1,
      cleared: 0 | 1 | null,
      score: number | null,
      damageShareBp: number | null,
      turns: number | null,
      retreatTurn: number | null,
    ) => {
      const boss = found.getOrInsertComputed(bossKey(mode, raidGroup), () => newBoss(mode, raidGroup));
      const stage = boss.stages.getOrInsertComputed(`${step} ${exStage}`, () => newStage(step, exStage));
      const place = began + battleUid.padStart(UID_DIGITS, '0');
      boss.places.push(place);
      addTo(boss.line, gaveUp, lastAt);
      addTo(stage.line, gaveUp, lastAt);
      boss.line.complete += isComplete;
      boss.line.cleared += cleared ?? 0;
      if (gaveUp === 1) {
        const turn = retreatTurn ?? turns;
        if (turn !== null) stage.giveUpTurns.push(turn);
      } else if (score !== null) {
        stage.line.scored += 1;
        const { best } = stage.line;
        if (best === null || score > best.score || (score === best.score && place < stage.bestPlace)) {
          stage.line.best = { battleUid, score, damageShareBp, turns };
          stage.bestPlace = place;
        }
        const { bestScore, bestExStage } = boss.line;
        if ((ascending(bestScore, score) || ascending(bestExStage, exStage)) < 0) {
          boss.line.bestScore = score;
          boss.line.bestExStage = exStage;
        }
      }
    },
  );
  return found;
}

/** Digits of the longest battle uid: with as many, uids sort as their numbers do. */
const UID_DIGITS = 19;

function addTo(line: CosmoBossLine | CosmoStageLine, gaveUp: 0 | 1, lastAt: string | null): void {
  line.attempts += 1;
  line.gaveUp += gaveUp;
  if (lastAt !== null && (line.lastAt === null || lastAt > line.lastAt)) line.lastAt = lastAt;
}

function newBoss(mode: string, raidGroup: number | null): Boss {
  const counts = { attempts: 0, complete: 0, gaveUp: 0, cleared: 0 };
  const nothing = { bestScore: null, bestExStage: null, lastAt: null, bossTemplateId: null, record: null };
  return { line: { mode, raidGroup, ...counts, ...nothing, bests: [] }, stages: new Map(), places: [] };
}

function newStage(step: number | null, exStage: number | null): Stage {
  const counts = { attempts: 0, scored: 0, gaveUp: 0 };
  return {
    line: { step, exStage, ...counts, best: null, medianGiveUpTurn: null, lastAt: null },
    bestPlace: '',
    giveUpTurns: [],
  };
}

function bossKey(mode: string, raidGroup: number | null): string {
  return `${mode} ${raidGroup}`;
}

/** An absent value comes before every other. */
function ascending<Value extends number | string>(a: Value | null, b: Value | null): number {
  if (a === b) return 0;
  return a === null || (b !== null && a < b) ? -1 : 1;
}

function median(values: readonly number[]): number | null {
  const sorted = values.toSorted((a, b) => a - b);
  const [low, high] = [sorted[(sorted.length - 1) >> 1], sorted[sorted.length >> 1]];
  return low === undefined || high === undefined ? null : (low + high) / 2;
}

/** By the boss that a record names, the one told last. At the same instant, an attempt's goes first. */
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
  for (const row of ofAttempts) {
    const record = { ...recordOf(row), seenAt: row.seen_at, source: 'attempt' } as const;
    latest.set(bossKey(row.mode, row.raid_group), record);
  }
  for (const row of ofInfos) {
    const key = bossKey(row.mode, row.raid_group);
    const seen = latest.get(key);
    if (seen !== undefined && ascending(seen.seenAt, row.seen_at) >= 0) continue;
    latest.set(key, { ...recordOf(row), seenAt: row.seen_at, source: 'info' });
  }
  return latest;
}

/** What the boss was in the latest of its attempts that told. */
function bossTemplate(driver: SqliteDriver, places: readonly string[]): number | null {
  const boss = driver.prepare<{ template_id: number }>(
    `SELECT template_id FROM cosmo_attempt_units
     WHERE battle_uid = ? AND side = 'B' AND boss = 1 AND template_id IS NOT NULL ORDER BY ordinal LIMIT 1`,
  );
  for (const place of places.toSorted().reverse()) {
    const unit = boss.get(BigInt(place.slice(-UID_DIGITS)));
    if (unit !== undefined) return unit.template_id;
  }
  return null;
}
