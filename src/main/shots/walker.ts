// Moves through the page as a player does, waits until everything is drawn, and keeps pictures of it.
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { PageDriver } from '../shell/shell.ts';
import type { Asking } from './awaited-answers.ts';
import { ESCAPED_TEXT } from './escaped-text.ts';

/** Tips open after the pointer has rested a moment, and long parts of a screen are drawn after its first ones. */
const THERE_WITHIN_MS = 5_000;
const LOOK_AGAIN_MS = 20;
/** A page that waits longer for an answer will not get it. */
const SETTLED_WITHIN_MS = 60_000;

/**
 * Settles after the next frames, once the page has drawn what it left for later, all pictures are there or have failed,
 * and nothing moves to its place any more.
 */
const DRAWN = `(async () => {
  const frame = () => new Promise((resolve) => requestAnimationFrame(resolve));
  await frame();
  await new Promise((resolve) => requestIdleCallback(resolve, { timeout: 1000 }));
  await frame();
  await Promise.all([...document.images].map((image) => image.decode().catch(() => undefined)));
  const ending = document.getAnimations().filter(({ effect }) => effect?.getComputedTiming().endTime < Infinity);
  await Promise.all(ending.map(({ finished }) => finished.catch(() => undefined)));
})()`;

export interface WalkerOptions {
  page: PageDriver;
  /** Where the pictures go. */
  folder: string;
  asking: Asking;
  /** Whether to look for words that were not translated, wherever a picture is taken. */
  searching: boolean;
}

/** Every step fails when its element is not there. */
export class Walker {
  readonly #options: WalkerOptions;
  readonly #page: PageDriver;
  /** Text that was not translated, with the first picture that shows it. */
  readonly escaped = new Map<string, string>();
  pictures = 0;

  constructor(options: WalkerOptions) {
    this.#options = options;
    this.#page = options.page;
    mkdirSync(options.folder, { recursive: true });
  }

  async picture(name: string): Promise<void> {
    await this.#settled();
    this.pictures += 1;
    const file = `${String(this.pictures).padStart(2, '0')}-${name}.png`;
    if (this.#options.searching) {
      const found = (await this.#page.evaluate(ESCAPED_TEXT)) as string[];
      for (const text of found) if (!this.escaped.has(text)) this.escaped.set(text, file);
    }
    writeFileSync(join(this.#options.folder, file), await this.#page.picture());
  }

  async has(selector: string): Promise<boolean> {
    await this.#settled();
    return (
      (await this.#page.evaluate(`document.querySelector(${JSON.stringify(selector)}) !== null`)) === true
    );
  }

  async click(selector: string): Promise<void> {
    await this.#need(selector);
    await this.#page.click(selector);
  }

  async hover(selector: string): Promise<void> {
    await this.#need(selector);
    await this.#page.hover(selector);
  }

  /** Rests on something, with room around it, until its tip is there. */
  async openTip(selector: string): Promise<void> {
    await this.#with(selector, "element.scrollIntoView({ block: 'center', behavior: 'instant' })");
    await this.hover(selector);
    if (!(await this.#comes('.tip'))) throw new Error(`No tip opens over ${selector}`);
  }

  async type(selector: string, text: string): Promise<void> {
    await this.click(selector);
    await this.#page.type(text);
  }

  /** Scrolls until the element stands at the top, as far as that goes. */
  reveal(selector: string): Promise<void> {
    return this.#with(selector, "element.scrollIntoView({ block: 'start', behavior: 'instant' })");
  }

  /** Opens every such part that is closed, and then those that were inside. */
  async openAll(selector: string): Promise<void> {
    const closed = `${selector}:not([open])`;
    while (await this.has(closed)) {
      await this.#with(closed, 'for (const part of document.querySelectorAll(selector)) part.open = true');
    }
  }

  choose(selector: string, option: number): Promise<void> {
    const change = `element.selectedIndex = ${option}; element.dispatchEvent(new Event('change', { bubbles: true }))`;
    return this.#with(selector, change);
  }

  async #with(selector: string, action: string): Promise<void> {
    await this.#need(selector);
    await this.#page.evaluate(`(() => {
      const selector = ${JSON.stringify(selector)};
      const element = document.querySelector(selector);
      ${action};
    })()`);
  }

  async #need(selector: string): Promise<void> {
    if (!(await this.#comes(selector))) throw new Error(`The page has no element ${selector}`);
  }

  async #comes(selector: string): Promise<boolean> {
    const until = Date.now() + THERE_WITHIN_MS;
    while (!(await this.has(selector))) {
      if (Date.now() > until) return false;
      await wait(LOOK_AGAIN_MS);
    }
    return true;
  }

  /** Waits until the page has every answer that it asked for and has drawn it. */
  async #settled(): Promise<void> {
    const { asking } = this.#options;
    const until = Date.now() + SETTLED_WITHIN_MS;
    for (;;) {
      const { asked, waiting } = asking;
      await this.#page.evaluate(DRAWN);
      // Drawing what came last may ask for more.
      if (waiting === 0 && asking.asked === asked) return;
      if (Date.now() > until) throw new Error('The page still waits for an answer');
    }
  }
}
