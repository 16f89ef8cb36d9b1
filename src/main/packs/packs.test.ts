// A data pack on its way: published, signed, served on this computer, installed, and used from the next start.
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createCatalog } from '@orvane/catalog';
import { generateShareKeypair } from '@orvane/share';
import { statCatalog, useStatCatalog } from '@orvane/stats';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { windowsCannot } from '../../../test/this-computer.ts';
import { publishPack } from '../../../tools/release/publish-pack.ts';
import { type ReleaseHost, serveReleases } from '../../../tools/release/test-host.ts';
import { createPackController, type PackControllerOptions } from './controller.ts';
import { builtInGameData, catalogFoldersOf } from './game-data.ts';
import { activateGameData, packsFolder } from './installed.ts';
import { copyGameData, editJson } from './test-pack.ts';

/**
 * Lies between the two minimum versions used below: 1.0.0, which it meets, and 1.5.0, which it
 * does not.
 */
const VERSION = '1.4.0';
const NEW_NAME = 'Newcomer';
const keypair = generateShareKeypair();
const trustedKeys = [keypair.publicKey];
/**
 * Taken before a test can install a pack. `statCatalog` is a live binding, so after
 * `useStatCatalog` the imported name gives the new catalog, while this constant keeps the first
 * one.
 */
const builtInStats = statCatalog;

let top: string;
let dataDir: string;
let host: ReleaseHost;

beforeEach(async () => {
  top = mkdtempSync(join(tmpdir(), 'orvane-packs-'));
  dataDir = join(top, 'data');
  mkdirSync(dataDir);
  host = await serveReleases(join(top, 'host'));
});
afterEach(async () => {
  // The stat catalog belongs to the whole module and not to one test, so a pack's stats would
  // otherwise carry over into the next test.
  useStatCatalog(builtInStats);
  await host.close();
  rmSync(top, { recursive: true, force: true });
});

/**
 * Plays the next start of the application: reads the pointer from disk anew, and may replace the
 * stat catalog as it does so.
 */
const start = () => activateGameData({ dataDir, version: VERSION, trustedKeys });

/**
 * Each controller begins with a start of its own, so it works with what is installed at that
 * moment. This start also happens when `options` brings other game data.
 */
function controller(options: Partial<PackControllerOptions> = {}) {
  const release = { packOrigin: host.origin, trustedKeys };
  const log = () => {};
  return createPackController({ dataDir, gameData: start(), version: VERSION, release, log, ...options });
}

/** The built-in data with its first Champion renamed, and with whatever else the test changes. */
function publish({
  sequence = 1,
  minAppVersion = '1.0.0',
  signedBy = keypair,
  change = (_folder: string) => {},
} = {}): void {
  const folder = join(top, `made-${sequence}`);
  const sources = copyGameData(folder);
  // The new name changes the digest of `units.json`. An installation over the built-in data thus
  // cannot copy this file and has to download it, which the tests with a damaged download depend
  // on.
  editJson(join(sources.catalogDir, 'data', 'units.json'), ({ units }) => {
    units[firstUnit()].name.en = NEW_NAME;
  });
  // Runs before the pack is published, so the manifest and its signature cover the changed files
  // too.
  change(folder);
  publishPack(host.folder, { sequence, minAppVersion, sources, keypair: signedBy });
}

/** Where the host has the Champions of the first pack. */
function unitsAddress(): string {
  const { files } = JSON.parse(readFileSync(join(host.folder, 'catalog/packs/1/manifest.json'), 'utf8'));
  // Files are served under their digest, so the address can be found only after `publish` has
  // written the manifest.
  const units = files.find(({ path }: { path: string }) => path === 'catalog/data/units.json');
  return `/catalog/files/${units.sha256}`;
}

function firstUnit(): string {
  const { catalogDir } = builtInGameData().sources;
  const { units } = JSON.parse(readFileSync(join(catalogDir, 'data', 'units.json'), 'utf8'));
  return Object.keys(units)[0]!;
}

function nameOfFirstUnit(): string | undefined {
  const folders = catalogFoldersOf(start().sources);
  return createCatalog('en', { ...folders, reload: true }).unit(firstUnit())?.displayName;
}

