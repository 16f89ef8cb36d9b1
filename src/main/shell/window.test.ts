/*
 * Drives a real browser window by its page, its menus and its keys, and checks what passes between
 * the page and the main process. Most tests share one window: its page records events in `seen`,
 * and its options record requests in `requests` and console errors in `lines`. These three are
 * emptied before each test, but the menu, the zoom and the document carry over, so a test that
 * changes them has to leave them fit for the next. Tests that close a window open one of their
 * own, with its own profile folder.
 */
import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { type AddressInfo, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { EventContract, EventName } from '@orvane/shared';
import sharp from 'sharp';
import { afterAll, beforeEach, expect, expectTypeOf, test, vi } from 'vitest';
import { BROWSERS, beforeAllInBrowser } from '../../../test/this-computer.ts';
import type { SessionOptions } from './browser-session.ts';
import type { AppWindow, ConsoleLine, Menu, Question, ServedFile } from './shell.ts';
import { type BrowserWindow, openWindow } from './window.ts';

/**
 * The margin of 2000 pixels puts the last button far below a window 600 high, so it can be clicked
 * only after scrolling. The green background is the colour that the test of the picture looks for.
 */
const PAGE = `<!doctype html><title>Page</title>
<style>body { margin: 0; background: rgb(0, 128, 0); } #far { margin-top: 2000px; }</style>
<img id="picture" src="orvane-asset://icons/dot.svg">
<input id="text"><button id="button">press</button>
<button id="far">far</button>
<script src="/page.js"></script>`;
/**
 * The last call is the sign that `pageReady` waits for, so it has to stay behind the listeners.
 * `isTrusted` tells real input from events that a script dispatched.
 */
const SCRIPT = `
globalThis.seen = [];
orvane.on('drift', (payload) => seen.push(payload));
for (const type of ['click', 'mouseover', 'keydown'])
  addEventListener(type, ({ isTrusted, target, key }) => seen.push([type, isTrusted, target.id, key ?? null]));
orvane.app.rendererReady();`;
const DOT = '<svg xmlns="http://www.w3.org/2000/svg" width="40" height="40"/>';

/**
 * What the page is served, by path. Tests add and exchange entries while the window is open, and
 * put back the ones that others need.
 */
const files: Record<string, { type: string; body: string }> = {
  '/': { type: 'text/html', body: PAGE },
  '/page.js': { type: 'text/javascript', body: SCRIPT },
};
const folder = mkdtempSync(join(tmpdir(), 'orvane-shell-'));
const requests: { channel: string; request?: unknown }[] = [];
const lines: ConsoleLine[] = [];

/** Most channels answer what they were asked, so that a test sees how it arrived. */
function answerWithRequest(channel: string, request?: unknown): unknown {
  // Noted before the channel is looked at, so a request that is refused below is recorded too.
  requests.push({ channel, request });
  if (channel === 'matches.get') throw new TypeError('orvane-error:{"code":"a","text":"b"}');
  // JSON has no form for a BigInt, so this answer fails on its way back to the page, after the
  // request itself has gone well.
  if (channel === 'matches.ratingTimeline') return { ticks: 1n };
  return channel === 'app.rendererReady' ? undefined : { channel, request };
}

function optionsFor(profile: string): SessionOptions {
  return {
    title: 'Shell <2>',
    about: 'Shell 1.2.3',
    width: 800,
    height: 600,
    profile: join(folder, profile),
    hidden: true,
    // Looks in `files` at each request, so an exchanged entry takes effect with the next reload.
    page(path) {
      const file = files[path] ?? null;
      // The declared type of `files` does not tell of it, but a test puts an Error there to play a
      // file whose reading fails.
      if (file instanceof Error) throw file;
      return file;
    },
    assets: (path) => (path === 'icons/dot.svg' ? { type: 'image/svg+xml', body: DOT } : null),
    answer: answerWithRequest as SessionOptions['answer'],
    onConsoleError: (line) => lines.push(line),
    onFailure: (problem) => expect.fail(problem),
  };
}

let window: BrowserWindow;

// The page has to be ready before the first `beforeEach`, which uses the `seen` that the page's
// script creates.
beforeAllInBrowser(async () => {
  window = await openWindow(optionsFor('shared'), BROWSERS);
  await pageReady();
});

// The arrays are emptied in place, because the options and the page's listeners hold on to the
// same ones. With `requests` empty, `pageReady` inside a test can be satisfied only by a page that
// loaded during that test.
beforeEach(async () => {
  requests.length = 0;
  lines.length = 0;
  await window.page.evaluate('seen.length = 0');
});

afterAll(async () => {
  // The window is undefined when opening it failed. It is closed before the folder goes, since its
  // browser keeps its profile there.
  await window?.close();
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
});

/** Waits until the check holds, also on a busy computer. */
const soon = <T>(check: () => T | Promise<T>) => vi.waitFor(check, { interval: 5, timeout: 10_000 });

async function pageReady(): Promise<void> {
  await soon(() => expect(requests).toContainEqual({ channel: 'app.rendererReady' }));
}

/** Presses a key as the player does, wherever the focus is. */
async function press(key: string, modifiers = 0): Promise<void> {
  // A raw key press carries no text, so it moves the focus and works shortcuts but puts no
  // character into a field. Text is entered with `page.type`.
  const event = { key, modifiers, windowsVirtualKeyCode: key.charCodeAt(0) };
  await window.session.tab.call('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...event });
  await window.session.tab.call('Input.dispatchKeyEvent', { type: 'keyUp', ...event });
}
/**
 * Bits of the `modifiers` field in the DevTools protocol, which can be added together.
 */
const CTRL = 2;
const SHIFT = 8;

/** What an expression gives in the window's own document, around the page. */
async function inWindow(expression: string): Promise<unknown> {
  // Without `returnByValue` an object would come back as a handle instead of its contents.
  const evaluate = { expression, returnByValue: true };
  return (await window.session.tab.call('Runtime.evaluate', evaluate)).result.value;
}

/** Waits until an element of this kind has the focus in a box that shows this text. */
async function focusIn(tag: string, text: string): Promise<void> {
  // Outside a dialog the text is undefined, which does not match, so the wait goes on until a box
  // is open.
  const place = '[document.activeElement.tagName, document.activeElement.closest("dialog")?.innerText]';
  await soon(async () => expect(await inWindow(place)).toEqual([tag, expect.stringContaining(text)]));
}

async function rightClick(selector: string): Promise<void> {
  await window.page.hover(selector);
  const place = await inPage(`document.querySelector('${selector}').getBoundingClientRect().toJSON()`);
  const { x, y } = place as { x: number; y: number };
  // The element's place counts from the page's corner, the mouse's from the window's. With the
  // page at (0, 30) and the element at (8, 40), the click goes to (13, 75), 5 pixels inside the
  // element.
  const page = await window.session.call('pagePlace');
  await rightClickAt(page.x + x + 5, page.y + y + 5);
}

/** A point of the whole window. */
async function rightClickAt(x: number, y: number): Promise<void> {
  const at = { x, y, button: 'right', clickCount: 1 } as const;
  await window.session.tab.call('Input.dispatchMouseEvent', { type: 'mousePressed', ...at });
  await window.session.tab.call('Input.dispatchMouseEvent', { type: 'mouseReleased', ...at });
}

async function pressInMenu(...keys: string[]): Promise<void> {
  await press('F10');
  // Keys sent before the page has lost the focus would go to the page instead of the menu.
  await soon(async () => expect(await inPage('document.hasFocus()')).toBe(false));
  for (const key of keys) await press(key);
}

/** What the page answers, or why it refused. */
const inPage = (expression: string) =>
  window.page.evaluate(`(async () => ${expression})().catch((error) => error.message)`);

test('the page asks and hears', async () => {
  expect(await inPage('orvane.matches.list({ limit: 2 })')).toEqual({
    channel: 'matches.list',
    request: { limit: 2 },
  });
  expect(await inPage('orvane.app.info()')).toEqual({ channel: 'app.info' });
  expect(await inPage('String(await orvane.app.rendererReady())')).toBe('undefined');
  // `getOwnPropertyNames` also lists properties that are not enumerable, so a helper left beside
  // `orvane` would show up here.
  expect(
    await inPage('Object.getOwnPropertyNames(globalThis).filter((name) => /orvane/i.test(name))'),
  ).toEqual(['orvane']);
  // A quote, a letter outside ASCII and U+2028, which older JavaScript took for a line end inside
  // a string, have to arrive unchanged.
  const drift = { active: true, since: null, reasons: ['\u2028"é'], kinds: [], heldMatches: 0 };
  window.push('drift', drift);
  window.push('matches:changed', { reason: 'reset', matchIds: [] });
  // Read without waiting, so a push has to arrive before an expression that is evaluated after it.
  // The page has no listener for `matches:changed`, so that event leaves no trace.
  expect(await inPage('seen')).toEqual([drift]);
  // The width stands in the SVG, so 40 shows that the asset was served and decoded.
  expect(await inPage('picture.naturalWidth')).toBe(40);
});

test('who subscribes anew while an event is told hears the next one, and not the same again', async () => {
  // The listener leaves and subscribes again while it is being told. If the new subscription were
  // told the same event, the count would run up to 5, where the condition ends it, instead of
  // standing at 1 after the first push and at 2 after the second.
  await inPage(`(async () => {
    globalThis.heard = 0;
    let leave = () => {};
    const hear = () => {
      leave();
      heard += 1;
      if (heard < 5) leave = orvane.on('drift', hear);
    };
    leave = orvane.on('drift', hear);
  })()`);
  const drift = { active: true, since: null, reasons: [], kinds: [], heldMatches: 0 };
  for (const times of [1, 2]) {
    window.push('drift', drift);
    expect(await inPage('heard')).toBe(times);
  }
});

test('nothing can be pushed that the page does not know', () => {
  type Known = [EventName, EventContract[EventName]];
  // This is checked by the type checker alone; when the test runs, the line does nothing.
  expectTypeOf<AppWindow['push']>().parameters.toEqualTypeOf<Known>();
});

test('a file of the page is asked for with its query, which tells a development server what to make of it', async () => {
  // `page` looks the path up as it gets it, so this entry is found only if the query is still
  // attached.
  files['/app.css?direct'] = { type: 'text/css', body: 'a {}' };
  expect(await inPage('(await fetch("/app.css?direct")).text()')).toBe('a {}');
});

test('a long answer arrives whole, and before what was sent after it', async () => {
  // One round is 11 UTF-16 units or 18 bytes of UTF-8, so the text has 550,000 units and 900,000
  // bytes. Its characters take one to four bytes, so a cut in the middle of one would show.
  const text = 'Höhe 高さ 😀 '.repeat(50_000);
  const heard = await inPage(`(async () => {
    const order = [];
    const ask = (text) => orvane.opponents.setNote('a', text, []).then((answer) => order.push(answer));
    await Promise.all([ask(${JSON.stringify(text)}), ask('short')]);
    return order.map(({ request }) => request.text);
  })()`);
  // Both are asked at once, and the short one must not overtake the long one sent before it.
  expect(heard).toEqual([text, 'short']);
});

test('a failed request carries the wrapper that the page takes off', async () => {
  // Takes off the sentence in front and, if there is one, the name of the error's class: of `Error
  // invoking remote method 'matches.get': TypeError: orvane-error:…` it leaves the text from
  // `orvane-error:` on.
  const wrapper = /^Error invoking remote method '[^']*': (?:[A-Za-z]*Error: )?/;
  const refused = (await inPage('orvane.matches.get("7")')) as string;
  expect(refused).toMatch(/^Error invoking remote method 'matches\.get': /);
  expect(refused.replace(wrapper, '')).toBe('orvane-error:{"code":"a","text":"b"}');
  // The answer could not be written as JSON, and the page is told so instead of waiting for it
  // without end.
  expect(await inPage('orvane.matches.ratingTimeline()')).toContain('BigInt');
});

test('a frame inside the page has no way to the main process', async () => {
  const found = await inPage(`(() => {
    const frames = ['about:blank', '/'].map((src) => document.body.appendChild(Object.assign(document.createElement('iframe'), { src })));
    return frames.map(({ contentWindow }) => Object.getOwnPropertyNames(contentWindow).filter((name) => /orvane/i.test(name)));
  })()`);
  expect(found).toEqual([[], []]);
  // The frame with the address `/` loads the same script as the page, which would ask for
  // `app.rendererReady` if it found `orvane`. The wait gives it time to do so before `requests` is
  // checked.
  await wait(50);
  expect(await inPage('[...document.querySelectorAll("iframe")].map((frame) => frame.remove()).length')).toBe(
    2,
  );
  expect(requests).toEqual([]);
});

test('a script of the page can ask, and choose neither keys nor menus, whatever it changes', async () => {
  window.setMenu([{ label: 'View', items: [{ label: 'In', role: 'zoomIn' }] }], 'en');
  // Messages such as the window's own parts might send, and requests of a wrong shape. An array
  // with one name turns into that name when it is used as a key, and an object whose `toString` is
  // no function throws when it is turned into text.
  const forged = [
    { kind: 'key', key: 'mod+plus' },
    { kind: 'menu', role: 'zoomIn' },
    { kind: 'textMenu', x: 1, y: 1 },
    { id: 'x', channel: 'app.info' },
    { id: 1e9, channel: ['app.info'] },
    { id: 1e9, channel: { toString: 1 } },
    null,
  ];
  // Changes what is sent in two ways: by replacing `JSON.stringify`, and by a `toJSON` on the
  // prototype of all objects, which the real `stringify` obeys. The events at the end are
  // dispatched by script, so they are not trusted.
  await inPage(`(async () => {
    const { stringify } = JSON;
    for (const text of ['', 'no JSON', ...${JSON.stringify(forged)}.map((message) => stringify(message))]) {
      JSON.stringify = () => text;
      orvane.app.info();
    }
    JSON.stringify = stringify;
    for (const message of ${JSON.stringify(forged)}) {
      Object.prototype.toJSON = () => message;
      orvane.app.info();
    }
    const at = { bubbles: true, ctrlKey: true, deltaY: -100, clientX: 1, clientY: 1 };
    text.dispatchEvent(new KeyboardEvent('keydown', { ...at, key: 'Control' }));
    text.dispatchEvent(new KeyboardEvent('keydown', { ...at, key: '+' }));
    text.dispatchEvent(new WheelEvent('wheel', at));
    text.dispatchEvent(new MouseEvent('contextmenu', at));
  })()`);
  // Nothing is meant to happen, so there is no sign to wait for, only a span of time.
  await wait(100);
  expect(requests).toEqual([]);
  expect(await inPage('devicePixelRatio')).toBe(1);
  // The focus is still in the page's frame, so no menu has opened.
  expect(await inWindow('document.activeElement.tagName')).toBe('IFRAME');

  // The same key pressed for real does enlarge the page, which shows that the checks above would
  // have noticed it.
  await window.page.click('#text');
  await press('=', CTRL);
  await soon(async () => expect(await inPage('devicePixelRatio')).toBeCloseTo(1.1));
  await window.session.call('zoomPage', 0);
  // A new document gets rid of the `toJSON` that the script left on `Object.prototype`.
  await window.session.call('reloadPage');
  await pageReady();
});

test('Ctrl enlarges the page also with the wheel over the menu bar, and with the 0 of a French keyboard', async () => {
  window.setMenu(
    [
      {
        label: 'View',
        items: [
          { label: 'Whole', role: 'resetZoom' },
          { label: 'In', role: 'zoomIn' },
        ],
      },
    ],
    'en',
  );
  // The menu bar pushes the page down. Once the page begins below 10, the wheel at y = 5 is over
  // the bar and not over the page.
  await soon(async () => expect((await window.session.call('pagePlace')).y).toBeGreaterThan(10));
  await window.page.click('#text');
  const { tab } = window.session;
  const control = { key: 'Control', windowsVirtualKeyCode: 17 };
  // Ctrl goes down as a key of its own and stays down until the end, as it does under a hand,
  // besides being named in the modifiers of each event.
  await tab.call('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...control, modifiers: CTRL });
  const wheel = { type: 'mouseWheel', x: 400, y: 5, deltaX: 0, deltaY: -100, modifiers: CTRL } as const;
  await tab.call('Input.dispatchMouseEvent', wheel);
  await soon(async () => expect(await inPage('devicePixelRatio')).toBeCloseTo(1.1));
  // On a French keyboard this key gives `à` without Shift, so only its code tells that it is the
  // 0.
  const zero = { key: 'à', code: 'Digit0', windowsVirtualKeyCode: 48, modifiers: CTRL };
  await tab.call('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...zero });
  await tab.call('Input.dispatchKeyEvent', { type: 'keyUp', ...zero });
  await tab.call('Input.dispatchKeyEvent', { type: 'keyUp', ...control });
  await soon(async () => expect(await inPage('devicePixelRatio')).toBe(1));
});

test('nothing leaves the page for the network, and the page stays where it is', async () => {
  const arrived: string[] = [];
  // Connections are cut at once, so none of them can hold the server open; that one arrived is all
  // the test needs to know.
  const server = createServer((socket) => socket.destroy()).on('connection', () => arrived.push('tcp'));
  const udp = createSocket('udp4').on('message', () => arrived.push('udp'));
  // Port 0 lets the system choose a free port, which is known only once both are listening.
  await Promise.all([
    once(server.listen(0, '127.0.0.1'), 'listening'),
    new Promise<void>((resolve) => udp.bind(0, '127.0.0.1', resolve)),
  ]);
  const host = `127.0.0.1:${(server.address() as AddressInfo).port}`;
  // Tries the ways out one after another. Setting `location` comes last, because a page that
  // really left would not run what follows.
  await inPage(`(async () => {
    const add = (tag, fields) => document.body.append(Object.assign(document.createElement(tag), fields));
    const web = 'http://${host}/';
    for (const rel of ['preconnect', 'prefetch', 'dns-prefetch', 'icon', 'stylesheet']) add('link', { rel, href: web });
    for (const tag of ['img', 'script', 'iframe', 'video']) add(tag, { src: web });
    navigator.sendBeacon(web);
    fetch(web).catch(() => 0);
    try { new WebSocket('ws://${host}/'); } catch {}
    const peer = new RTCPeerConnection({ iceServers: [{ urls: 'stun:127.0.0.1:${udp.address().port}' }] });
    peer.createDataChannel('way out');
    await peer.setLocalDescription(await peer.createOffer());
    const link = Object.assign(document.createElement('a'), { href: web, target: '_blank' });
    link.click();
    open(web);
    try { top.location = web; } catch {}
    location = web;
  })()`);
  await wait(300);
  expect(arrived).toEqual([]);
  expect(await inPage('location.href')).toBe('https://page.orvane.invalid/');
  const { targetInfos } = await window.session.browser.pipe.send('Target.getTargets', {});
  // A window opened by the link or by `open` would be counted here as a second page.
  expect(targetInfos.filter(({ type }) => type === 'page')).toHaveLength(1);
  server.close();
  udp.close();
});

test.each(['about:blank', 'data:text/html,away'])('a page that leaves for %s is back', async (address) => {
  await inPage(`void (location = ${JSON.stringify(address)})`);
  // Only the page's own script makes this request, so it shows that the page was loaded again.
  await pageReady();
});

test('a link that leads nowhere leaves the page as it is', async () => {
  // The mark lives in the document's globals, so it would be lost if the page were loaded anew.
  await inPage('void (globalThis.isKept = true)');
  // A scheme for another program, an address of the page itself for which `page` finds no file,
  // and one out in the web.
  for (const address of ['mailto:a@b.invalid', 'https://page.orvane.invalid/missing', 'http://192.0.2.1/']) {
    await inPage(`Object.assign(document.createElement('a'), { href: '${address}' }).click()`);
    await wait(50);
    expect(await inPage('globalThis.isKept'), address).toBe(true);
  }
});

test('a page that cannot be served says so once, and comes with the next reload', async () => {
  const page = files['/']!;
  // No file, a file without contents, and a file whose reading throws. The tags in the last
  // message have to appear as written, so it must not be taken for markup.
  for (const [missing, problem] of [
    [null, 'Its file is missing.'],
    [{ type: 'text/html', body: '' }, 'Its file is empty.'],
    [new Error('the disk <b>failed</b>'), 'the disk <b>failed</b>'],
  ] as const) {
    files['/'] = missing as never;
    await window.session.call('reloadPage');
    await soon(async () => expect(await inPage('document.body.innerText')).toContain(problem));
    // Gives a second report the time to arrive, without which the check for exactly one would
    // prove little.
    await wait(50);
    expect(lines).toEqual([expect.objectContaining({ message: `A file could not be served: ${problem}` })]);
    // `beforeEach` runs once for the whole test, so each round clears its own line.
    lines.length = 0;
  }
  // The tests that follow need the real page again.
  files['/'] = page;
  await window.session.call('reloadPage');
  await pageReady();
});

test('neither keys nor a right click show the browser behind the window', async () => {
  // Notes whether the default action was held back: for Shift+Escape that is the browser's task
  // manager, for a right click its own menu.
  await inPage(`(async () => {
    for (const type of ['keydown', 'contextmenu'])
      addEventListener(type, (event) => seen.push([type, event.defaultPrevented]));
  })()`);
  await window.page.click('#text');
  // The click just made has left entries of its own.
  await inPage('void (seen.length = 0)');
  await press('Escape', SHIFT);
  await rightClick('#picture');
  await soon(async () => expect(await inPage('seen')).toContainEqual(['contextmenu', true]));
  expect(await inPage('seen')).toContainEqual(['keydown', true]);

  window.setMenu([{ label: 'File', items: [{ label: 'Quit', role: 'quit' }] }], 'en');
  const once = '{ once: true }';
  // The same question for the document around the page. `stopped` is not declared, so it becomes a
  // global that the next expression can read.
  await inWindow(
    `addEventListener('contextmenu', (event) => { stopped = event.defaultPrevented; }, ${once})`,
  );
  await rightClickAt(15, 10);
  await soon(async () => expect(await inWindow('stopped')).toBe(true));
});

test('the browser keeps nothing that the player types', async () => {
  // A form with a named field that is sent off is what a browser likes to remember for later
  // suggestions.
  const fields = '<textarea id="note"></textarea><input id="tags" name="tags"><button>Save</button>';
  const page = { type: 'text/html', body: `<!doctype html><form>${fields}</form>` };
  const options = optionsFor('typing');
  const other = await openWindow({ ...options, page: (path) => (path === '/' ? page : null) }, BROWSERS);
  for (const field of ['#note', '#tags']) {
    // This page has no script that reports it ready, so the click is repeated until the field is
    // there.
    await soon(() => other.page.click(field));
    await other.page.type('bans Juniper');
  }
  await other.page.press('Enter');
  await other.session.call('reloadPage');
  // Browsers tend to fill fields again after a reload; here the field has to be empty.
  await soon(async () => expect(await other.page.evaluate('document.querySelector("#tags").value')).toBe(''));
  // Only after the browser has ended is everything it writes on the disk.
  await other.close();
  const files = readdirSync(options.profile, { recursive: true, withFileTypes: true });
  const kept = files.filter((file) => {
    const bytes = file.isFile() ? readFileSync(join(file.parentPath, file.name)) : Buffer.of();
    // Text may be stored as UTF-8 or with two bytes a character, so both forms are searched for.
    return bytes.includes('bans Juniper') || bytes.includes('bans Juniper', 0, 'utf16le');
  });
  // The first value guards the second: with an empty or wrong folder there would be no traces to
  // find either.
  expect([files.length > 0, kept.map(({ name }) => name)]).toEqual([true, []]);
});

test('a folder that cannot hold the files of the window is named', async () => {
  // No folder can be made inside a plain file, whoever the user is. Taking away the right to write
  // would not stop root.
  const file = join(folder, 'file');
  writeFileSync(file, '');
  const options = { ...optionsFor('none'), profile: join(file, 'profile') };
  await expect(openWindow(options, BROWSERS)).rejects.toMatchObject({
    name: 'ShellError',
    message: expect.stringMatching(
      /^Orvane cannot keep its window's files in .* \(E\w+: .*\)\. See that you may write/,
    ),
  });
});

test('error lines of the console arrive with their place', async () => {
  await inPage('[console.error("it broke:", new RangeError("far"), 3), console.warn("not this")].length');
  // The timer throws after the expression has ended, outside the `catch` that `inPage` adds, so
  // the error really goes uncaught.
  await inPage('void setTimeout(() => { throw new Error("nobody caught it") })');
  await soon(() => expect(lines).toHaveLength(2));
  // The arguments are joined with spaces. The error may bring its stack along, so any number of
  // lines may stand before the 3.
  expect(lines[0]?.message).toMatch(/^it broke: RangeError: far[\s\S]* 3$/);
  expect(lines[1]).toMatchObject({ message: expect.stringContaining('nobody caught it'), line: 1 });
});

test('the driver points, clicks and types as a player does, and takes the picture of the page alone', async () => {
  const { page } = window;
  window.setMenu([{ label: 'File', items: [{ label: 'Quit', role: 'quit' }] }], 'en');
  await page.hover('#button');
  // Far below the visible part, so the driver has to scroll there, and back again for the next
  // click.
  await page.click('#far');
  await page.click('#text');
  await page.type('é1');
  await page.press('Enter');
  expect(await inPage('text.value')).toBe('é1');
  const seen = await inPage('seen');
  expect(seen).toContainEqual(['mouseover', true, 'button', null]);
  expect(seen).toContainEqual(['click', true, 'far', null]);
  expect(seen).toContainEqual(['keydown', true, 'text', 'Enter']);
  await expect(page.click('#missing')).rejects.toThrow('The page has no element #missing');
  const picture = sharp(await page.picture());
  // A picture as large as the page's place in the window contains no menu bar.
  const { width, height } = await window.session.call('pagePlace');
  expect(await picture.metadata()).toMatchObject({ format: 'png', width, height });
  // A point in the top row, to the right of the image. The first three values are red, green and
  // blue; a fourth for opacity is cut off.
  expect(
    [...(await picture.extract({ left: 700, top: 0, width: 1, height: 1 }).raw().toBuffer())].slice(0, 3),
  ).toEqual([0, 128, 0]);
});

test('menu entries work by the menu and by their keys', async () => {
  const menus: Menu[] = [
    {
      label: 'Edit',
      items: [{ label: 'Out', role: 'zoomOut' }, 'separator', { label: 'Paste', role: 'paste' }],
    },
    {
      label: 'View',
      items: [
        { label: 'Reload', role: 'reload' },
        { label: 'In', role: 'zoomIn' },
      ],
    },
  ];
  window.setMenu(menus, 'en');
  // The field has a single line, so the line break arrives as a space.
  await window.copyText('from the\nclipboard');
  await window.page.click('#text');
  await inPage('void (text.value = "")');
  // The first arrow opens the menu on `Out`, the second passes over the separator to `Paste`.
  await pressInMenu('ArrowDown', 'ArrowDown');
  await window.page.press('Enter');
  await soon(async () => expect(await inPage('text.value')).toBe('from the clipboard'));
  await inPage('void (text.value = "")');
  await rightClick('#text');
  await soon(async () => expect(await inWindow('document.activeElement.textContent')).toContain('Paste'));
  await window.page.press('Enter');
  await soon(async () => expect(await inPage('text.value')).toBe('from the clipboard'));
  // Right to `View`, left back to `Edit`, then down to `Out`, which brings the zoom from 1 to 0.9.
  await pressInMenu('ArrowRight', 'ArrowLeft', 'ArrowDown');
  await window.page.press('Enter');
  await soon(async () => expect(await inPage('devicePixelRatio')).toBeCloseTo(0.9));
  // Two steps from 0.9 lead by way of 1 to 1.1.
  await press('=', CTRL);
  await press('=', CTRL);
  await soon(async () => expect(await inPage('devicePixelRatio')).toBeCloseTo(1.1));
  await press('n', CTRL);
  await press('0', CTRL); // Not in this menu.
  await press('r', CTRL);
  await pageReady();
  // The zoom outlasts the reload, and Ctrl+0 did nothing, since this menu has no entry that resets
  // it.
  expect(await inPage('devicePixelRatio')).toBeCloseTo(1.1);
  // Later tests reckon with an unzoomed page.
  await window.session.call('zoomPage', 0);
});

test('the menu tells which version this is', async () => {
  window.setMenu([{ label: 'Shell', items: [{ label: 'About', role: 'about' }] }], 'en');
  await pressInMenu('ArrowDown');
  await window.page.press('Enter');
  await focusIn('BUTTON', 'Shell 1.2.3');
  // Closes the box, which would otherwise keep the focus in the next test.
  await window.page.press('Enter');
});

test('a question is answered by its buttons, and by its cancel when it is dismissed', async () => {
  window.setMenu([], 'zh-TW');
  const question: Question = {
    title: 'Title',
    message: 'Are you\nreally sure?',
    buttons: ['Yes', 'No', 'Never'],
    default: 1,
    cancel: 2,
  };
  const answers: number[] = [];
  // Enter at once takes the default, 1. Shift+Tab first goes back to the button before it, 0.
  // Escape gives the cancel, 2.
  for (const [back, key] of [
    [false, 'Enter'],
    [true, 'Enter'],
    [false, 'Escape'],
  ] as const) {
    const answer = window.ask(question);
    await focusIn('BUTTON', 'Are you\nreally sure?');
    if (back) await press('Tab', SHIFT);
    await window.page.press(key);
    answers.push(await answer);
  }
  expect(answers).toEqual([1, 0, 2]);
  expect(await inWindow('document.documentElement.lang')).toBe('zh-TW');
  // The keys pressed in the box must not have reached the page beneath it.
  expect(await inPage('seen.filter(([type]) => type === "keydown")')).toEqual([]);
});

test('a question that loses its window is answered by its cancel', async () => {
  const question: Question = {
    title: 'Title',
    message: 'Still there?',
    buttons: ['Yes', 'No'],
    default: 0,
    cancel: 1,
  };
  const other = await openWindow(optionsFor('asking'), BROWSERS);
  const answer = other.ask(question);
  // The window closes without waiting for the box to appear. An answer has to come all the same,
  // or whoever asked would wait for ever.
  await other.close();
  expect(await answer).toBe(1);
  expect(await other.ended).toBe('closed');
});

test('a picture that comes after its window has gone is no error', async () => {
  // Two promises fix the order: the page has asked for its picture, the window has closed, and
  // only then is the picture delivered.
  const asked = Promise.withResolvers<void>();
  const picture = Promise.withResolvers<ServedFile>();
  const assets = () => {
    asked.resolve();
    return picture.promise;
  };
  const other = await openWindow({ ...optionsFor('late'), assets }, BROWSERS);
  await asked.promise;
  await other.close();
  picture.resolve({ type: 'image/svg+xml', body: DOT });
  // An error caused by the late answer would come a moment later, and `optionsFor` sends it to the
  // shared `lines`.
  await wait(20);
  expect(lines).toEqual([]);
});

test('a chosen file is answered with its real path', async () => {
  const { tab } = window.session;
  const file = join(folder, 'möglich.pcapng');
  writeFileSync(file, '');
  const opened = Promise.withResolvers<{ backendNodeId: number }>();
  // The types of `tab` only know what the application itself uses.
  const other = tab as unknown as {
    call(method: string, params: object): Promise<unknown>;
    on(event: string, listener: (params: { backendNodeId: number }) => void): void;
  };
  // Listens before the box is opened, so that the event cannot be missed.
  other.on('Page.fileChooserOpened', opened.resolve);
  // The browser now reports that a file is wanted instead of opening the system's dialog, which a
  // test could not work.
  await other.call('Page.setInterceptFileChooserDialog', { enabled: true });
  // Not awaited yet, because the answer comes only after the file is set below.
  const chosen = window.chooseFile({ title: 'Import', kind: 'Captures', extensions: ['pcapng', 'pcap'] });
  const { backendNodeId } = await opened.promise;
  expect(await inWindow('document.querySelector("dialog").innerText')).toContain('Captures');
  await other.call('DOM.setFileInputFiles', {
    files: [file],
    backendNodeId,
  });
  expect(await chosen).toBe(file);
  const dismissed = window.chooseFile({ title: 'Import', kind: 'Captures', extensions: [] });
  // This is answered once the box is open.
  await window.session.call('pagePlace');
  await window.page.press('Escape');
  expect(await dismissed).toBeNull();
});

test('a place to save is found from folder to folder, and a file is replaced only when the player agrees', async () => {
  // Only the inner folder holds an `old.json`, so the question about replacing can come up only
  // there.
  const start = join(folder, 'save');
  mkdirSync(join(start, 'inner'), { recursive: true });
  writeFileSync(join(start, 'inner', 'old.json'), 'old');
  const words = {
    name: 'Name',
    save: 'Save',
    cancel: 'Cancel',
    replace: 'Replace',
    // Gives back the bare name, so the test depends on no wording.
    exists: (name: string) => name,
    characters: (characters: string) => characters,
  };
  const options = { title: 'Save', kind: 'All', name: 'old.json', folder: start, words };
  const { page } = window;
  const inner = join(start, 'inner');

  const saved = window.chooseSavePath(options);
  await focusIn('INPUT', start);
  // The ending in brackets comes from the suggested name, `old.json`.
  await focusIn('INPUT', 'All (.json)');
  // From the name back to the list of folders, whose last entry is `inner`; Enter goes into it.
  await press('Tab', SHIFT);
  await page.press('End');
  await page.press('Enter');
  await focusIn('INPUT', inner);
  await page.press('Enter');
  await focusIn('BUTTON', 'Replace');
  await page.press('Enter'); // The focus is on Cancel.
  // Declining leads back to the same folder instead of ending the whole choice.
  await focusIn('INPUT', inner);
  await page.press('Enter');
  await focusIn('BUTTON', 'Replace');
  // From Cancel back to Replace.
  await press('Tab', SHIFT);
  await page.press('Enter');
  expect(await saved).toBe(join(inner, 'old.json'));

  const cancelled = window.chooseSavePath(options);
  // Asked while the first box is still open, so it has to wait its turn: its title shows only
  // after the first is dismissed.
  const after = window.chooseSavePath({ ...options, title: 'The next file' });
  await focusIn('INPUT', start);
  await page.press('Escape');
  expect(await cancelled).toBeNull();
  await focusIn('INPUT', 'The next file');
  await page.press('Escape');
  expect(await after).toBeNull();
  // Choosing yields a path and writes nothing.
  expect(existsSync(join(start, 'old.json'))).toBe(false);
});

test('a box to save that is dismissed between two folders stays away', async () => {
  const { call } = window.session;
  const words = { name: 'Name', save: 'Save', cancel: 'Cancel' };
  // One step of the choice as the window's document is given it. Without folders, the list still
  // offers the way up, `..`.
  const step = {
    title: 'Save',
    folder: 'outer',
    folders: [],
    files: [],
    name: 'a.json',
    kind: 'All',
    problem: null,
    words,
  };
  // With Escape, and with the button behind the list, the name and Save.
  for (const keys of [['Escape'], ['Tab', 'Tab', 'Tab', 'Enter']] as const) {
    // Entering a folder answers this step. Until the next step arrives the player can still
    // dismiss the box, which is the moment tested here.
    const entered = call('chooseSave', step);
    await focusIn('INPUT', 'outer');
    await press('Tab', SHIFT);
    await window.page.press('End');
    await window.page.press('Enter');
    expect(await entered).toEqual({ folder: '..', name: 'a.json' });
    for (const key of keys) await window.page.press(key);
    // The next folder is answered with null at once, so the box does not come back after it was
    // dismissed.
    expect(await call('chooseSave', { ...step, folder: 'inner' })).toBeNull();
    // Ends this choice, so the box of the next round opens afresh.
    await call('endSave');
  }
});

test('the window has its title and comes forward', async () => {
  const { session } = window;
  // The title has to show its `<2>` as plain characters, and may take a moment to reach the
  // browser.
  await soon(async () => {
    const { targetInfos } = await session.browser.pipe.send('Target.getTargets', {});
    expect(targetInfos).toContainEqual(expect.objectContaining({ title: 'Shell <2>' }));
  });
  const target = { targetId: session.tab.id };
  // Size and state belong to the browser's window, not to the tab, so its number is looked up
  // first.
  const { windowId } = await session.browser.pipe.send('Browser.getWindowForTarget', target);
  await session.browser.pipe.send('Browser.setWindowBounds', {
    windowId,
    bounds: { windowState: 'minimized' },
  });
  await window.bringForward();
  expect((await session.browser.pipe.send('Browser.getWindowForTarget', target)).bounds.windowState).toBe(
    'normal',
  );
});

test('a window that is lost while it comes forward is no failure', async () => {
  const other = await openWindow(optionsFor('lost'), BROWSERS);
  // Not awaited, so that coming forward and closing overlap.
  const closed = other.close();
  await other.bringForward();
  // The browser has to be gone before `afterAll` deletes the folder that holds its profile.
  await closed;
});
