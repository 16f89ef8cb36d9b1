// The bubble that shows the open tip. There is one for the whole window.
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { estimateTextPx } from '../formatters.ts';
import { endAtPoints } from '../line-ends.ts';
import type { ShownTip } from './content.ts';
import { leadThroughTips } from './groups.ts';
import { keepTips, type OpenTip } from './keeper.ts';
import { placeAbove, placeBeside, placeTip, roomBeside } from './place.ts';
import './tips.css';

const TEXT_PX = 13;
/** Text widths from which on the bubble is wider: nearly three lines for a fact, and eight for the body. */
const LONG_FACT_PX = 750;
const LONG_BODY_PX = 2200;

/** Without a title and with several lines, the bubble shows several tips at once, and is wide too. */
const isWide = ({ title, meta, body }: ShownTip) =>
  (title === null && meta.length > 1) ||
  meta.some((fact) => estimateTextPx(fact, TEXT_PX) > LONG_FACT_PX) ||
  estimateTextPx(body ?? '', TEXT_PX) > LONG_BODY_PX;

export function TipLayer() {
  const [tip, setTip] = useState<OpenTip | null>(null);
  const bubble = useRef<HTMLDivElement>(null);
  useEffect(() => keepTips(() => bubble.current, setTip), []);
  useEffect(leadThroughTips, []);

  useLayoutEffect(() => {
    const element = bubble.current;
    if (tip === null || element === null) return;
    const trigger = tip.trigger.getBoundingClientRect();
    const beside = tip.trigger.matches('tr') ? roomBeside(trigger) : null;
    const first = tip.trigger.closest('thead, tbody > tr:first-child') !== null;
    element.style.setProperty('--room', beside === null ? '100vw' : `${beside}px`);
    element.showPopover();
    const placing = beside !== null ? placeBeside : first ? placeAbove : placeTip;
    const viewport = { width: innerWidth, height: innerHeight };
    const place = placing(trigger, element.getBoundingClientRect(), viewport);
    element.style.left = `${place.left}px`;
    element.style.top = `${place.top}px`;
  }, [tip]);

  // Marks the trigger, so that the player sees to which element the tip belongs.
  useLayoutEffect(() => {
    const trigger = tip?.trigger;
    trigger?.setAttribute('data-tip-open', '');
    return () => trigger?.removeAttribute('data-tip-open');
  }, [tip?.trigger]);

  return (
    <div aria-live="polite">
      {tip !== null && (
        <div
          ref={bubble}
          popover="manual"
          role="tooltip"
          className="tip"
          data-pinned={tip.pinned}
          data-tone={tip.shown.tone ?? undefined}
          data-wide={isWide(tip.shown) || undefined}
        >
          {tip.shown.title !== null && <p className="tip__title">{tip.shown.title}</p>}
          {tip.shown.meta.length > 0 && (
            <ul>
              {tip.shown.meta.map((fact, at) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: two facts may read alike
                <li key={at}>{endAtPoints(fact)}</li>
              ))}
            </ul>
          )}
          {tip.shown.body !== null && <p className="tip__body">{endAtPoints(tip.shown.body)}</p>}
        </div>
      )}
    </div>
  );
}