test('a signed pack is taken for the next start, and a newer one takes its place', async () => {
  const first = controller();
  expect(await first.check()).toMatchObject({ state: 'up-to-date', message: { code: 'pack.none' } });

  publish({
    change: (folder) =>
      editJson(join(folder, 'stats', 'catalog.json'), (stats) => {
        stats.revision = 'of the pack';
      }),
  });
  // Two calls made together must give one check: the same status object for both, and two
  // published states instead of four.
  const states: string[] = [];
  first.subscribe(({ state }) => states.push(state));
  const [installed, same] = await Promise.all([first.check(), first.check()]);
  expect(installed).toMatchObject({ state: 'installed', message: null, installed: { sequence: 1 } });
  expect([same === installed, states]).toEqual([true, ['checking', 'installed']]);
  expect(installed.inUse.source).toBe('bundled');
  // Pack 1 is now the newest known, as 1 <= 1, so this check ends after the pointer and keeps
  // `installed`.
  expect(await first.check()).toMatchObject({ state: 'installed', installed: { sequence: 1 } });

  expect(start()).toMatchObject({ inUse: { source: 'pack', sequence: 1 }, problem: null });
  expect(statCatalog.revision).toBe('of the pack');
  expect(nameOfFirstUnit()).toBe(NEW_NAME);

  // This controller starts with pack 1 in use and nothing installed in its own run, hence
  // "up-to-date" where the first one says "installed".
  const second = controller();
  expect(await second.check()).toMatchObject({ state: 'up-to-date', message: null });
  // Pack 2 has the same renamed unit as pack 1, so that file can be copied from the pack in use;
  // its stats are the built-in ones again.
  publish({ sequence: 2 });
  // The folder may be a link to where the player keeps other things.
  mkdirSync(join(packsFolder(dataDir), '2024'));
  // The file is what protects the folder: an empty folder with a number as its name counts as
  // holding nothing but pack parts, and would be removed.
  writeFileSync(join(packsFolder(dataDir), '2024', 'beach.jpg'), '');
  const before = host.asked.length;
  expect(await second.check()).toMatchObject({ installed: { sequence: 2 } });
  // Only `stats/catalog.json` differs from the data in use.
  expect(host.asked.slice(before).filter((path) => path.startsWith('/catalog/files/'))).toHaveLength(1);
  expect(start().inUse.sequence).toBe(2);
  // The start with pack 2 has removed pack 1. "2024" has a number for a name too, but holds a file
  // that no pack has.
  expect(readdirSync(packsFolder(dataDir)).sort()).toEqual(['2', '2024', 'current.json']);
});

test('a pack that is damaged on its way is refused with its reason, and the old data stays in use', async () => {
  publish();
  const at = (path: string) => host.at(`/catalog/${path}`);
  const units = host.at(unitsAddress());
  const flipped = (bytes: Buffer) => {
    // Changes one bit and keeps the length, so the signature or digest has to catch it and not the
    // size limit.
    bytes[100]! ^= 1;
    return bytes;
  };
  // One byte more than the manifest states, which is the cap for the download of that file.
  const longer = (bytes: Buffer) => Buffer.concat([bytes, Buffer.from(' ')]);
  // The cases follow the path of a check: pointer, manifest with signature, then a file. The 5000
  // spaces exceed the pointer's 4096 bytes. The redirect leads to a file that exists, so the
  // expected status error shows that it is not followed.
  const cases: [reason: string, damage: () => void][] = [
    ['pack.latest.status', () => at('latest.json').answers(503)],
    ['pack.latest.unreadable', () => at('latest.json').changes(() => Buffer.from('no'))],
    ['pack.latest.tooLarge', () => at('latest.json').changes(() => Buffer.alloc(5000, ' '))],
    ['pack.manifest.notDownloaded', () => at('packs/1/manifest.json.sig').answers(404)],
    ['pack.untrusted', () => at('packs/1/manifest.json').changes(flipped)],
    ['pack.untrusted', () => at('packs/1/manifest.json.sig').changes(flipped)],
    ['pack.file.status', () => units.redirects(`${host.origin}/catalog/latest.json`)],
    ['pack.file.otherBytes', () => units.changes(flipped)],
    ['pack.file.tooLarge', () => units.changes(longer)],
  ];
  // One controller goes through all the cases, which also shows that a failed check does not stand
  // in the way of the next.
  const checked = controller();
  for (const [reason, damage] of cases) {
    damage();
    const { state, message } = await checked.check();
    expect([state, message?.code, message?.params?.detail]).toMatchObject([
      'error',
      'pack.checkFailed',
      { code: reason },
    ]);
    // The absent problem matters as much as the source: it shows that no pointer to the refused
    // pack was written.
    expect(start()).toMatchObject({ inUse: { source: 'bundled' }, problem: null });
    host.mend();
  }
  units.breaksOff();
  expect((await checked.check()).message?.text).toBe('The check failed: the connection broke off.');
  host.mend();
  expect((await checked.check()).state).toBe('installed');
});

