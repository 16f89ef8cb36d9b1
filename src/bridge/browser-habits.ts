// Takes from a document what belongs to a browser and not to an application: new tabs, printing, going back,
// the menu of a right click, opening a dropped file, remembering what was typed.
import type { WindowEvent } from './json-channel.ts';

/** Keys that edit or search text stay with the browser. */
const TEXT_KEYS = new Set(['a', 'c', 'v', 'x', 'y', 'z', 'f', 'g', 'enter', 'backspace', 'delete', 'insert']);
const SHIFTED_TEXT_KEYS = new Set(['g', 'v', 'z']);
const MOVING_KEYS = /^(arrow|home|end|page|tab)/;
const FUNCTION_KEY = /^f([1-9]|1[0-2])$/;
/** How far the wheel turns for one step of the zoom: less than one notch, also on an enlarged page. */
const WHEEL_STEP = 30;

/** Keys with Alt that go back in a browser, or open its own menus. */
const ALT_KEYS = /^(arrow(left|right)|home|[a-z])$/;

const onMac = navigator.platform.startsWith('Mac');

/**
 * The name of a key that is the browser's or the application's own, as "mod+shift+r", or null for one that
 * belongs to the text or the page. "mod" is the key that this system uses for commands.
 */
function commandKey(event: KeyboardEvent): string | null {
  const key = plainName(event);
  const mod = onMac ? event.metaKey : event.ctrlKey;
  // AltGr writes characters such as "@", although Windows reports it as Ctrl with Alt.
  if (event.getModifierState('AltGraph')) return null;
  if (FUNCTION_KEY.test(key)) {
    const searches = key === 'f3';
    const closesWindow = event.altKey && key === 'f4';
    const opensTextMenu = event.shiftKey && key === 'f10';
    return searches || closesWindow || opensTextMenu ? null : key;
  }
  // Shift+Escape opens the browser's task manager.
  if (event.shiftKey && key === 'escape') return 'shift+escape';
  if (event.altKey && !mod) return ALT_KEYS.test(key) && !onMac ? `alt+${key}` : null;
  if (!mod || /^(control|meta|shift|alt)/.test(key)) return null;
  if (!event.shiftKey && !event.altKey && TEXT_KEYS.has(key)) return null;
  if (MOVING_KEYS.test(key) || (event.shiftKey && SHIFTED_TEXT_KEYS.has(key))) return null;
  // Shift counts only with a letter: some keyboards need it to write a sign such as "/".
  return `mod+${event.shiftKey && /^[a-z]$/.test(key) ? 'shift+' : ''}${key}`;
}

/**
 * The key without its modifiers. Where a keyboard writes no Latin letters, or no 0 without Shift (as French ones), the
 * key's place on the keyboard decides.
 */
function plainName({ key, code, shiftKey }: KeyboardEvent): string {
  if (key === '+' || key === '=') return 'plus';
  if (key === '-' || key === '_') return 'minus';
  if (code === 'Digit0' && !shiftKey) return '0';
  const letter = /^Key([A-Z])$/.exec(code)?.[1];
  return (letter && !/^[a-z]$/i.test(key) ? letter : key).toLowerCase();
}

/**
 * Ends the browser's habits in this document, and reports the keys and clicks that the application may answer to.
 * Listening to the wheel slows down scrolling, so the page does it only while Ctrl is pressed. The window's own
 * document always does (`hearsWheel`): it hardly scrolls, and does not hear a Ctrl that is pressed in the page.
 */
export function leaveBrowserHabits(tell: (event: WindowEvent) => void, hearsWheel = false): void {
  const report = (key: string) => tell({ kind: 'key', key });
  let altAlone = false;
  let turned = 0;

  function onKeyDown(event: KeyboardEvent): void {
    if (!event.isTrusted) return;
    altAlone = event.key === 'Alt' && !event.ctrlKey && !event.shiftKey && !event.metaKey;
    if (event.key === 'Control') hearWheel();
    const key = commandKey(event);
    if (key === null) return;
    event.preventDefault();
    report(key);
  }

  function onKeyUp(event: KeyboardEvent): void {
    if (!event.isTrusted) return;
    if (event.key === 'Control') leaveWheel();
    if (event.key !== 'Alt' || !altAlone || onMac) return;
    event.preventDefault();
    report('alt');
  }

  function hearWheel(): void {
    addEventListener('wheel', onWheel, { passive: false });
  }

  function leaveWheel(): void {
    if (!hearsWheel) removeEventListener('wheel', onWheel);
  }

  function onWheel(event: WheelEvent): void {
    if (!event.isTrusted || !event.ctrlKey) return;
    event.preventDefault();
    turned += event.deltaY;
    if (Math.abs(turned) < WHEEL_STEP) return;
    report(turned < 0 ? 'mod+plus' : 'mod+minus');
    turned = 0;
  }

  addEventListener('keydown', onKeyDown, true);
  addEventListener('keyup', onKeyUp, true);
  addEventListener('pointerdown', () => (altAlone = false), true);
  addEventListener('blur', leaveWheel);
  if (hearsWheel) hearWheel();
  addEventListener('contextmenu', (event) => {
    event.preventDefault();
    if (event.isTrusted && takesText(event.target))
      tell({ kind: 'textMenu', x: event.clientX, y: event.clientY });
  });
  // The browser would keep what was typed in its own files, where it outlasts the player's record.
  addEventListener('focusin', ({ target }) => {
    if (target instanceof Element && target.matches('input, textarea, select'))
      target.setAttribute('autocomplete', 'off');
  });
  for (const type of ['dragover', 'drop']) addEventListener(type, (event) => event.preventDefault());
}

function takesText(target: EventTarget | null): boolean {
  return target instanceof Element && target.closest('input, textarea, [contenteditable]') !== null;
}
