// The team needs that a side's fielded units met, one chip for each.
import type { CoverageNeed, DraftCoverage, SideName } from '@orvane/shared';
import { formatInteger, formatList } from '../../kit/formatters.ts';
import { type SideRef, sideSelect, unitLabel } from '../../kit/labels.ts';
import { type TextNode, t } from '../../kit/messages.tsx';
import { gameText } from '../../kit/terms.ts';
import { SpokenTip, type TipContent, tipProps } from '../../kit/tips.ts';
import { HelpMark, TipButton } from '../TipButton.tsx';
import {
  type CoveredNeed,
  coverageNote,
  coveredTip,
  formDependentTip,
  groupWord,
  isDependable,
  needName,
  needsTotal,
  notCoveredTip,
  removedLine,
} from './coverage-words.ts';
import './DraftCoverageChips.css';

interface DraftCoverageChipsProps {
  /** Absent when the side fielded no unit. */
  coverage: DraftCoverage | undefined;
  /**
   * Used only to mark the opponent's block with `data-end`. The wording comes from `owner`.
   */
  side: SideName;
  owner: SideRef;
}

export function DraftCoverageChips({ coverage, side, owner }: DraftCoverageChipsProps) {
  // Two different gaps, in this order: no coverage at all, then coverage that could not be worked
  // out. Past both checks the type is narrowed, so the lists below can be read.
  if (coverage === undefined) return <p className="dim">{t('match.coverage.notComputed')}</p>;
  if (!coverage.available) return <p className="dim">{t('match.coverage.noTable')}</p>;
  const { covered, formDependent, unknown, removed, counted } = coverage;
  // One tip serves the pointer and the spoken text of the count. The first number counts only
  // `covered`: needs that hang on a form get chips below but do not raise it.
  const count = notCoveredTip(coverage);
  // `|| undefined` leaves the attribute out for the player's side. React would write a plain false
  // as `data-end="false"`, which a selector for the bare attribute would still match.
  return (
    <div className="needs" data-end={side === 'opponent' || undefined}>
      <p className="needs__head">
        <span className="strong">{t('match.coverage.title')}</span>
        <TipButton className="mute" tip={count} spoken={count}>
          {formatInteger(covered.length)}/{formatInteger(needsTotal(coverage))}
        </TipButton>
        <HelpMark tip={{ title: t('match.coverage.title'), body: coverageNote(coverage, owner) }} />
      </p>
      <ul className="needs__chips" data-tips="" aria-label={t('match.coverage.aria', sideSelect(owner))}>
        {covered.map((entry) => (
          <NeedChip
            key={entry.need.key}
            entry={entry}
            tip={coveredTip(entry)}
            look={isDependable(entry) ? 'full' : 'line'}
          />
        ))}
        {formDependent.map((entry) => (
          <NeedChip key={entry.need.key} entry={entry} tip={formDependentTip(entry)} look="open" />
        ))}
      </ul>
      {unknown.length > 0 && (
        <p className="small tone" data-tone="hold">
          {t('match.coverage.unknownUnits', { units: formatList(unknown.map(unitLabel), 'plain') })}
        </p>
      )}
      {removed !== null && <p className="small dim">{removedLine(removed, counted.length)}</p>}
    </div>
  );
}

interface NeedChipProps {
  entry: CoveredNeed;
  tip: TipContent;
  /** `full`: the need was met for sure. `line`: only under some condition. `open`: only in one form of the unit. */
  look: 'full' | 'line' | 'open';
}

/**
 * The tip is used twice: as it stands for the chip, and as spoken text under the name of the
 * need's group. The new title has to follow the spread, or the tip's own title would win.
 */
function NeedChip({ entry: { need }, tip, look }: NeedChipProps) {
  return (
    <li className="chip" data-look={look} {...tipProps(tip)}>
      {needLabel(need)}
      <SpokenTip tip={{ ...tip, title: groupWord(need.group) }} />
    </li>
  );
}

/** The need's name from the game data, or else the page's own words. */
function needLabel(need: CoverageNeed): TextNode {
  // A name equal to its key counts as no name from the game data. Key `stun` with name `STUN` is
  // shown as game text, while key `stun` with name `stun` goes to `needName`.
  return need.name === need.key ? needName(need) : <span {...gameText()}>{need.name}</span>;
}
