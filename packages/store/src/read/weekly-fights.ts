// Sums fights up week by week. The sums of a past week are kept, as its fights seldom change any more.
import { createHash } from 'node:crypto';
import type { FightStatsRow } from '../../types.ts';
import type { StoreContext } from '../context.ts';
import type { SqliteDriver } from '../driver.ts';
import { getSetting, setSetting } from '../settings.ts';
import { countedMatches, TEAM_SQL } from './counted-matches.ts';
import {
  type AddUnit,
  mergedTallies,
  readTallies,
  type TeamTallies,
  tallyFights,
  writeTallies,
} from './fight-tallies.ts';
import { untilChanged } from './unchanged.ts';

/** Raise it with every change to what is summed up: older sums are then worked out anew. */
const REVISION = 1;

/** Fewer fights are read as quickly as their sums. */
const WORTH_KEEPING = 100;

interface FightWeek {
  week: string | null;
  fights: number;
  /** Another one as soon as the week has other fights, or one of them was read anew or seen from the other side. */
  stamp: string;
}

/** Sums up the fights of one week, or of all with null. */
export function tallyWeeks(context: StoreContext, weekOf: string | null): TeamTallies {
  const weeks = untilChanged(context.driver, 'fight weeks', () => fightWeeks(context.driver));
  const newest = weeks.reduce((latest, { week }) => (week !== null && week > latest ? week : latest), '');
  const fresh: [FightWeek, TeamTallies][] = [];
  const sums = weeks
    .filter(({ week }) => weekOf === null || week === weekOf)
    .map((week) => {
      const isKept = week.week !== null && week.week !== newest && week.fights >= WORTH_KEEPING;
      const kept = isKept ? keptSums(context, week) : null;
      if (kept) return kept;
      const tallies = sumUp(context.driver, week.week);
      if (isKept) fresh.push([week, tallies]);
      return tallies;
    });
  if (fresh.length > 0) keepSums(context, fresh);
  return [mergedTallies(sums.map(([self]) => self)), mergedTallies(sums.map(([, opponent]) => opponent))];
}

// ---- What is kept. ----

const settingOf = ({ week }: FightWeek) => `fight_sums.${week}`;

function keptSums(context: StoreContext, week: FightWeek): TeamTallies | null {
  const kept = getSetting(context, settingOf(week));
  return kept?.startsWith(week.stamp) ? readTallies(kept.slice(week.stamp.length)) : null;
}

function keepSums(context: StoreContext, sums: readonly [FightWeek, TeamTallies][]): void {
  const texts = sums.map(([week, tallies]) => [settingOf(week), week.stamp + writeTallies(tallies)] as const);
  try {
    context.driver.transaction(() => {
      for (const [key, text] of texts) setSetting(context, key, text);
    });
  } catch {
    // A locked database or a full disk takes nothing from the answer. The sums are written with the next one that is worked out.
  }
}

// ---- The fights themselves. ----

function fightWeeks(driver: SqliteDriver): FightWeek[] {
  const { weeks } = countedMatches(driver);
  const found = new Map<string | null, { fights: number; text: string }>();
  driver.visit(
    `SELECT count(visit(self, self_team || match_id || summarised_at))
     FROM counted CROSS JOIN match_fight_state USING (match_id)
     WHERE self IS NOT NULL AND state = 'summarised'`,
    (team: number, fight: string) => {
      const week = found.getOrInsertComputed(weeks[team >> 1]!, () => ({ fights: 0, text: '' }));
      week.fights++;
      week.text += fight;
    },
  );
  return Array.from(found, ([week, { fights, text }]) => ({
    week,
    fights,
    stamp: createHash('sha256').update(`${REVISION} ${text}`).digest('hex'),
  }));
}

function sumUp(driver: SqliteDriver, week: string | null): TeamTallies {
  return tallyFights(
    (add) => addFights(driver, week, add),
    (rows) => biggestHits(driver, rows),
  );
}

function addFights(driver: SqliteDriver, week: string | null, add: AddUnit): void {
  driver.visit(
    `SELECT count(visit(match_fight_units.rowid, ${TEAM_SQL}, template_id, damage, effective, taken, healing_given,
       unknown_heals_given, turns, kills, falls, hits, crits, biggest_hit))
     FROM matches CROSS JOIN counted USING (match_id) CROSS JOIN match_fight_units USING (match_id)
     WHERE week_of IS ?`,
    add,
    week,
  );
}

function biggestHits(driver: SqliteDriver, rows: readonly number[]): FightStatsRow['biggestHit'][] {
  return driver
    .prepare<NonNullable<FightStatsRow['biggestHit']>>(
      `SELECT biggest_hit AS damage, CAST(match_id AS TEXT) AS matchId,
         (SELECT template_id FROM match_fight_units AS target
          WHERE target.match_id = hitter.match_id AND target.battle_unit_id = hitter.biggest_target
          ORDER BY rowid LIMIT 1) AS targetTemplateId,
         biggest_skill_id AS skillId
       FROM json_each(?) AS wanted CROSS JOIN match_fight_units AS hitter ON hitter.rowid = wanted.value
       ORDER BY wanted.key`,
    )
    .all(JSON.stringify(rows))
    .map((hit) => ({ ...hit }));
}
