// The small signs of a unit: its class and element, limit-break stars and stellar sigil.
import { useArt } from '../../kit/art.ts';
import { formatInteger } from '../../kit/formatters.ts';
import { Icon } from '../../kit/layout.tsx';
import { t } from '../../kit/messages.tsx';
import { CLASS_TERM, ELEMENT_TERM, gameLabel, gameTermOf, gameText, term } from '../../kit/terms.ts';
import { tipProps } from '../../kit/tips.ts';
import './marks.css';

/** The number of stars, unless `max` gives another one. */
const LIMIT_BREAK_MAX = 3;
/** The last stage of the sigil. */
const SIGIL_MAX = 7;

/**
 * Null and 0 are not alike: null gives words that say the value was not captured, and 0 gives a
 * full row of unlit stars.
 */
export function StarRow({ value, max = LIMIT_BREAK_MAX }: { value: number | null; max?: number }) {
  // The hook runs before the early return, because React needs the same hooks in the same order on
  // each render. The other components here keep to this too.
  const { limitBreakStarOn, limitBreakStarOff } = useArt();
  if (value === null) return <span className="dim">{t('unit.limitBreak.notCaptured')}</span>;
  const figures = { value: formatInteger(value), max: formatInteger(max) };
  return (
    <span
      className="stars"
      role="img"
      aria-label={t('unit.limitBreak.aria', figures)}
      {...tipProps({ title: term('SI_LIMIT_BREAK_01'), meta: [t('unit.limitBreak.meta', figures)] })}
    >
      {Array.from({ length: max }, (_, at) => {
        // With a value of 2 and a `max` of 3, places 0 and 1 are lit and place 2 is not. A value
        // above `max` lights all the stars but adds none, while the label still gives the value
        // itself.
        const on = at < value;
        return (
          // biome-ignore lint/suspicious/noArrayIndexKey: a star is nothing but its place
          <Icon key={at} src={on ? limitBreakStarOn : limitBreakStarOff}>
            <i data-on={on || undefined} />
          </Icon>
        );
      })}
    </span>
  );
}

/**
 * Null gives words, and 0 or less gives nothing at all. From 1 to 6 the badge shows the number,
 * and from 7 on the word for the last stage.
 */
export function SigilBadge({ value }: { value: number | null }) {
  const { sigilBadge } = useArt();
  if (value === null) return <span className="dim">{t('unit.sigil.notCaptured')}</span>;
  if (value <= 0) return null;
  const grade = value >= SIGIL_MAX ? t('unit.sigil.max') : formatInteger(value);
  return (
    <span
      className="sigil"
      role="img"
      aria-label={t('unit.sigil.aria', { grade })}
      {...tipProps({ title: term('SI_UNIT_STAR_GRADE_ENFORCE'), meta: [t('unit.sigil.meta', { grade })] })}
    >
      <Icon src={sigilBadge}>
        <i />
      </Icon>
      {grade}
    </span>
  );
}

/** Pictures on the portrait. Hidden from screen readers, as the words beside it say the same. */
export function ElementClassMark({
  element,
  unitClass,
}: {
  element: string | null;
  unitClass: string | null;
}) {
  const { squares, classes } = useArt();
  // A code without a picture is treated like a missing one. The mark goes away only if both
  // pictures are missing; with one of them, the other `Icon` gets null.
  const square = element === null ? null : (squares[element] ?? null);
  const symbol = unitClass === null ? null : (classes[unitClass] ?? null);
  if (square === null && symbol === null) return null;
  return (
    <span className="class-mark" aria-hidden="true">
      <Icon src={square} />
      <Icon src={symbol} />
    </span>
  );
}

/**
 * The keys have to match the values of `kind` in `Trait`, which picks its table of terms by them.
 */
const TRAITS = { class: CLASS_TERM, element: ELEMENT_TERM };

export function Trait({ kind, value }: { kind: 'class' | 'element'; value: string | null }) {
  const art = useArt();
  if (value === null) return null;
  // Elements use `art.elements` here, whereas `ElementClassMark` takes them from `squares`. The
  // class pictures are shared by both.
  const pictures = kind === 'class' ? art.classes : art.elements;
  return (
    <span className="trait">
      <Icon src={pictures[value] ?? null} />
      <span {...gameText(gameTermOf(TRAITS[kind], value) ?? undefined)}>
        {gameLabel(TRAITS[kind], value)}
      </span>
    </span>
  );
}
