// Judges a boss attempt: how it ended, and whether its packets agree with each other.
import type { AttemptOutcome } from '@orvane/shared';
import { summarizeBattle } from '../battle/summary.ts';
import type { BattleLogRecord, UnitTotals } from '../battle/types.ts';
import type {
  EndEntry,
  EndFacts,
  PveChecks,
  PveGiveUp,
  PveLoad,
  PveStart,
  SpawnRosterEntry,
} from './types.ts';

/** The damage share of a full victory: shares are in units of 1/10000. */
const FULL_SHARE = 10000;
export const GIVE_UP = 'GiveUpBattle';
const TEAM_A_WIN = 'AteamWin';

/**
 * A null part leaves the checks that need it undecided, except that a null `giveUp` counts in C3
 * as a sign of its own.
 */
interface AttemptFacts {
  start: PveStart | null;
  loadRequestBattleId: number | null;
  load: PveLoad | null;
  giveUp: PveGiveUp | null;
  end: EndFacts | null;
  roster: SpawnRosterEntry[] | null;
  log: BattleLogRecord | null;
}

/**
 * The order of the tests counts, since one end can fit several: giving up goes first, and a passed
 * turn limit goes before a wiped team. With a limit of 30, an end at turn 31 is `turn-limit`, but
 * one at turn 30 is not. The length is tested because `every` is true for an empty team.
 */
export function pveOutcome(end: EndFacts | null, turnLimit: number | null): AttemptOutcome {
  if (end === null) return 'unknown';
  if (end.reason?.name === GIVE_UP) return 'gave-up';
  if (end.cleared) return 'cleared';
  if (end.turns !== null && turnLimit !== null && end.turns > turnLimit) return 'turn-limit';
  return end.teamA.length > 0 && end.teamA.every(({ down }) => down) ? 'wiped' : 'ended';
}

/**
 * Null means undecided; false means that values disagree or that one to be compared is missing.
 * Without an end only C2 can be decided, and without a log the C8 checks stay null.
 */
export function checkAttempt({
  start,
  loadRequestBattleId,
  load,
  giveUp,
  end,
  roster,
  log,
}: AttemptFacts): PveChecks {
  const exStage = start?.exStage ?? null;
  const checks: PveChecks = {
    C1: null,
    C2: load === null || exStage === null ? null : load.exEcho === exStage,
    C3: null,
    C4: null,
    C5: null,
    C6: null,
    C7: null,
    'C8-turns': null,
    'C8-hp': null,
    'C8-share': null,
  };
  if (end === null) return checks;

  const { battleId, turns, cleared, shareBp } = end;
  const raidGroup = start?.raidGroup ?? null;
  // The battle id holds the raid group above its last two digits: 1054402 / 100, rounded down, is
  // 10544.
  if (load !== null && loadRequestBattleId !== null && raidGroup !== null) {
    checks.C1 =
      battleId === loadRequestBattleId &&
      battleId === load.battleId &&
      Math.floor(battleId / 100) === raidGroup;
  }
  // The signs must be all true or all false, so their set has a single member.
  const signsOfGivingUp = [
    giveUp !== null,
    end.reason?.name === GIVE_UP,
    end.score === 0,
    end.record === null,
  ];
  checks.C3 = new Set(signsOfGivingUp).size === 1;
  const bosses = spawnEntries(end.teamB, roster && new Set(roster.map(({ battleUnitId }) => battleUnitId)));
  checks.C4 = isShare(
    shareBp,
    bosses.map(({ hpEnd, hpMax }) => ({ hpEnd: hpEnd ?? 0, maxHp: hpMax ?? 0 })),
  );
  checks.C5 = cleared === (end.winner?.name === TEAM_A_WIN) && cleared === (shareBp === FULL_SHARE);
  checks.C6 = turns !== null && turns === end.turnsEcho && (giveUp === null || giveUp.turn === turns);
  if (giveUp !== null) checks.C7 = end.teamBTurns !== null && end.teamBTurns === giveUp.teamBTurns;
  if (log === null) return checks;

  const units = new Map<number | null, UnitTotals>(
    summarizeBattle(log).units.map((unit) => [unit.unitId, unit]),
  );
  // Units that the log does not know are left out. If none remain, C8-hp is false, though `every`
  // alone would pass.
  const fought = [...end.teamA, ...end.teamB].filter(({ battleUnitId }) => units.has(battleUnitId));
  checks['C8-turns'] = turns !== null && turnsAgree(turns, load?.turnLimit ?? null, log);
  checks['C8-hp'] =
    fought.length > 0 && fought.every(({ battleUnitId, hpEnd }) => hpEnd === units.get(battleUnitId)!.hpEnd);
  checks['C8-share'] = isShare(
    shareBp,
    bosses.map(({ battleUnitId }) => units.get(battleUnitId)).filter((unit) => unit !== undefined),
  );
  return checks;
}

/** The entries of units that the battle's start listed, or all entries if it listed none of them. */
export function spawnEntries(
  entries: readonly EndEntry[],
  spawned: ReadonlySet<number> | null,
): readonly EndEntry[] {
  // With `spawned` null nothing is listed, so all entries are returned.
  const listed = entries.filter(
    ({ battleUnitId }) => battleUnitId !== null && spawned?.has(battleUnitId) === true,
  );
  return listed.length > 0 ? listed : entries;
}

/** The lost HP as a share of all HP, in 1/10000. */
export function share(lost: number, max: number): number | null {
  // Rounding down keeps 10000 for a full loss: 29999 of 30000 HP gives 9999.
  return max > 0 ? Math.floor((FULL_SHARE * lost) / max) : null;
}

/**
 * HP is summed before dividing, so big units weigh more: 1000 HP lost from a unit of 1000 beside
 * an unhurt one of 3000 is 2500. If the units have no HP at all, the result is false.
 */
function isShare(told: number | null, units: readonly { hpEnd: number; maxHp: number }[]): boolean {
  const max = units.reduce((sum, { maxHp }) => sum + maxHp, 0);
  const left = units.reduce((sum, { hpEnd }) => sum + hpEnd, 0);
  const taken = share(max - left, max);
  return taken !== null && taken === told;
}

/** When a fight ends at its turn limit, the server counts one more turn, for which no unit is selected. */
function turnsAgree(turns: number, limit: number | null, log: BattleLogRecord): boolean {
  // With a limit of 30, an end at turn 31 agrees with 30 or 31 selections, but an end at turn 30
  // needs exactly 30.
  const selected = log.actionCounts.get('SelectTurnUnit') ?? 0;
  const isPastLimit = limit !== null && turns > limit;
  return log.result?.turns === turns && (selected === turns || (isPastLimit && selected === turns - 1));
}
