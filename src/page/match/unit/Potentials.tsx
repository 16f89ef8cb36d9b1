// The potential board of a unit: each potential with its level, its effect and what is unsure about it.
import type { SheetPotentialRow, UnitDetail } from '@orvane/shared';
import { Chip } from '../../kit/Chip.tsx';
import { joinSentences } from '../../kit/formatters.ts';
import { Icon } from '../../kit/layout.tsx';
import { rich, t } from '../../kit/messages.tsx';
import { gameText } from '../../kit/terms.ts';
import { tipItem, tipProps } from '../../kit/tips.ts';
import {
  effectTip,
  isOnBoard,
  levelText,
  lowerEffectLevel,
  potentialName,
  potentialStateText,
} from './potential-words.ts';
import './Potentials.css';

/**
 * Lists the potentials of a unit that count as on the board and says below how many rows were left
 * out. Two states of the sheet end early with a sentence, because a board that was not captured
 * must not read like one that was seen empty. Each remaining row becomes a Potential, which puts
 * its doubts both in the tip and as tags beside the name, and leaves the effect text to
 * EffectLine. The revision is handed down just for the wording of the row's state.
 */
export function Potentials({ unit: { sheet } }: { unit: UnitDetail }) {
  const { potentials, potentialsState, revision } = sheet;
  if (potentialsState === 'not-captured') return <p className="dim">{t('unit.potentials.notCaptured')}</p>;
  if (potentialsState === 'observed-empty') return <p className="mute">{t('unit.potentials.empty')}</p>;
  const shown = potentials.filter(isOnBoard);
  // Rows that fail isOnBoard are counted, not dropped silently: 12 rows with 9 on the board give 9
  // shown and 3 hidden.
  const hidden = potentials.length - shown.length;
  const count =
    hidden > 0
      ? t('unit.potentials.shownHidden', { shown: shown.length, hidden })
      : t('unit.potentials.shown', { shown: shown.length });
  return (
    <>
      <ul className="potentials" data-tips="">
        {shown.map((row, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the board may hold a potential twice, and its order never changes
          <Potential key={at} row={row} revision={revision} />
        ))}
      </ul>
      <p className="dim small">{joinSentences([count, t('unit.potentials.combatNote')])}</p>
    </>
  );
}

/**
 * The tip and the visible text use the same name and level helpers, so they cannot disagree.
 */
function Potential({ row, revision }: { row: SheetPotentialRow; revision: string }) {
  const { name, level, state, combatEffects, duplicate, icon, background } = row;
  const tip = {
    title: potentialName(row),
    meta: [
      // In some languages both texts may be the same. Then one is enough.
      ...new Set([levelText(level), potentialStateText(row, revision)]),
      combatEffects && t('unit.potential.combat.meta'),
      duplicate && t('unit.potential.duplicate.meta'),
    ],
    body: effectTip(row),
  };
  // Then a screen reader need not say the tip, as the visible text says the same.
  const isPlain = state === 'active' && !combatEffects && !duplicate;
  // `state` also goes into a data attribute, so styles can tell the rows apart.
  return (
    <li className="potential" data-state={state} {...(isPlain ? tipProps(tip) : tipItem(tip))}>
      <span className="potential__picture">
        <Icon src={background} />
        <Icon src={icon} />
      </span>
      <div>
        <p className="potential__head">
          <span className="strong" {...(name !== null && gameText())}>
            {potentialName(row)}
          </span>
          <span className="mute">{levelText(level)}</span>
          {combatEffects && <span className="dim small">{t('unit.potential.tag.combat')}</span>}
          {duplicate && <Doubt>{t('unit.potential.tag.duplicate')}</Doubt>}
          {state === 'unmapped' && <Doubt>{t('unit.potential.tag.unmapped')}</Doubt>}
          {state === 'unknown' && <Doubt>{t('unit.potential.tag.unknown')}</Doubt>}
        </p>
        <EffectLine row={row} />
      </div>
    </li>
  );
}

/**
 * Gives the three doubt tags one look, with the same tone for each.
 */
function Doubt({ children }: { children: string }) {
  return (
    <span className="small tone" data-tone="hold">
      {children}
    </span>
  );
}

/**
 * Shows nothing for a row without an effect text, so the row ends after its head.
 */
function EffectLine({ row }: { row: SheetPotentialRow }) {
  if (row.effect === null) return null;
  const effect = <span {...gameText()}>{row.effect}</span>;
  // A level here means that the text belongs to a lower level than the row's own. It is then put
  // in front of the effect, as the text would otherwise pass for that of the current level.
  const lower = lowerEffectLevel(row);
  return (
    <p className="small mute">
      {lower === null
        ? effect
        : rich('sheet.potential.effectBelow', {
            level: <Chip>{levelText(lower)}</Chip>,
            effect,
          })}
    </p>
  );
}
