// The first line of a step: who used which skill on whom, and how much damage it did.
import type { StepGuard, TargetFold } from '@orvane/shared';
import type { ReactElement } from 'react';
import { sideSelect } from '../../kit/labels.ts';
import { Icon } from '../../kit/layout.tsx';
import { dim, hold } from '../../kit/message-tags.ts';
import { englishNode, rich, t, wrap } from '../../kit/messages.tsx';
import { gameText, term } from '../../kit/terms.ts';
import { tipProps } from '../../kit/tips.ts';
import { n } from '../figures.ts';
import { type BattleNames, breakSkillName, breakSkillOf, type StepOf } from '../names.ts';
import { attackTypeWord } from '../rules.ts';
import { Who } from '../Who.tsx';
import { headlineParts, reactionOf, skillLine } from './captions.ts';
import { breakSkillTip, guardTip, retargetTip, skillTip } from './step-tips.ts';

/**
 * Made once, since it depends on no step; `SkillWords` hands it to `rich` as a tag for the
 * messages.
 */
const took = wrap('span', { className: 'step-line__took' });

/** All damage to the targets, and the part of it that other units took for them. */
function totalDamage(targets: readonly TargetFold[]): number {
  // `damage` does not include what others took, so the shares are added: a target with 100 damage
  // and shares of 30 and 20 counts 150. No targets give 0.
  return targets.reduce(
    (sum, { damage, shared }) => sum + damage + shared.reduce((passed, { amount }) => passed + amount, 0),
    0,
  );
}

/**
 * Draws nothing for a total of 0, so the heads can place it without checking whether their step
 * did damage.
 */
export function Damage({ targets }: { targets: readonly TargetFold[] }) {
  const damage = totalDamage(targets);
  if (damage <= 0) return null;
  return <span className="step-line__damage">{t('battle.step.damage', { amount: n(damage) })}</span>;
}

/**
 * Words the line by side, not by unit: `sideSelect` supplies the parameters that choose the
 * wording. `info` may be null; the name then comes from `breakSkillName` with the id alone, is not
 * marked as game text, and the icon gets a null source.
 */
export function BreakSkillHead({ step, names }: { step: StepOf<'breakSkill'>; names: BattleNames }) {
  const info = breakSkillOf(step, names);
  // Read from the board that the step itself carries, for the side that acted. Null leaves out the
  // whole domain part, with its separating space.
  const domain = step.board[step.side].breakSkill?.domain ?? null;
  const skill = (
    <span
      className="tone"
      data-tone="victory"
      {...(info !== null && info.name !== null && gameText())}
      {...tipProps(breakSkillTip(info, step.skillId))}
    >
      {breakSkillName(info, step.skillId)}
    </span>
  );
  // Built on each render, unlike `took`, because its `data-side` depends on the side that acted.
  const who = wrap('span', { className: 'side', 'data-side': names.sideClass(step.side) });
  return (
    <p className="step-line">
      <span className="step-chip" {...gameText('SI_ORBITAL_ARRAY_SKILL')}>
        {term('SI_ORBITAL_ARRAY_SKILL')}
      </span>
      <span className="step-line__words">
        <span className="step-skill">
          <Icon className="step-icon" src={info?.icon ?? null} />
        </span>{' '}
        {rich('battle.breakSkill.used', { ...sideSelect(names.side(step.side)), skill }, { who })}
        {domain !== null && (
          <span className="dim">
            {/* A no-break space, so that the separating point never starts a line. */}
            {'\u00A0'}
            {rich('battle.breakSkill.domain', {
              domain: (
                <span className="mute" {...(domain.name !== null && gameText())}>
                  {domain.name ?? t('battle.domain.numbered', { id: String(domain.id) })}
                </span>
              ),
              turns: domain.turnsLeft,
            })}
          </span>
        )}
      </span>
      <Damage targets={step.targets} />
    </p>
  );
}

/**
 * Chips come before the sentence, each on its own condition, so a step can show several: the kind
 * of reaction, a guard, a changed target. `declared` may be missing, and then there is no retarget
 * chip.
 */
export function SkillHead({ step, names }: { step: StepOf<'skill'>; names: BattleNames }) {
  const { guard, declared } = step;
  const reaction = reactionOf(step);
  return (
    <p className="step-line">
      {reaction !== null && <AttackTypeChip type={reaction} />}
      {guard !== null && <GuardChip guard={guard} names={names} />}
      {declared?.retargeted && (
        <span className="step-chip" {...tipProps(retargetTip(step, declared, names))}>
          {t('battle.retarget.label')}
        </span>
      )}
      <SkillWords step={step} names={names} />
      <Damage targets={step.targets} />
    </p>
  );
}

function GuardChip({ guard, names }: { guard: StepGuard; names: BattleNames }) {
  return (
    <span className="step-chip" {...tipProps(guardTip(guard, names))}>
      {t('battle.guard.label')}
    </span>
  );
}

function AttackTypeChip({ type }: { type: string }) {
  // A type without a known word is shown as its raw name through `englishNode`. A word without a
  // term is shown as it is, but not marked as game text.
  const word = attackTypeWord(type);
  return (
    <span className="step-chip" {...(word !== null && word.term !== null && gameText(word.term))}>
      {word?.text ?? englishNode(type)}
    </span>
  );
}

function SkillWords({ step, names }: { step: StepOf<'skill'>; names: BattleNames }) {
  const skill = <Skill step={step} names={names} />;
  // `skillLine` also words the captions, there with name parts and here with elements, so both
  // choose the same message for a step. The actor is named only for a reaction; otherwise it is
  // left out of the line.
  const line = skillLine<ReactElement>(step, reactionOf(step) !== null, skill, (unitId) => (
    <Who unitId={unitId} names={names} />
  ));
  // Null means no reaction, no guard and no target: the skill then stands alone, without a
  // sentence around it.
  if (line === null) return skill;
  return <span className="step-line__words">{rich(line.key, line.params, { dim, hold, took })}</span>;
}

function Skill({ step, names }: { step: StepOf<'skill'>; names: BattleNames }) {
  // Slot and name are marked separately, because one can be game text while the other is a
  // fallback: a skill with an id but no name shows a numbered label, unmarked, beside a slot that
  // may still carry its term.
  const { slot, name } = headlineParts(step);
  return (
    <span className="step-skill">
      <Icon className="step-icon" src={step.skillIcon} />
      <span {...tipProps(skillTip(step, names))}>
        {rich('battle.skill.headline', {
          slot: (
            <span className="mute" {...(slot.game && gameText(slot.term))}>
              {slot.name}
            </span>
          ),
          name: (
            <span className="strong" {...(name.game && gameText())}>
              {name.name}
            </span>
          ),
        })}
      </span>
    </span>
  );
}
