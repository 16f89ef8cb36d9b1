// Tells a fight step by step, each with the board as it stands after it.
import { PID_BATTLE_SELECT_SKILL_NOT } from '@orvane/capture';
import type {
  BattleAction,
  BattleLogRecord,
  Label,
  LuckEvent,
  ResultAction,
  SkillAction,
  TeamName,
  TeamSnapshot,
  TurnAction,
  UnitState,
} from '@orvane/engine';
import type { AttemptOutcome, BattleLogStep, Board, ChanceKind, SideName, StepEvent } from '@orvane/shared';
import type { CatalogView } from '../catalog/view-types.ts';
import { BoardTracker, unitsOn } from './boards.ts';
import { type BreakSkillBlocks, breakSkillInfo } from './break-skills.ts';
import { foldBuffEvents, foldHeals, foldHits, type RollContext } from './folds.ts';
import type { SideOf } from './sides.ts';

/** How an attempt at a boss ended. */
export interface AttemptEndFacts {
  outcome: AttemptOutcome;
  giveUpTurn: number | null;
  turns: number | null;
}

interface StepContext {
  view: CatalogView;
  sideOf: SideOf;
  blocks: BreakSkillBlocks;
  luck: readonly LuckEvent[];
  /** Stands in place of the fight's own result. */
  pveEnd: AttemptEndFacts | null;
}

export interface FightSteps {
  steps: BattleLogStep[];
  /** The index of the step that each action became. */
  stepOf: ReadonlyMap<string | null, number>;
  lateUnits: ReadonlyMap<number, SideName>;
  /** Whether the fight goes on after the last step. */
  isCut: boolean;
}

const WINNERS: ReadonlyMap<Label, TeamName> = new Map([
  ['AteamWin', 'Ateam'],
  ['BteamWin', 'Bteam'],
]);

/** Actions that change nothing a player could see. */
const SILENT_ACTIONS: ReadonlySet<string> = new Set(['WaveStart']);

/**
 * What the boards and events of all steps may list: as much as in a fight of 5,000 steps. Each shows the whole board, so
 * a few crafted packets could make the page a message of any length.
 */
const MAX_LISTED = 500_000;

/** A step names the kinds of its chances in this order, each once. */
const CHANCE_ORDER: readonly ChanceKind[] = [
  'breakSkill',
  'guard',
  'dual',
  'counter',
  'trigger',
  'crit',
  'graze',
  'evade',
  'resist',
];

export function tellSteps(log: BattleLogRecord, context: StepContext): FightSteps {
  const { pveEnd, luck } = context;
  const boards = new BoardTracker(log.units, context.sideOf, context.view);
  const steps: BattleLogStep[] = [];
  const stepOf = new Map<string | null, number>();
  const luckOf = Map.groupBy(luck, (event) => event.actionId);
  // If the game tells the result twice, the first one counts.
  const result = pveEnd ? undefined : log.actions.find((action) => action.kind === 'result');
  const shown = log.actions.filter((action) => {
    if (action.kind === 'result') return action === result;
    return action.kind !== 'other' || !SILENT_ACTIONS.has(action.type);
  });
  let turn: number | null = null;
  let listed = 0;
  for (const action of shown) {
    if (listed > MAX_LISTED) break;
    const { actionId } = action;
    const events = luckOf.get(actionId) ?? [];
    const chance = CHANCE_ORDER.filter((kind) => events.some((event) => event.kind === kind));
    if (action.kind === 'turn') turn = action.turn ?? (turn ?? 0) + 1;
    const board = boardAfter(action, boards);
    stepOf.set(actionId, steps.length);
    const event = eventOf(action, events, context);
    listed += listedIn(event) + listedOn(board);
    steps.push({ ...event, index: steps.length, turn, board, chance });
  }
  const isCut = steps.length < shown.length;
  if (pveEnd) {
    const { outcome, giveUpTurn, turns } = pveEnd;
    const { board } = boards;
    steps.push({ kind: 'end', outcome, giveUpTurn, turns, index: steps.length, turn, board, chance: [] });
  }
  return { steps, stepOf, lateUnits: boards.lateUnits, isCut };
}

/** How long the lists of an event are, with 1 for the event itself. */
function listedIn(event: StepEvent): number {
  return Object.values(event).reduce((sum, value) => sum + (Array.isArray(value) ? value.length : 0), 1);
}

/** The two sides, their units and what these carry. */
function listedOn(board: Board): number {
  return unitsOn(board).reduce((sum, { buffs, skills }) => sum + 1 + buffs.length + skills.length, 2);
}

