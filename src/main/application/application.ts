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
import type { ReleaseSource } from '../downloads/release-source.ts';
import { cleanFields, type Log, renderEntry } from '../log/json-lines.ts';
import type { AnswerRequest, AppWindow, ConsoleLine, Serve, Shell, WindowEnd } from '../shell/shell.ts';
import { type HiddenRun, startHiddenRun } from '../shots/hidden-run.ts';
import { startFailureBox, unsavedQuestion } from '../words/words.ts';
import { menuTemplate } from './menu.ts';
import { type Closing, closeAll } from './quit.ts';
import type { Services } from './services.ts';

const WINDOW_SIZE = { width: 1280, height: 800 };
/** Stands for this data directory among the browser's own files. Only a hidden window keeps them there. */
const BROWSER_PROFILE = 'window';
const MAX_CONSOLE_LINE = 2_000;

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
  release: ReleaseSource;
}

interface End {
  code: number;
  /** Why there is no window any more, when nobody wished for that. */
  failure: CodedMessage | string | null;
}

interface ApplicationEnd extends End {
  /** The page was shown once: what ends the application after that is no failure to start. */
  hasStarted: boolean;
}

export class Application {
  readonly #options: ApplicationOptions;
  readonly #runtime = runtimeFacts(() => this.#window?.browser ?? null);
  readonly #end = Promise.withResolvers<End>();
  readonly #closing: Closing = { together: {}, inTurn: {} };
  /** Null for a player's own launch. */
  readonly #hidden: HiddenRun | null;
  /** Null for a window that could not be opened. */
  #opening: Promise<AppWindow | null> = Promise.resolve(null);
  #window: AppWindow | null = null;
  #services: Services | null = null;
  #isEnding = false;
  #hasStarted = false;
  #isSessionOver = false;
  /** No message can be shown in the window. */
  #isLost = false;
  /** Settles when the system asks for the end: nobody reads a message then. */
  readonly #leftAlone = Promise.withResolvers<'left alone'>();
  /** Takes back the question that stands after the window has gone. */
  #question: AbortController | null = null;

  constructor(options: ApplicationOptions) {
    this.#options = options;
    this.#hidden = options.launch.captureAllowed ? null : startHiddenRun(options.launch);
    void this.#hidden?.problem.then((failure) => this.#finish({ code: failure === null ? 0 : 1, failure }));
  }

  /** A question without the window is asked anew, as only a new box comes to the front. */
  bringForward(): void {
    this.#question?.abort();
    void this.#window?.bringForward();
  }

