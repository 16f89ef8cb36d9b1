// The lines of a step that tell how much damage or healing each unit got.
import type { HealFold, PreventedBy, ShareFold, TargetFold } from '@orvane/shared';
import { formatList } from '../../kit/formatters.ts';
import { t } from '../../kit/messages.tsx';
import { tipProps, tipText } from '../../kit/tips.ts';
import { n } from '../figures.ts';
import type { BattleNames } from '../names.ts';
import { forcedOutcome, rollTip } from '../rolls.ts';
import { Who } from '../Who.tsx';
import {
  breakdownTip,
  COUNTER_SLOT_BONUS,
  counterSlotTip,
  elementTip,
  modifierMarks,
  signedPct,
} from './breakdown.ts';

/** Says why a part of the damage reached neither HP nor a barrier. */
function preventedFact(amount: number, by: PreventedBy | null): string | false {
  // False makes `plainFacts` drop the fact, so callers can pass an amount of 0 without a check.
  if (amount <= 0) return false;
  const figures = { amount: n(amount) };
  if (by === 'overkill') return t('battle.target.overkill', figures);
  if (by === 'damage-break') return t('battle.target.damageBreak', figures);
  // Reached for a null reason and for any reason without words above. The amount is still shown,
  // so that the figures on the line account for all the damage.
  return t('battle.target.unaccounted', figures);
}

/**
 * Drops false and nothing else. Conditions in the lists must therefore be real comparisons like
 * `crits > 0`, as a bare count of 0 would stay in the list.
 */
const plainFacts = (facts: readonly (string | false)[]) =>
  formatList(
    facts.filter((fact) => fact !== false),
    'plain',
  );

/**
 * The number of hits comes first and is given even if it is 1. With 3 hits, 1 crit, 1 graze and
 * the roll `mixed`, this gives "3 hits, 1 crit, 1 grazed". With the roll `crit` it gives "3 hits",
 * as the tag beside it has the word.
 */
function targetFacts(target: TargetFold): string {
  const { hits, crits, grazes, immune, roll, absorbed, prevented, preventedBy } = target;
  // If all hits had the same outcome, the roll's own word says so, and no count is needed.
  const isCounted = roll === null || roll === 'mixed';
  return plainFacts([
    t('battle.target.hits', { n: hits }),
    isCounted && crits > 0 && t('battle.target.crits', { n: crits }),
    isCounted && grazes > 0 && t('battle.target.grazes', { n: grazes }),
    immune > 0 && t('battle.target.immune', { n: immune }),
    absorbed > 0 && t('battle.target.toBarrier', { amount: n(absorbed) }),
    preventedFact(prevented, preventedBy),
  ]);
}

/**
 * A loss of 0 is still printed, as "−0 HP", but muted: the unit was hit and its HP did not move.
 */
function HpLost({ amount }: { amount: number }) {
  return (
    <span className="step-figure tone" data-tone={amount > 0 ? 'defeat' : 'mute'}>
      {t('battle.hp.lost', { amount: n(amount) })}
    </span>
  );
}

const Defeated = () => (
  <span className="tone strong" data-tone="defeat">
    {t('battle.defeated')}
  </span>
);

/**
 * Returns several list items side by side: the target's own line, then one for each unit that took
 * a share of its damage. It must therefore stand directly in a list.
 */
export function TargetLine({ target, names }: { target: TargetFold; names: BattleNames }) {
  const { unitId, hpLost, roll, died, shared } = target;
  // Rolls such as `normal` and `mixed` get no tag. The star and the tip with the chances then move
  // to the facts.
  const tag = roll === 'crit' || roll === 'graze' ? roll : null;
  // A star marks an outcome that an effect forced. The tip names the effect.
  const star = forcedOutcome(target) ? '*' : '';
  // These props go on exactly one element, the tag if there is one and else the facts, so the tip
  // is not offered twice. Spreading false adds nothing.
  const chances = tipProps(rollTip(target, names));
  return (
    <>
      <li className="step-detail" data-figures="">
        <Who unitId={unitId} names={names} />
        <HpLost amount={hpLost} />
        <span className="step-detail__facts">
          <BreakdownMark target={target} />
          {tag !== null && (
            <span className="roll-tag" data-roll={tag} {...chances}>
              {t(`battle.roll.${tag}.label`)}
              {star}
            </span>
          )}
          <span className="dim" {...(tag === null && chances)}>
            {targetFacts(target)}
            {tag === null && star}
          </span>
          <ModifierMarks target={target} />
          {died && <Defeated />}
        </span>
      </li>
      {shared.map((share, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: what a step did never changes
        <SharedLine key={at} share={share} target={target} names={names} />
      ))}
    </>
  );
}

