// Gives a field of the page its focus back after the menu or a box had it: a frame forgets it on its own.

export function keepFocus(): void {
  let last: HTMLElement | null = null;
  addEventListener('focusout', ({ target }) => {
    if (target instanceof HTMLElement) last = target;
  });
  // A press beside every field means that none shall have it; the press that opens a menu is not one.
  addEventListener('pointerup', () => {
    if (document.hasFocus() && document.activeElement === document.body) last = null;
  });
  addEventListener('focus', () => {
    if (document.activeElement === document.body) last?.focus({ preventScroll: true });
  });
}
