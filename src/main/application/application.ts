// One life of the application on its data directory: its window, what is behind it, and how both end.
import { join } from 'node:path';
import {
  APP_NAME,
  activeLocale,
  type CodedMessage,
  type LocaleState,
  messages,
  setActiveLocale,
  textOf,
} from '@orvane/shared';
import type { LaunchOptions } from '../contracts/launch-options.ts';
import { runtimeFacts, versionWithBuild } from '../contracts/runtime.ts';
import { BUILD_RELEASE_SOURCE } from '../downloads/release-source.ts';
import { cleanFields, type Log, renderEntry } from '../log/json-lines.ts';
import {
  type AnswerRequest,
  type AppWindow,
  type ConsoleLine,
  type Ending,
  notice,
  type Serve,
  type Shell,
  type WindowEnd,
} from '../shell/shell.ts';
import { type HiddenRun, startHiddenRun } from '../shots/hidden-run.ts';
import { startFailureBox } from '../words/words.ts';
import { LastMatches } from './last-matches.ts';
import { menuTemplate } from './menu.ts';
import { type Closing, closeAll } from './quit.ts';
import type { Services } from './services.ts';

const WINDOW_SIZE = { width: 1280, height: 800 };
/**
 * The folder that the browser's files are named after. For a hidden window they lie in this folder; for a player's
 * window they lie in the user's caches, under a hash of this path.
 */
const BROWSER_PROFILE = 'window';
const MAX_CONSOLE_LINE = 2_000;

// Two failures that hardly anybody meets: like those of the shell, they are told in English alone.
const WINDOW_LOST =
  'The window closed by itself, and again right after it was opened anew. Your matches are kept. ' +
  'Start Orvane again; if this goes on, update the browser that shows its window.';
const FAULT =
  'Orvane had to close because of a fault of its own. Your matches are kept. Start Orvane again to go on.';

export interface ApplicationOptions {
  launch: LaunchOptions;
  shell: Shell;
  packaged: boolean;
  page: Serve;
  dataDir: string;
  systemLanguages: readonly string[];
}

interface End {
  code: number;
  /** Why the application ends, when nobody wished for that. */
  failure: CodedMessage | string | null;
}

interface ApplicationEnd extends End {
  /** The page was shown once: what ends the application after that is no failure to start. */
  hasStarted: boolean;
}

export class Application {
  readonly #options: ApplicationOptions;
  readonly #runtime = runtimeFacts(() => this.#window?.browser ?? null);
  /** Null for a player's own launch. */
  readonly #hidden: HiddenRun | null;
  /** Null for a window that could not be opened. */
  #opening: Promise<AppWindow | null> = Promise.resolve(null);
  #window: AppWindow | null = null;
  #services: Services | null = null;
  #hasStarted = false;

  readonly #end = Promise.withResolvers<End>();
  #isEnding = false;
  #isSessionOver = false;
  /** Settles when the system asks the application to end: nobody is there to read a message then. */
  readonly #leftAlone = Promise.withResolvers<'left alone'>();
  readonly #lastMatches: LastMatches;

  constructor(options: ApplicationOptions) {
    this.#options = options;
    this.#lastMatches = new LastMatches(options.shell, this.#leftAlone.promise);
    this.#hidden = options.launch.hidden ? startHiddenRun(options.launch) : null;
    void this.#hidden?.problem.then((failure) => this.#finish({ code: failure === null ? 0 : 1, failure }));
  }

  bringForward(): void {
    this.#lastMatches.askAnew();
    void this.#window?.bringForward();
  }

