// Everything that has left this computer, newest first.
import type { ShareLogEntry } from '@orvane/shared';
import { formatBytes, formatInteger, formatWhen } from '../kit/formatters.ts';
import { shortHash } from '../kit/labels.ts';
import { t } from '../kit/messages.tsx';
import { Table } from '../kit/Table.tsx';
import { tipProps } from '../kit/tips.ts';
import { fileName } from './export-words.ts';

export function ShareLogTable({ entries }: { entries: readonly ShareLogEntry[] }) {
  if (entries.length === 0) return <p className="dim">{t('share.log.empty')}</p>;
  return (
    <Table name="share-log" label={t('share.log.title')}>
      <thead>
        <tr>
          <th scope="col">{t('share.log.col.when')}</th>
          <th scope="col" className="num">
            {t('share.log.col.where')}
          </th>
          <th scope="col" className="num">
            {t('common.col.matches')}
          </th>
          <th scope="col" className="num">
            {t('share.log.col.size')}
          </th>
          <th scope="col">{t('share.log.col.digest')}</th>
          <th scope="col">{t('share.log.col.version')}</th>
        </tr>
      </thead>
      <tbody>
        {entries.map((entry) => (
          <tr key={entry.id}>
            <td>{formatWhen(entry.exportedAt)}</td>
            <td className="num">{whereCell(entry)}</td>
            <td className="num">{formatInteger(entry.contributions)}</td>
            <td className="num">
              {entry.bytes === null ? t('share.log.sizeUnknown') : formatBytes(entry.bytes)}
            </td>
            <td>
              <code data-verbatim="" {...tipProps({ body: entry.sha256 })}>
                {shortHash(entry.sha256)}
              </code>
            </td>
            <td>
              {entry.appVersion === null ? (
                t('share.log.versionUnknown')
              ) : (
                <span data-verbatim="">{entry.appVersion}</span>
              )}
            </td>
          </tr>
        ))}
      </tbody>
    </Table>
  );
}

function whereCell({ kind, destination }: ShareLogEntry) {
  switch (kind) {
    case 'upload': {
      const body = destination === null ? null : t('share.log.uploaded.tip', { url: destination });
      return <span {...tipProps({ body })}>{t('share.log.uploaded')}</span>;
    }
    case 'upload-unconfirmed':
      return (
        <span
          {...tipProps({ title: t('share.log.unconfirmed.title'), body: t('share.log.unconfirmed.tip') })}
        >
          {t('share.log.unconfirmed')}
        </span>
      );
    case 'file':
      return (
        <span data-verbatim="" {...tipProps({ body: destination })}>
          {fileName(destination)}
        </span>
      );
  }
}