test('a data folder that is moved away during a download is not made anew', async () => {
  windowsCannot('move a folder into which files are written');
  publish();
  const checked = controller();
  // The folder moves while the server answers, when the packs' folder has already been made.
  // `makeFolders` goes up no further than the pack's own folder, so the missing data folder makes
  // the installation fail.
  host.at(unitsAddress()).changes((bytes) => {
    renameSync(dataDir, `${dataDir}-moved`);
    return bytes;
  });
  expect((await checked.check()).state).toBe('error');
  expect(existsSync(dataDir)).toBe(false);
});

test('a pack that is signed and yet unfit is refused too', async () => {
  // The first pack has a sound signature of a key that is not trusted. The other two are changed
  // before they are signed, so signature and digests hold and the self-check has to find the
  // fault.
  const cases: [Parameters<typeof publish>[0], object][] = [
    [{ signedBy: generateShareKeypair() }, { code: 'pack.untrusted' }],
    [
      {
        change: (folder) => editJson(join(folder, 'stats/catalog.json'), (stats) => delete stats.characters),
      },
      { code: 'pack.selfCheck', params: { reason: { code: 'pack.content.stats' } } },
    ],
    [
      {
        change: (folder) =>
          editJson(join(folder, 'protocol/lookups/units.json'), (names) => delete names.units),
      },
      { code: 'pack.selfCheck', params: { reason: { code: 'pack.content.unreadable' } } },
    ],
  ];
  const checked = controller();
  for (const [index, [pack, detail]] of cases.entries()) {
    publish({ sequence: index + 1, ...pack });
    expect(await checked.check()).toMatchObject({ state: 'error', message: { params: { detail } } });
    // The files were already in place when the self-check failed, so the folder is gone because
    // `installPack` cleans up after itself.
    expect(existsSync(join(packsFolder(dataDir), String(index + 1)))).toBe(false);
  }
  // 1.4.0 is below 1.5.0, so the check ends with "waiting" before anything is installed, and the
  // pointer is not written.
  publish({ sequence: 7, minAppVersion: '1.5.0' });
  expect(await checked.check()).toMatchObject({
    state: 'waiting',
    message: {
      code: 'pack.waiting.needs-newer',
      params: { sequence: '7', minimum: '1.5.0', version: VERSION },
    },
  });
  expect(existsSync(join(packsFolder(dataDir), 'current.json'))).toBe(false);
});

test('an installed pack that is damaged later keeps nothing from starting, and is downloaded anew', async () => {
  publish();
  await controller().check();
  // Both manifest cases end in "not signed", even though `{}` is valid JSON, because the signature
  // is checked before the content is read.
  const damages: [file: string, content: string, problem: RegExp][] = [
    ['current.json', '{', /names no pack/],
    ['1/manifest.json', '{}', /not signed/],
    ['1/manifest.json.sig', '', /not signed/],
    ['1/catalog/data/units.json', '{}', /not the size/],
    ['1/stats/catalog.json', '', /not the size/],
  ];
  for (const [name, content, problem] of damages) {
    const file = join(packsFolder(dataDir), name);
    // The whole file is put back after each case, so every start meets one damage alone.
    const whole = readFileSync(file);
    writeFileSync(file, content);
    const started = start();
    expect([started.inUse.source, started.problem]).toEqual(['bundled', expect.stringMatching(problem)]);
    // Compares identity: a pack's stats may come into force only after all its checks have passed.
    expect(statCatalog).toBe(builtInStats);
    writeFileSync(file, whole);
  }
  rmSync(join(packsFolder(dataDir), '1/protocol'), { recursive: true });
  expect(start().problem).toMatch(/is missing/);
  // The new controller's start falls back to the built-in data, whose number is below 1. Pack 1
  // thus counts as newer and is installed again, into a folder that is emptied first.
  expect(await controller().check()).toMatchObject({ state: 'installed' });
  expect(start().inUse.source).toBe('pack');
});

test('without a release key, nothing is asked for and no installed pack is used', async () => {
  publish();
  await controller().check();
  const before = host.asked.length;
  // The same folder with no keys: the pack that was installed properly now fails its signature
  // check at the start.
  const untrusting = activateGameData({ dataDir, version: VERSION, trustedKeys: [] });
  expect(untrusting).toMatchObject({
    inUse: { source: 'bundled' },
    problem: expect.stringMatching(/not signed/),
  });
  const release = { packOrigin: host.origin, trustedKeys: [] };
  const off = controller({ gameData: untrusting, release });
  expect((await off.check()).state).toBe('unavailable');
  // The count is unchanged, so not even the pointer was requested.
  expect(host.asked).toHaveLength(before);
});