  /**
   * To be called once everything is closed and the data directory is free: the installer may start the next version.
   * While the computer shuts down nothing is installed, as an installer that is cut off could leave no version at all.
   */
  installUpdate(): void {
    if (!this.#isSessionOver) this.#services?.installUpdate();
  }

  /** Resolves once everything is closed. `onClosing` is called when there is no window any more to bring forward. */
  async run(onClosing: () => void): Promise<ApplicationEnd> {
    const stopHearing = this.#options.shell.onEnding((ending) => this.#endForSystem(ending));
    const onFault = (fault: unknown) => this.#endForFault(fault);
    process.on('uncaughtException', onFault);
    messages.setReporter(({ message }) => this.#log('warn', 'i18n.failed', { error: message }));
    let isTold = false;
    try {
      // Once the application is ending, a window that fails to open is no failure to start.
      await Promise.race([this.#open(), this.#end.promise]);
    } catch (error) {
      const { startupFailureText } = await import('./start-failures.ts');
      const reason = startupFailureText(error, this.#options.dataDir);
      this.#fail(reason);
      isTold = await this.#tellInWindow(reason);
    }
    const { code, failure } = await this.#end.promise;
    onClosing();
    await this.#storeLast();
    const inTime = await closeAll(this.#everythingOpen(), this.#log);
    stopHearing();
    process.off('uncaughtException', onFault);
    return { code: inTime ? code : 1, failure: isTold ? null : failure, hasStarted: this.#hasStarted };
  }

  // ---- What ends the application. ----

  /** The first end counts: what is asked for after it changes nothing. */
  #finish(end: End): void {
    this.#isEnding = true;
    this.#end.resolve(end);
  }

  #endForSystem(ending: Ending): void {
    if (ending === 'session') {
      this.#isSessionOver = true;
      this.#services?.flush();
    }
    this.#finish({ code: 0, failure: null });
    this.#leftAlone.resolve('left alone');
    // A message may be open in the window. Nobody is there to answer it, so the window must not wait for an answer.
    void this.#window?.close();
  }

  /**
   * Ends the application after an error that nothing caught. It still closes in good order, so that the matches of a
   * running capture are stored.
   */
  #endForFault(fault: unknown): void {
    this.#log('error', 'app.fatal', { reason: (fault instanceof Error && fault.stack) || String(fault) });
    this.#finish({ code: 1, failure: `${FAULT} (${fault})` });
  }

  #endForWindow(end: WindowEnd): void {
    // When the user's session ends, Windows may tell only the browser, and leaves this process little time.
    if (process.platform === 'win32') this.#services?.flush();
    if (end === 'failed') this.#fail(WINDOW_LOST);
    else this.#finish({ code: 0, failure: null });
  }

  #fail(failure: CodedMessage | string): void {
    // When the start fails early, there is no log file yet. The terminal is told in any case.
    this.#services?.log('error', 'app.fatal', { reason: textOf(failure) });
    this.#finish({ code: 1, failure });
  }

  // ---- What is left to do then. ----

  /**
   * Shows in the window why the start failed. The window is opening already, and a separate box would need a second
   * browser. False when there is no window for the player to see.
   */
  async #tellInWindow(reason: CodedMessage | string): Promise<boolean> {
    if (this.#hidden !== null) return false;
    const window = await Promise.race([this.#leftAlone.promise, this.#opening]);
    if (window === null) return false;
    console.error(textOf(reason));
    if (window === 'left alone') return true;
    const { title, content } = startFailureBox(reason);
    await window.ask(notice(title, content));
    return true;
  }

  async #storeLast(): Promise<void> {
    const services = this.#services;
    if (services === null) return;
    await this.#lastMatches.store(() =>
      services.storeLast().catch((error) => {
        this.#log('warn', 'app.closing-failed', { name: 'last matches', error: String(error) });
        return [];
      }),
    );
  }

  #everythingOpen(): Closing {
    const { together = {}, inTurn = {} } = this.#services?.closing ?? {};
    return { together: { window: async () => (await this.#opening)?.close(), ...together }, inTurn };
  }

  readonly #log: Log = (...line) => (this.#services?.log ?? logToTerminal)(...line);

  // ---- The window, and what is behind it. ----

  /** The browser takes as long to start as everything behind the window, so both begin at once. */
  async #open(): Promise<void> {
    const ready = Promise.withResolvers<Services>();
    const opening = this.#openWindow(ready.promise);
    this.#opening = opening.catch(() => null);
    const { openServices } = await import('./services.ts');
    const services = openServices({
      ...this.#options,
      runtime: this.#runtime,
      window: opening,
      push: (...event) => this.#window?.push(...event),
      onLocale: (state) => this.#speak(state),
      onReady: () => {
        this.#hasStarted = true;
        void opening.then(({ page }) => this.#hidden?.pageReady(page));
      },
      isEnding: () => this.#isEnding,
      quit: () => this.#finish({ code: 0, failure: null }),
      log: logToTerminal,
      release: BUILD_RELEASE_SOURCE,
    });
    this.#services = services;
    ready.resolve(services);
    const window = await opening;
    void window.ended.then((end) => this.#endForWindow(end));
  }

  async #openWindow(services: Promise<Services>): Promise<AppWindow> {
    const { shell, page, dataDir, launch } = this.#options;
    const answer: AnswerRequest = async (channel, request) => (await services).answer(channel, request);
    const window = await shell.openWindow({
      title: APP_NAME,
      about: `${APP_NAME} ${versionWithBuild(this.#runtime.version, this.#runtime.build)}`,
      ...WINDOW_SIZE,
      profile: join(dataDir, BROWSER_PROFILE),
      page,
      assets: async (path) => (await services).icons(path),
      answer: this.#hidden?.watch(answer) ?? answer,
      onConsoleError: (line) => this.#logConsole(line),
      onFailure: (problem) => this.#log('warn', 'window.failed', { problem }),
      hidden: launch.hidden,
    });
    this.#window = window;
    this.#setMenu();
    return window;
  }

  #logConsole({ message, source, line }: ConsoleLine): void {
    if (this.#isEnding) return; // The page's requests fail by now, and it complains of that.
    const cut = message.slice(0, MAX_CONSOLE_LINE);
    this.#log('error', 'renderer.console-error', { message: cut, source, line });
    this.#hidden?.consoleError(cut);
  }

  #speak(state: LocaleState): void {
    setActiveLocale(state);
    this.#setMenu();
  }

  #setMenu(): void {
    const { packaged } = this.#options;
    this.#window?.setMenu(menuTemplate({ platform: process.platform, packaged }), activeLocale().ui);
  }
}

/** Used before there is a log file, and with sample data, which has none. */
const logToTerminal: Log = (level, event, fields = {}) => {
  console.error(renderEntry({ ts: new Date().toISOString(), level, event, fields: cleanFields(fields) }));
};
