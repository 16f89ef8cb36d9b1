import { execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';
import { openDriver } from './driver.ts';
import { applyMigrations } from './migration-runner.ts';
import { MIGRATIONS } from './migrations.ts';
import { Store } from './store.ts';

const ROUNDS = Number(process.env.OPEN_ROUNDS ?? 2);
const PROCESSES = 4;

/** Waits with the open until the word is given, and tells the digest of the key that it found. */
const SCRIPT = `
  import { existsSync } from 'node:fs';
  import { Store } from ${JSON.stringify(new URL('./store.ts', import.meta.url))};
  const [dataDir, word] = process.argv.slice(1);
  console.log('ready');
  while (!existsSync(word)) await new Promise((go) => setTimeout(go, 1));
  const store = Store.open({ dataDir });
  console.log(store.getSetting('identity_key_sha256'));
  store.close();`;

/** Leaves a store that the last migration is missing in. */
function makeOlderStore(dataDir: string): void {
  Store.open({ dataDir }).close();
  const path = join(dataDir, 'orvane.sqlite');
  rmSync(path);
  const driver = openDriver(path);
  applyMigrations(driver, { migrations: MIGRATIONS.slice(0, -1) });
  driver.close();
}

const COPY = `orvane.pre-migration-${MIGRATIONS.at(-2)!.id}.sqlite`;

test.each<[does: string, prepare: (dataDir: string) => void, files: string[]]>([
  ['make the same store', () => {}, ['identity.key', 'orvane.sqlite']],
  ['migrate the same store', makeOlderStore, ['identity.key', COPY, 'orvane.sqlite']],
])(
  'several processes that %s at once all open it, with one key',
  async (_, prepare, files) => {
    const folder = mkdtempSync(join(tmpdir(), 'orvane-first-open-'));
    for (let round = 0; round < ROUNDS; round++) {
      const dataDir = join(folder, `data-${round}`);
      const word = join(folder, `word-${round}`);
      prepare(dataDir);
      const told: string[] = [];
      const children = Array.from({ length: PROCESSES }, () => {
        const args = ['--input-type=module', '-e', SCRIPT, dataDir, word];
        return spawn(process.execPath, args, { stdio: ['ignore', 'pipe', 'pipe'] });
      });
      const ended = children.map((child) => once(child, 'close'));
      for (const child of children) child.stderr.on('data', (text) => told.push(`${text}`));
      await Promise.all(children.map((child) => once(child.stdout, 'data')));
      for (const child of children) child.stdout.on('data', (text) => told.push(`${text}`));
      writeFileSync(word, '');
      await Promise.all(ended);

      const store = Store.open({ dataDir });
      expect(told).toEqual(Array(PROCESSES).fill(`${store.getSetting('identity_key_sha256')}\n`));
      expect(store.migrations).toEqual({ applied: [], current: MIGRATIONS.at(-1)!.id });
      store.close();
      expect(readdirSync(dataDir).sort()).toEqual(files);
    }
    rmSync(folder, { recursive: true });
  },
  120_000,
);

/** Asks for a new key every few milliseconds, at the same instants as the other processes. */
const KEYS_SCRIPT = `
  import { join } from 'node:path';
  import { loadIdentityKey } from ${JSON.stringify(new URL('./identity.ts', import.meta.url))};
  const [folder, start, count] = process.argv.slice(1);
  const keys = [];
  for (let n = 0; n < count; n++) {
    while (performance.timeOrigin + performance.now() < Number(start) + 5 * n);
    keys.push(Buffer.from(loadIdentityKey(join(folder, 'key-' + n), { databaseExists: false })).toString('hex'));
  }
  console.log(keys.join());`;

test('several processes that make a key at the same moment all have the same one', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-keys-'));
  const args = ['--input-type=module', '-e', KEYS_SCRIPT, folder, `${Date.now() + 1_000}`, '400'];
  const runs = await Promise.all(
    Array.from({ length: PROCESSES }, () => promisify(execFile)(process.execPath, args)),
  );
  const [first, ...others] = runs.map(({ stdout }) => stdout);
  expect(others).toEqual(others.map(() => first));
  rmSync(folder, { recursive: true });
});
