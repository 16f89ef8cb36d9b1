// An update on its way: published, signed, served on this computer, downloaded, and started when the application ends.
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { generateShareKeypair } from '@orvane/share';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { publishUpdate } from '../../../tools/release/publish-update.ts';
import { type ReleaseHost, serveReleases } from '../../../tools/release/test-host.ts';
import type { UpdateQuestion } from '../words/words.ts';
import { createUpdateClient } from './client.ts';
import { createUpdater } from './controller.ts';

const VERSION = '1.4.0';
const INSTALLER = 'Orvane-Setup-1.5.0.exe';
/**
 * Its public half is the only key that the updater under test trusts.
 */
const keypair = generateShareKeypair();

let top: string;
let host: ReleaseHost;

// A folder and a host for each test, so that `host.asked` and the downloads of one test do not
// count in another.
beforeEach(async () => {
  top = mkdtempSync(join(tmpdir(), 'orvane-updates-'));
  host = await serveReleases(join(top, 'host'));
});
afterEach(async () => {
  // The host goes first, because it serves from a folder inside the one deleted next.
  await host.close();
  rmSync(top, { recursive: true, force: true });
});

/**
 * The version is part of the contents, so each version has its own checksum. For 1.5.0 the text
 * has 16 characters, which makes 320,000 bytes.
 */
function publish(version: string, signedBy = keypair): void {
  const installer = join(top, 'installer');
  writeFileSync(installer, `a program ${version} `.repeat(20_000));
  publishUpdate(host.folder, { version, installer, keypair: signedBy });
}

/**
 * Builds an updater with the real client, except for starting programs. Each call has a fresh
 * memory but the same `updates` folder, so a second call stands for the next start of the
 * application. `asked` collects the questions, and `ends` collects in order what would have quit
 * or been started.
 */
function opened({ feed = host.origin as string | null, packaged = true } = {}) {
  const asked: UpdateQuestion[] = [];
  // Used up from the front, one for each question; when none is left the player refuses. A promise
  // in here keeps its question open until the test resolves it.
  const answers: (boolean | Promise<boolean>)[] = [];
  const ends: string[] = [];
  const updater = createUpdater({
    packaged,
    platform: 'win32',
    version: VERSION,
    release: { updateFeed: null, trustedKeys: [keypair.publicKey] },
    client: {
      ...createUpdateClient(join(top, 'updates')),
      // Notes the path instead of starting it, as the published installer is only text.
      install: (installer) => ends.push(installer),
    },
    chosenFeed: () => feed,
    agree: async (question) => {
      asked.push(question);
      return answers.shift() ?? false;
    },
    quit: () => ends.push('quit'),
    log: () => {},
  });
  return { updater, asked, answers, ends };
}

test('a newer version is downloaded only after the player agreed, and installed when the application ends', async () => {
  publish(VERSION);
  // This address names the feed's file, while other tests give the folder; `feedFile` makes the
  // same addresses of both.
  const { updater, asked, answers, ends } = opened({ feed: `${host.origin}/latest.yml` });
  expect((await updater.check('manual')).state).toBe('up-to-date');
  publish('1.5.0');
  expect(await updater.check('manual')).toMatchObject({
    state: 'available',
    available: { version: '1.5.0' },
    feedSource: 'settings',
    error: null,
  });
  // No answer is queued yet, so this question is refused, and the next line shows that the
  // installer was not even requested.
  expect((await updater.download()).state).toBe('available');
  expect(host.asked).not.toContain(`/${INSTALLER}`);

  const percents: number[] = [];
  updater.subscribe(({ progress }) => {
    if (progress !== null) percents.push(progress.percent);
  });
  // In order: yes to the download, no to the first `install`, yes to the second.
  answers.push(true, false, true);
  expect((await updater.download()).state).toBe('downloaded');
  // The 0 is published before the first byte arrives, the 100 with the last.
  expect([percents[0], percents.at(-1)]).toEqual([0, 100]);
  const installer = join(top, 'updates', INSTALLER);
  expect(readFileSync(installer)).toEqual(readFileSync(join(host.folder, INSTALLER)));
  // Looking again does not lose what is there.
  expect((await updater.check('manual')).state).toBe('downloaded');

  await updater.install();
  expect(ends).toEqual([]);
  await updater.install();
  expect(ends).toEqual(['quit']);
  // `quit` alone has started nothing; the path joins `ends` only with this call.
  updater.installOnQuit();
  expect(ends).toEqual(['quit', installer]);
  expect(asked.map(({ step }) => step)).toEqual(['download', 'download', 'install', 'install']);
});

test('what a check at launch finds is downloaded without a question', async () => {
  publish('1.5.0');
  const { updater, asked, ends } = opened();
  expect((await updater.check('launch')).state).toBe('downloaded');
  updater.installOnQuit();
  // No question was asked, and the one entry in `ends` is the installer, without a `quit`.
  expect([asked.length, ends.length]).toEqual([0, 1]);
});

// The updater forgets its installer between starts, so only the file in the folder and its
// checksum can spare the second download.
test('an installer that still waits from the last start is not downloaded again, unless it is damaged', async () => {
  publish('1.5.0');
  const downloads = async () => {
    expect((await opened().updater.check('launch')).state).toBe('downloaded');
    return host.asked.filter((path) => path === `/${INSTALLER}`).length;
  };
  // The host's list keeps growing: the first start asks once and the second adds nothing. After
  // the file is overwritten with `cut`, its checksum no longer fits and the count rises to 2.
  expect([await downloads(), await downloads()]).toEqual([1, 1]);
  const installer = join(top, 'updates', INSTALLER);
  writeFileSync(installer, 'cut');
  expect(await downloads()).toBe(2);
  expect(readFileSync(installer)).toEqual(readFileSync(join(host.folder, INSTALLER)));
});

