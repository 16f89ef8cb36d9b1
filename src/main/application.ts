// One life of the application on its data directory: how its parts are joined, and how it ends.
import { join } from 'node:path';
import {
  APP_NAME,
  activeLocale,
  type CodedMessage,
  coded,
  ENGLISH_STATE,
  type LocaleState,
  messages,
  type SettingsPatch,
  setActiveLocale,
  textOf,
} from '@orvane/shared';
import {
  type CatalogPackController,
  disabledUpdater,
  type UpdaterController,
  type UploadController,
  unavailablePacks,
  unavailableUpload,
} from './app/controllers.ts';
import type { LaunchOptions } from './app/launch-options.ts';
import { type OpenedData, openData } from './app/opened-data.ts';
import { startupFailureText } from './app/refusals.ts';
import { type RuntimeFacts, runtimeFacts } from './app/runtime.ts';
import { cleanFields, type Log, renderEntry } from './log/json-lines.ts';
import { menuTemplate } from './menu.ts';
import { type Closing, closeAll } from './quit.ts';
import { cosmoHandlers } from './requests/cosmo-handlers.ts';
import { createAnswer } from './requests/dispatch.ts';
import { createHandlers } from './requests/handlers.ts';
import { askFirstStart } from './settings/first-start.ts';
import { confirmSharing, confirmUpdateStep } from './settings/questions.ts';
import { createSettingsSaver } from './settings/save.ts';
import type { AnswerRequest, AppWindow, ConsoleLine, Serve, Shell, WindowEnd } from './shell/shell.ts';
import { type SmokeRun, watchSmokeRun } from './shots/smoke.ts';

/**
 * Joins the opened data, the controllers and one window, and holds them until something ends them.
 * `run` opens everything and then waits on one end promise, which quitting, a failure, the
 * window's end or a smoke run settles; whichever comes first decides the exit code. Requests of
 * the page reach handlers that hold a promise of the window, so they may be built before it is
 * open. Events of the data and the controllers go the other way and are dropped while no window is
 * shown. What opens is entered in a shared closing list, so a start that fails halfway still
 * closes what was entered by then.
 */
const WINDOW_SIZE = { width: 1280, height: 800 };
/** The browser's own files, in the data directory. */
const BROWSER_PROFILE = 'window';
const MAX_CONSOLE_LINE = 2_000;
/**
 * Both delays count from the moment the window has opened, so the two checks start about ten
 * seconds apart.
 */
const UPDATE_CHECK_AFTER_MS = 10_000;
const PACK_CHECK_AFTER_MS = 20_000;

const WINDOW_LOST =
  'The window closed by itself, and again right after it was opened anew. Your matches are kept. ' +
  'Start Orvane again; if this goes on, update the browser that shows its window.';

export interface ApplicationOptions {
  launch: LaunchOptions;
  shell: Shell;
  packaged: boolean;
  page: Serve;
  dataDir: string;
  systemLanguages: readonly string[];
}

export interface ApplicationEnd {
  code: number;
  /** Why there is no window any more, when nobody wished for that. */
  failure: CodedMessage | string | null;
}

interface Controllers {
  updater: UpdaterController;
  packs: CatalogPackController;
  upload: UploadController;
}

export class Application {
  readonly #options: ApplicationOptions;
  readonly #end = Promise.withResolvers<ApplicationEnd>();
  /**
   * Apart from `#shown`, which is null until the window is open, this lets a request wait for the
   * window. It is rejected when opening fails, so that such a request does not wait for ever.
   */
  readonly #window = Promise.withResolvers<AppWindow>();
  /**
   * Filled step by step in `#open` and `#openWindow`, and read once by `run` at the end.
   */
  readonly #closing: Closing = { together: {}, inTurn: {} };
  readonly #smoke: SmokeRun | null;
  #shown: AppWindow | null = null;
  #data: OpenedData | null = null;
  #isEnding = false;

  constructor(options: ApplicationOptions) {
    this.#options = options;
    this.#smoke = options.launch.smoke ? watchSmokeRun() : null;
    // A smoke run ends the application by itself: null as its problem means exit code 0, and a
    // text means code 1 with that text as the failure.
    void this.#smoke?.problem.then((problem) => this.#smokeEnded(problem));
    // A request that waits for the window hears that there is none; the player is told by whoever started this.
    this.#window.promise.catch(() => undefined);
  }

  bringForward(): void {
    void this.#shown?.bringForward();
  }

