/*
 * Runs `start` against a hand-made shell and checks the exit code together with what the launch
 * asked, showed or installed. `launch` calls `start` with a shell from `shellWith`, whose
 * `onEnding` keeps the application's listener in the shared variable `end`, so a test can end the
 * run as the system would. `end` belongs to the latest launch that got as far as registering, so a
 * test must let its launch reach that point before calling it. Tests that need no real data
 * replace `./services.ts` before they launch, and undo that when they finish.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { coded } from '@orvane/shared';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { Unsaved } from '../contracts/unsaved.ts';
import type { AppWindow, Ending, InstanceClaim, Shell, WindowEnd } from '../shell/shell.ts';
import { unsavedQuestion } from '../words/words.ts';
import { start } from './start.ts';

/** What is behind a window, with nothing to do. */
const SERVICES = {
  log() {},
  flush() {},
  storeLast: async () => [],
  closing: { together: {}, inTurn: {} },
  installUpdate() {},
};

/** Ends the application that was launched last as the system does. */
let end: (ending: Ending) => void;

/** The parts of a shell that a test needs, on a data directory that no other process has. */
function shellWith(parts: Partial<Shell>): Shell {
  const first: InstanceClaim = { state: 'first', leave() {}, release() {} };
  const onEnding: Shell['onEnding'] = (listener) => {
    end = listener;
    return () => {};
  };
  // The given parts come last and replace the defaults. The cast hides what is left out: calling
  // such a part throws.
  return { systemLanguages: async () => [], claimInstance: () => first, onEnding, ...parts } as Shell;
}

function launch(shell: Shell, dataDir = tmpdir()): Promise<number> {
  return start({ args: [`--data-dir=${dataDir}`], shell, packaged: true, page: () => null });
}

test('a launch waits for one that is about to leave the data directory, and for no other', async () => {
  const second = (isLeaving: boolean): InstanceClaim => ({ state: 'second', isLeaving, summon() {} });
  // Two claims are leaving, so `claimWhenLeft` waits 100 ms after each; the third is refused,
  // which ends the waiting with exit code 1.
  const claims: InstanceClaim[] = [
    second(true),
    second(true),
    { state: 'refused', cause: new Error('mine') },
  ];
  const boxes: string[] = [];
  const shell = shellWith({
    claimInstance: () => claims.shift()!,
    async showErrorBox({ content }) {
      boxes.push(content);
    },
  });
  expect([await launch(shell), boxes]).toEqual([1, [expect.stringContaining('mine')]]);

  // The first claim is not leaving, so the launch summons that window and returns 0. The one claim
  // left over shows that it did not try again.
  claims.push(second(false), second(true));
  expect([await launch(shell), claims.length]).toEqual([0, 1]);
});

test('a start that failed ends when the system asks, though its window is not open yet', async () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'orvane-start-'));
  writeFileSync(join(dataDir, 'orvane.sqlite'), 'no database');
  writeFileSync(join(dataDir, 'identity.key'), new Uint8Array(32));
  // Holds the window back until the test resolves it, so that the ending arrives first.
  const opening = Promise.withResolvers<AppWindow>();
  const questions: string[] = [];
  // `ended` and `ask` never settle: the window cannot end the run itself, and a launch that waited
  // for an answer would hang.
  const window = {
    ended: new Promise(() => {}),
    setMenu() {},
    ask: ({ message }) => new Promise(() => questions.push(String(message))),
    close: async () => {},
  } satisfies Partial<AppWindow> as unknown as AppWindow;
  // What is loaded already fails at once.
  await Promise.all([import('./services.ts'), import('./start-failures.ts')]);
  const shell = shellWith({ openWindow: () => opening.promise });
  const said = vi.spyOn(console, 'error').mockReturnValue();
  const ended = launch(shell, dataDir);
  // `start` awaits the system languages before it runs the application, so `end` is not yet set
  // when `launch` returns.
  await setImmediate();
  end('signal');
  opening.resolve(window);
  expect([await ended, questions]).toEqual([1, []]);
  expect(said.mock.calls.flat().join()).toContain('Could not open the data directory');
  rmSync(dataDir, { recursive: true });
});

test('a second launch asks anew about matches that are not stored, and the end of the session takes that back', async () => {
  const unsaved: Unsaved[] = [{ what: 'matches', count: 1, reason: coded('error.reason.disk-full') }];
  const ended = Promise.withResolvers<WindowEnd>();
  const window = { ended: ended.promise, setMenu() {}, bringForward: async () => {}, close: async () => {} };
  const storeLast = vi.fn(async () => unsaved);
  // `doMock` affects only imports made after it, so it has to precede the launch.
  vi.doMock('./services.ts', () => ({
    openServices: () => ({ ...SERVICES, storeLast }),
  }));
  onTestFinished(() => void vi.doUnmock('./services.ts'));
  let launchAgain = () => {};
  const questions: unknown[] = [];
  const shell = shellWith({
    claimInstance(_, onSecondLaunch) {
      launchAgain = onSecondLaunch;
      return { state: 'first', leave() {}, release() {} };
    },
    openWindow: async () => window as unknown as AppWindow,
    // Nobody answers: a question settles, with null, only when its signal is aborted.
    ask(question, _, signal) {
      questions.push(question);
      return new Promise((answer) => signal.addEventListener('abort', () => answer(null)));
    },
  });
  const code = launch(shell);
  ended.resolve('closed');
  await expect.poll(() => questions).toHaveLength(1);
  launchAgain();
  await expect.poll(() => questions).toEqual([unsavedQuestion(unsaved), unsavedQuestion(unsaved)]);
  end('signal');
  expect([await code, questions.length]).toEqual([0, 2]);
});

test('an update is installed when the application ends, and not while the computer shuts down', async () => {
  const installUpdate = vi.fn();
  let ending: Ending = 'signal';
  vi.doMock('./services.ts', () => ({
    openServices() {
      // The timer lets `openServices` return first, and reads `ending` only when it fires, so the
      // second launch gets 'session'.
      setTimeout(() => end(ending));
      return { ...SERVICES, installUpdate };
    },
  }));
  onTestFinished(() => void vi.doUnmock('./services.ts'));
  const window = { ended: new Promise(() => {}), setMenu() {}, close: async () => {} };
  const shell = shellWith({ openWindow: async () => window as unknown as AppWindow });
  await launch(shell);
  expect(installUpdate).toHaveBeenCalledOnce();
  ending = 'session';
  await launch(shell);
  // The mock is not cleared in between, so still one call means that the second launch added none.
  expect(installUpdate).toHaveBeenCalledOnce();
});
