// A data pack in the application: found and installed in one run, and in the next behind everything that it shows.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { generateShareKeypair } from '@orvane/share';
import { statCatalog, useStatCatalog } from '@orvane/stats';
import { Store } from '@orvane/store';
import { expect, test } from 'vitest';
import { closeAll } from '../src/main/application/quit.ts';
import { openServices, type Services } from '../src/main/application/services.ts';
import { parseLaunchOptions } from '../src/main/contracts/launch-options.ts';
import { runtimeFacts } from '../src/main/contracts/runtime.ts';
import { copyGameData, editJson } from '../src/main/packs/test-pack.ts';
import type { AppWindow } from '../src/main/shell/shell.ts';
import { publishPack } from '../tools/release/publish-pack.ts';
import { serveReleases } from '../tools/release/test-host.ts';
import { writeCapture } from '../tools/traffic/capture.ts';
import { playEvening } from '../tools/traffic/evening.ts';

test('a pack that one run installs names the units of the next', async () => {
  const top = mkdtempSync(join(tmpdir(), 'orvane-data-pack-'));
  const host = await serveReleases(join(top, 'host'));
  // The statistics use one catalog for the whole process, and a run with a pack may exchange it.
  // The one from before is kept so that it can be put back at the end.
  const builtInStats = statCatalog;
  const keypair = generateShareKeypair();
  // Only the key made for this test is trusted, and packs come from the local host, so the outcome
  // does not depend on any published pack.
  const release = { trustedKeys: [keypair.publicKey], packOrigin: host.origin, updateFeed: null };
  const capture = join(top, 'evening.pcapng');
  const played = playEvening({ activities: [{ kind: 'match' }] });
  writeCapture(played, capture);
  const matchId = String(played.matches[0]!.matchId);
  const dataDir = join(top, 'data');

  /** One run of the application, without its window. */
  async function run<T>(use: (answer: Services['answer']) => T | Promise<T>): Promise<T> {
    // The services are the real ones. The window is replaced by an object whose file dialog
    // answers with the capture at once, which lets the import run without a person.
    const services = openServices({
      launch: parseLaunchOptions([]),
      packaged: false,
      dataDir,
      systemLanguages: ['en'],
      runtime: runtimeFacts(() => null),
      window: Promise.resolve({ chooseFile: async () => capture } as unknown as AppWindow),
      push: () => {},
      onLocale: () => {},
      onReady: () => {},
      isEnding: () => false,
      quit: () => {},
      log: () => {},
      release,
    });
    try {
      // The await is needed: without it the services would be closed in the finally block while
      // the answer was still being worked out.
      return await use(services.answer);
    } finally {
      // Everything is closed before the next run opens the same data folder.
      await closeAll(services.closing, services.log);
    }
  }

  try {
    const sources = copyGameData(join(top, 'made'));
    // All units get the same name, so the test need not know which units were played.
    const renameUnits = (file: string, names: object) =>
      editJson(file, ({ units }: { units: Record<string, object> }) => {
        for (const unit of Object.values(units)) Object.assign(unit, names);
      });
    // The two sources get different names, which tells them apart later: "Shown" can come only
    // from the catalog and "Stored" only from the lookups of the protocol.
    renameUnits(join(sources.catalogDir, 'data', 'units.json'), { name: { en: 'Shown' } });
    renameUnits(join(sources.protocolDir, 'lookups', 'units.json'), {
      name: 'Stored',
      display_name: 'Stored',
    });
    publishPack(host.folder, { sequence: 3, minAppVersion: '0.1.0', sources, keypair });

    // The run that installs the pack goes on with the bundled data.
    expect(await run((answer) => answer('catalogPack.check'))).toMatchObject({
      state: 'installed',
      inUse: { source: 'bundled' },
    });
    // The second run starts with the pack, so the match is both stored and shown with its names.
    const match = await run(async (answer) => {
      expect(await answer('catalogPack.status')).toMatchObject({ inUse: { source: 'pack', sequence: 3 } });
      expect(await answer('import.pcapng')).toMatchObject({ matches: [{ status: 'imported' }] });
      return answer('matches.get', { matchId });
    });
    expect(JSON.stringify(match)).toContain('"Shown"');
    // The store is opened directly, after the run has closed it, to see the names as they were
    // written and not as the view shows them.
    const store = Store.open({ dataDir });
    expect(JSON.stringify(store.getMatch(matchId))).toContain('"Stored"');
    store.close();
  } finally {
    // This also runs after a failure. The host is closed before its folder is deleted.
    useStatCatalog(builtInStats);
    await host.close();
    rmSync(top, { recursive: true, force: true, maxRetries: 5 });
  }
});
