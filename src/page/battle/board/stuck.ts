// Tells when the steps have scrolled up to the board, which then has to be small.
import { type RefObject, useEffect, useState } from 'react';

/** `edge` begins where the small board would begin, and ends with the steps. */
export function useStuck(board: RefObject<HTMLElement | null>, edge: RefObject<HTMLElement | null>): boolean {
  const [stuck, setStuck] = useState(false);
  useEffect(() => {
    const target = edge.current;
    if (target === null) return;
    // Only the top line of what scrolls counts: the edge is on it, or is not.
    const line = { root: target.closest('.pane'), rootMargin: '0px 0px -100% 0px' };
    const observer = new IntersectionObserver((entries) => {
      const reached = entries.at(-1)!.isIntersecting;
      const { current } = board;
      // The large board leaves its height behind, so that nothing below it moves.
      if (reached && current !== null && !('stuck' in current.dataset))
        current.style.setProperty('--full-board', `${current.offsetHeight}px`);
      setStuck(reached);
    }, line);
    observer.observe(target);
    return () => observer.disconnect();
  }, [board, edge]);
  return stuck;
}
