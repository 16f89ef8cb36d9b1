// Gives the focus back to the field of the page that had it before a menu or a box was open: a frame does not do so
// itself.

export function keepFocus(): void {
  let last: HTMLElement | null = null;
  addEventListener('focusout', ({ target }) => {
    if (target instanceof HTMLElement) last = target;
  });
  // After a press beside all fields, no field gets the focus back. The press that opens a menu does not count: the
  // focus is in the menu by then.
  addEventListener('pointerup', () => {
    if (document.hasFocus() && document.activeElement === document.body) last = null;
  });
  addEventListener('focus', () => {
    if (document.activeElement === document.body) last?.focus({ preventScroll: true });
  });
}
