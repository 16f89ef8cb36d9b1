// Everything that has left this computer, newest first.
import type { ShareLogEntry } from '@orvane/shared';
import { formatBytes, formatWhen } from '../kit/formatters.ts';
import { shortHash } from '../kit/labels.ts';
import { wholeTimes } from '../kit/line-ends.ts';
import { ColumnTable, type TableColumn } from '../kit/lists/ColumnTable.tsx';
import { countColumn } from '../kit/lists/cells.tsx';
import { t } from '../kit/messages.tsx';
import { tipItem } from '../kit/tips.ts';
import { fileName } from './export-words.ts';

/**
 * The rows go to the table in the order of `entries`, as nothing is sorted here. Size, version and
 * destination can each be null in an entry, and every such cell has its own words for that.
 */
export function ShareLogTable({ entries }: { entries: readonly ShareLogEntry[] }) {
  const columns: TableColumn<ShareLogEntry>[] = [
    {
      key: 'when',
      label: t('share.log.col.when'),
      words: true,
      cell: ({ exportedAt }) => wholeTimes(formatWhen(exportedAt)),
    },
    { key: 'where', label: t('share.log.col.where'), words: true, cell: whereCell },
    countColumn('matches', t('common.col.matches'), ({ contributions }) => contributions),
    {
      key: 'size',
      label: t('share.log.col.size'),
      // Only null counts as unknown. A size of 0 is still formatted as a number of bytes.
      cell: ({ bytes }) => (bytes === null ? t('share.log.sizeUnknown') : formatBytes(bytes)),
    },
    {
      key: 'digest',
      label: t('share.log.col.digest'),
      words: true,
      // The cell shows a shortened hash to keep the column narrow, and the tip carries the full
      // `sha256` for comparing it with a file.
      cell: ({ sha256 }) => (
        <code data-verbatim="" {...tipItem({ body: sha256 })}>
          {shortHash(sha256)}
        </code>
      ),
    },
    {
      key: 'version',
      label: t('share.log.col.version'),
      words: true,
      cell: ({ appVersion }) =>
        appVersion === null ? t('share.log.versionUnknown') : <span data-verbatim="">{appVersion}</span>,
    },
  ];
  return (
    <ColumnTable
      name="share-log"
      label={t('share.log.title')}
      columns={columns}
      rows={entries}
      rowKey={({ id }) => id}
      none={t('share.log.empty')}
    />
  );
}

/**
 * Each kind returns its own cell and there is no default, so a new kind of entry needs a case here
 * or its cell stays empty.
 */
function whereCell({ kind, destination }: ShareLogEntry) {
  switch (kind) {
    case 'upload': {
      // Without a destination the tip gets no body, rather than a sentence with a gap where the
      // address belongs.
      const body = destination === null ? null : t('share.log.uploaded.tip', { url: destination });
      return <span {...tipItem({ body })}>{t('share.log.uploaded')}</span>;
    }
    case 'upload-unconfirmed':
      return (
        <span {...tipItem({ title: t('share.log.unconfirmed.title'), body: t('share.log.unconfirmed.tip') })}>
          {t('share.log.unconfirmed')}
        </span>
      );
    // Shows the last part of the path and keeps the whole path in the tip:
    // `C:\bundles\evening.json` reads `evening.json`. For a null destination, `fileName` returns a
    // text saying so.
    case 'file':
      return (
        <span data-verbatim="" {...tipItem({ body: destination })}>
          {fileName(destination)}
        </span>
      );
  }
}
