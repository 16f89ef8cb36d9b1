// The tips on a skill's name and on the chips before it: why the skill was used on this target.
import type { BreakSkillInfo, DeclaredPick, StepGuard } from '@orvane/shared';
import { breakSkillLevel, sideSelect, wireSlotLabel, wireSlotTerm } from '../../kit/labels.ts';
import { t } from '../../kit/messages.tsx';
import { GUARD_TERM, term, termParam } from '../../kit/terms.ts';
import type { TipContent } from '../../kit/tips.ts';
import { bp } from '../figures.ts';
import { type BattleNames, breakSkillName, type StepOf } from '../names.ts';
import { withRule } from '../rules.ts';

/** The target that the player or the opponent had picked for the skill. */
function pickedText(
  { actorUnitId }: StepOf<'skill'>,
  { relayed, targetUnitId, slot }: DeclaredPick,
  names: BattleNames,
): string {
  // The server only relays the other player's picks.
  const side = names.unit(actorUnitId)?.side ?? (relayed ? 'opponent' : 'self');
  // The sentence speaks of the side that made the pick. An actor that `names` does not know has no
  // side, so the pick itself decides: relayed means the opponent, else the player.
  const who = sideSelect(names.side(side));
  // A slot with a term goes in as that term, and one without falls back to its label. That label
  // can be null too, and then the sentence leaves the slot out.
  const slotTerm = wireSlotTerm(slot);
  const slotWord = slotTerm === null ? wireSlotLabel(slot) : termParam(slotTerm);
  const unit = targetUnitId === null ? null : names.unitName(targetUnitId);
  // Two values can be missing on their own, so there are four sentences. Target 6 with no slot
  // word gives `battle.pick.unit`, and no target with a slot word gives `battle.pick.noneSlot`.
  const pick =
    unit === null
      ? slotWord === null
        ? t('battle.pick.none', who)
        : t('battle.pick.noneSlot', { ...who, slot: slotWord })
      : slotWord === null
        ? t('battle.pick.unit', { ...who, unit })
        : t('battle.pick.unitSlot', { ...who, unit, slot: slotWord });
  return relayed ? t('battle.pick.relayed', { pick }) : pick;
}

/**
 * Without a skill id the tip can still tell the pick. With neither, it returns an empty object, so
 * callers must expect a tip without a title.
 */
export function skillTip(step: StepOf<'skill'>, names: BattleNames): TipContent {
  const { skillId, skillSlot, declared } = step;
  const picked = declared !== null && pickedText(step, declared, names);
  if (skillId === null) return picked ? { title: t('battle.skill.unknown.title'), meta: [picked] } : {};
  const { name, level, desc } = names.skill(skillId);
  return {
    title: name ?? t('battle.skill.numbered', { id: String(skillId) }),
    meta: [
      wireSlotLabel(skillSlot),
      level === null ? t('battle.skill.levelUnknown') : t('battle.skill.level', { level: String(level) }),
      picked,
    ],
    body: desc,
  };
}

/**
 * Sets the picked target beside the one the skill was used on. Both objects have a `targetUnitId`:
 * the one in `declared` is the pick, the one in `step` is where the skill went. `declared` is a
 * parameter of its own because it may be null on the step, so the caller has to rule that out
 * first.
 */
export function retargetTip(step: StepOf<'skill'>, declared: DeclaredPick, names: BattleNames): TipContent {
  const { targetUnitId } = step;
  return {
    title: t('battle.retarget.label'),
    meta: [
      pickedText(step, declared, names),
      targetUnitId === null
        ? t('battle.retarget.noTarget')
        : t('battle.retarget.on', { unit: names.unitName(targetUnitId) }),
    ],
    body: t(declared.relayed ? 'battle.retarget.relayed.tip' : 'battle.retarget.tip'),
  };
}

export function guardTip(guard: StepGuard, names: BattleNames): TipContent {
  const unit = names.unitName(guard.guardUnitId);
  return {
    title: term(GUARD_TERM),
    meta: [
      t('battle.guard.took', { guard: unit, picked: names.unitName(guard.pickedUnitId) }),
      guardChance(guard, unit),
      t('battle.guard.onGuard'),
    ],
    body: t('battle.guard.tip'),
  };
}

/**
 * A missing `ignoreRate` counts as 0. The longer sentence needs an ignore rate above 0 and a known
 * guard rate, as it prints both. With an ignore rate but a null `guardRate`, the short sentence
 * with the chance alone is used.
 */
function guardChance({ chance, guardRate, ignoreRate }: StepGuard, guard: string): string {
  if (chance === null) return t('battle.guard.chanceUnknown');
  const ignored = ignoreRate ?? 0;
  if (ignored > 0 && guardRate !== null)
    return t('battle.guard.chanceLess', {
      guard,
      chance: bp(chance),
      rate: bp(guardRate),
      ignore: bp(ignored),
    });
  return t('battle.guard.chance', { guard, chance: bp(chance) });
}

/**
 * `info` may be null while `skillId` is known, so the title gets both. The level and the domain
 * then drop out of `meta` as false.
 */
export function breakSkillTip(info: BreakSkillInfo | null, skillId: number | null): TipContent {
  const domain = info?.domain ?? null;
  return {
    title: breakSkillName(info, skillId),
    meta: [
      info !== null && breakSkillLevel(info.level, info.maxLevel),
      domain !== null && domainFact(domain),
    ],
    body: withRule(info?.desc ?? null, domain?.desc ?? null),
  };
}

/** Null when the catalog has neither a name nor an id for the domain. */
function domainFact({ id, name, turns }: NonNullable<BreakSkillInfo['domain']>): string | null {
  // After this check a null name means that there is an id, so `String(id)` below cannot print
  // "null". A null name with id 3 gives the numbered wording with "3".
  if (id === null && name === null) return null;
  const domain = name ?? t('battle.domain.numbered', { id: String(id) });
  return turns === null ? domain : t('battle.domain.fact', { domain, turns });
}