  /** Resolves once everything is closed. */
  async run(): Promise<ApplicationEnd> {
    const { shell, dataDir } = this.#options;
    // When the whole session ends there may be no time for an orderly close, so the data is
    // flushed first, before the end is even announced.
    const stopHearing = shell.onEnding((ending) => {
      if (ending === 'session') this.#data?.flush();
      this.#quit();
    });
    messages.setReporter(({ message }) => this.#log('warn', 'i18n.failed', { error: message }));
    // The monitor event only observes: the process still goes down from the exception as it would
    // without this listener, but the log has the reason by then.
    const onCrash = ({ stack, message }: Error) =>
      this.#log('error', 'app.fatal', { reason: stack ?? message });
    process.on('uncaughtExceptionMonitor', onCrash);
    try {
      // An end may come while the window is still opening, and must not wait for it. If `#open`
      // rejects after that, the race has already settled and the error is ignored.
      await Promise.race([this.#open(), this.#end.promise]);
    } catch (error) {
      // Failing also settles the end promise, without which the next await would never return
      // after a failed start.
      this.#fail(startupFailureText(error, dataDir));
    }
    const { code, failure } = await this.#end.promise;
    const inTime = await closeAll(this.#closing, this.#log);
    // The listeners stay until closing is done, so that a session that ends meanwhile still causes
    // a flush, and a crash is still logged.
    stopHearing();
    process.off('uncaughtExceptionMonitor', onCrash);
    // Closing that does not finish in time turns even an ordinary quit, code 0, into code 1. The
    // failure stays null then.
    return { code: inTime ? code : 1, failure };
  }

  /**
   * An arrow function in a field keeps its `this` when it is handed over as a plain value, as
   * `closeAll` gets it. The target is looked up at each call, so lines move from the terminal to
   * the data's log once that is open.
   */
  readonly #log: Log = (level, event, fields = {}) => {
    if (this.#data !== null) this.#data.log(level, event, fields);
    else logToTerminal(level, event, fields);
  };

  #quit(): void {
    this.#isEnding = true;
    // A promise settles once, so a later call changes nothing: after a failure with code 1, the
    // quit that follows from closing the window does not make it 0.
    this.#end.resolve({ code: 0, failure: null });
  }

  #fail(failure: CodedMessage | string): void {
    this.#isEnding = true;
    this.#log('error', 'app.fatal', { reason: textOf(failure) });
    this.#end.resolve({ code: 1, failure });
  }

  #smokeEnded(problem: string | null): void {
    if (problem === null) this.#quit();
    else this.#end.resolve({ code: 1, failure: problem });
  }

  async #open(): Promise<void> {
    const { launch, packaged, dataDir, systemLanguages } = this.#options;
    // The browser is asked for through a function because it is known only once the window is
    // shown; until then the answer is null.
    const runtime = runtimeFacts(() => this.#shown?.browser ?? null);
    const data = openData({ launch, dataDir, runtime, systemLanguages, log: logToTerminal });
    this.#data = data;
    // Entered before the window is opened: if that throws, `run` still closes the data.
    Object.assign(this.#closing.together, data.closing.together);
    Object.assign(this.#closing.inTurn, data.closing.inTurn);

    const updatesOff = coded(packaged ? 'updater.disabled.build' : 'updater.disabled.development');
    const controllers = {
      updater: disabledUpdater(updatesOff, runtime.version),
      packs: unavailablePacks({ source: 'bundled', sequence: 0, build: null }),
      upload: unavailableUpload(launch.fixture ? coded('upload.unavailable.fixture') : undefined),
    };
    // The upload is stopped and awaited before any controller is disposed of, so it can still
    // finish with its controller intact.
    this.#closing.together.controllers = async () => {
      await controllers.upload.stop();
      for (const controller of Object.values(controllers)) controller.dispose();
    };

    // Subscriptions and the language come before the window, so that its first menu is already
    // built in the right language.
    this.#forwardEvents(data, controllers);
    this.#speak(this.#localeOf(data));
    const window = await this.#openWindow(data, this.#answer(data, controllers, runtime));
    this.#beginWork(data, controllers);
    // Not awaited, as it lasts as long as the window does: `#open` is finished when the window is
    // open, not when it closes.
    void window.ended.then((end) => this.#windowEnded(end));
  }

  // ---- The window. ----

  async #openWindow({ icons }: OpenedData, answer: AnswerRequest): Promise<AppWindow> {
    const { shell, page, dataDir, launch } = this.#options;
    try {
      const window = await shell.openWindow({
        title: APP_NAME,
        ...WINDOW_SIZE,
        profile: join(dataDir, BROWSER_PROFILE),
        page,
        assets: icons,
        answer,
        onConsoleError: (line) => this.#logConsole(line),
        onFailure: (problem) => this.#log('warn', 'window.failed', { problem }),
        hidden: !launch.captureAllowed,
      });
      this.#closing.together.window = () => window.close();
      this.#shown = window;
      this.#setMenu();
      // Resolved last, so whoever waited for the window finds it shown, with its menu, and entered
      // for closing.
      this.#window.resolve(window);
      return window;
    } catch (error) {
      this.#window.reject(error);
      throw error;
    }
  }

  #windowEnded(end: WindowEnd): void {
    // Windows may tell only the browser that the session ends, and leaves this process little time.
    if (process.platform === 'win32') this.#data?.flush();
    if (end === 'failed') this.#fail(WINDOW_LOST);
    else this.#quit();
  }

  #logConsole(consoleLine: ConsoleLine): void {
    const { message, source, line } = consoleLine;
    // The smoke run gets the line in full; only the log's copy is cut, so a message of 5,000
    // characters is logged as its first 2,000.
    this.#smoke?.consoleError(consoleLine);
    this.#log('error', 'renderer.console-error', {
      message: message.slice(0, MAX_CONSOLE_LINE),
      source,
      line,
    });
  }

  // ---- Requests and events. ----

  #answer(data: OpenedData, controllers: Controllers, runtime: RuntimeFacts): AnswerRequest {
    const { source, cosmo, log, cosmoLog } = data;
    const { updater, upload } = controllers;
    const window = this.#window.promise;
    const questions = {
      approveFeed: async (feedUrl: string) => {
        const updaterDisabled = updater.status().state === 'disabled';
        // The window is awaited at the time of the question, since this object is built before the
        // window opens.
        return confirmUpdateStep(await window, { step: 'feed', feedUrl, updaterDisabled });
      },
      confirmSharing: async () => confirmSharing(await window),
    };
    const saveSettings = createSettingsSaver({ source, upload, questions });
    let isReady = false;
    const onReady = () => {
      if (isReady) return; // A page that was loaded anew is no new start.
      isReady = true;
      void this.#pageReady(data, controllers);
    };
    const { smoke } = this.#options.launch;
    const handlers = createHandlers({
      source,
      cosmo,
      runtime,
      smoke,
      window,
      ...controllers,
      saveSettings,
      onReady,
    });
    return createAnswer({ handlers: { ...handlers, ...cosmoHandlers(cosmo, cosmoLog) }, log, cosmoLog });
  }

  #forwardEvents({ source, cosmo }: OpenedData, { updater, packs, upload }: Controllers): void {
    source.subscribe((event, payload) => {
      // The language is switched before the page hears of it, so the menu and the texts made here
      // do not lag behind the page.
      if (event === 'app:locale') this.#speak(payload as LocaleState);
      this.#shown?.push(event, payload);
    });
    cosmo.subscribe((change) => this.#shown?.push('cosmo:changed', change));
    updater.subscribe((status) => this.#shown?.push('updater:status', status));
    packs.subscribe((status) => this.#shown?.push('catalogPack:status', status));
    upload.subscribe((status) => this.#shown?.push('upload:status', status));
  }

  #localeOf({ source }: OpenedData): LocaleState {
    try {
      // A language that cannot be read must not stop the start: it is logged, and English is used.
      return source.localeState();
    } catch (error) {
      this.#log('warn', 'locale.failed', { error: error instanceof Error ? error.message : String(error) });
      return ENGLISH_STATE;
    }
  }

  #speak(state: LocaleState): void {
    setActiveLocale(state);
    this.#setMenu();
  }

  #setMenu(): void {
    const { packaged } = this.#options;
    // Labels are fixed texts once the template is built, so each change of language needs a new
    // menu. Without a window this does nothing, and `#openWindow` calls it again.
    this.#shown?.setMenu(menuTemplate({ platform: process.platform, packaged }), activeLocale().ui);
  }

  // ---- What begins by itself. ----

  #beginWork({ source }: OpenedData, { updater, packs }: Controllers): void {
    if (!this.#options.launch.captureAllowed) return;
    if (source.kind === 'pipeline' && source.getSettings().launchCaptureOnStart)
      void source.captureStart(null);
    // The setting is read when the time is up, not when the timer is set: switching the check off
    // within the first ten seconds still prevents it. `unref` keeps a waiting timer from holding
    // the process open.
    const later = (ms: number, isWanted: () => boolean, check: () => unknown) =>
      setTimeout(() => {
        if (!this.#isEnding && isWanted()) check();
      }, ms).unref();
    later(
      UPDATE_CHECK_AFTER_MS,
      () => source.getSettings().checkUpdatesOnLaunch,
      () => updater.check('launch'),
    );
    later(
      PACK_CHECK_AFTER_MS,
      () => source.getSettings().checkCatalogOnLaunch,
      () => packs.check(),
    );
  }

  /** The page shows its first list. */
  async #pageReady({ source, store }: OpenedData, { upload }: Controllers): Promise<void> {
    upload.start();
    this.#smoke?.pageReady();
    if (store === null || !this.#options.launch.captureAllowed) return;
    // The upload is told only when sharing really changed. If it was false and the patch makes it
    // true, `sharingChanged(true)` is awaited before the settings are returned; a patch that
    // leaves it as it was causes no call.
    const save = async (patch: SettingsPatch) => {
      const before = source.getSettings().shareMatches;
      const settings = await source.setSettings(patch);
      if (settings.shareMatches !== before) await upload.sharingChanged(settings.shareMatches);
      return settings;
    };
    try {
      await askFirstStart({
        store,
        window: await this.#window.promise,
        save,
        // Passed as a function, because the application may begin to end while a question is open.
        isEnding: () => this.#isEnding,
      });
    } catch (error) {
      // Nobody awaits `#pageReady`, so a failed question is logged here and the application goes
      // on.
      this.#log('warn', 'first-start.failed', {
        error: error instanceof Error ? error.message : String(error),
      });
    }
  }
}

/** Before there is a log file, and with sample data. */
const logToTerminal: Log = (level, event, fields = {}) => {
  console.error(renderEntry({ ts: new Date().toISOString(), level, event, fields: cleanFields(fields) }));
};
