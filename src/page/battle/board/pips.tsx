// The small pictures on a unit's plate: its effects, and the skills worth watching.
import type { BuffFold, SkillInfo, UnitBoard } from '@orvane/shared';
import { memo } from 'react';
import { firstGrapheme, truncateToWidth } from '../../kit/formatters.ts';
import {
  skillSlotLabel,
  skillSlotLetter,
  skillSlotTerm,
  wireSlotLabel,
  wireSlotTerm,
} from '../../kit/labels.ts';
import { Icon } from '../../kit/layout.tsx';
import { t } from '../../kit/messages.tsx';
import { isSame } from '../../kit/same.ts';
import { gameText } from '../../kit/terms.ts';
import { type TipContent, tipProps, tipText } from '../../kit/tips.ts';
import { n } from '../figures.ts';
import { type BattleNames, buffTone } from '../names.ts';
import { cooldownRule, durationRule, withRule } from '../rules.ts';
import './pips.css';

/** How much of an effect's name stands for a missing picture, in cells as wide as a Latin letter. */
const NAME_CELLS = 14;

function BuffLetters({ name }: { name: string }) {
  return (
    <span className="pip__name" {...gameText()}>
      {truncateToWidth(name, NAME_CELLS)}
    </span>
  );
}

interface BuffPipProps {
  state: BuffFold;
  names: BattleNames;
}

/** Memoized, as most effects are the same from one step to the next, though their records are new. */
export const BuffPip = memo(function BuffPip({ state, names }: BuffPipProps) {
  const { buffId, level, count, turnsLeft } = state;
  const { icon, name, positive, shown, infinite } = names.buff(buffId);
  const tip = buffTip(state, names);
  return (
    <span
      className="pip"
      role="img"
      data-buff={buffTone(positive)}
      data-hidden={shown === false || undefined}
      aria-label={tipText(tip)}
      {...tipProps(tip)}
    >
      <Icon src={icon}>
        <BuffLetters name={name ?? `#${buffId}`} />
      </Icon>
      {(level > 0 || count > 1) && <span className="pip__corner">{level > 0 ? level : `×${count}`}</span>}
      {!infinite && turnsLeft > 0 && <span className="pip__turns">{turnsLeft}</span>}
    </span>
  );
}, isSame);

function buffTitle({ buffId, level, count }: BuffFold, names: BattleNames): string {
  const name = names.buff(buffId).name ?? t('board.buff.unnamed', { id: String(buffId) });
  if (level > 0 && count > 1)
    return t('board.buff.levelCount', { name, level: String(level), count: String(count) });
  if (level > 0) return t('board.buff.level', { name, level: String(level) });
  return count > 1 ? t('board.buff.count', { name, count: String(count) }) : name;
}

function buffTip(state: BuffFold, names: BattleNames): TipContent {
  const { buffId, level, turnsLeft, barrier, casterUnitId, appliedTurn } = state;
  const { positive, infinite, undispellable, shown, desc } = names.buff(buffId);
  const by = names.unitName(casterUnitId);
  return {
    title: buffTitle(state, names),
    tone: buffTone(positive),
    meta: [
      infinite ? t('board.buff.lastsFight') : t('board.buff.turnsLeft', { n: turnsLeft }),
      barrier > 0 && t('board.buff.absorbs', { amount: n(barrier) }),
      appliedTurn === 0
        ? t('board.buff.heldSinceStart', { by })
        : t(level > 0 ? 'board.buff.lastStacked' : 'board.buff.applied', { turn: String(appliedTurn), by }),
      undispellable && t('board.buff.undispellable'),
      shown === false && t('board.buff.notDrawn'),
    ],
    body: withRule(desc, infinite ? null : durationRule()),
  };
}

type SkillState = UnitBoard['skills'][number];

/** The slot numbers of special skill and ultimate in the battle packets, for skills that the catalog lacks. */
const WATCHED_SLOTS: readonly number[] = [2, 3];

/** The skills that a plate shows: special skills and ultimates always, other skills while they cool down. */
export function watchedSkills(skills: readonly SkillState[], names: BattleNames): SkillState[] {
  return skills.filter(({ skillId, slot, cooldown }) => {
    const known = names.skill(skillId).slot;
    const isWatched = known === null ? WATCHED_SLOTS.includes(slot) : /^(special|hyper)/.test(known);
    return isWatched || cooldown > 0;
  });
}

/** The word for a skill's slot and the game term it is. */
function skillLabel(state: SkillState, info: SkillInfo): { text: string; term: string | null } {
  if (info.slot !== null) return { text: skillSlotLabel(info.slot), term: skillSlotTerm(info.slot) };
  // `wireSlotLabel` has words for every slot number.
  return { text: wireSlotLabel(state.slot)!, term: wireSlotTerm(state.slot) };
}

/** Stands for a skill without a picture. */
function skillLetter(state: SkillState, info: SkillInfo): string {
  if (info.slot !== null) return skillSlotLetter(info.slot);
  const { text, term } = skillLabel(state, info);
  return term === null ? t('board.skill.pip.numbered') : firstGrapheme(text);
}

function stateTip(state: SkillState, info: SkillInfo): TipContent {
  const { skillId, cooldown } = state;
  const { name, level, desc } = info;
  return {
    title: t('board.skill.title', {
      slot: skillLabel(state, info).text,
      name: name ?? t('board.skill.unnamed', { id: String(skillId) }),
    }),
    meta: [
      level !== null && t('board.skill.level', { level: String(level) }),
      cooldown === 0 ? t('board.skill.ready') : t('board.skill.readyAfter', { n: cooldown }),
    ],
    body: withRule(desc, cooldownRule()),
  };
}

function SkillLetter({ state, info }: { state: SkillState; info: SkillInfo }) {
  const { term } = skillLabel(state, info);
  return (
    <span className="pip__letter" {...(term !== null && gameText(term))}>
      {skillLetter(state, info)}
    </span>
  );
}

interface SkillPipProps {
  state: SkillState;
  names: BattleNames;
}

export const SkillPip = memo(function SkillPip({ state, names }: SkillPipProps) {
  const info = names.skill(state.skillId);
  const tip = stateTip(state, info);
  return (
    <span
      className="pip"
      role="img"
      data-skill={state.cooldown > 0 ? 'cooling' : 'ready'}
      aria-label={tipText(tip)}
      {...tipProps(tip)}
    >
      <Icon src={info.icon}>
        <SkillLetter state={state} info={info} />
      </Icon>
      {state.cooldown > 0 && <span className="pip__turns">{state.cooldown}</span>}
    </span>
  );
}, isSame);
