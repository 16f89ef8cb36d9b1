// Finds the skill that each of the players' skill selections led to.
import { firstPast } from '@orvane/base';
import {
  at,
  type Decoded,
  orderedValues,
  PID_BATTLE_SELECT_SKILL_ACK,
  PID_BATTLE_SELECT_SKILL_NOT,
  PID_BATTLE_SELECT_SKILL_REQ,
  type ProtocolSchema,
} from '@orvane/capture';
import { addIssue } from '../decoded-values.ts';
import { comparePlaces, type FramePlace, placeKey } from './frames.ts';
import { type Labeller, numberOf } from './snapshots.ts';
import type { BattleAction, Label, SkillAction, SkillSelection } from './types.ts';

/** The result of an accepted selection. */
const RESULT_OK = 'NEC_OK';

export interface RawSelection {
  packetId: number;
  place: FramePlace;
  targetUnitId: number | null;
  slot: Label;
  result: Label;
}

/** A frame with actions, and the skill among them that a player chose. */
interface ActionFrame {
  flow: string;
  sequence: bigint;
  skill: SkillAction | undefined;
}

export function readSelection(
  packetId: number,
  place: FramePlace,
  record: Decoded,
  schema: ProtocolSchema,
  label: Labeller,
): RawSelection {
  const fields = orderedValues(record, schema);
  const acknowledged = packetId === PID_BATTLE_SELECT_SKILL_ACK;
  const first = acknowledged ? 1 : 0;
  const target = numberOf(at(fields, first));
  return {
    packetId,
    place,
    targetUnitId: target > 0 ? target : null,
    slot: label(at(fields, first + 1), 'skill slot'),
    result: acknowledged ? label(at(fields, 0), '610 result') : null,
  };
}

/** The unit that the player picked as target, even if another unit stepped in to guard it. */
function pickedOf(skill: SkillAction): number | null {
  return skill.guard?.pickedUnitId ?? skill.targetUnitId;
}

/** Sets `declared` on each skill that a player chose, and returns all selections, each with the id of its skill. */
export function placeSelections(
  selections: readonly RawSelection[],
  actions: readonly BattleAction[],
  places: ReadonlyMap<BattleAction, FramePlace>,
  issues: string[],
): SkillSelection[] {
  const flows = actionFrames(actions, places);
  const skills = new Map<RawSelection, SkillAction>();
  /** The last selection before each skill. Earlier ones do not count. */
  const latest = new Map<SkillAction, RawSelection>();
  // A request only tells what the client asked for. What counts is the server's answer.
  const byPlace = selections
    .filter((selection) => selection.packetId !== PID_BATTLE_SELECT_SKILL_REQ)
    .sort((a, b) => comparePlaces(a.place, b.place));
  for (const selection of byPlace) {
    const { flow, sequence } = selection.place;
    const skill = firstAfter(flows.get(flow) ?? [], sequence)?.skill;
    if (skill === undefined) continue;
    skills.set(selection, skill);
    latest.set(skill, selection);
  }
  for (const [skill, selection] of latest) declare(skill, selection, issues);
  return selections
    .toSorted((a, b) => a.packetId - b.packetId || comparePlaces(a.place, b.place))
    .map((selection) => ({
      packetId: selection.packetId,
      frameSequence: String(selection.place.sequence),
      targetUnitId: selection.targetUnitId,
      slot: selection.slot,
      result: selection.result,
      actionId: skills.get(selection)?.actionId ?? null,
    }));
}

/** The frames that carried actions, by flow and in the order of their sequences. */
function actionFrames(
  actions: readonly BattleAction[],
  places: ReadonlyMap<BattleAction, FramePlace>,
): Map<string, ActionFrame[]> {
  const numbered = actions.filter((action) => action.kind !== 'nova');
  const carried = Map.groupBy(numbered, (action) => placeKey(places.get(action)!));
  const frames = Array.from(carried.values(), (together): ActionFrame => {
    const { flow, sequence } = places.get(together[0]!)!;
    return { flow, sequence, skill: together.find(isCommanded) };
  });
  frames.sort((a, b) => Number(a.sequence - b.sequence));
  return Map.groupBy(frames, ({ flow }) => flow);
}

function firstAfter(frames: readonly ActionFrame[], sequence: bigint): ActionFrame | undefined {
  return frames[firstPast(frames, (frame) => frame.sequence > sequence)];
}

function isCommanded(action: BattleAction): action is SkillAction {
  return action.kind === 'skill' && !action.breakSkill && action.attackType === 'NormalAttack';
}

function declare(skill: SkillAction, selection: RawSelection, issues: string[]): void {
  const { packetId, targetUnitId, slot, result } = selection;
  const accepted = packetId === PID_BATTLE_SELECT_SKILL_NOT || result === RESULT_OK;
  const retargeted = accepted && targetUnitId !== pickedOf(skill);
  const before = `Action ${skill.actionId} (DoSkill): the selection before it`;
  if (!accepted) {
    addIssue(
      issues,
      `${before} was not accepted (${result}), so its pick is not the command the skill carried out`,
    );
  } else if (slot !== skill.skillSlot) {
    addIssue(issues, `${before} named slot ${slot}, the skill used ${skill.skillSlot}`);
  }
  skill.declared = { packetId, targetUnitId, slot, result, retargeted };
}
