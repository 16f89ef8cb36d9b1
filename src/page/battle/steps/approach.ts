// Tells when something in a long list comes near the eye, so that what is far away need not be drawn.
import { flushSync } from 'react-dom';

/** Calls back when the element is less than a window away from what is in sight. */
export type Watch = (element: Element, onNear: () => void) => () => void;

/** In px: what is drawn may need more or less room than was thought, and move something else into sight. */
const LEEWAY = 200;

export function watchApproach(): Watch {
  const waiting = new Map<Element, () => void>();
  let observer: IntersectionObserver | null = null;
  let stop = () => {};

  /** However far the player leaps, what comes into sight is there before it is painted. */
  function drawSeen(): void {
    const seen = [...waiting].filter(([element]) => {
      const { top, bottom } = element.getBoundingClientRect();
      return bottom > -LEEWAY && top < innerHeight + LEEWAY;
    });
    if (seen.length === 0) return;
    flushSync(() => {
      for (const [element, onNear] of seen) {
        waiting.delete(element);
        onNear();
      }
    });
    // They may need less room than was thought, and let others into sight.
    drawSeen();
  }

  /** A filter brings turns into sight without any scrolling. Only after its layout does the pane keep its place. */
  function drawFiltered({ currentTarget }: Event): void {
    const laidOut = new ResizeObserver(() => {
      laidOut.disconnect();
      drawSeen();
    });
    laidOut.observe(currentTarget as Element);
  }

  function drawNear(entries: readonly IntersectionObserverEntry[]): void {
    for (const { isIntersecting, target } of entries) if (isIntersecting) waiting.get(target)?.();
  }

  function start(pane: Element | null): IntersectionObserver {
    const begun = new IntersectionObserver(drawNear, { root: pane, rootMargin: '100% 0px' });
    pane?.addEventListener('scroll', drawSeen, { passive: true });
    pane?.addEventListener('change', drawFiltered);
    stop = () => {
      begun.disconnect();
      pane?.removeEventListener('scroll', drawSeen);
      pane?.removeEventListener('change', drawFiltered);
    };
    return begun;
  }

  return (element, onNear) => {
    observer ??= start(element.closest('.pane'));
    waiting.set(element, onNear);
    observer.observe(element);
    return () => {
      waiting.delete(element);
      observer?.unobserve(element);
      if (waiting.size > 0) return;
      stop();
      observer = null;
    };
  };
}
