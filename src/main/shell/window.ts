// The application's window, through the lives of more than one browser if need be.
import type { EventContract, EventName } from '@orvane/shared';
import type { Told } from '../../bridge/road.ts';
import type { Question } from '../../window/boxes.ts';
import { DevtoolsError } from './devtools-pipe.ts';
import type { WindowBounds } from './devtools-protocol.ts';
import { type BuiltMenu, buildMenu, type MenuAction } from './menu.ts';
import { drivePage } from './page-driver.ts';
import { chooseSavePath, type SaveBox } from './save-path.ts';
import type { AppWindow, EditRole, FileOptions, Menu, SaveOptions, WindowEnd, WindowRole } from './shell.ts';
import { documentsFolder, thisUser } from './user-system.ts';
import { beginLife, type Life, type LifeOptions } from './window-life.ts';

/** A browser that fails again within this time will not be helped by another window. */
const FAILURE_SPAN_MS = 60_000;
const BROWSER_ENDED = 'The browser ended by itself';

/** Opens the window with the first of the browser's programs that can show it. */
export async function openWindow(options: LifeOptions, programs: readonly string[]): Promise<BrowserWindow> {
  let failure: unknown;
  for (const program of programs) {
    const window = new BrowserWindow(options, program);
    try {
      await window.open();
      return window;
    } catch (error) {
      failure ??= error;
    }
  }
  throw failure;
}

/** A window that goes away leaves every box in it as dismissing it would. */
async function orDismissed<T>(dismissed: T, answer: () => Promise<T>): Promise<T> {
  try {
    return await answer();
  } catch (error) {
    if (error instanceof DevtoolsError) return dismissed;
    throw error;
  }
}

export class BrowserWindow implements AppWindow {
  readonly #options: LifeOptions;
  readonly #program: string;
  readonly #end = Promise.withResolvers<WindowEnd>();
  readonly ended = this.#end.promise;
  readonly page = drivePage(() => this.life);
  browser = { name: '', version: '' };
  #life: Life | null = null;
  #title: string;
  #menu: BuiltMenu = buildMenu([], process.platform);
  #language = 'und';
  /** Settles when the last box to save in is done with: there is one at a time. */
  #saved: Promise<unknown> = Promise.resolve();
  #closing = false;
  #problem = BROWSER_ENDED;
  #failedAt = Number.NEGATIVE_INFINITY;

  constructor(options: LifeOptions, program: string) {
    this.#options = options;
    this.#program = program;
    this.#title = options.title;
  }

