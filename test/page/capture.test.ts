// What the player is told of the capture and of a changed game, wherever they look.
import { type CaptureStatus, type Channel, coded, type DriftStatus } from '@orvane/shared';
import { afterAll, expect, onTestFinished, test } from 'vitest';
import { captureInterfaces, capturePreflight } from '../../src/main/answers/capture.ts';
import { createCaptureFactory } from '../../src/main/capture/factory.ts';
import { preflight } from '../../src/main/capture/preflight.ts';
import { sampleAnswers } from '../../tools/page/sample-answers.ts';
import { goToScreen } from '../../tools/page/ways.ts';
import { accessibilityFaults } from './accessibility.ts';
import { openPage, withBrowser } from './browser.ts';

/**
 * The notice test measures against this height: a quarter of 800 is 200 pixels.
 */
const WINDOW = { width: 1280, height: 800 };
const sample = sampleAnswers();
afterAll(sample.close);

withBrowser();

/** Opens a screen where some requests have answers of their own. */
async function open(screen: string, own: Partial<Record<Channel, () => unknown>>) {
  const window = await openPage({
    ...WINDOW,
    // An own answer is a function called anew at each request, so it can return something
    // different later. One that gives null or undefined falls through to the sample's answer.
    answer: (channel, request) => (own[channel]?.() as never) ?? sample.answer(channel, request),
  });
  // Registered before the waits below, so the window is closed even when one of them fails.
  onTestFinished(() => window.close());
  await window.page.locator('[data-rail]').waitFor();
  await window.settled();
  await goToScreen(window, screen);
  return window;
}

async function statusWith(
  change: Partial<CaptureStatus>,
  counters: Partial<CaptureStatus['counters']> = {},
): Promise<CaptureStatus> {
  // Counters are merged on their own, so a test names just those it changes and the rest keep the
  // sample's values. Counters passed inside the first argument have no effect.
  const idle = await sample.answer('capture.status');
  return { ...idle, ...change, counters: { ...idle.counters, ...counters } };
}

test('a capture that does not hear the game says that it listens, and when it last heard it', async () => {
  const silent = await statusWith({ state: 'capturing', interfaceId: 'en0' }, { bytes: 300 });
  const { page, push } = await open('capture', { 'capture.status': () => silent });
  const rail = page.locator('.rail__capture');
  const state = page.locator('.capture-now [data-size="hero"]');
  // The capture state stays the same in all three rows; what differs is the time since the game
  // was heard. Zero minutes counts as capturing, six minutes as listening again, and null as never
  // heard, although 300 bytes have come in.
  const told: [minutesAgo: number | null, words: RegExp][] = [
    [null, /Listening\s+Nothing heard yet/],
    [0, /Capturing(\s+en0)?$/],
    [6, /Listening\s+Game last heard \w{3}, \w{3} \d+, \d\d:\d\d/],
  ];
  for (const [minutesAgo, words] of told) {
    // The time is taken inside the loop, right before the push, so the age is fresh when the page
    // reads it: 6 minutes are 360,000 ms before now.
    const heardAt = minutesAgo === null ? null : new Date(Date.now() - minutesAgo * 60_000).toISOString();
    await push('capture:status', { ...silent, heardAt });
    for (const place of [rail, state]) expect(await place.innerText()).toMatch(words);
  }
});

test('an adapter that came during a capture is named once the capture has moved to it', async () => {
  const capturing = await statusWith({ state: 'capturing', interfaceId: 'en0' });
  const adapter = { description: null, isDefaultRoute: false, suggested: false };
  const listed = [{ ...adapter, id: 'en0', name: 'Wi-Fi' }];
  const { page, push } = await open('capture', {
    'capture.status': () => capturing,
    'capture.interfaces': () => listed,
  });
  // The answer above returns this same array, so the new adapter shows up the next time the page
  // asks for the interfaces. The page was opened when only en0 was listed.
  listed.push({ ...adapter, id: 'en7', name: 'Dock' });
  await push('capture:status', { ...capturing, interfaceId: 'en7' });
  // The option only has to be in the document, because the options of a closed select are not
  // drawn on the page.
  await page.locator('main select option:checked', { hasText: 'Dock' }).waitFor({ state: 'attached' });
});

test('the rail tells how many matches are not stored, whatever the capture does', async () => {
  const idle = await statusWith({ state: 'idle' }, { matchesWaiting: 3 });
  const { page } = await open('history', { 'capture.status': () => idle });
  const waiting = page.locator('.rail__capture [data-tone="hold"]');
  expect(await waiting.innerText()).toBe('3 matches not stored yet');
});

