// Drives the page with real pointer and key events and takes its picture.

import type { BrowserSession } from './browser-session.ts';
import type { MouseEventParams } from './devtools-protocol.ts';
import type { PageDriver } from './shell.ts';

/** The keys that do something without a modifier, with the code that the browser goes by. */
const KEY_CODES: Readonly<Record<string, number>> = {
  Backspace: 8,
  Tab: 9,
  Enter: 13,
  Escape: 27,
  ' ': 32,
  PageUp: 33,
  PageDown: 34,
  End: 35,
  Home: 36,
  ArrowLeft: 37,
  ArrowUp: 38,
  ArrowRight: 39,
  ArrowDown: 40,
  Delete: 46,
};
const KEY_TEXTS: Readonly<Record<string, string>> = { Enter: '\r', ' ': ' ' };

export function drivePage(session: () => BrowserSession): PageDriver {
  const evaluate = (expression: string) => session().evaluate(expression);

  /** The middle of the element in the window, after it was scrolled into view. */
  async function middleOf(selector: string): Promise<{ x: number; y: number }> {
    const text = JSON.stringify(selector);
    const middle = await evaluate(`(() => {
      const element = document.querySelector(${text});
      if (!element) throw new Error('The page has no element ' + ${text});
      element.scrollIntoView({ block: 'nearest', inline: 'nearest', behavior: 'instant' });
      const { x, y, width, height } = element.getBoundingClientRect();
      return { x: x + width / 2, y: y + height / 2 };
    })()`);
    const inPage = middle as { x: number; y: number };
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
      const code = KEY_CODES[key];
      if (code === undefined) throw new Error(`No such key: ${key}`);
      const event = { key, code: key === ' ' ? 'Space' : key, windowsVirtualKeyCode: code };
      const text = KEY_TEXTS[key];
      await session().tab.call(
        'Input.dispatchKeyEvent',
        text ? { type: 'keyDown', ...event, text } : { type: 'rawKeyDown', ...event },
      );
      await session().tab.call('Input.dispatchKeyEvent', { type: 'keyUp', ...event });
    },
    async picture() {
      const { x, y, width, height } = await session().call('pagePlace');
      const clip = { x, y, width, height, scale: 1 };
      const { data } = await session().tab.call('Page.captureScreenshot', { format: 'png', clip });
      return Buffer.from(data, 'base64');
    },
  };
}