  async open(): Promise<void> {
    const life = await beginLife(this.#program, { ...this.#options, title: this.#title }, this.#hear);
    this.#life = life;
    life.browser.ended.then((inOrder) => this.#browserEnded(inOrder));
    life.tab.on('Inspector.targetCrashed', () => {
      this.#problem = 'The page crashed';
      life.browser.kill();
    });
    life.browser.pipe.on('Target.targetDestroyed', ({ targetId }) => {
      if (targetId === life.tab.id) void this.close();
    });
    const { name, version } = life.browser;
    this.browser = { name, version };
    if (this.#closing) await life.browser.close();
    else this.#dress();
  }

  /** What runs the window now. */
  get life(): Life {
    if (!this.#life) throw new DevtoolsError('The window is not open');
    return this.#life;
  }

  push<E extends EventName>(event: E, payload: EventContract[E]): void {
    this.#life?.road.push(event, payload);
  }

  setTitle(title: string): void {
    this.#title = title;
    this.#dress();
  }

  setMenu(menus: readonly Menu[], language: string): void {
    this.#menu = buildMenu(menus, process.platform);
    this.#language = language;
    this.#dress();
  }

  async resize(width: number, height: number): Promise<void> {
    await this.#setBounds({ width, height });
  }

  /** A window that goes away meanwhile has no front. The new one that is on its way comes there by itself. */
  bringForward(): Promise<void> {
    return orDismissed(undefined, async () => {
      if ((await this.#bounds()).windowState === 'minimized')
        await this.#setBounds({ windowState: 'normal' });
      await this.life.tab.call('Page.bringToFront', {});
    });
  }

  ask(question: Question): Promise<number> {
    return orDismissed(question.cancel, () => this.life.call('ask', question));
  }

  chooseFile({ title, extensions }: FileOptions): Promise<string | null> {
    return orDismissed(null, async () => {
      const { tab, callForObject } = this.life;
      const objectId = await callForObject('chooseFile', title, extensions);
      return objectId && (await tab.call('DOM.getFileInfo', { objectId })).path;
    });
  }

  chooseSavePath(options: SaveOptions): Promise<string | null> {
    const chosen = this.#saved.then(() => this.#chooseSavePath(options));
    this.#saved = chosen.catch(() => undefined);
    return chosen;
  }

  #chooseSavePath(options: SaveOptions): Promise<string | null> {
    return orDismissed(null, async () => {
      const { call } = this.life;
      const box: SaveBox = {
        show: (step) => call('chooseSave', step),
        ask: (question) => call('ask', question),
      };
      try {
        return await chooseSavePath(box, options, options.folder ?? documentsFolder(thisUser));
      } finally {
        this.#tell(call('endSave'));
      }
    });
  }

  async copyText(text: string): Promise<void> {
    await this.life.call('copyText', text);
  }

  async close(): Promise<void> {
    this.#closing = true;
    await this.#life?.browser.close();
    // Also the window that is just on its way in place of one that failed.
    await this.ended;
  }

  /** Gives the window's document what it shows of the application. It may have been loaded anew. */
  #dress(): void {
    if (!this.#life) return;
    this.#tell(this.#life.call('setTitle', this.#title));
    this.#tell(this.#life.call('setMenus', this.#menu.drawn, this.#language));
  }

  /** For calls whose answer nobody needs. They fail with the window, or where an older browser lacks a command. */
  #tell(call: Promise<unknown>): void {
    call.catch(() => undefined);
  }

  async #browserEnded(inOrder: boolean): Promise<void> {
    this.#life = null;
    if (this.#closing || inOrder) {
      this.#end.resolve('closed');
      return;
    }
    this.#options.onFailure(this.#problem);
    this.#problem = BROWSER_ENDED;
    const lastFailure = this.#failedAt;
    this.#failedAt = performance.now();
    if (this.#failedAt - lastFailure < FAILURE_SPAN_MS) {
      this.#end.resolve('failed');
      return;
    }
    try {
      await this.open();
    } catch (error) {
      this.#options.onFailure(error instanceof Error ? error.message : String(error));
      this.#end.resolve('failed');
    }
  }

  readonly #hear = (told: Told, inPage: boolean): void => {
    if (told.kind === 'ready') this.#dress();
    if (told.kind === 'menu') this.#perform(this.#menu.actions[told.id]);
    if (told.kind === 'textMenu' && this.#life && this.#menu.forText.length > 0)
      this.#tell(this.#life.call('openTextMenu', this.#menu.forText, { x: told.x, y: told.y, inPage }));
    if (told.kind !== 'key' || this.#life === null) return;
    if (told.key === 'alt' || told.key === 'f10') this.#tell(this.#life.call('toggleMenuFocus'));
    else this.#perform(this.#menu.keys.get(told.key));
  };

  #perform(action: MenuAction | undefined): void {
    if (!action) return;
    if ('onClick' in action) action.onClick();
    else this.#tell(this.#performRole(action.role));
  }

  async #performRole(role: WindowRole | EditRole): Promise<void> {
    const { life } = this;
    switch (role) {
      case 'quit':
      case 'close':
        return this.close();
      case 'reload':
      case 'forceReload':
        return life.call('reloadPage');
      case 'resetZoom':
        return life.call('zoomPage', 0);
      case 'zoomIn':
        return life.call('zoomPage', 1);
      case 'zoomOut':
        return life.call('zoomPage', -1);
      case 'toggleDevTools':
        await life.browser.pipe.send('Target.openDevTools', { targetId: life.tab.id });
        return;
      case 'toggleFullScreen':
        return this.#toggleState('fullscreen');
      case 'zoom':
        return this.#toggleState('maximized');
      case 'minimize':
        return this.#setBounds({ windowState: 'minimized' });
      case 'front':
        return this.bringForward();
      default:
        await life.call('focusPage');
        await life.tab.call('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [role] });
    }
  }

  async #toggleState(state: 'fullscreen' | 'maximized'): Promise<void> {
    const { windowState } = await this.#bounds();
    await this.#setBounds({ windowState: windowState === state ? 'normal' : state });
  }

  async #bounds(): Promise<WindowBounds> {
    const { browser, tab } = this.life;
    return (await browser.pipe.send('Browser.getWindowForTarget', { targetId: tab.id })).bounds;
  }

  async #setBounds(bounds: WindowBounds): Promise<void> {
    const { browser, tab } = this.life;
    const { windowId } = await browser.pipe.send('Browser.getWindowForTarget', { targetId: tab.id });
    await browser.pipe.send('Browser.setWindowBounds', { windowId, bounds });
  }
}
