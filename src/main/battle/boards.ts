// Follows the board of a fight: how both sides stand after each of its actions.
import type { BattleUnit, BreakSkillBlock, BuffState, TeamSnapshot, UnitState } from '@orvane/engine';
import type {
  Board,
  BoardChances,
  BreakSkillBoard,
  BuffFold,
  SideName,
  TeamBoard,
  UnitBoard,
} from '@orvane/shared';
import type { CatalogView } from '../catalog/view-types.ts';
import { bySide, type SideOf } from './sides.ts';

/** The state of a dead unit. Should the game rename it, a unit with 0 HP still counts as dead. */
const DEAD = 'NUPS_DIE';

/** Follows the board from one action to the next. Each board is a new object; none is changed afterwards. */
export class BoardTracker {
  board: Board;
  /** The units that only boards show, with their sides, in the order in which they were first seen. */
  readonly lateUnits = new Map<number, SideName>();
  readonly #listed: ReadonlySet<number>;
  readonly #sideOf: SideOf;
  readonly #view: CatalogView;

  constructor(units: readonly BattleUnit[], sideOf: SideOf, view: CatalogView) {
    this.#listed = new Set(units.map(({ unitId }) => unitId));
    this.#sideOf = sideOf;
    this.#view = view;
    this.board = bySide((side) => firstBoard(units.filter(({ team }) => sideOf(team) === side)));
  }

  advance(snapshots: readonly TeamSnapshot[]): Board {
    for (const { team, units } of snapshots) {
      for (const { unitId } of units) {
        if (!this.#listed.has(unitId)) this.lateUnits.getOrInsert(unitId, this.#sideOf(team));
      }
    }
    return this.#show((side) => {
      const snapshot = snapshots.find(({ team }) => this.#sideOf(team) === side);
      return teamBoard(snapshot, this.board[side], this.#view);
    });
  }

  /** Marks a unit as dead whose death no snapshot shows. The team's HP stay as they were last told. */
  fall(unitId: number): Board {
    return this.#show((side) => {
      const team = this.board[side];
      const falls = (unit: UnitBoard) => unit.unitId === unitId && unit.alive;
      if (!team.units.some(falls)) return team;
      return { ...team, units: team.units.map((unit) => (falls(unit) ? fallen(unit) : unit)) };
    });
  }

  #show(teamOf: (side: SideName) => TeamBoard): Board {
    this.board = bySide(teamOf);
    return this.board;
  }
}

export function unitsOn({ self, opponent }: Board): UnitBoard[] {
  return [...self.units, ...opponent.units];
}

function firstBoard(units: readonly BattleUnit[]): TeamBoard {
  return {
    hp: 0,
    maxHp: 0,
    novaForce: 0,
    units: units.map(({ unitId, maxHp }) => ({
      unitId,
      alive: true,
      hp: maxHp,
      maxHp,
      barrier: 0,
      gauge: 0,
      gaugeRank: 0,
      toughness: 0,
      novaLevel: 0,
      skills: [],
      buffs: [],
      chances: null,
      extraTurn: false,
    })),
    breakSkill: null,
  };
}

/** A unit that the snapshot no longer lists has fallen. Team HP of "0 of 1" mean that the game does not tell them. */
function teamBoard(snapshot: TeamSnapshot | undefined, previous: TeamBoard, view: CatalogView): TeamBoard {
  if (snapshot === undefined) return previous;
  const { teamHp, teamMaxHp, novaForce, breakSkill } = snapshot;
  const states = new Map(snapshot.units.map((state) => [state.unitId, state]));
  const units = previous.units.map((unit) => {
    const state = states.get(unit.unitId);
    states.delete(unit.unitId);
    return state ? unitBoard(state) : fallen(unit);
  });
  for (const state of states.values()) units.push(unitBoard(state));
  return {
    hp: teamHp > 0 ? teamHp : units.reduce((sum, { hp }) => sum + hp, 0),
    maxHp: teamMaxHp > 1 ? teamMaxHp : units.reduce((sum, { maxHp }) => sum + maxHp, 0),
    novaForce,
    units,
    breakSkill: breakSkill ? breakSkillBoard(breakSkill, view) : previous.breakSkill,
  };
}

function unitBoard(state: UnitState): UnitBoard {
  const { unitId, hp, maxHp, barrier, gaugeRank, toughness, novaLevel, chances } = state;
  return {
    unitId,
    alive: hp > 0 && state.playState !== DEAD,
    hp,
    maxHp,
    barrier,
    gauge: state.actionGauge,
    gaugeRank,
    toughness,
    novaLevel,
    skills: state.skillIds.flatMap((skillId, slot) =>
      skillId > 0 ? [{ slot, skillId, cooldown: state.skillCooldowns[slot] ?? 0 }] : [],
    ),
    buffs: foldBuffs(state.buffs),
    chances: chances && shownChances(chances),
    extraTurn: state.extraTurn !== null,
  };
}

/** Leaves out the absolute resistance, which is the same for all SR and SSR Champions. */
function shownChances({ absoluteResist: _, ...shown }: NonNullable<UnitState['chances']>): BoardChances {
  return shown;
}

function fallen(unit: UnitBoard): UnitBoard {
  return { ...unit, alive: false, hp: 0, barrier: 0, gauge: 0, gaugeRank: 0, buffs: [], extraTurn: false };
}

/** One entry for each buff id; caster and turn are those of the buff applied last. */
export function foldBuffs(buffs: readonly BuffState[]): BuffFold[] {
  const folds = new Map<number, BuffFold>();
  for (const { buffId, turnsLeft, level, barrier, casterUnitId, appliedTurn } of buffs) {
    const first = { buffId, count: 0, turnsLeft, level, barrier: 0, casterUnitId, appliedTurn };
    const fold = folds.getOrInsert(buffId, first);
    fold.count += 1;
    fold.turnsLeft = Math.max(fold.turnsLeft, turnsLeft);
    fold.level = Math.max(fold.level, level);
    fold.barrier += barrier;
    if (appliedTurn > fold.appliedTurn) Object.assign(fold, { casterUnitId, appliedTurn });
  }
  return [...folds.values()];
}

function breakSkillBoard(block: BreakSkillBlock, view: CatalogView): BreakSkillBoard {
  const { unitId, skillId, points, cooldown, uses, domainId, domainTurns } = block;
  const isOpen = domainId > 0 && domainTurns > 0;
  const domain = isOpen ? { id: domainId, name: domainName(domainId, view), turnsLeft: domainTurns } : null;
  return { unitId, skillId, points, cooldown, uses, domain };
}

/** A domain has the same id as the Break Skill that opens it. A domain with any other id has no name here. */
function domainName(domainId: number, view: CatalogView): string | null {
  const domain = view.breakSkill(domainId)?.domain;
  return domain?.id === domainId ? domain.name : null;
}
