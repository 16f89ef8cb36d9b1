// The built page in a browser without a window, behind the real bridge script: for pictures, tests and measurements.
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { catalogIconsDir } from '@orvane/catalog';
import type { EventContract, EventName } from '@orvane/shared';
import { type Browser, type BrowserContextOptions, chromium, type Page, type Route } from 'playwright-core';
import { PAGE_POLICY } from '../../src/main/shell/file-requests.ts';
import { findBrowsers } from '../../src/main/shell/find-browser.ts';
import { PageChannel } from '../../src/main/shell/page-channel.ts';
import { serveFolder } from '../../src/main/shell/served-folder.ts';
import type { AnswerRequest, Serve } from '../../src/main/shell/shell.ts';
import { PAGE_ORIGIN, type Tab } from '../../src/main/shell/tab.ts';
import { thisUser } from '../../src/main/shell/user-system.ts';
import { builtPage } from './built-page.ts';

/**
 * Features that are switched off in the browser. The browser obeys only the last such list on its command line, so this
 * list also names the features from Playwright's own list that the page could meet.
 */
const UNUSED_FEATURES = [
  // The browser's own pages behind its address field, which cost more work than our page.
  'WebUIOmniboxPopup',
  'WebUIOmniboxFullPopup',
  'WebUIOmniboxAimPopup',
  'AimEnabled',
  'AvoidUnnecessaryBeforeUnloadCheckSync',
  'DestroyProfileOnBrowserClose',
  'HttpsFirstBalancedModeAutoEnable',
  'HttpsUpgrades',
  'LensOverlay',
  'MediaRouter',
  'NetworkTimeServiceQuerying',
  'OptimizationHints',
  'PaintHolding',
  'PreconnectToSearch',
  'SpareRendererForSitePerProcess',
  'SuppressFullscreenFromUnfocusedView',
  'ThirdPartyStoragePartitioning',
];

/** The name of the event that brings the page its answers. */
const HEARD = 'orvane-heard';

export interface OpenedPage {
  page: Page;
  /** Sends a pushed event to the page. */
  push<E extends EventName>(event: E, payload: EventContract[E]): Promise<void>;
  /** Waits until the page has every answer it asked for and has drawn it, pictures included. */
  settled(): Promise<void>;
  close(): Promise<void>;
}

export interface PageOptions {
  answer: AnswerRequest;
  width?: number;
  height?: number;
  theme?: 'dark' | 'light';
  /** Leaves the bridge out, as in a plain browser tab. */
  bridge?: boolean;
  files?: Serve;
}

export async function startBrowser(): Promise<Browser> {
  const [executablePath] = findBrowsers(thisUser, process.env.ORVANE_BROWSER ?? null);
  if (!executablePath) throw new Error('No browser of the Chromium family was found on this computer');
  const args = [
    '--disable-background-networking',
    '--host-resolver-rules=MAP * ~NOTFOUND',
    `--disable-features=${UNUSED_FEATURES.join()}`,
  ];
  return chromium.launch({ executablePath, args, chromiumSandbox: process.getuid?.() !== 0 });
}

/** Opens the page. The caller then waits for what the page is to show. */
export async function openPage(browser: Browser, options: PageOptions): Promise<OpenedPage> {
  const { width = 1280, height = 860, theme = 'dark' } = options;
  const files = options.files ?? serveFolder(await builtPage());
  const look: BrowserContextOptions = { viewport: { width, height }, colorScheme: theme };
  const context = await browser.newContext(look);
  const page = await context.newPage();
  await context.route('**', answerFiles(files));
  // Answers reach the page in the same way as in the window, so that measurements count what a player waits for.
  const devtools = await context.newCDPSession(page);
  // Counts the documents, so that no answer reaches a later one than the one that asked.
  const worlds = { page: 0 };
  let sent: Promise<unknown> = Promise.resolve();
  const call = (_: string, { expression }: { expression: string }) => {
    sent = busyWith(devtools.send('Runtime.evaluate', { expression }));
    return sent;
  };
  const channel = new PageChannel({ call } as unknown as Tab, worlds, HEARD);

  /** The answers that the present document waits for. An answer for an earlier document no longer counts. */
  let waiting = new Set<Promise<unknown>>();
  let asked = 0;
  page.on('framenavigated', () => {
    worlds.page += 1;
    waiting = new Set();
  });
  function busyWith<T>(work: Promise<T>): Promise<T> {
    waiting.add(work);
    const end = () => void waiting.delete(work);
    work.then(end, end);
    return work;
  }
  function hear(text: string): void {
    asked += 1;
    void busyWith(channel.answer(text, options.answer));
  }

  if (options.bridge !== false) {
    await page.exposeFunction('tellOrvane', hear);
    const bridge = await readFile(join(await builtPage(), 'window', 'bridge.js'), 'utf8');
    await page.addInitScript(`(() => {
      const channel = { tell: globalThis.tellOrvane, event: '${HEARD}' };
      ${bridge}
    })();`);
  }
  await page.goto(`${PAGE_ORIGIN}/`);
  return {
    page,
    async push(event, payload) {
      channel.push(event, payload);
      await sent;
    },
    async settled() {
      // The last answer must be drawn too, and drawing it may lead to new requests.
      for (let quiet = false; !quiet; ) {
        const before = asked;
        quiet = waiting.size === 0;
        await page.evaluate(drawn);
        quiet &&= asked === before;
      }
    },
    close: () => context.close(),
  };
}

/** Runs in the page: ends after the next frame, once the browser is idle and every picture has loaded or failed. */
async function drawn(): Promise<void> {
  const frame = () => new Promise((resolve) => requestAnimationFrame(resolve));
  await frame();
  await new Promise((resolve) => requestIdleCallback(resolve, { timeout: 500 }));
  await frame();
  await Promise.all([...document.images].map((image) => image.decode().catch(() => undefined)));
}

/**
 * Answers the page's files and the game's pictures, and nothing else. Playwright's routes keep the browser's own request
 * for an icon out of the page's console, which the shell's `answerFileRequests` would not.
 */
function answerFiles(files: Serve) {
  const pictures = serveFolder(catalogIconsDir());
  return async (route: Route) => {
    const url = new URL(route.request().url());
    const file =
      url.protocol === 'orvane-asset:'
        ? await pictures(url.pathname)
        : url.origin === PAGE_ORIGIN
          ? await files(url.pathname + url.search)
          : null;
    if (file === null) return route.abort();
    const { type, body } = file;
    return route.fulfill({
      contentType: type.startsWith('text/') ? `${type}; charset=utf-8` : type,
      headers: { 'Content-Security-Policy': PAGE_POLICY },
      body: Buffer.from(body as string),
    });
  };
}
