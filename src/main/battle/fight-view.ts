// Shapes a fight for the page: its steps, its totals, and the names and pictures of everything in it.
import { type BattleLogRecord, summarizeLuck, type TeamName } from '@orvane/engine';
import { type BattleLogView, coded, type SideName, type UnitInfo } from '@orvane/shared';
import type { CatalogView } from '../catalog/view-types.ts';
import { unitsOn } from './boards.ts';
import { pveNotes } from './boss-fight-notes.ts';
import { breakSkillBlocks, sideBreakSkill, unknownBreakSkill } from './break-skills.ts';
import { describeBuffs, describeSkills } from './descriptions.ts';
import { summarizeFight } from './fight-summary.ts';
import { openingView, type SpeedOf } from './opening.ts';
import { bySide, type SideOf, sidesFor } from './sides.ts';
import { type AttemptEndFacts, type FightSteps, tellSteps } from './steps.ts';

const NAMELESS = { name: null, portrait: null };

export type SkillLevelOf = (templateId: number, skillId: number) => number | null;

export interface BattleLogContext {
  matchId: string;
  /** Absent or null: team A counts as the player's. */
  selfTeam?: TeamName | null;
  view: CatalogView;
  /** "opponent" when absent. */
  foe?: BattleLogView['foe'];
  /** The template of a unit that the fight's own list lacks. */
  templateOf?: (unitId: number) => number | null;
  /** Only of an attempt at a boss. */
  pveEnd?: AttemptEndFacts;
  skillLevelOf?: SkillLevelOf;
  speedOf?: SpeedOf;
}

export function buildBattleLogView(log: BattleLogRecord, context: BattleLogContext): BattleLogView {
  const { matchId, selfTeam = null, view, foe = 'opponent', pveEnd = null } = context;
  const sideOf = sidesFor(selfTeam);
  const buffPositive = (buffId: number) => view.buff(buffId)?.positive ?? null;
  const luck = summarizeLuck(log, { buffPositive });
  const blocks = breakSkillBlocks(log);
  const told = tellSteps(log, { view, sideOf, blocks, luck: luck.events, pveEnd });
  const { steps } = told;
  const templates = new Map(log.units.map(({ unitId, templateId }) => [unitId, templateId]));
  const skillLevel = (unitId: number, skillId: number) => {
    const templateId = templates.get(unitId) ?? null;
    return templateId === null ? null : (context.skillLevelOf?.(templateId, skillId) ?? null);
  };
  const breakSkills = bySide((side) => sideBreakSkill(log, side, sideOf, view));
  const { notes, issues } = log.mode === 'pve' ? pveNotes(log) : { notes: [], issues: log.issues };
  return {
    matchId,
    mode: log.mode,
    foe,
    defConstant: log.defConstant,
    notes,
    selfTeam,
    units: listUnits(log, told, sideOf, context),
    summary: summarizeFight(log, sideOf, buffPositive, luck, told.stepOf),
    opening: openingView(log, sideOf, context.speedOf ?? null),
    buffs: describeBuffs(steps, view),
    skills: describeSkills(steps, view, skillLevel),
    breakSkills,
    breakSkillsRead: bySide((side) =>
      breakSkills[side] ? 'read' : unknownBreakSkill(log, side, sideOf, blocks),
    ),
    steps,
    turns: log.result?.turns ?? steps.at(-1)?.turn ?? null,
    unexplainedHits: log.unexplainedHits,
    sharedHits: log.sharedHits,
    breakdownMismatches: log.breakdownMismatches,
    retargets: log.retargets,
    issues: [
      ...(log.isCut || told.isCut ? [coded('battlelog.issue.cut')] : []),
      ...issues.map((detail) => coded('battlelog.issue.engine', { detail })),
    ],
  };
}

/** The fight's own units, then those that only its boards show. */
function listUnits(
  log: BattleLogRecord,
  { steps, lateUnits }: FightSteps,
  sideOf: SideOf,
  { view, templateOf }: BattleLogContext,
): UnitInfo[] {
  // A fight and each of its waves start with full toughness.
  const maxToughness = new Map<number, number>();
  for (const { kind, board } of steps) {
    if (kind !== 'start') continue;
    for (const { unitId, toughness } of unitsOn(board)) maxToughness.set(unitId, toughness);
  }
  const unitInfo = (unitId: number, side: SideName, templateId: number | null): UnitInfo => {
    const { name, portrait } = templateId === null ? NAMELESS : view.unitRef(templateId);
    return { unitId, side, templateId, name, portrait, maxToughness: maxToughness.get(unitId) ?? 0 };
  };
  return [
    ...log.units.map(({ unitId, team, templateId }) => unitInfo(unitId, sideOf(team), templateId)),
    ...[...lateUnits].map(([unitId, side]) => unitInfo(unitId, side, templateOf?.(unitId) ?? null)),
  ];
}