function boardAfter(action: BattleAction, boards: BoardTracker): Board {
  switch (action.kind) {
    case 'result':
    case 'other':
      return boards.board;
    case 'unitDead':
      return boards.fall(action.unitId);
    case 'addDamage':
      // Each group of damage brings snapshots of its own. Only the last one of each team counts.
      return boards.advance([...new Map(action.after.map((shown) => [shown.team, shown])).values()]);
    default:
      return boards.advance(action.after);
  }
}

function eventOf(action: BattleAction, luck: readonly LuckEvent[], context: StepContext): StepEvent {
  switch (action.kind) {
    case 'spawn':
      return { kind: 'start' };
    case 'turn':
      return turnEvent(action);
    case 'skill':
      return action.breakSkill ? breakSkillEvent(action, context) : skillEvent(action, luck, context);
    case 'nova':
      return { kind: 'nova', unitId: action.unitId, level: action.level };
    case 'result':
      return resultEvent(action, context);
    case 'addDamage':
      return {
        kind: 'addedDamage',
        groups: action.groups.map(({ buffId, hits }) => ({ buffId, targets: foldHits(hits) })),
      };
    case 'unitDead':
      return { kind: 'unitDead', unitId: action.unitId };
    case 'other':
      return { kind: 'other', type: action.type };
  }
}

function turnEvent({ unitId, hits, heals, buffEvents, after }: TurnAction): StepEvent {
  const state = after.flatMap((board) => board.units).find((unit) => unit.unitId === unitId);
  return {
    kind: 'turn',
    unitId,
    extraTurn: state !== undefined && state.extraTurn !== null,
    targets: foldHits(hits),
    heals: foldHeals(heals),
    buffEvents: foldBuffEvents(buffEvents, true),
  };
}

function resultEvent({ winner, turns }: ResultAction, { sideOf }: StepContext): StepEvent {
  const team = WINNERS.get(winner);
  return { kind: 'result', winner: team ? sideOf(team) : null, winnerRaw: winner, turns };
}

// ---- Skills. ----

function breakSkillEvent(action: SkillAction, context: StepContext): StepEvent {
  const { actorUnitId, skillId } = action;
  const { view, sideOf, blocks } = context;
  const block = blocks.get(actorUnitId);
  // This action may not name its skill, though an earlier board does.
  const used = skillId ?? (block && block.skillId > 0 ? block.skillId : null);
  return {
    kind: 'breakSkill',
    side: sideOf(block?.team ?? null),
    unitId: actorUnitId,
    skillId,
    info: block && used !== null ? breakSkillInfo(used, actorUnitId, block.level, view) : null,
    ...effectsOf(action, statesOf(action.before), view),
  };
}

function skillEvent(action: SkillAction, luck: readonly LuckEvent[], { view }: StepContext): StepEvent {
  const { actorUnitId, attackType, skillSlot, skillId, targetUnitId, guard, declared } = action;
  const before = statesOf(action.before);
  const skill = skillId === null ? null : view.skill(skillId);
  return {
    kind: 'skill',
    actorUnitId,
    attackType,
    skillSlot,
    skillId,
    skillName: skill?.name ?? null,
    skillIcon: skill?.icon ?? null,
    targetUnitId,
    guard: guard && {
      ...guard,
      chance: luck.find((event) => event.kind === 'guard')?.chance ?? null,
      guardRate: before.get(guard.guardUnitId)?.chances?.guard ?? null,
      ignoreRate: before.get(actorUnitId)?.chances?.guardIgnore ?? null,
    },
    declared: declared && {
      // The server sends a notice of the other side's pick, but an answer to the player's own.
      relayed: declared.packetId === PID_BATTLE_SELECT_SKILL_NOT,
      targetUnitId: declared.targetUnitId,
      slot: declared.slot,
      result: declared.result,
      retargeted: declared.retargeted,
    },
    ...effectsOf(action, before, view),
  };
}

function effectsOf(action: SkillAction, before: RollContext['before'], view: CatalogView) {
  const hasFlag: RollContext['hasFlag'] = (buffId, flag) => view.buffHasFlag(buffId, flag);
  const rolled = { attackerUnitId: action.actorUnitId, before, hasFlag };
  return {
    targets: foldHits([...action.hits, ...action.extraHits], rolled),
    heals: foldHeals(action.heals),
    buffEvents: foldBuffEvents(action.buffEvents, false),
  };
}

/** The units on the boards by id. Where a unit is on several boards, its last state counts. */
function statesOf(snapshots: readonly TeamSnapshot[]): Map<number, UnitState> {
  return new Map(snapshots.flatMap(({ units }) => units.map((state) => [state.unitId, state] as const)));
}
