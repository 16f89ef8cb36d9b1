// One browser with the window's documents in it, from its start to its end.
import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { errorMessage } from '@orvane/base';
import type { WindowEvent } from '../../bridge/json-channel.ts';
import type { WindowCalls } from '../../window/window-calls.ts';
import { type BrowserProcess, startBrowser } from './browser-process.ts';
import { followConsole } from './console-lines.ts';
import type { Evaluated, RemoteObject } from './devtools-protocol.ts';
import { orFailurePage } from './failure-page.ts';
import { answerFileRequests } from './file-requests.ts';
import { inputScript, PageChannel, pageScript } from './page-channel.ts';
import { type Serve, type ServedFile, ShellError, type WindowOptions } from './shell.ts';
import {
  attachTab,
  followWorlds,
  INPUT_WORLD,
  PAGE_ORIGIN,
  type ScriptWorlds,
  type Tab,
  WINDOW_ORIGIN,
} from './tab.ts';

const SHOW_TIMEOUT_MS = 30_000;
const BINDING = 'orvaneTell';
const CALL_WINDOW = 'function (name, ...values) { return windowCalls[name](...values); }';

const WINDOW_PAGE = new URL('../../window/window.html', import.meta.url);
/** Built with the page. */
const SCRIPTS = new URL('../../../dist/page/window/', import.meta.url);

/** Without a page, the window only has its boxes. */
export type SessionOptions = Omit<WindowOptions, 'page'> & { page: Serve | null };

export interface BrowserSession {
  readonly browser: BrowserProcess;
  readonly tab: Tab;
  readonly channel: PageChannel;
  /** Calls the window's own document. */
  call<N extends keyof WindowCalls>(
    name: N,
    ...values: Parameters<WindowCalls[N]>
  ): Promise<Awaited<ReturnType<WindowCalls[N]>>>;
  /** The same for an answer that stays in the browser, such as a chosen file: gives its id there, or null. */
  callForObject<N extends keyof WindowCalls>(
    name: N,
    ...values: Parameters<WindowCalls[N]>
  ): Promise<string | null>;
  /** Runs an expression in the page and answers its value. */
  evaluate(expression: string): Promise<unknown>;
}

/** `inPage` is false for what happens in the document around the page. */
type Hear = (event: WindowEvent, inPage: boolean) => void;

export async function openBrowserSession(
  program: string,
  options: SessionOptions,
  hear: Hear,
): Promise<BrowserSession> {
  const files = await readOwnFiles();
  const browser = await startBrowser(program, options);
  try {
    return await loadDocuments(browser, files, options, hear);
  } catch (error) {
    await browser.close();
    const problem = `${program} did not show Orvane's window (${errorMessage(error)}). Start Orvane again; if this goes on, update that browser.`;
    throw new ShellError(problem, { cause: error });
  }
}

/** What the shell itself puts into the browser. */
interface OwnFiles {
  bridge: string;
  input: string;
  window: string;
  windowPage: Uint8Array;
}

async function readOwnFiles(): Promise<OwnFiles> {
  const script = (name: string) => readFile(new URL(name, SCRIPTS), 'utf8');
  try {
    return {
      bridge: await script('bridge.js'),
      input: await script('input.js'),
      window: await script('window.js'),
      windowPage: await readFile(WINDOW_PAGE),
    };
  } catch (error) {
    const problem = `Orvane lacks a file of its own (${errorMessage(error)}). Install it again.`;
    throw new ShellError(problem, { cause: error });
  }
}

async function loadDocuments(
  browser: BrowserProcess,
  files: OwnFiles,
  options: SessionOptions,
  hear: Hear,
): Promise<BrowserSession> {
  const tab = await attachTab(browser.pipe);
  const worlds = followWorlds(tab);
  const eventName = randomUUID();
  const channel = new PageChannel(tab, worlds, eventName);
  const session: BrowserSession = { browser, tab, channel, ...callsInto(tab, worlds) };
  const ready = Promise.withResolvers<void>();
  // Keeps a late failure, for which nobody waits, from counting as an unhandled one.
  ready.promise.catch(() => undefined);
  browser.ended.then(() => ready.reject(new Error('the browser ended')));
  const late = `the browser took longer than ${SHOW_TIMEOUT_MS / 1000} s`;
  setTimeout(() => ready.reject(new Error(late)), SHOW_TIMEOUT_MS).unref();

  tab.on('Runtime.bindingCalled', ({ payload, executionContextId }) => {
    if (executionContextId === worlds.page) void channel.answer(payload, options.answer);
    const inPage = executionContextId === worlds.pageInput;
    if (!inPage && executionContextId !== worlds.window) return;
    const event = JSON.parse(payload) as WindowEvent;
    if (event.kind === 'ready') ready.resolve();
    hear(event, inPage);
  });
  serveDocuments(tab, files, options);
  followConsole(tab, options.onConsoleError);

  // Awaited first: on a busy computer, the documents could otherwise load without these scripts.
  await prepareForDocuments(browser, tab, [
    { source: pageScript(BINDING, eventName, files.bridge) },
    { source: inputScript(BINDING, files.input), worldName: INPUT_WORLD },
  ]);
  await Promise.all([tab.call('Page.navigate', { url: `${WINDOW_ORIGIN}/` }), ready.promise]);
  // The blank page before this one is nothing to go back to.
  await tab.call('Page.resetNavigationHistory', {});
  closeStrayWindows(browser, tab);
  returnToPage(tab, () => session.call('reloadPage'));
  return session;
}

