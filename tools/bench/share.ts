// Measures what it takes to share from a store that holds 10,000 matches, and how long it holds up everything else.
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { Store } from '@orvane/store';
import { loadProtocol } from '../../src/main/pipeline/protocol.ts';
import { installKeypair, shareContext } from '../../src/main/share/context.ts';
import { sharePreview } from '../../src/main/share/preview.ts';
import { Uploader } from '../../src/main/share/uploader.ts';
import { fillStore } from './full-store.ts';
import { longestPause } from './longest-pause.ts';
import { type Measurement, withinLimit } from './measurement.ts';

const MATCHES = 10_000;
const SERVICE = fileURLToPath(new URL('../intake/serve.ts', import.meta.url));
/**
 * Fifty years of 365 days, with no leap days: 1,576,800,000,000 ms.
 */
const DECADES_MS = 50 * 365 * 24 * 60 * 60 * 1000;

export async function bench(): Promise<Measurement[]> {
  const top = mkdtempSync(join(tmpdir(), 'orvane-bench-'));
  const dataDir = join(top, 'data');
  fillStore(dataDir, loadProtocol(), MATCHES);
  const store = Store.open({ dataDir });
  writeSlices(store);
  const share = shareContext({
    ...installKeypair(store),
    store,
    appVersion: '0.1.0',
    clientBuild: null,
    log: () => undefined,
    // The season that fills the store is played in the future.
    now: () => new Date(Date.now() + DECADES_MS),
  });
  const preview = async () => {
    const start = performance.now();
    await sharePreview(share);
    return performance.now() - start;
  };
  // In a process of its own: it takes its time to check what it gets.
  const intake = fork(SERVICE, [join(top, 'intake'), '0'], { stdio: ['ignore', 'pipe', 'inherit', 'ipc'] });
  // The uploader needs the service's address, so the first output of the child process is awaited
  // before going on. `exec` turns the bytes into text, and the match runs up to the next white
  // space.
  const [told] = await once(intake.stdout!, 'data');
  const [origin] = /http:\S+/.exec(told)!;
  const uploader = new Uploader({ share, origin, sharing: () => true, onMatchesStored: () => () => {} });
  try {
    // The order of these calls decides what they measure. `first` has to be the first preview on
    // this share context, and `next` is the answer after two earlier ones.
    const first = await preview();
    const reading = await longestPause(preview);
    const next = await preview();
    const uploading = await longestPause(() => uploader.run('manual'));
    const { sent, message } = uploader.status();
    // The last result speaks of three bundles, so with any other count the benchmark fails instead
    // of reporting the pause for a different amount of work.
    if (sent.bundles !== 3) throw new Error(`only ${sent.bundles} bundles were uploaded: ${message?.text}`);
    const all = '10,000 matches';
    return [
      withinLimit(`${all}: the first answer about what can be shared`, first, 500),
      withinLimit(`${all}: the longest pause while all are read for it`, reading, 150),
      withinLimit(`${all}: the answer after that`, next, 150),
      withinLimit(`${all}: the longest pause while three bundles are uploaded`, uploading, 150),
    ];
  } finally {
    // The store is closed before its folder is removed, because Windows does not delete a file
    // that is still open. `top` holds both the data directory and the folder given to the service.
    intake.kill();
    store.close();
    rmSync(top, { recursive: true });
  }
}

/** Only their size and their digest are asked for. */
function writeSlices({ driver, dataDir }: Store): void {
  mkdirSync(join(dataDir, 'evidence'), { recursive: true });
  // Several rows can name the same file, and DISTINCT lets each pair of path and size come up
  // once. The paths are relative to the data directory.
  const slices = driver
    .prepare<{ path: string; bytes: number }>('SELECT DISTINCT path, bytes FROM evidence_files')
    .all();
  for (const { path, bytes } of slices) writeFileSync(join(dataDir, path), new Uint8Array(bytes));
}