  /**
   * For when everything is closed and the data directory is free: the installer may start the next version. One that the
   * system ends on its way, as it shuts down, could leave none.
   */
  installUpdate(): void {
    if (!this.#isSessionOver) this.#services?.installUpdate();
  }

  /** Resolves once everything is closed. `onClosing` is called when there is no window any more to bring forward. */
  async run(onClosing: () => void): Promise<ApplicationEnd> {
    const stopHearing = this.#options.shell.onEnding((ending) => {
      if (ending === 'session') {
        this.#isSessionOver = true;
        this.#services?.flush();
      }
      this.#finish({ code: 0, failure: null });
      this.#leftAlone.resolve('left alone');
      void this.#window?.close();
    });
    messages.setReporter(({ message }) => this.#log('warn', 'i18n.failed', { error: message }));
    const onFault = (fault: unknown) => this.#endForFault(fault);
    process.on('uncaughtException', onFault);
    try {
      await Promise.race([this.#open(), this.#end.promise]);
    } catch (error) {
      const { startupFailureText } = await import('./start-failures.ts');
      this.#fail(startupFailureText(error, this.#options.dataDir));
    }
    const { code, failure } = await this.#end.promise;
    const isTold = failure !== null && (await this.#tell(failure));
    onClosing();
    await this.#storeLast();
    const inTime = await closeAll(this.#closing, this.#log);
    stopHearing();
    process.off('uncaughtException', onFault);
    return { code: inTime ? code : 1, failure: isTold ? null : failure, hasStarted: this.#hasStarted };
  }

  /** For what nobody caught: all is closed in good order, so that what a capture holds is stored, and then it is told. */
  #endForFault(fault: unknown): void {
    this.#log('error', 'app.fatal', { reason: (fault instanceof Error && fault.stack) || String(fault) });
    this.#isLost = true;
    this.#finish({ code: 1, failure: `${FAULT} (${fault})` });
  }

  /** In the window, if there is one for the player to see. */
  async #tell(failure: CodedMessage | string): Promise<boolean> {
    if (!this.#options.launch.captureAllowed) return false;
    const window = await Promise.race([this.#leftAlone.promise, this.#opening]);
    if (window === null || (this.#isLost && window !== 'left alone')) return false;
    console.error(textOf(failure));
    if (window === 'left alone') return true;
    const { title, content: message } = startFailureBox(failure);
    await window.ask({ title, message, buttons: ['OK'], default: 0, cancel: 0 });
    return true;
  }

  /** Lets a player make room for what would end with this process. */
  async #storeLast(): Promise<void> {
    const { shell, launch } = this.#options;
    const services = this.#services;
    if (!launch.captureAllowed || services === null) return;
    const tryOnce = () =>
      services.storeLast().catch((error) => {
        this.#log('warn', 'app.closing-failed', { name: 'last matches', error: String(error) });
        return [];
      });
    void this.#leftAlone.promise.then(() => this.#question?.abort());
    for (;;) {
      const unsaved = await Promise.race([tryOnce(), this.#leftAlone.promise]);
      if (unsaved === 'left alone' || unsaved.length === 0) return;
      this.#question = new AbortController();
      const { signal } = this.#question;
      const answer = await shell.ask(unsavedQuestion(unsaved), activeLocale().ui, signal);
      this.#question = null;
      if (answer !== 0 && !signal.aborted) return;
    }
  }

  /** The first end counts: what is asked for after it changes nothing. */
  #finish(end: End): void {
    this.#isEnding = true;
    this.#end.resolve(end);
  }

  #fail(failure: CodedMessage | string): void {
    // Without a log file, the terminal gets the reason from whoever hears of this end.
    this.#services?.log('error', 'app.fatal', { reason: textOf(failure) });
    this.#finish({ code: 1, failure });
  }

  readonly #log: Log = (...line) => (this.#services?.log ?? logToTerminal)(...line);

  /** The browser takes as long to start as everything behind the window, so both begin at once. */
  async #open(): Promise<void> {
    const ready = Promise.withResolvers<Services>();
    const opening = this.#openWindow(ready.promise);
    this.#opening = opening.catch(() => null);
    this.#closing.together.window = async () => (await this.#opening)?.close();
    const { openServices } = await import('./services.ts');
    const { launch, packaged, dataDir, systemLanguages, release } = this.#options;
    const services = openServices({
      launch,
      packaged,
      dataDir,
      systemLanguages,
      release,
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
    });
    this.#services = services;
    Object.assign(this.#closing.together, services.closing.together);
    Object.assign(this.#closing.inTurn, services.closing.inTurn);
    ready.resolve(services);
    const window = await opening;
    void window.ended.then((end) => this.#windowEnded(end));
  }

  async #openWindow(services: Promise<Services>): Promise<AppWindow> {
    const { shell, page, dataDir, launch } = this.#options;
    const answer: AnswerRequest = async (channel, ...request) => (await services).answer(channel, ...request);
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
      hidden: !launch.captureAllowed,
    });
    this.#window = window;
    this.#setMenu();
    return window;
  }

  #windowEnded(end: WindowEnd): void {
    // Windows may tell only the browser that the session ends, and leaves this process little time.
    if (process.platform === 'win32') this.#services?.flush();
    this.#isLost = true;
    if (end === 'failed') this.#fail(WINDOW_LOST);
    else this.#finish({ code: 0, failure: null });
  }

  #logConsole({ message, source, line }: ConsoleLine): void {
    if (this.#isEnding) return; // What the page asks for is closed already.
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

/** Before there is a log file, and with sample data. */
const logToTerminal: Log = (level, event, fields = {}) => {
  console.error(renderEntry({ ts: new Date().toISOString(), level, event, fields: cleanFields(fields) }));
};
