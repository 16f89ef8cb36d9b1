// The application's window, through the lives of more than one browser if need be.
import { errorMessage, oneAfterAnother } from '@orvane/base';
import type { EventContract, EventName } from '@orvane/shared';
import type { WindowEvent } from '../../bridge/json-channel.ts';
import type { PressedAt, Question } from '../../window/window-calls.ts';
import { type BrowserSession, openBrowserSession, type SessionOptions } from './browser-session.ts';
import { DevtoolsError } from './devtools-pipe.ts';
import type { WindowState } from './devtools-protocol.ts';
import { type BuiltMenu, buildMenu } from './menu-keys.ts';
import { drivePage } from './page-driver.ts';
import { chooseSavePath, type SaveBox } from './save-path.ts';
import {
  type AppWindow,
  type FileOptions,
  type Menu,
  type MenuRole,
  notice,
  type SaveOptions,
  type WindowEnd,
} from './shell.ts';
import { documentsFolder, thisUser } from './user-system.ts';

/** When a browser fails twice within this time, another window will not help. */
const FAILURE_SPAN_MS = 60_000;

/** Opens the window with the first of these browsers that can show it. When none can, the first one's reason is told. */
export async function openWindow(
  options: SessionOptions,
  programs: readonly string[],
): Promise<BrowserWindow> {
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

/** A box whose window goes away counts as dismissed. */
async function orDismissed<T>(dismissed: T, answer: () => Promise<T>): Promise<T> {
  try {
    return await answer();
  } catch (error) {
    if (error instanceof DevtoolsError) return dismissed;
    throw error;
  }
}

export class BrowserWindow implements AppWindow {
  readonly #options: SessionOptions;
  readonly #program: string;
  readonly #end = Promise.withResolvers<WindowEnd>();
  readonly ended = this.#end.promise;
  readonly page = drivePage(() => this.session);
  browser = { name: '', version: '' };
  #session: BrowserSession | null = null;
  #menu: BuiltMenu = buildMenu([], process.platform);
  #language = 'und';
  /** There is one box to save in at a time. */
  readonly #saveInTurn = oneAfterAnother();
  /** The user's documents folder, kept because Windows takes a moment to tell it. */
  #documents: Promise<string> | null = null;
  #closing = false;
  #failedAt = Number.NEGATIVE_INFINITY;

  constructor(options: SessionOptions, program: string) {
    this.#options = options;
    this.#program = program;
  }

  async open(): Promise<void> {
    const session = await openBrowserSession(this.#program, this.#options, this.#hear);
    this.#session = session;
    let problem = 'The browser ended by itself';
    session.browser.ended.then((inOrder) => this.#browserEnded(inOrder, problem));
    session.tab.on('Inspector.targetCrashed', () => {
      problem = 'The page crashed';
      session.browser.kill();
    });
    // Some browsers live on without a window.
    session.browser.pipe.on('Target.targetDestroyed', ({ targetId }) => {
      if (targetId === session.tab.id) void this.close();
    });
    const { name, version } = session.browser;
    this.browser = { name, version };
    if (this.#closing) await session.browser.close();
    else this.#sendMenu();
  }

  /** The browser that shows the window now: after a failure there is another one. */
  get session(): BrowserSession {
    if (!this.#session) throw new DevtoolsError('The window is not open');
    return this.#session;
  }

  push<E extends EventName>(event: E, payload: EventContract[E]): void {
    this.#session?.channel.push(event, payload);
  }

  setMenu(menus: readonly Menu[], language: string): void {
    this.#menu = buildMenu(menus, process.platform);
    this.#language = language;
    this.#sendMenu();
  }

  /** Does nothing when the window has just failed: the new one comes to the front by itself. */
  bringForward(): Promise<void> {
    return orDismissed(undefined, async () => {
      if ((await this.#state()) === 'minimized') await this.#setState('normal');
      await this.session.tab.call('Page.bringToFront', {});
    });
  }

  ask(question: Question): Promise<number> {
    return orDismissed(question.cancel, () => this.session.call('ask', question));
  }

  chooseFile({ title, kind, extensions }: FileOptions): Promise<string | null> {
    return orDismissed(null, async () => {
      const { tab, callForObject } = this.session;
      const objectId = await callForObject('chooseFile', title, kind, extensions);
      return objectId && (await tab.call('DOM.getFileInfo', { objectId })).path;
    });
  }

  chooseSavePath(options: SaveOptions): Promise<string | null> {
    return this.#saveInTurn(() => this.#chooseSavePath(options));
  }

  #chooseSavePath(options: SaveOptions): Promise<string | null> {
    return orDismissed(null, async () => {
      const { call } = this.session;
      const box: SaveBox = {
        show: (step) => call('chooseSave', step),
        ask: (question) => call('ask', question),
      };
      try {
        this.#documents ??= documentsFolder(thisUser);
        return await chooseSavePath(box, options, options.folder ?? (await this.#documents));
      } finally {
        this.#try(() => call('endSave'));
      }
    });
  }

  async copyText(text: string): Promise<void> {
    await this.session.call('copyText', text);
  }

  async close(): Promise<void> {
    this.#closing = true;
    await this.#session?.browser.close();
    // A new window may just be opening in place of one that failed. It is closed, too.
    await this.ended;
  }

  /** The window's document knows no menu when it is loaded, for the first time or anew. */
  #sendMenu(): void {
    this.#try(({ call }) => call('setMenus', this.#menu.drawn, this.#language));
  }

  /** Does what nobody waits for. A failure is ignored: the window has gone, or an older browser lacks the command. */
  #try(work: (session: BrowserSession) => Promise<unknown>): void {
    if (this.#session !== null) work(this.#session).catch(() => undefined);
  }

  async #browserEnded(inOrder: boolean, problem: string): Promise<void> {
    this.#session = null;
    if (this.#closing || inOrder) {
      this.#end.resolve('closed');
      return;
    }
    this.#options.onFailure(problem);
    const lastFailure = this.#failedAt;
    this.#failedAt = performance.now();
    if (this.#failedAt - lastFailure < FAILURE_SPAN_MS) {
      this.#end.resolve('failed');
      return;
    }
    try {
      await this.open();
    } catch (error) {
      this.#options.onFailure(errorMessage(error));
      this.#end.resolve('failed');
    }
  }

  readonly #hear = (event: WindowEvent, inPage: boolean): void => {
    if (event.kind === 'ready') this.#sendMenu();
    if (event.kind === 'menu') this.#perform(event.role);
    if (event.kind === 'textMenu') this.#openTextMenu({ x: event.x, y: event.y, inPage });
    if (event.kind !== 'key') return;
    if (event.key === 'alt' || event.key === 'f10') this.#try(({ call }) => call('toggleMenuFocus'));
    else this.#perform(this.#menu.keys.get(event.key));
  };

  #openTextMenu(at: PressedAt): void {
    const { forText } = this.#menu;
    if (forText.length > 0) this.#try(({ call }) => call('openTextMenu', forText, at));
  }

  #perform(role: MenuRole | undefined): void {
    if (role !== undefined) this.#try(() => this.#performRole(role));
  }

  async #performRole(role: MenuRole): Promise<void> {
    const { session } = this;
    switch (role) {
      case 'about': {
        const { title, about = title } = this.#options;
        await this.ask(notice(title, about));
        return;
      }
      case 'quit':
      case 'close':
        return this.close();
      case 'reload':
      case 'forceReload':
        // The browser keeps none of the page's files, so there is nothing to force.
        return session.call('reloadPage');
      case 'resetZoom':
        return session.call('zoomPage', 0);
      case 'zoomIn':
        return session.call('zoomPage', 1);
      case 'zoomOut':
        return session.call('zoomPage', -1);
      case 'toggleDevTools':
        await session.browser.pipe.send('Target.openDevTools', { targetId: session.tab.id });
        return;
      case 'toggleFullScreen':
        return this.#toggleState('fullscreen');
      case 'zoom':
        return this.#toggleState('maximized');
      case 'minimize':
        return this.#setState('minimized');
      case 'front':
        return this.bringForward();
      default:
        // The menu still has the focus, so the page gets it back first. With an open box that changes nothing: the
        // field in the box has the focus again already.
        await session.call('focusPage');
        await session.tab.call('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [role] });
    }
  }

  async #toggleState(state: 'fullscreen' | 'maximized'): Promise<void> {
    await this.#setState((await this.#state()) === state ? 'normal' : state);
  }

  async #state(): Promise<WindowState> {
    const { browser, tab } = this.session;
    return (await browser.pipe.send('Browser.getWindowForTarget', { targetId: tab.id })).bounds.windowState;
  }

  async #setState(windowState: WindowState): Promise<void> {
    const { browser, tab } = this.session;
    const { windowId } = await browser.pipe.send('Browser.getWindowForTarget', { targetId: tab.id });
    await browser.pipe.send('Browser.setWindowBounds', { windowId, bounds: { windowState } });
  }
}
