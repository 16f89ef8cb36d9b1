// A unit, a roster, a match's status and an opponent's tags, drawn the same way on every screen.
import type { MatchStatus, SideName, UnitRef, UnitSummaryView } from '@orvane/shared';
import { type ReactNode, useId, useLayoutEffect, useRef, useState } from 'react';
import { estimateTextPx, formatInteger, formatList, formatSigned } from './formatters.ts';
import { matchStatusLabel, monogram, type SideRef, sideSelect, unitLabel } from './labels.ts';
import { Icon } from './layout.tsx';
import { t } from './messages.tsx';
import { gameText } from './terms.ts';
import { tipProps } from './tips.ts';
import './units.css';

interface PortraitProps {
  src: string | null;
  name: string | null;
  templateId: number;
}

/** A unit's picture, or its monogram where there is none. */
export function Portrait({ src, name, templateId }: PortraitProps) {
  return (
    <Icon src={src} className="portrait">
      <span className="portrait" data-monogram="" aria-hidden="true" {...gameText()}>
        {monogram(name, templateId)}
      </span>
    </Icon>
  );
}

interface PlateProps {
  unit: UnitRef;
  /** In px; 42 when left out. */
  size?: number;
  /** Drawn on top of the picture, such as a number at its corner. */
  children?: ReactNode;
}

/** A unit's picture with the colour of its side at the foot. */
export function Plate({ unit, size, children }: PlateProps) {
  return (
    <span className="plate" style={size === undefined ? undefined : { '--plate': `${size}px` }}>
      <Portrait src={unit.portrait} name={unit.name} templateId={unit.templateId} />
      {children}
    </span>
  );
}

/** The attributes of game text for a unit's name. None if the name is missing and the page words it. */
export function unitNameProps({ name }: UnitRef) {
  return name === null ? {} : gameText();
}

function draftState({ bannedInDraft, fielded }: UnitSummaryView): string {
  if (bannedInDraft) return t('match.unit.removed');
  return fielded ? t('match.unit.fielded') : t('match.unit.notFielded');
}

/** The width for a tile's name, and the text size of names and small tags. Both as in the styles. */
const NAME_ROOM_PX = 46;
const TEXT_PX = 11;

/**
 * For a name that is too long for one line: whether it has several words, and so can take two lines. Only these names
 * are clipped, as clipping slows down a scrolling list.
 */
function nameLength(label: string): 'words' | 'word' | undefined {
  if (estimateTextPx(label, TEXT_PX) <= NAME_ROOM_PX) return undefined;
  return label.includes(' ') ? 'words' : 'word';
}

/** One unit of a roster. */
export function UnitTile({ unit, side }: { unit: UnitSummaryView; side: SideName }) {
  const levelId = useId();
  const label = unitLabel(unit);
  const state = draftState(unit);
  const level = unit.levelObserved
    ? t('unit.level', { level: formatInteger(unit.level) })
    : t('match.unit.levelNotObserved');
  return (
    <div
      className="unit-tile"
      data-side={side}
      data-removed={unit.bannedInDraft || undefined}
      role="img"
      aria-label={formatList([label, state], 'plain')}
      aria-describedby={levelId}
      {...tipProps({ title: label, meta: [level, state] })}
    >
      <Plate unit={unit} />
      <span
        className="unit-tile__name"
        data-long={nameLength(label)}
        aria-hidden="true"
        {...unitNameProps(unit)}
      >
        {label}
      </span>
      {/* More screen readers know this way than `aria-description`. */}
      <span id={levelId} hidden>
        {level}
      </span>
    </div>
  );
}

interface RosterStripProps {
  roster: readonly UnitSummaryView[];
  /** The side on which the roster is drawn, and its colour. Messages use `owner` to name the side. */
  side: SideName;
  owner: SideRef;
}

/** A side's units in a row. The opponent's are in reverse order, so that both rosters start at the outer edge. */
export function RosterStrip({ roster, side, owner }: RosterStripProps) {
  if (roster.length === 0) return <p className="dim">{t('match.roster.notCaptured')}</p>;
  const units = side === 'self' ? roster : roster.toReversed();
  return (
    <ul
      className="roster"
      data-side={side}
      data-tips=""
      aria-label={t('match.roster.aria', sideSelect(owner))}
    >
      {units.map((unit, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a roster may hold a unit twice, and its order never changes
        <li key={at}>
          <UnitTile unit={unit} side={side} />
        </li>
      ))}
    </ul>
  );
}

/** A unit inline in a sentence or a cell. */
export function UnitBadge({ unit, side, note }: { unit: UnitRef; side?: SideName; note?: string }) {
  return (
    <span className="unit-badge" data-side={side}>
      <Plate unit={unit} size={22} />
      <span {...unitNameProps(unit)}>{unitLabel(unit)}</span>
      {note !== undefined && <span className="dim">{note}</span>}
    </span>
  );
}

/** Shows the status of a match that is not complete. */
export function StatusBadge({ status }: { status: MatchStatus }) {
  if (status === 'complete') return null;
  return (
    <span className="badge" data-tone={status === 'held' ? 'hold' : 'mute'}>
      {matchStatusLabel(status)}
    </span>
  );
}

/** The player's tags of an opponent, as they were typed. */
export function TagChips({ tags, small = false }: { tags: readonly string[]; small?: boolean }) {
  if (tags.length === 0) return null;
  return (
    <ul className="tags" aria-label={t('opponents.tags.aria')} data-small={small || undefined}>
      {tags.map((tag) => (
        <li key={tag} className="tag" data-verbatim="">
          {tag}
        </li>
      ))}
    </ul>
  );
}

/** The width of a small tag without its text but with the gap before it, and the width of a count such as "+3". */
const TAG_FRAME_PX = 18;
const MORE_PX = 32;

/** How many tags one line has room for. This is estimated, as only tags that are drawn could be measured. */
function tagsWithin(tags: readonly string[], roomPx: number): number {
  let used = 0;
  for (const [at, tag] of tags.entries()) {
    used += estimateTextPx(tag, TEXT_PX) + TAG_FRAME_PX;
    const isLast = at === tags.length - 1;
    if (used + (isLast ? 0 : MORE_PX) > roomPx) return at;
  }
  return tags.length;
}

/** As many tags as fit on one line. The others are counted at the end, such as "+3", with a tip that lists them. */
export function TagLine({ tags }: { tags: readonly string[] }) {
  const line = useRef<HTMLUListElement>(null);
  const [whole, setWhole] = useState(1);
  useLayoutEffect(() => {
    const { current } = line;
    if (current === null) return;
    const fill = () => setWhole(tagsWithin(tags, current.clientWidth));
    fill();
    const observer = new ResizeObserver(fill);
    observer.observe(current);
    return () => observer.disconnect();
  }, [tags]);
  // The first tag is always shown, cut if necessary.
  const shown = Math.max(1, whole);
  const rest = tags.slice(shown);
  return (
    <ul ref={line} className="tags" aria-label={t('opponents.tags.aria')} data-small="" data-line="">
      {tags.slice(0, shown).map((tag) => (
        <li key={tag} className="tag" data-verbatim="" {...(whole === 0 && tipProps({ meta: [tag] }))}>
          {tag}
        </li>
      ))}
      {rest.length > 0 && (
        <li className="tags__more" {...tipProps({ meta: rest })}>
          {formatSigned(rest.length)}
        </li>
      )}
    </ul>
  );
}
