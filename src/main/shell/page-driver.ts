// Drives the page with real pointer and key events and takes its picture.

import type { BrowserSession } from './browser-session.ts';
import type { MouseEventParams } from './devtools-protocol.ts';
import type { PageDriver } from './shell.ts';

/** The codes that the browser knows keys by. */
const KEY_CODES = { Tab: 9, Enter: 13, Escape: 27, End: 35 };

/**
 * The session is fetched anew for every command, so nothing here holds on to an old one when the
 * caller's function starts to return another.
 */
export function drivePage(session: () => BrowserSession): PageDriver {
  const evaluate = (expression: string) => session().evaluate(expression);

  /** The middle of the element in the window, after it was scrolled into view. */
  async function middleOf(selector: string): Promise<{ x: number; y: number }> {
    // As a JSON string the selector is also a script literal, so the quotes in [data-id="a"]
    // cannot end the string early.
    const text = JSON.stringify(selector);
    const middle = await evaluate(`(() => {
      const element = document.querySelector(${text});
      if (!element) throw new Error('The page has no element ' + ${text});
      element.scrollIntoView({ block: 'nearest', inline: 'nearest', behavior: 'instant' });
      const { x, y, width, height } = element.getBoundingClientRect();
      return { x: x + width / 2, y: y + height / 2 };
    })()`);
    const inPage = middle as { x: number; y: number };
    // The rectangle counts from the page's own corner, while mouse events count from the window's.
    // With the page at (0, 40) and a zoom of 1.5, the point (100, 20) becomes (150, 70).
    const place = await session().call('pagePlace');
    return { x: place.x + inPage.x * place.zoom, y: place.y + inPage.y * place.zoom };
  }

  const mouse = (event: MouseEventParams) => session().tab.call('Input.dispatchMouseEvent', event);

  return {
    evaluate,
    async hover(selector) {
      await mouse({ type: 'mouseMoved', ...(await middleOf(selector)) });
    },
    async click(selector) {
      const at = await middleOf(selector);
      await mouse({ type: 'mouseMoved', ...at });
      await mouse({ type: 'mousePressed', ...at, button: 'left', clickCount: 1 });
      await mouse({ type: 'mouseReleased', ...at, button: 'left', clickCount: 1 });
    },
    async type(text) {
      await session().tab.call('Input.insertText', { text });
    },
    async press(key) {
      // One name serves as both key and code because the two are equal for these four keys; a
      // letter would need "KeyA" beside "a".
      const event = { key, code: key, windowsVirtualKeyCode: KEY_CODES[key] };
      // Enter types a carriage return, without which a focused button or form would not react to
      // it.
      const text = key === 'Enter' ? '\r' : '';
      await session().tab.call('Input.dispatchKeyEvent', { type: 'keyDown', ...event, text });
      await session().tab.call('Input.dispatchKeyEvent', { type: 'keyUp', ...event });
    },
    async picture() {
      // Clipping to the page's place leaves out whatever the window shows around it.
      const { x, y, width, height } = await session().call('pagePlace');
      const clip = { x, y, width, height, scale: 1 };
      const { data } = await session().tab.call('Page.captureScreenshot', { format: 'png', clip });
      return Buffer.from(data, 'base64');
    },
  };
}