test('a version that its feed has taken back is not installed', async () => {
  publish('1.5.0');
  const { updater, answers, ends } = opened();
  expect((await updater.check('launch')).state).toBe('downloaded');
  const answer = Promise.withResolvers<boolean>();
  answers.push(answer.promise);
  // Not awaited: the call runs up to the open question, and the feed changes while the player is
  // still thinking.
  const installed = updater.install();
  publish(VERSION);
  expect((await updater.check('launch')).state).toBe('up-to-date');
  // The yes comes too late. The check in between has dropped the installer, so neither `quit` nor
  // `installOnQuit` has anything to do.
  answer.resolve(true);
  await installed;
  updater.installOnQuit();
  expect(ends).toEqual([]);
});

test('a feed that is damaged in any place is refused with its reason, and nothing is downloaded', async () => {
  publish('1.5.0');
  // Alters a single bit near the end and keeps the length, so the signature file still arrives
  // whole but no longer verifies.
  const flip = (bytes: Buffer) => {
    bytes[bytes.length - 5]! ^= 1;
    return bytes;
  };
  const feed = host.at('/latest.yml');
  const signature = host.at('/latest.yml.sig');
  const refused = (code: string) => ({
    code: 'updater.refused',
    params: { version: '1.5.0', problem: { code } },
  });
  // The first three cases fail while the client reads the feed; the others pass that and fail in
  // `feedProblem`. The redirect must be reported without its `?key=1`. The 70,000 bytes exceed the
  // limit of 65,536. The changed date leaves a well-formed release that no longer fits its
  // signature, which is told apart from a signature by a foreign key.
  const cases: [damage: () => void, error: object][] = [
    [() => feed.answers(503), { code: 'updater.check.failed' }],
    [() => feed.changes(() => Buffer.from('version: 9')), { code: 'updater.check.failed' }],
    [
      () => feed.redirects('http://127.0.0.1:9/latest.yml?key=1'),
      {
        params: {
          detail: { code: 'updater.redirect', params: { address: 'http://127.0.0.1:9/latest.yml' } },
        },
      },
    ],
    [() => signature.answers(404), refused('updater.feed.unsigned')],
    [() => signature.answers(500), refused('updater.feed.signature-unreadable')],
    [() => signature.redirects('/latest.yml'), refused('updater.feed.redirect')],
    [() => signature.changes(() => Buffer.alloc(70_000)), refused('updater.feed.too-large')],
    [() => signature.changes(flip), refused('updater.feed.not-signed')],
    [
      () =>
        feed.changes((bytes) =>
          Buffer.from(String(bytes).replace(/releaseDate: '..../, "releaseDate: '2001")),
        ),
      refused('updater.feed.torn'),
    ],
    [() => publish('1.5.0', generateShareKeypair()), refused('updater.feed.not-signed')],
  ];
  // One updater serves all cases, which also shows that an error does not stand in the way of the
  // next check.
  const { updater } = opened();
  for (const [damage, error] of cases) {
    damage();
    expect(await updater.check('launch')).toMatchObject({ state: 'error', available: null, error });
    host.mend();
  }
  expect(host.asked).not.toContain(`/${INSTALLER}`);
});

test('a feed may ask for the user that its address names', async () => {
  publish('1.5.0');
  host.admitOnly('ann:p@ss');
  expect((await opened().updater.check('manual')).state).toBe('error');
  // An `@` within the password must be written as `%40`, or it could be taken for the end of the
  // user's part; the host expects the decoded form.
  const feed = host.origin.replace('//', '//ann:p%40ss@');
  expect((await opened({ feed }).updater.check('launch')).state).toBe('downloaded');
});

test('an installer that is not the signed one gets no name and is never started', async () => {
  publish('1.5.0');
  const { updater, ends } = opened();
  // One change for each way to fail: the right size with a wrong first byte, one byte too few, and
  // twice the size, where writing stops early.
  const changes = [
    (bytes: Buffer) => bytes.fill(0, 0, 1),
    (bytes: Buffer) => bytes.subarray(1),
    (bytes: Buffer) => Buffer.concat([bytes, bytes]),
  ];
  for (const change of changes) {
    host.at(`/${INSTALLER}`).changes(change);
    expect(await updater.check('launch')).toMatchObject({
      state: 'error',
      error: { code: 'updater.download.failed' },
    });
    // Neither the installer nor its `.part` may remain.
    expect(readdirSync(join(top, 'updates'))).toEqual([]);
  }
  host.at(`/${INSTALLER}`).breaksOff();
  expect((await updater.check('launch')).error?.text).toContain('the connection broke off');
  updater.installOnQuit();
  expect(ends).toEqual([]);
});

test('an installer that has gone since its download ends nothing but itself', async () => {
  const said = vi.spyOn(console, 'error').mockReturnValue();
  // Nothing lies at this path. The failure comes as an event after `install` has returned, so the
  // test polls for the message.
  createUpdateClient(top).install(join(top, INSTALLER));
  await expect.poll(() => said.mock.calls.join()).toContain('The installer could not be started');
});

test('without a feed, or in a build without updates, nothing is asked for', async () => {
  expect(await opened({ feed: null }).updater.check('manual')).toMatchObject({
    state: 'no-feed',
    reason: { code: 'updater.noFeed' },
  });
  expect(await opened({ packaged: false }).updater.check('launch')).toMatchObject({ state: 'disabled' });
  expect(host.asked).toEqual([]);
  // The client creates its folder only when it downloads, so a missing folder shows that it never
  // got that far.
  expect(existsSync(join(top, 'updates'))).toBe(false);
});
