// Drives the real application, with a hidden window, as the player and the system do.
import { type ChildProcess, execFileSync, spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { fileURLToPath } from 'node:url';
import { CosmoStore } from '@orvane/cosmo';
import { SHARE_ACCEPT_LABEL } from '@orvane/shared';
import { Store } from '@orvane/store';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { seedAttempts } from '../src/main/fixture/attempt-plans.ts';
import { Rng } from '../src/main/fixture/rng.ts';
import { startIntake } from '../tools/intake/service.ts';
import { writeCapture } from '../tools/traffic/capture.ts';
import { hearingOnlyThis } from '../tools/traffic/deaf-dumpcap.ts';
import { playEvening } from '../tools/traffic/evening.ts';
import { playLive } from '../tools/traffic/live.ts';
import { damaged } from './damaged-files.ts';
import { type LaunchedApplication, type LaunchPlan, launchApplication } from './launched-application.ts';
import { needs, needsBrowser, needsRoot } from './this-computer.ts';

/** A whole application, with its browser, takes longest beside other tests. */
const PATIENCE = { timeout: 60_000 };

/**
 * The processes that `launch` has started in the current test, so that a test that fails halfway
 * leaves no application running.
 */
const running: ChildProcess[] = [];
let top: string;

beforeEach(() => {
  top = mkdtempSync(join(tmpdir(), 'orvane-application-'));
  needsBrowser();
});
afterEach(() => {
  // `splice(0)` empties the list as it hands out the children, so the next test begins with none.
  for (const child of running.splice(0)) child.kill('SIGKILL');
  // A process that was just killed may still hold or write files here for a moment. With
  // `maxRetries`, the removal is tried again instead of failing the test.
  rmSync(top, { recursive: true, force: true, maxRetries: 5 });
});

/**
 * Starts the application on this folder and notes its process for the clean-up. `env` is spread
 * last, so an `env` in the plan has no effect.
 */
function launch(dataDir: string, plan: LaunchPlan = {}): LaunchedApplication {
  const env = { ...process.env, PATH: hearingOnlyThis(join(top, 'bin')) };
  const app = launchApplication(dataDir, { ...plan, env });
  running.push(app.child);
  return app;
}

/** The ids and command lines of all processes that were started for this folder. */
function processesOf(dataDir: string): string[] {
  needs('ps');
  // An empty title after each `=` leaves out the header, so a line begins with the process id. A
  // process is found by its arguments, so one that does not name the folder there is missed.
  const all = execFileSync('ps', ['-A', '-o', 'pid=,args='], { encoding: 'utf8' }).split('\n');
  return all.filter((line) => line.includes(dataDir));
}

// One application runs through the whole test, and each step builds on the one before: the two
// imported matches are what the screens show, the upload sends, the events name and the report
// must keep quiet about.
test('a first evening: questions, an import, every screen, a report without names, and a quiet end', async () => {
  const dataDir = join(top, 'evening');
  // The name of the file is private, too: the end of the test looks for "An evening" in the
  // report.
  const capture = join(top, "An evening in Ann's room.pcapng");
  const played = playEvening({ activities: [{ kind: 'match' }, { kind: 'match', finish: 'surrender' }] });
  const [first, last] = played.matches.map(({ matchId }) => String(matchId));
  writeCapture(played, capture);

  // A build without a release key looks for no updates, and asks about none.
  const answers = ['Somewhere else · 其他地區', 'Yes · 是', SHARE_ACCEPT_LABEL];
  const intake = await startIntake(join(top, 'intake'));
  const app = launch(dataDir, { answers, args: ['--allow-upload', `--intake=${intake.origin}`] });
  await app.hear('page');
  await app.evaluate('orvane.app.rendererReady()');
  // The last three values are the effect of the three answers above. They are polled because the
  // questions may still be in progress.
  await expect
    .poll(() => app.evaluate('orvane.settings.get()'), PATIENCE)
    .toMatchObject({
      checkUpdatesOnLaunch: false,
      playRegion: 'other',
      ageConfirmed: true,
      shareMatches: true,
    });

  // The import cannot finish before a file is chosen, and the path is sent only further down. Its
  // promise is therefore kept in a global, and the script ends with `null`: waiting for the import
  // here would never end.
  await app.evaluate(`
    globalThis.changes = [];
    orvane.on('matches:changed', (change) => changes.push(change));
    orvane.on('app:locale', ({ data }) => changes.push(data));
    globalThis.imported = orvane.import.pcapng();
    null
  `);
  await app.hear('file');
  app.child.send({ kind: 'path', value: capture });
  // Evaluating the kept promise waits for the import to finish.
  expect(await app.evaluate('imported')).toMatchObject({
    matches: [first, last].map((matchId) => ({ matchId, status: 'imported' })),
    warnings: [],
  });
  // The later match comes first. With a limit of 1, `nextBefore` names it as the place from which
  // the list goes on, while `total` still counts both.
  expect(await app.evaluate('orvane.matches.list({ limit: 1 })')).toMatchObject({
    matches: [{ matchId: last }],
    nextBefore: last,
    total: 2,
  });
  // `stats` counts the two imported matches. `attempts` is 0 because the evening had none.
  expect(await askEveryScreen(app, first!)).toEqual({
    log: null,
    compared: true,
    opponent: true,
    note: 'Cleave team',
    points: true,
    stats: 2,
    builds: true,
    catalog: true,
    attempts: 0,
    packs: 'unavailable',
    updates: 'updater.disabled.development',
    capture: 'idle',
  });

  // Two matches are too few to be uploaded automatically, but the player can upload them by hand.
  expect(intake.requests).toEqual([]);
  // While Orvane is looking for matches by itself, the answer is only that they wait.
  const sent = { state: 'up-to-date', sent: { matches: 2 } };
  await expect.poll(() => app.evaluate('orvane.upload.now()'), PATIENCE).toMatchObject(sent);
  expect(intake.matchIds()).toEqual([first, last]);
  await app.evaluate('orvane.settings.set({ shareMatches: false })');
  expect(await app.evaluate('orvane.upload.status()')).toMatchObject({ state: 'off', sharing: false });
  await intake.close();

  await app.evaluate("orvane.settings.set({ locale: 'ko' })");
  // A change of language puts a plain string such as 'ko' among the objects. Its `reason` is
  // undefined, so `told` passes over it.
  const changes = await app.evaluate<{ reason: string; matchIds: string[] }[]>('changes');
  // On a busy computer, the two matches can come in separate events. Each comes again once its fight is read.
  const told = (reason: string) =>
    changes.filter((change) => change.reason === reason).flatMap(({ matchIds }) => matchIds);
  expect([told('imported'), told('updated')]).toEqual(Array(2).fill([first, last]));
  expect(changes.slice(-2)).toEqual(['ko', { reason: 'reset', matchIds: [] }]);
  await expect(
    app.evaluate("orvane.settings.set({ updateFeedUrl: 'https://feed.example' })"),
  ).rejects.toThrow('The new update feed was not confirmed.');

  // A second start on the same folder ends at once with code 0, and the first application hears of
  // it. A start with `--fixture` is not handed over like this: it shows its own page beside the
  // first one.
  const second = launch(dataDir);
  expect(await second.ended).toBe(0);
  await app.hear('forward');
  const sample = launch(dataDir, { args: ['--fixture'] });
  await sample.hear('page');
  expect(await sample.evaluate('orvane.app.info()')).toMatchObject({ dataSource: 'fixture' });
  expect(await sample.close()).toBe(0);

  // The report is copied while the matches, the note and the path of the capture are all known to
  // the application, so each of them had a chance to get into it.
  await app.evaluate('orvane.diagnostics.copy()');
  const report = String((await app.hear('copied')).text);
  expect(await app.close()).toBe(0);
  expect(processesOf(dataDir)).toEqual([]);

  // The store is opened after the application has ended, when no other process uses the database.
  const store = Store.open({ dataDir });
  const rows = store.driver
    .prepare<Record<string, string | number | null>>(
      'SELECT uid, pseudonym, display_name, guild FROM players',
    )
    .all();
  const names = rows.flatMap((row) => Object.values(row)).filter((name) => name !== null && name !== '');
  // Without names to look for, the next check would pass whatever the report says.
  expect(names.length).toBeGreaterThan(8);
  // `Cleave` stands for the player's note, and `top` for the paths on this computer. The filter
  // keeps what was found, so a failure shows which words leaked.
  expect([...names, 'Cleave', 'An evening', top].filter((name) => report.includes(String(name)))).toEqual([]);
  store.close();
});

/** Asks for what each screen shows, and gives of each answer what tells that it is right. */
function askEveryScreen(app: LaunchedApplication, matchId: string): Promise<Record<string, unknown>> {
  // Everything runs in the page as one function, so a single call that rejects fails the whole
  // answer. `decode()` rejects for a picture that cannot be loaded and otherwise gives undefined,
  // which is why `portrait` is not among the expected values.
  return app.evaluate(`(async () => {
    const detail = await orvane.matches.get('${matchId}');
    const [{ templateId }] = detail.sides.self.units;
    const { opponents } = await orvane.opponents.list();
    return {
      log: (await orvane.matches.battleLog('${matchId}')).unavailable,
      compared: (await orvane.matches.compareBuild({ matchId: '${matchId}', side: 'self', templateId })).subject.templateId === templateId,
      opponent: (await orvane.opponents.get(opponents[0].pseudonym)).history.length > 0,
      note: (await orvane.opponents.setNote(opponents[0].pseudonym, 'Cleave team', ['cleave'])).text,
      points: (await orvane.matches.ratingTimeline()).points.length > 0,
      stats: (await orvane.stats.get()).population.matches,
      builds: (await orvane.builds.get()).champions.length > 0,
      catalog: (await orvane.catalog.info()).present,
      attempts: (await orvane.cosmo.attempts()).total,
      packs: (await orvane.catalogPack.check()).state,
      updates: (await orvane.updater.check()).reason.code,
      capture: (await orvane.capture.status()).state,
      portrait: await Object.assign(new Image(), { src: detail.sides.self.units[0].portrait }).decode(),
    };
  })()`);
}

test('a fault that nobody caught ends the application in good order, and is told', async () => {
  const dataDir = join(top, 'fault');
  const app = launch(dataDir);
  await app.hear('page');
  await app.evaluate('orvane.app.rendererReady()');
  app.child.send({ kind: 'fault', value: 'the sky fell' });
  const { title, content } = await app.hear('box');
  expect([title, content]).toEqual(['Orvane', expect.stringContaining('the sky fell')]);
  expect(await app.ended).toBe(1);
  const log = readFileSync(join(dataDir, 'logs', 'pipeline.jsonl'), 'utf8')
    .trim()
    .split('\n');
  // The closing entry is the last line only if the pipeline was still shut down after the fault,
  // so it tells an orderly end from a plain crash.
  expect(log.at(-1)).toContain('pipeline.closed');
});

test('a browser that fails is replaced, and the log tells of it', async () => {
  const dataDir = join(top, 'replaced');
  const app = launch(dataDir);
  await app.hear('page');
  // Chromium's helper processes carry `--type=`, its main process does not. Killing the main one
  // takes down the whole browser.
  const browser = processesOf(dataDir).find(
    (line) => line.includes('--user-data-dir=') && !line.includes('--type='),
  );
  // A line such as "  4312 /usr/bin/…" gives 4312: `parseInt` skips the spaces in front and stops
  // after the digits.
  process.kill(Number.parseInt(browser!, 10), 'SIGKILL');
  const log = join(dataDir, 'logs', 'pipeline.jsonl');
  await expect.poll(() => readFileSync(log, 'utf8'), PATIENCE).toContain('"window.failed"');
  // Calls may fail until the new browser has its page, so the question is repeated until one is
  // answered.
  await expect.poll(() => app.evaluate('orvane.app.info()'), PATIENCE).toBeTruthy();
  expect(await app.close()).toBe(0);
});

test('a start that cannot be says why in a box, and with its exit code', async () => {
  // Makes a data folder that holds just these files, to start the application on a state that it
  // would not leave itself.
  const made = (name: string, files: Record<string, string | Uint8Array>) => {
    const dataDir = join(top, name);
    mkdirSync(dataDir);
    for (const [file, content] of Object.entries(files)) writeFileSync(join(dataDir, file), content);
    return dataDir;
  };
  const other = join(top, 'other-key');
  Store.open({ dataDir: other }).close();
  // The database was made with another key. Overwriting the key file leaves two files that are
  // each readable but do not belong together.
  writeFileSync(join(other, 'identity.key'), new Uint8Array(32).fill(7));
  const busy = join(top, 'busy');
  Store.open({ dataDir: busy }).close();
  const lock = new DatabaseSync(join(busy, 'orvane.sqlite'));
  // `BEGIN EXCLUSIVE` takes the lock at once, not at the first write. This process holds it until
  // `lock.close()`, which must therefore come after all starts have ended.
  lock.exec('PRAGMA locking_mode = EXCLUSIVE; BEGIN EXCLUSIVE');
  const withoutProtocol = { execPath: process.execPath, execArgv: damaged(/protocol.schema\.json$/) };

  // In these cases, code 2 answers a start with an unusable argument or place for the data, and
  // code 1 a folder or file that fails when it is opened. The database `damaged` is 5000 letters
  // and no SQLite file, `lost-key` has a database without a key, and under `file` a plain file
  // stands where a folder is needed.
  const refusals: [dataDir: string, plan: LaunchPlan, code: number, content: string | RegExp][] = [
    [join(top, 'a'), { args: ['--locale=fr'] }, 2, /names no locale/],
    [fileURLToPath(new URL('../records', import.meta.url)), {}, 2, /could end up in a commit/],
    [
      busy,
      {},
      1,
      /^Could not open the data directory .*: Another program has locked the database\. Close it, then try again\.$/,
    ],
    [
      join(top, 'b'),
      { through: withoutProtocol },
      1,
      /^Orvane's own files are damaged or missing; install Orvane again\. ./,
    ],
    [
      made('damaged', { 'orvane.sqlite': 'x'.repeat(5000), 'identity.key': new Uint8Array(32) }),
      {},
      1,
      /orvane.sqlite is damaged\. Put back a copy/,
    ],
    [made('lost-key', { 'orvane.sqlite': '' }), {}, 1, /no identity key; restore its original key/],
    [other, {}, 1, /does not match the database; restore the matching private backup/],
    [join(made('file', { blocked: '' }), 'blocked', 'data'), {}, 1, /data directory .*blocked/],
  ];
  // `/sys` exists on Linux, but no folder can be made in it. The message names it as the nearest
  // folder that is there.
  if (process.platform === 'linux')
    refusals.push(['/sys/drive/orvane', {}, 1, /There is no such folder.* is \/sys\. Connect the drive/]);
  // Each case has a folder of its own, so all can start side by side.
  await Promise.all(
    refusals.map(async ([dataDir, plan, code, content]) => {
      const app = launch(dataDir, plan);
      const box = await app.hear('box');
      // The box is awaited before the end, and the code is that of the process after the box.
      expect([box.title, await app.ended]).toEqual(['Orvane could not start', code]);
      expect(box.content).toMatch(content);
    }),
  );
  lock.close();
});

test('a disk that is full, or may only be read, is told with what to do', async ({ skip }) => {
  // Tries the mount in a namespace of its own, which vanishes with the command, so `top` is left
  // as it was. Where `unshare` does not exist, the status is null and the test is skipped as well.
  const isAllowed = spawnSync('unshare', ['--mount', 'mount', '-t', 'tmpfs', 'none', top]).status === 0;
  if (!isAllowed) skip('mounting needs root on Linux');
  const full = 'The disk is full. Make room on it, then try again.';
  // The keys are mount options and serve as folder names, too.
  const disks = {
    // Each size is too small for something else: the lock, SQLite's shared memory, the database.
    'size=4k': full,
    'size=40k': full,
    'size=200k': full,
    ro: /Orvane is not allowed to read or write its files \(.*read-only.*\)\. Change the permissions/i,
  };
  await Promise.all(
    Object.entries(disks).map(async ([options, reason]) => {
      const disk = join(top, options);
      mkdirSync(disk);
      // `sh -c` takes the first argument after the script as `$0`, here the path of Node, and the
      // others as `$@`. `exec` puts Node in place of the shell, so the exit code and any signal
      // are the application's own. The mount exists only in the namespace of this process, so the
      // clean-up finds a plain folder.
      const mount = `mount -t tmpfs -o ${options} none '${disk}' && exec "$0" "$@"`;
      const execArgv = ['--mount', 'sh', '-c', mount, process.execPath];
      const app = launch(disk, { through: { execPath: 'unshare', execArgv } });
      const { content } = await app.hear('box');
      expect([content, await app.ended]).toEqual([expect.stringMatching(reason), 1]);
      expect(content).toContain(`Could not open the data directory ${disk}: `);
    }),
  );
});

// The two tables fail at different times. With `cosmo_attempts` damaged, not even the count can be
// read, so the messages give no number. With `cosmo_attempt_units` damaged, the count of 111 still
// works. Erasing must help in both cases.
test.each([
  {
    table: 'cosmo_attempts',
    told: 'Your Cosmo Gate records could not be opened, so nothing is being kept.',
    erased: "Erased Orvane's Cosmo Gate records.",
  },
  // The settings only count attempts. Damage to this table is noticed when an attempt is shown.
  { table: 'cosmo_attempt_units', told: '111 attempts kept.', erased: 'Erased 111 Cosmo Gate attempts.' },
])(
  'records of the Cosmo Gate with damaged pages ($table) are erased from the settings',
  async ({ table, told, erased }) => {
    const dataDir = join(top, table);
    damageAttempts(dataDir, table);
    const app = launch(dataDir);
    const says = (text: string) =>
      expect.poll(() => app.evaluate<string>('document.body.innerText'), PATIENCE).toContain(text);
    // The selector is put between single quotes, so it must use double quotes itself.
    const click = (selector: string) => app.evaluate(`document.querySelector('${selector}').click()`);
    await app.hear('page');
    await says('Settings');
    await click('[data-screen="settings"]');
    await says(told);
    // A rejected call becomes null, to tell a list that cannot be read from an empty one. Before
    // erasing, the first table gives 0, as nothing could be opened, and the second gives null.
    // Afterwards both give 0.
    const total = 'orvane.cosmo.attempts().then((page) => page.total, () => null)';
    expect(await app.evaluate(total)).toBe(table === 'cosmo_attempts' ? 0 : null);
    await click('[data-action="cosmo-erase"]');
    // The first click only asks. The second must wait for this text, or it could come before the
    // question and not count as its answer.
    await says('Press “Erase everything” within a minute to erase.');
    await click('[data-action="cosmo-erase"]');
    await says(erased);
    await says('0 attempts kept.');
    expect(await app.evaluate(total)).toBe(0);
    expect(await app.close()).toBe(0);
  },
);

/** Leaves a store of attempts in which no page of this table can be read. */
function damageAttempts(dataDir: string, table: string): void {
  const ranked = Store.open({ dataDir });
  // The attempts are opened with the identity key of the ranked store, so that store has to be
  // opened first.
  const attempts = CosmoStore.open({ dataDir, identityKey: ranked.identityKey });
  // The seed is fixed, as the test expects a certain number of attempts.
  attempts.inOneWrite(() => seedAttempts(attempts, new Rng(1), Date.now()));
  const path = attempts.databasePath;
  // Both stores are closed before the file is changed as bytes: an open database could keep pages
  // outside the file or write over the damage.
  attempts.close();
  ranked.close();
  const database = new DatabaseSync(path);
  // SQLite's `dbstat` has a row for each page of the table. Pages of other tables are left out, so
  // the rest of the database stays readable.
  const pages = database.prepare('SELECT pageno, pgsize FROM dbstat WHERE name = ?').all(table);
  database.close();
  const file = readFileSync(path);
  for (const { pageno, pgsize } of pages) {
    // Pages are counted from 1, so page 3 of 4096 bytes ends at 12288 and begins at 8192.
    const end = Number(pageno) * Number(pgsize);
    file.fill(0xa5, end - Number(pgsize), end);
  }
  writeFileSync(path, file);
}

test('a capture and a long import end within five seconds when the application is asked to quit, and the next start finds all in order', async () => {
  needsRoot();
  const dataDir = join(top, 'live');
  const app = launch(dataDir);
  await app.hear('page');
  const played = await captureMatch(app);

  const long = join(top, 'long.pcapng');
  const earlier = playEvening({ activities: [{ kind: 'match' }] });
  writeCapture(earlier, long);
  // A pcapng file may consist of several sections, so 300 copies in a row are still one valid
  // capture. All hold the same match, which is stored early while many copies remain to be read.
  writeFileSync(long, Buffer.concat(Array(300).fill(readFileSync(long))));
  // `void` drops the promise, since waiting for the import would block the test until its end.
  await app.evaluate('void orvane.import.pcapng()');
  await app.hear('file');
  app.child.send({ kind: 'path', value: long });
  const isStored = ({ matches }: typeof played) =>
    app.evaluate<boolean>(`orvane.matches.get('${matches[0]!.matchId}').then((match) => match !== null)`);
  // Once this match is stored, the import is surely under way, and the signal below meets it at
  // work.
  await expect.poll(() => isStored(earlier), PATIENCE).toBe(true);

  app.child.kill('SIGTERM');
  expect(await app.ended).toBe(0);
  expect(processesOf(dataDir)).toEqual([]);
  const store = Store.open({ dataDir });
  const stored = store.listMatches().map(({ matchId }) => matchId);
  // The captured match was played now and comes before the earlier one. The repeated copies have
  // added no further entries.
  expect(stored).toEqual([played, earlier].map(({ matches }) => String(matches[0]!.matchId)));
  store.close();
  // A last start on the same folder shows that the interrupted import left nothing behind that
  // keeps the application from opening it.
  expect(await launch(dataDir, { args: ['--smoke'] }).ended).toBe(0);
});

test('who quits while a match cannot be stored is asked, and can still make room for it', async () => {
  needsRoot();
  const dataDir = join(top, 'asked');
  const evidence = join(dataDir, 'evidence');
  const app = launch(dataDir);
  await app.hear('page');
  const database = join(dataDir, 'orvane.sqlite');
  // The capture already runs when the files are moved. The database is gone, and a plain file
  // stands where the evidence folder was, so the match can be put in neither place.
  const played = await captureMatch(app, () => {
    renameSync(database, `${database}-away`);
    renameSync(evidence, `${evidence}-away`);
    writeFileSync(evidence, '');
  });
  app.child.send({ kind: 'close' });
  const unsaved = () =>
    app.questions().filter(({ question }) => JSON.stringify(question).includes('not stored'));
  // A second question proves that the first one led to another try, not to the end of the
  // application.
  await expect.poll(() => unsaved().length, PATIENCE).toBeGreaterThan(1);
  expect(unsaved()[0]?.question).toMatchObject({
    message: expect.stringMatching(/^1 match .* not stored yet: Database was moved/),
    buttons: ['Try again', 'Close anyway'],
  });
  // Each question is closed without an answer, which means "Try again".
  renameSync(`${database}-away`, database);
  // Only the file in the way is removed. The old evidence folder stays under its other name, so
  // the application has to do without it.
  rmSync(evidence);
  // Nobody asks it to close again: the next try succeeds, and the close that was asked for goes
  // on.
  expect(await app.ended).toBe(0);
  const store = Store.open({ dataDir });
  expect(store.listMatches()).toMatchObject([{ matchId: String(played.matches[0]!.matchId) }]);
  store.close();
});

/** Plays a match before the capturing application. */
async function captureMatch(app: LaunchedApplication, beforePlay = () => {}) {
  const { state, lastError } = await app.evaluate<{ state: string; lastError: unknown }>(
    "orvane.capture.start('lo')",
  );
  // Checked first, so that a capture that could not start fails here with its error and not later
  // by running out of time.
  expect([state, lastError]).toEqual(['capturing', null]);
  const counters = async () =>
    (await app.evaluate<{ counters: Record<'bytes' | 'frames', number> }>('orvane.capture.status()'))
      .counters;
  const played = playEvening({ start: Date.now(), activities: [{ kind: 'match' }] });
  // Bytes that were counted prove that the capture is listening. Frames sent before that would be
  // lost, and the count below would never be reached.
  await expect.poll(async () => (await counters()).bytes, PATIENCE).toBeGreaterThan(0);
  beforePlay();
  await playLive(played);
  // The match is complete for the capture once as many frames are counted as were played, so the
  // caller can go on from a known state.
  await expect.poll(async () => (await counters()).frames, PATIENCE).toBe(played.frames.length);
  return played;
}
