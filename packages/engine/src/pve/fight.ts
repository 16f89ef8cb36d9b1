// The totals of an attempt's fight. There are none unless all frames of the fight are there and can be read.
import { summarizeBattle } from '../battle/summary.ts';
import type { BattleLogRecord, HitRecord, UnitTotals } from '../battle/types.ts';
import type { TeamName } from '../types.ts';
import type { PveFight, PveFightUnit, PveSide } from './types.ts';

/** What can be missing in the frames of a fight. */
interface FightLacks {
  unfinished: boolean;
  truncated: boolean;
  gap: boolean;
}

/** For an attempt whose frames show no fight. */
export const NO_FIGHT: PveFight = {
  state: 'no-fight',
  partial: null,
  turns: null,
  unexplainedHits: 0,
  units: [],
  added: [],
};

export function pveFightOf(log: BattleLogRecord | null, why: FightLacks): PveFight {
  if (log === null) return NO_FIGHT;
  const partial = partialReason(log, why);
  if (partial !== null) return { ...NO_FIGHT, state: 'partial', partial };

  const summary = summarizeBattle(log);
  const received = receivedDamage(log);
  return {
    state: 'summarised',
    partial: null,
    turns: log.result?.turns ?? null,
    unexplainedHits: log.unexplainedHits,
    units: summary.units.flatMap((totals) => {
      const side = sideOf(totals.team);
      return side === null ? [] : [fightUnit(side, totals, received.get(totals.unitId) ?? 0)];
    }),
    added: (summary.addedDamage ?? []).map(({ team, buffId, damage, effective, overkill, hits }) => ({
      side: sideOf(team),
      buffId,
      damage,
      effective,
      overkill,
      hits,
    })),
  };
}

function partialReason(
  { undecodable }: BattleLogRecord,
  { truncated, gap, unfinished }: FightLacks,
): PveFight['partial'] {
  if (undecodable.length > 0) return 'undecodable';
  if (truncated) return 'truncated';
  if (gap) return 'gap';
  return unfinished ? 'unfinished' : null;
}

function sideOf(team: TeamName | null): PveSide | null {
  if (team === null) return null;
  return team === 'Ateam' ? 'A' : 'B';
}

/** All damage aimed at each unit. The totals' `taken` is only the HP that it cost. */
function receivedDamage({ actions }: BattleLogRecord): Map<number, number> {
  const received = new Map<number, number>();
  const credit = (unitId: number, damage: number) =>
    received.set(unitId, (received.get(unitId) ?? 0) + damage);
  const take = ({ targetUnitId, damage, shared }: HitRecord) => {
    credit(targetUnitId, damage);
    if (shared !== null && shared.unitId !== null) credit(shared.unitId, shared.amount);
  };
  for (const action of actions) {
    // A skill's second hit list is left out: there, a boss hits itself.
    if (action.kind === 'skill' || action.kind === 'turn') action.hits.forEach(take);
    else if (action.kind === 'addDamage') for (const { hits } of action.groups) hits.forEach(take);
  }
  return received;
}

function fightUnit(side: PveSide, totals: UnitTotals, received: number): PveFightUnit {
  // An attempt's record has neither the team nor the three counts of effects.
  const {
    unitId: battleUnitId,
    team,
    biggestHit,
    debuffsLanded,
    debuffsResisted,
    buffsGiven,
    ...figures
  } = totals;
  return {
    ...figures,
    side,
    battleUnitId,
    biggestHit: biggestHit?.damage ?? null,
    biggestTarget: biggestHit?.targetUnitId ?? null,
    biggestSkillId: biggestHit?.skillId ?? null,
    biggestTurn: biggestHit?.turn ?? null,
    received,
  };
}
