// Answers the page's requests about sharing.
import type { ShareLog, ShareLogEntry } from '@orvane/shared';
import type { DataSource } from '../app/data-source.ts';
import type { ShareContext } from './context.ts';
import { shareExport } from './export.ts';
import { sharePreview } from './preview.ts';

const LOG_LIMIT = 200;

export function createSharing(
  context: ShareContext,
): Pick<DataSource, 'sharePreview' | 'shareExport' | 'shareLog'> {
  return {
    sharePreview: () => sharePreview(context),
    shareExport: (path, request) => shareExport(context, path, request),
    shareLog: () => shareLog(context),
  };
}

/** What left this computer, newest first. */
function shareLog({ store }: ShareContext): ShareLog {
  const entries = store.listShares({ limit: LOG_LIMIT }).map(
    ({ id, note, bundleSha256: sha256, publicKey, ...row }): ShareLogEntry => ({
      id: `${id}`,
      kind: note === 'upload' || note === 'upload-unconfirmed' ? note : 'file',
      exportedAt: row.exportedAt,
      destination: row.destination,
      contributions: row.contributions,
      bytes: row.bytes,
      sha256,
      appVersion: row.appVersion,
      publicKey: publicKey ?? '',
    }),
  );
  return { entries, total: entries.length };
}
