// Records how reading a match's fight went, and what every unit did in it.
import { TEAMS } from '@orvane/engine';
import type { FightOutcome, FightSummaryInput, FightUnitTotals, TeamOpening } from '../types.ts';
import type { StoreContext } from './context.ts';
import type { SqlInteger } from './driver.ts';
import { StoreError } from './errors.ts';
import { requireId } from './ids.ts';
import { type Columns, insertRow } from './insert-row.ts';

/**
 * Checked at run time as well, since the type alone cannot stop a wrong text from reaching the
 * table.
 */
const OUTCOMES: readonly FightOutcome[] = ['summarised', 'no-evidence', 'no-fight', 'unreadable'];

/** Replaces what was stored of the match's fight. */
export function recordFight(context: StoreContext, input: FightSummaryInput): void {
  const { driver, now } = context;
  const { state, revision = null, detail = null, schemaVersion = null } = input;
  const matchId = requireId(input.matchId);
  if (!OUTCOMES.includes(state)) throw new StoreError(`unknown fight state ${state}`);
  // Units passed with any other state are dropped without an error. An empty list is accepted for
  // a summarised fight, a missing one is not.
  const units = state === 'summarised' ? input.units : [];
  if (!units) throw new StoreError('a summarised fight needs its units');
  if (revision !== null) checkRevision(revision);
  const opening = state === 'summarised' && input.opening ? checkedOpening(input.opening) : null;

  // The old rows go and the new ones come in one transaction. A bad count in a late unit throws
  // after the deletes, and the rollback then brings the earlier fight back.
  driver.transaction(() => {
    if (!driver.prepare('SELECT 1 FROM matches WHERE match_id = ?').get(matchId)) {
      throw new StoreError(`no match ${input.matchId} to record a fight for`);
    }
    // Both tables are cleared whatever the new state is, so a fight that turns from summarised to
    // unreadable keeps no units.
    driver.prepare('DELETE FROM match_fight_units WHERE match_id = ?').run(matchId);
    driver.prepare('DELETE FROM match_fight_state WHERE match_id = ?').run(matchId);
    // A count that was left out becomes null here, because countOrNull lets only null through.
    // Both revisions start out equal, and markFightChecked later moves checked_revision alone.
    // Without an opening, all three of its columns are null, so a flipped value of 0 means that an
    // opening is known.
    insertRow(driver, 'match_fight_state', {
      match_id: matchId,
      state,
      turns: countOrNull(input.turns ?? null, 'turns'),
      unexplained_hits: countOrNull(input.unexplainedHits ?? null, 'unexplainedHits'),
      shared_hits: countOrNull(input.sharedHits ?? null, 'sharedHits'),
      detail,
      summarised_at: now(),
      revision,
      checked_revision: revision,
      opening_turn_one_team: opening?.turnOneTeam ?? null,
      opening_ateam_chance: opening?.ateamChance ?? null,
      opening_flipped: opening && (opening.flipped ? 1 : 0),
      schema_version: schemaVersion,
    });
    for (const unit of units) insertRow(driver, 'match_fight_units', unitColumns(matchId, unit));
  });
}

/**
 * Builds the row of one unit and throws at the first value that cannot be stored. It runs inside
 * the transaction of recordFight, between the inserts. Without a biggest hit, its four columns are
 * all null.
 */
function unitColumns(matchId: bigint, unit: FightUnitTotals): Columns {
  if (!TEAMS.includes(unit.side)) throw new StoreError(`unknown side ${unit.side}`);
  const { biggestHit } = unit;
  // The field name serves both to read the value and to name it in the error, so the two cannot
  // drift apart.
  const required = (name: keyof FightUnitTotals) => count(unit[name], name);
  // Null stays null and is not turned into 0, which keeps an unknown number apart from a counted
  // zero. An undefined value is refused.
  const optional = (name: keyof FightUnitTotals) => countOrNull(unit[name], name);
  return {
    match_id: matchId,
    side: unit.side,
    battle_unit_id: required('battleUnitId'),
    template_id: unit.templateId,
    turns: required('turns'),
    skills: required('skills'),
    reactions: required('reactions'),
    nova_bursts: required('novaBursts'),
    damage: required('damage'),
    effective: required('effective'),
    overkill: required('overkill'),
    dot_damage: required('dotDamage'),
    hits: required('hits'),
    crits: required('crits'),
    grazes: required('grazes'),
    biggest_hit: biggestHit && count(biggestHit.damage, 'biggestHit.damage'),
    biggest_target: biggestHit?.targetUnitId ?? null,
    biggest_skill_id: biggestHit?.skillId ?? null,
    biggest_turn: biggestHit?.turn ?? null,
    taken: required('taken'),
    absorbed: required('absorbed'),
    healing_given: required('healingGiven'),
    healing_received: required('healingReceived'),
    unknown_heals_given: optional('unknownHealsGiven'),
    unknown_heals_received: optional('unknownHealsReceived'),
    kills: required('kills'),
    debuffs_landed: optional('debuffsLanded'),
    debuffs_resisted: optional('debuffsResisted'),
    buffs_given: optional('buffsGiven'),
    falls: optional('falls'),
    fell_on_turn: unit.fellOnTurn,
    down: unit.down ? 1 : 0,
    hp_start: required('hpStart'),
    hp_end: required('hpEnd'),
    max_hp: required('maxHp'),
  };
}

function checkedOpening(opening: TeamOpening): TeamOpening {
  const { turnOneTeam, ateamChance } = opening;
  if (!TEAMS.includes(turnOneTeam)) throw new StoreError(`unknown opening team ${turnOneTeam}`);
  // Written as what is accepted, so that NaN, which fails both comparisons, ends in the error. 0
  // and 1 themselves are allowed.
  if (ateamChance >= 0 && ateamChance <= 1) return opening;
  throw new StoreError('opening.ateamChance must be between 0 and 1');
}

/**
 * Fails for a count that a number cannot hold exactly. Forged packets can add up to one, and the statistics could then
 * read no fight at all.
 */
function count(value: unknown, field: string): number {
  // Refuses 1.5, -1, NaN, texts and anything from 2 ** 53 upwards.
  if (Number.isSafeInteger(value) && (value as number) >= 0) return value as number;
  throw new StoreError(`${field} must be a non-negative integer`);
}

/**
 * Only null passes unchecked; undefined goes on to count and throws there.
 */
function countOrNull(value: unknown, field: string): number | null {
  return value === null ? null : count(value, field);
}

/**
 * Revisions start at 1, so 0 is refused too.
 */
export function checkRevision(revision: number): void {
  if (!Number.isSafeInteger(revision) || revision < 1) {
    throw new StoreError('revision must be a positive integer');
  }
}

/** Notes that the stored fight is still right at a newer revision; false when no fight is stored. */
export function markFightChecked(
  { driver }: StoreContext,
  matchId: string | SqlInteger,
  revision: number,
): boolean {
  const id = requireId(matchId);
  checkRevision(revision);
  // Leaves revision and summarised_at as they are. The stamps in weekly-fights.ts are built from
  // summarised_at, so a mere check does not make kept sums out of date.
  const { changes } = driver
    .prepare('UPDATE match_fight_state SET checked_revision = ? WHERE match_id = ?')
    .run(revision, id);
  // SQLite counts the rows that the WHERE clause matched, even if the value was the same, so
  // repeating a check still gives true.
  return changes > 0;
}