/** A mark whose tip shows how the damage was computed. */
function BreakdownMark({ target }: { target: TargetFold }) {
  // A target without breakdowns has nothing to compute from, so it gets no mark. This is checked
  // before the tip is built.
  if (target.breakdowns.length === 0) return null;
  // One tip serves both as the label for screen readers and as the tip itself, so the two cannot
  // differ. `data-adds-up` is true if the identities hold in every breakdown, so a single mismatch
  // among several hits turns it false.
  const tip = breakdownTip(target);
  return (
    <span
      className="breakdown-mark"
      role="img"
      aria-label={tipText(tip)}
      data-adds-up={target.breakdowns.every(({ identitiesHold }) => identitiesHold)}
      {...tipProps(tip)}
    >
      =
    </span>
  );
}

/**
 * An element of 0.05 is marked up and reads "+5 %", and a negative one is marked down. The counter
 * slot is a plain yes or no, so its figure is the constant and its way is up.
 */
function ModifierMarks({ target }: { target: TargetFold }) {
  const { element, counterSlot } = modifierMarks(target);
  return (
    <>
      {element !== null && (
        <span className="modifier" data-way={element > 0 ? 'up' : 'down'} {...tipProps(elementTip(element))}>
          {signedPct(element)}
        </span>
      )}
      {counterSlot && (
        <span className="modifier" data-way="up" {...tipProps(counterSlotTip())}>
          {signedPct(COUNTER_SLOT_BONUS)}
        </span>
      )}
    </>
  );
}

interface SharedLineProps {
  share: ShareFold;
  target: TargetFold;
  names: BattleNames;
}

/**
 * `share` has the figures and the unit that took them. `target` is the unit that was hit, and is
 * needed here for its name in the tip.
 */
function SharedLine({ share, target, names }: SharedLineProps) {
  const { unitId, amount, hpLost, absorbed, prevented, preventedBy, died, hits } = share;
  // The number of hits is told from 2 on, as a share of one hit needs no count.
  const tip = {
    title: t('battle.shared.title'),
    meta: [
      t('battle.shared.took', {
        unit: names.unitName(unitId),
        amount: n(amount),
        target: names.unitName(target.unitId),
      }),
      hits > 1 && t('battle.shared.overHits', { n: hits }),
    ],
    body: t('battle.shared.tip'),
  };
  // The HP figure and the amount can differ, as a barrier can absorb a part or a part can be
  // prevented. A share of 300 with nothing absorbed reads "−300 HP 300 shared".
  return (
    <li className="step-detail" data-figures="" data-shared="">
      <Who unitId={unitId} names={names} />
      <HpLost amount={hpLost} />
      <span className="step-detail__facts">
        <span className="dim" {...tipProps(tip)}>
          {plainFacts([
            t('battle.shared.amount', { amount: n(amount) }),
            absorbed > 0 && t('battle.target.toBarrier', { amount: n(absorbed) }),
            preventedFact(prevented, preventedBy),
          ])}
        </span>
        {died && <Defeated />}
      </span>
    </li>
  );
}

/**
 * The main figure is the HP gained, and the amount healed if the gain is unknown. A heal of 200
 * that gave 120 shows +120 and says that the rest was over max HP; one that gave 0 says that all
 * of it was. If the gain equals the amount, there is no second fact.
 */
export function HealLine({ heal, names }: { heal: HealFold; names: BattleNames }) {
  const { unitId, amount, hpGained } = heal;
  return (
    <li className="step-detail" data-figures="">
      <Who unitId={unitId} names={names} />
      <span className="step-figure tone" data-tone="live">
        {hpGained === null
          ? t('battle.heal.amount', { amount: n(amount) })
          : t('battle.hp.gained', { amount: n(hpGained) })}
      </span>
      {hpGained === null && <span className="step-detail__facts dim">{t('battle.heal.unknown')}</span>}
      {hpGained !== null && amount > hpGained && (
        <span className="step-detail__facts dim">
          {t(hpGained === 0 ? 'battle.heal.allOverMax' : 'battle.heal.overMax', { amount: n(amount) })}
        </span>
      )}
    </li>
  );
}
