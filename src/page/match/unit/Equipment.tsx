// What a unit wore: its completed sets, each piece with its stats, and what the substats add to its damage.
import type { GearDamage, GearPieceView, StatLineView } from '@orvane/shared';
import { Bar } from '../../kit/bars.tsx';
import { formatInteger } from '../../kit/formatters.ts';
import { statLabel, statValue } from '../../kit/labels.ts';
import { Icon } from '../../kit/layout.tsx';
import { POINT } from '../../kit/line-ends.ts';
import { rich, t } from '../../kit/messages.tsx';
import { gameTermOf, gameText, STAT_TERM } from '../../kit/terms.ts';
import { SpokenTip, tipItem, tipProps } from '../../kit/tips.ts';
import { TipButton } from '../TipButton.tsx';
import {
  gearLabel,
  gearLevel,
  gearTerms,
  pieceReadout,
  readoutWhy,
  type SetGroup,
  setGroups,
  setName,
  setPieces,
  shareText,
  unknownReadoutTip,
} from './gear-words.ts';
import './Equipment.css';

interface EquipmentProps {
  gear: readonly GearPieceView[];
  /** What the substats add to the damage. Always set for the units of a match; without it the texts say so. */
  damage: GearDamage | undefined;
}

export function Equipment({ gear, damage }: EquipmentProps) {
  if (gear.length === 0) return <p className="dim">{t('unit.gear.none')}</p>;
  const groups = setGroups(gear);
  const shares = damage?.pieces ?? [];
  const most = Math.max(...shares.map((share) => share ?? 0));
  return (
    <div className="gear">
      <GearDamageSummary damage={damage} />
      {groups.length > 0 && (
        <ul className="gear__sets small" data-tips="">
          {groups.map((group) => (
            <SetChip key={group.set.id} group={group} />
          ))}
        </ul>
      )}
      <ul className="gear__pieces" data-tips="">
        {gear.map((piece, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a unit may wear a piece twice, and their order never changes
          <li key={at}>
            <Piece piece={piece} />
            <GearDamageLine value={shares[at] ?? null} damage={damage} most={most} />
          </li>
        ))}
      </ul>
    </div>
  );
}

function GearDamageSummary({ damage }: Pick<EquipmentProps, 'damage'>) {
  if (damage === undefined || damage.unit === null)
    return (
      <p className="dim">
        <TipButton tip={unknownReadoutTip(damage)} data-gear-readout="">
          {t('unit.readout.unknown')}
        </TipButton>
      </p>
    );
  const tip = {
    title: t('unit.readout.title'),
    meta: [t('unit.readout.skills', { n: damage.skills })],
    body: t('unit.readout.note'),
  };
  return (
    <p>
      <TipButton tip={tip} data-gear-readout="">
        {rich('unit.readout.summary', { share: <strong>{shareText(damage.unit)}</strong> })}
      </TipButton>
    </p>
  );
}

function SetChip({ group }: { group: SetGroup }) {
  const { set, count, activations, active } = group;
  const tip = {
    title: setName(set),
    meta: [setPieces(group), activations > 1 && t('unit.set.applies', { n: activations })],
    body: set.desc,
  };
  return (
    // A screen reader need not say the tip of a complete set, as the visible text says the same.
    <li className="gear__set" data-active={active || undefined} {...(active ? tipProps(tip) : tipItem(tip))}>
      <Icon src={set.icon} />
      <span {...(set.name !== null && gameText())}>{setName(set)}</span>
      {activations > 1 && <span>×{formatInteger(activations)}</span>}
      <span className="dim">
        {formatInteger(count)}/{set.pieces === null ? '?' : formatInteger(set.pieces)}
      </span>
      {active && set.desc !== null && (
        <span className="mute" {...gameText()}>
          {set.desc}
        </span>
      )}
    </li>
  );
}

function Piece({ piece }: { piece: GearPieceView }) {
  const { name, icon, grade, level, mainStat, substats } = piece;
  const terms = gearTerms(piece);
  return (
    <>
      <div className="gear__head">
        <Icon src={icon}>
          <span className="gear__no-picture" />
        </Icon>
        <div>
          <p className="gear__name" data-grade={grade ?? undefined} {...(name !== null && gameText())}>
            {gearLabel(piece)}
          </p>
          <p className="small dim dots">
            {terms.length > 0 && <span {...gameText()}>{terms.join(POINT)}</span>}
            <span>{gearLevel(level)}</span>
          </p>
        </div>
      </div>
      {mainStat === null ? (
        <p className="dim">{t('unit.gear.mainNotCaptured')}</p>
      ) : (
        <StatRow line={mainStat} small={false} />
      )}
      {substats.map((line, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a piece may carry a stat twice, and its lines never change
        <StatRow key={at} line={line} small />
      ))}
    </>
  );
}

function StatRow({ line, small }: { line: StatLineView; small: boolean }) {
  const termId = line.stat === null ? null : gameTermOf(STAT_TERM, line.stat);
  return (
    <p className="stat-row" data-small={small || undefined}>
      <Icon src={line.icon} />
      <span {...(termId !== null && gameText(termId))}>{statLabel(line)}</span>
      <span className="stat-row__value">{statValue(line)}</span>
    </p>
  );
}

interface GearDamageLineProps extends Pick<EquipmentProps, 'damage'> {
  value: number | null;
  /** The largest value of all pieces, which has the full length of the bar. */
  most: number;
}

function GearDamageLine({ value, damage, most }: GearDamageLineProps) {
  if (damage === undefined || damage.unit === null)
    return (
      <p className="gear__worth small" data-dim="">
        <span data-gear-readout="" {...tipProps(unknownReadoutTip(damage))}>
          {t('unit.readout.piece.unknown')}
        </span>
        {/* A screen reader says the reason at once, as the visible words alone do not help. */}
        <SpokenTip tip={{ body: readoutWhy(damage) }} />
      </p>
    );
  const { text, tip, dim } = pieceReadout(value);
  return (
    <p className="gear__worth small" data-dim={dim || undefined}>
      {value !== null && <Bar value={value / most} />}
      <span data-gear-readout="" {...tipItem(tip)}>
        {text}
      </span>
    </p>
  );
}
