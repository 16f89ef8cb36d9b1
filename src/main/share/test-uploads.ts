// A store with matches to upload, and an uploader whose every word can be read, for tests.
import type { UploadStatus } from '@orvane/shared';
import type { Store } from '@orvane/store';
import { sessionMatch } from '../../../packages/store/src/test-matches.ts';
import type { Log } from '../log/json-lines.ts';
import { installKeypair, shareContext } from './context.ts';
import { Uploader, type UploaderOptions } from './uploader.ts';

const START = Date.parse('2026-09-23T18:00:00.000Z');
const TEN_MINUTES = 600_000;
/** A little more than one of the matches below takes in a bundle. */
export const MATCH_BYTES = 17_000;

/** Stores matches that were played one after the other. Their ids carry the time, as the game's ids do. */
export function storeMatches(store: Store, count: number, after = 0): string[] {
  const storeOne = (_: unknown, index: number) => {
    const start = START + (after + index) * TEN_MINUTES;
    const matchId = String((BigInt(start / 1000) << 32n) + 7n);
    store.ingest(sessionMatch({ matchId, startedAt: new Date(start).toISOString() }));
    return matchId;
  };
  return store.driver.transaction(() => Array.from({ length: count }, storeOne));
}

export function openUploader(
  store: Store,
  options: Pick<UploaderOptions, 'origin'> & Partial<UploaderOptions>,
) {
  const logged: string[] = [];
  const log: Log = (_, event) => logged.push(event);
  const sharing = { isOn: true };
  const stored = { tell: () => {} };
  const uploader = new Uploader({
    share: shareContext({
      ...installKeypair(store),
      store,
      appVersion: '0.1.0',
      clientBuild: 'schema 1',
      log,
    }),
    sharing: () => sharing.isOn,
    onMatchesStored: (listener) => {
      stored.tell = listener;
      return () => {};
    },
    ...options,
  });
  /** Waits for a state that the uploader comes to by itself. */
  const reached = (state: UploadStatus['state']) => {
    const { promise, resolve } = Promise.withResolvers<UploadStatus>();
    const stop = uploader.subscribe((status) => {
      if (status.state !== state) return;
      stop();
      // The run ends, and plans the next one, right after it has told its last state.
      setImmediate(resolve, status);
    });
    return promise;
  };
  return { uploader, sharing, stored, logged, reached };
}