test('without the capture program, what to do is said once, before where it was looked for', async () => {
  // The real preflight runs on a made-up Linux computer where no program is found, so the result
  // does not depend on the computer that runs the test.
  const factory = createCaptureFactory({
    discover: async () => null,
    preflight: () =>
      preflight({
        platform: 'linux',
        env: { PATH: '/usr/bin' },
        isExecutable: async () => false,
        fileExists: async () => false,
      }),
  });
  const checks = await capturePreflight(factory);
  // The status carries the same advice as the first check, so the page gets the text from two
  // answers and must still show it once.
  const lastError = checks.checks[0]!.advice;
  const unavailable = await statusWith({ state: 'unavailable', lastError });
  const { page } = await open('capture', {
    'capture.preflight': () => checks,
    'capture.status': () => unavailable,
    'capture.interfaces': () => captureInterfaces(factory, 'linux'),
  });
  // Splitting at the advice counts it: one occurrence gives two parts, a second would leave
  // something in the rest, and none would leave the part after it undefined, which fails the last
  // check.
  const [before, after, ...more] = (await page.locator('main').innerText()).split(lastError!.text);
  expect(more).toEqual([]);
  expect(before).not.toContain('/usr/bin');
  expect(after).toContain('/usr/bin/dumpcap');
});

test('why a capture failed is said also when all checks pass by now', async () => {
  const lastError = coded('preflight.advice.npcap');
  const failed = await statusWith({ state: 'failed', lastError });
  const { page } = await open('capture', { 'capture.status': () => failed });
  expect(await page.locator('main .notice').innerText()).toBe(lastError.text);
});

test('the notice of a changed game leaves the screen three quarters of the window, open or not', async () => {
  // Twenty reasons make the opened details long, so that the notice would outgrow its quarter of
  // the window if nothing limited it.
  const drift: DriftStatus = {
    active: true,
    since: '2027-01-02T03:04:05.678Z',
    kinds: ['unknown-burst', 'decode-failure'],
    reasons: Array.from({ length: 20 }, (_, n) => `packet ${n}: consumed 8812 of 8820 body bytes`),
    heldMatches: 3,
  };
  // Nine warnings of 270 characters each put a second long block on the screen, beside the notice.
  const warnings = Array.from({ length: 9 }, (_, n) =>
    coded('import.engine', { detail: `warning ${n}`.repeat(30) }),
  );
  const diagnostics = { ...(await sample.answer('diagnostics.get')), drift };
  const { page, settled } = await open('history', {
    'diagnostics.get': () => diagnostics,
    'import.pcapng': () => ({ cancelled: false, path: 'a.pcapng', matches: [], warnings }),
  });
  const notice = page.locator('main > .notice');
  const height = async () => (await notice.boundingBox())!.height;
  expect(await height()).toBeLessThanOrEqual(WINDOW.height / 4);
  await notice.locator('summary').click();
  // The last reason is waited for, so the height is measured once the whole list is there.
  await notice.getByText('packet 19').waitFor();
  expect(await height()).toBeLessThanOrEqual(WINDOW.height / 4);
  await page.getByRole('button', { name: 'Import a capture' }).click();
  await page.getByText('warning 0').waitFor();
  await settled();
  expect(await accessibilityFaults(page)).toEqual([]);
  const list = await page.locator('.history .screen-fixed__list').boundingBox();
  // With the notice open and the warnings shown, the match list must still be taller than 200
  // pixels.
  expect(list!.height).toBeGreaterThan(WINDOW.height / 4);
});

test('the log opens at its newest line', async () => {
  const logTail = Array.from({ length: 200 }, (_, n) => `line ${n}`);
  const diagnostics = { ...(await sample.answer('diagnostics.get')), logTail };
  const { page } = await open('diagnostics', { 'diagnostics.get': () => diagnostics });
  // Both edges are measured in one call inside the page. The result is positive when the log's
  // first child ends above the log's lower edge; a block of 200 lines taller than the log and left
  // at its top would end below it and give a negative number.
  const below = await page
    .locator('.diagnostics__log')
    .evaluate(
      (log) => log.getBoundingClientRect().bottom - log.firstElementChild!.getBoundingClientRect().bottom,
    );
  expect(below).toBeGreaterThan(0);
});
