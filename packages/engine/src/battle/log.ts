// Reads a fight from its battle frames: every action in order, and a list of what did not add up.
import type { ProtocolSchema } from '@orvane/capture';
import { addIssue } from '../decoded-values.ts';
import { MAX_FIGHT_HITS } from '../fight-limits.ts';
import { nonFiniteWarning } from '../match/readers.ts';
import { type Reading, readAction, readNova, typeOf } from './actions.ts';
import { boardsOf } from './boards.ts';
import { PVE_DEF_CONSTANT, PVP_DEF_CONSTANT, TEAMS } from './constants.ts';
import { comparePlaces, type FramePlace } from './frames.ts';
import { hitCounters, type Tally } from './hits.ts';
import { collectPackets, type FightPackets, type Remarks } from './packets.ts';
import { placeSelections } from './selections.ts';
import { addIssueOn, chanceReader, labeller } from './snapshots.ts';
import type { BattleAction, BattleFrame, BattleLogRecord, BattleMode, TeamBreakSkill } from './types.ts';

export function buildBattleLog(
  frames: readonly BattleFrame[],
  schema: ProtocolSchema,
  options: { mode?: BattleMode } = {},
): BattleLogRecord | null {
  const mode = options.mode ?? 'pvp';
  const issues: string[] = [];
  const remarks: Remarks = {
    label: labeller(issues),
    issues,
    undecodable: [],
    nonFinite: { nonFiniteFloats: 0 },
  };
  const packets = collectPackets(frames, schema, remarks);
  // A Nova Force use alone is no fight: there must be actions, or packets that may have held some.
  if (packets.actions.length === 0 && remarks.undecodable.length === 0) return null;

  const reading: Reading = {
    ...remarks,
    mode,
    schema,
    chances: chanceReader(schema, issues),
    issueTopics: new Map(),
    tracked: new Map(),
    counters: hitCounters(),
    defConstant: mode === 'pve' ? PVE_DEF_CONSTANT : PVP_DEF_CONSTANT,
    breakSkillActors: new Map(),
    fighters: new Set(),
    spawned: false,
    secondHitLists: 0,
    hits: 0,
  };
  const { actions, places, actionCounts } = readActions(packets, reading);
  reportConnections(packets, reading);
  const selections = placeSelections(packets.selections, actions, places, issues);
  const retargets = actions.filter((action) => action.kind === 'skill' && action.declared?.retargeted).length;
  reportTotals(reading, retargets);

  const result = actions.find((action) => action.kind === 'result');
  return {
    mode,
    defConstant: reading.defConstant,
    units: actions.findLast((action) => action.kind === 'spawn')?.units ?? [],
    breakSkills: teamBreakSkills(actions),
    actions,
    result: result === undefined ? null : { winner: result.winner, turns: result.turns },
    unexplainedHits: reading.counters.unexplained,
    sharedHits: reading.counters.shared,
    breakdownMismatches: reading.counters.mismatches,
    selections,
    retargets,
    actionCounts,
    isCut: packets.isCut || reading.hits > MAX_FIGHT_HITS,
    undecodable: reading.undecodable,
    issues,
    issueTopics: reading.issueTopics,
  };
}

interface ReadActions {
  actions: BattleAction[];
  places: Map<BattleAction, FramePlace>;
  actionCounts: Map<string, number>;
}

/**
 * Reads the actions in the order of their ids. Nova Force uses have no id: their place in the capture tells where they
 * belong.
 */
function readActions(packets: FightPackets, reading: Reading): ReadActions {
  const actionCounts = new Map<string, number>();
  const count = (type: string) => actionCounts.set(type, (actionCounts.get(type) ?? 0) + 1);
  const places = new Map<BattleAction, FramePlace>();
  const numbered: BattleAction[] = [];
  for (const kept of packets.actions.sort((a, b) => (a.id < b.id ? -1 : 1))) {
    const type = typeOf(kept);
    count(type);
    const action = readAction(kept, type, reading);
    places.set(action, kept.place);
    numbered.push(action);
  }
  const actions: BattleAction[] = [];
  let passed = 0;
  for (const use of packets.novas.sort((a, b) => comparePlaces(a.place, b.place))) {
    count('UseNovaForce');
    // A use stands before the first action that was captured after it.
    while (passed < numbered.length && comparePlaces(places.get(numbered[passed]!)!, use.place) <= 0) {
      actions.push(numbered[passed++]!);
    }
    actions.push(readNova(use, reading));
  }
  return { actions: [...actions, ...numbered.slice(passed)], places, actionCounts };
}

/** Each team's Break Skill: the first one that a spawn's boards show, or else the first one on any board. */
function teamBreakSkills(actions: readonly BattleAction[]): TeamBreakSkill[] {
  const spawns = actions.filter((action) => action.kind === 'spawn');
  const boards = [...spawns, ...actions].flatMap(boardsOf);
  return TEAMS.flatMap((team) => {
    const block = boards.find((board) => board.team === team && board.breakSkill)?.breakSkill;
    if (!block) return [];
    const { unitId, templateId, skillId, level } = block;
    return [{ team, unitId, templateId, skillId, level }];
  });
}

// ---- What did not add up. ----

function counted(count: number, noun: string): string {
  return `${count} ${noun}${count === 1 ? '' : 's'}`;
}

function reportConnections({ serverFlows, leftOut }: FightPackets, reading: Reading): void {
  if (serverFlows.size > 1) {
    addIssueOn(
      'several-connections',
      `Battle packets came on ${serverFlows.size} server connections (a reconnect, or packets of another fight): the actions are merged by action id, each skill selection is placed against the frames of its own connection, and each Nova Force use by capture time`,
      reading,
    );
  }
  if (leftOut > 0) {
    addIssue(
      reading.issues,
      `${counted(leftOut, 'battle frame')} on the lobby connection (a battle outside ranked play) left out: the frames hold a ranked start, and that battle is not its fight`,
    );
  }
}

function reportTotals(reading: Reading, retargets: number): void {
  const { issues, counters, defConstant, secondHitLists } = reading;
  const { nonFiniteFloats } = reading.nonFinite;
  const rule =
    reading.mode === 'pve' ? 'the rule of every Cosmo Gate hit on record' : 'the rule of every ranked hit';
  const reportTally = ({ count, first }: Tally, what: string) => {
    if (count > 0) addIssue(issues, `${counted(count, 'hit')} carried ${what} (first: ${first})`);
  };
  if (retargets > 0) {
    addIssue(
      issues,
      `${counted(retargets, 'skill')} resolved on a unit other than the one picked, with no Preemptive Guard to explain it`,
    );
  }
  if (secondHitLists > 0) {
    addIssueOn(
      'second-hit-list',
      `${counted(secondHitLists, 'skill')} carried records in the second hit list (f6), which no ranked capture has shown: they are read as landing inside the skill, before its SKILL_END board, the order Cosmo Gate's end HP agrees with (an enemy's self-hit)`,
      reading,
    );
  }
  reportTally(
    counters.defRatioOff,
    `a DEF ratio that is not DEF / (DEF + ${defConstant}), ${rule}; their breakdown carries the K the ratio gives, where it gives one`,
  );
  reportTally(
    counters.defReductionOff,
    `a DEF reduction that is not the ratio less the ratio times the penetration, ${rule}`,
  );
  reportTally(
    counters.nonFiniteContexts,
    'a NaN or infinite term in the combat context: their damage breakdown is not in the log, nor the damage roll where f61 is the term',
  );
  if (nonFiniteFloats > 0) addIssue(issues, nonFiniteWarning(nonFiniteFloats));
}
