// A step in one sentence: as plain text for labels, and with names marked as game text beside the controls.
import type { BattleLogStep, MessageKey } from '@orvane/shared';
import { sideSelect, wireSlotLabel, wireSlotTerm } from '../../kit/labels.ts';
import { rich, type TextNode, t } from '../../kit/messages.tsx';
import { bp } from '../figures.ts';
import { type BattleNames, breakSkillName, breakSkillOf, catalogNamed, type StepOf } from '../names.ts';
import { inlineName } from '../Who.tsx';

/** A name inside a caption. */
interface NamePart {
  name: string;
  /** Whether the name comes from the game's catalog. */
  game: boolean;
  /** The id of the game term that the name is. */
  term?: string;
}

/** A sentence that is not worded yet: its message key and its parameters. */
interface Said {
  key: MessageKey;
  params: Readonly<Record<string, SaidPart>>;
}

type SaidPart = string | Said | NamePart;

function isSaid(part: SaidPart): part is Said {
  return typeof part === 'object' && 'key' in part;
}

function unitNamed(unitId: number | null, names: BattleNames): NamePart {
  return { name: names.unitName(unitId), game: catalogNamed(unitId, names) };
}

/** The kind of reaction, such as a counterattack. Null for a skill of the unit's own turn, or if unknown. */
export function reactionOf({ attackType }: StepOf<'skill'>): string | null {
  return attackType === 'NormalAttack' ? null : attackType;
}

/** The slot and the name of a step's skill, and for each whether it is game text. */
export function headlineParts({ skillSlot, skillName, skillId }: StepOf<'skill'>): {
  slot: NamePart;
  name: NamePart;
} {
  const term = wireSlotTerm(skillSlot);
  const slot = wireSlotLabel(skillSlot) ?? t('battle.skill.slotUnknown');
  const name =
    skillName ??
    (skillId === null ? t('battle.skill.unknown.name') : t('battle.skill.numbered', { id: String(skillId) }));
  return {
    slot: { name: slot, game: term !== null, ...(term !== null && { term }) },
    name: { name, game: skillName !== null },
  };
}

/**
 * The message for a skill's line and its parameters; null when the line is only the skill's name. `withActor` is for
 * reactions, where another unit acts than the one whose turn it is. The caller chooses what a name becomes, the `Part`.
 */
export function skillLine<Part>(
  step: StepOf<'skill'>,
  withActor: boolean,
  skill: Part,
  unit: (unitId: number) => Part,
): { key: MessageKey; params: Record<string, Part | string> } | null {
  const { guard, targetUnitId } = step;
  const parts = withActor ? { actor: unit(step.actorUnitId), skill } : { skill };
  if (guard !== null) {
    const params = { ...parts, picked: unit(guard.pickedUnitId), guard: unit(guard.guardUnitId) };
    return guard.chance === null
      ? { key: withActor ? 'battle.step.actorGuarded' : 'battle.step.guarded', params }
      : {
          key: withActor ? 'battle.step.actorGuardedAt' : 'battle.step.guardedAt',
          params: { ...params, chance: bp(guard.chance) },
        };
  }
  if (targetUnitId !== null)
    return {
      key: withActor ? 'battle.step.actorOn' : 'battle.step.on',
      params: { ...parts, target: unit(targetUnitId) },
    };
  return withActor ? { key: 'battle.step.actor', params: parts } : null;
}

function skillSaid(step: StepOf<'skill'>, names: BattleNames, withActor: boolean): Said {
  const headline: Said = { key: 'battle.skill.headline', params: headlineParts(step) };
  return skillLine<SaidPart>(step, withActor, headline, (unitId) => unitNamed(unitId, names)) ?? headline;
}

export function captionOf(step: BattleLogStep, names: BattleNames): Said {
  if (step.kind === 'start') return { key: 'battle.caption.start', params: {} };
  if (step.kind === 'result' || step.kind === 'end') return { key: 'common.result', params: {} };
  const said = actionSaid(step, names);
  return step.turn === null
    ? said
    : { key: 'battle.caption.turn', params: { turn: String(step.turn), step: said } };
}

function actionSaid(
  step: Exclude<BattleLogStep, { kind: 'start' | 'result' | 'end' }>,
  names: BattleNames,
): Said {
  switch (step.kind) {
    case 'turn': {
      const key = step.extraTurn ? 'battle.caption.upExtra' : 'battle.caption.up';
      return { key, params: { unit: unitNamed(step.unitId, names) } };
    }
    case 'nova':
      return {
        key: 'battle.step.nova',
        params: { unit: unitNamed(step.unitId, names), level: String(step.level) },
      };
    case 'breakSkill': {
      const info = breakSkillOf(step, names);
      const skill = { name: breakSkillName(info, step.skillId), game: info !== null && info.name !== null };
      return { key: 'battle.caption.breakSkill', params: { ...sideSelect(names.side(step.side)), skill } };
    }
    case 'skill':
      if (reactionOf(step) !== null) return skillSaid(step, names, true);
      return {
        key: 'battle.caption.actor',
        params: { actor: unitNamed(step.actorUnitId, names), step: skillSaid(step, names, false) },
      };
    case 'addedDamage':
      return { key: 'battle.caption.addedDamage', params: {} };
    case 'unitDead':
      return { key: 'battle.caption.unitDead', params: { unit: unitNamed(step.unitId, names) } };
    case 'other':
      return { key: 'battle.step.other', params: { type: step.type } };
  }
}

export function captionText({ key, params }: Said): string {
  return t(
    key,
    mapParts(params, (part) => (isSaid(part) ? captionText(part) : part.name)),
  );
}

/** Whether a name in the sentence is in another language than the page. */
function holdsForeign({ params }: Said): boolean {
  return Object.values(params).some((part) => typeof part !== 'string' && typeof partNode(part) !== 'string');
}

/** The sentence with each name in another language marked. It stays text if there is none, for Korean particles. */
export function captionNode(said: Said): TextNode {
  return holdsForeign(said) ? rich(said.key, mapParts(said.params, partNode)) : captionText(said);
}

function partNode(part: Said | NamePart): TextNode {
  return isSaid(part) ? captionNode(part) : inlineName(part.name, part.game, part.term);
}

function mapParts<Shown>(
  params: Said['params'],
  show: (part: Said | NamePart) => Shown,
): Record<string, Shown | string> {
  return Object.fromEntries(
    Object.entries(params).map(([name, part]) => [name, typeof part === 'string' ? part : show(part)]),
  );
}