function callsInto(
  tab: Tab,
  worlds: ScriptWorlds,
): Pick<BrowserSession, 'call' | 'callForObject' | 'evaluate'> {
  async function callWindow(name: string, values: unknown[], returnByValue: boolean): Promise<RemoteObject> {
    const answer = await tab.call('Runtime.callFunctionOn', {
      functionDeclaration: CALL_WINDOW,
      // 0 stands for no document: the browser then refuses the call.
      executionContextId: worlds.window ?? 0,
      arguments: [name, ...values].map((value) => ({ value })),
      awaitPromise: true,
      returnByValue,
      userGesture: true,
    });
    return resultOf(answer);
  }

  return {
    call: async (name, ...values) => (await callWindow(name, values, true)).value as never,
    callForObject: async (name, ...values) => (await callWindow(name, values, false)).objectId ?? null,
    async evaluate(expression) {
      if (worlds.page === null) throw new Error('There is no page to run this in');
      const answer = await tab.call('Runtime.evaluate', {
        expression,
        contextId: worlds.page,
        awaitPromise: true,
        returnByValue: true,
      });
      return resultOf(answer).value;
    },
  };
}

/** Has the browser tell what happens in the window, and run these scripts at the start of every document. */
async function prepareForDocuments(
  { pipe }: BrowserProcess,
  tab: Tab,
  scripts: readonly { source: string; worldName?: string }[],
): Promise<void> {
  await Promise.all([
    pipe.send('Target.setDiscoverTargets', { discover: true }),
    tab.call('Fetch.enable', { patterns: [{ urlPattern: '*' }] }),
    tab.call('Page.enable', {}),
    tab.call('Runtime.enable', {}),
    tab.call('Log.enable', {}),
    tab.call('Runtime.addBinding', { name: BINDING }),
    ...scripts.map((script) => tab.call('Page.addScriptToEvaluateOnNewDocument', script)),
  ]);
}

function serveDocuments(tab: Tab, { window, windowPage }: OwnFiles, options: SessionOptions): void {
  const windowFiles: Record<string, ServedFile> = {
    '/': { type: 'text/html', body: windowPage },
    '/window.js': { type: 'text/javascript', body: windowScript(window, options) },
  };
  const onUnserved = (url: string, error: unknown) => {
    options.onConsoleError({ message: `A file could not be served: ${error}`, source: url, line: null });
  };
  const sources = {
    window: (path: string) => windowFiles[path] ?? null,
    page: orFailurePage(options.page ?? (() => null), (problem) => onUnserved(`${PAGE_ORIGIN}/`, problem)),
    assets: options.assets,
  };
  answerFileRequests(tab, sources, onUnserved);
}

/** The script of the window's document, called with its `start`. */
function windowScript(script: string, { title, page }: SessionOptions): string {
  const start = JSON.stringify({ title, page: page && `${PAGE_ORIGIN}/` });
  return `((start) => {\n${script}\n})({ tell: ${BINDING}, ...${start} });`;
}

/**
 * An address that needs no request, such as "about:blank", can still replace the window's document or the page. This
 * brings them back.
 */
function returnToPage(tab: Tab, reloadPage: () => Promise<void>): void {
  const home = () => tab.call('Page.navigate', { url: `${WINDOW_ORIGIN}/` });
  tab.on('Page.frameNavigated', ({ frame: { id, parentId, url } }) => {
    const leftWindow = id === tab.id && !url.startsWith(`${WINDOW_ORIGIN}/`);
    const leftPage = parentId === tab.id && !url.startsWith(`${PAGE_ORIGIN}/`);
    // Either way back fails only with the window itself.
    if (leftWindow || leftPage) (leftWindow ? home() : reloadPage()).catch(() => undefined);
  });
}

/** A key or a menu of the browser may still open a window of its own; developer tools are welcome. */
function closeStrayWindows({ pipe }: BrowserProcess, tab: Tab): void {
  pipe.on('Target.targetCreated', ({ targetInfo: { type, targetId, url } }) => {
    if (type !== 'page' || targetId === tab.id || url.startsWith('devtools://')) return;
    pipe.send('Target.closeTarget', { targetId }).catch(() => undefined); // It may have closed by itself.
  });
}

function resultOf({ result, exceptionDetails }: Evaluated): RemoteObject {
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
  return result;
}
