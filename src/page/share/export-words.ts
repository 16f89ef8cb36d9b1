// What an export would send and what it did send, in words.
import { type ExportedFile, type ExportResult, type SharePreview, textOf } from '@orvane/shared';
import { formatBytes, formatInteger, formatList, joinSentences } from '../kit/formatters.ts';
import { shortHash, skipsSentence } from '../kit/labels.ts';
import { formatCoded, t } from '../kit/messages.tsx';

export function exportSentence(preview: SharePreview): string {
  const { qualifying, skipped } = preview;
  const leftOut =
    skipped.length === 0 ? null : t('share.export.leftOut', { skipped: skipsSentence(skipped) });
  if (qualifying === 0) return joinSentences([t('share.export.none'), leftOut]);
  return joinSentences([t('share.export.qualify', { n: qualifying }), ...sendsSentences(preview), leftOut]);
}

function sendsSentences({ qualifying, newOrChanged: n, unrecorded = 0 }: SharePreview): string[] {
  const sent = qualifying - n;
  if (n === 0) return [t('share.export.nothingNew', { n: qualifying })];
  if (unrecorded > 0)
    return [
      sent > 0 ? t('share.export.sendsSome', { n, sent }) : t('share.export.sendsAll', { n }),
      unrecorded === n
        ? t('share.export.unrecordedAll', { n })
        : t('share.export.unrecordedSome', { total: formatInteger(n), n: unrecorded }),
    ];
  return [sent === 0 ? t('share.export.sendsAllNew', { n }) : t('share.export.sendsNew', { n, sent })];
}

/** Why the first of the invalid matches is invalid, in English. */
export function invalidError({ skipped }: SharePreview): string | null {
  const error = skipped.find(({ reason }) => reason === 'invalid')?.error;
  return error === undefined ? null : textOf(error);
}

/** The toast after an export. It never says "0 bundles", even if the answer lists no files. */
export function exportedToast({ files, contributions, bytes }: ExportResult): string {
  return t('share.toast.exported', {
    bundles: Math.max(1, files.length),
    matches: contributions,
    size: formatBytes(bytes),
  });
}

export function fileFacts({ contributions, bytes, sha256 }: ExportedFile) {
  return { n: contributions, size: formatBytes(bytes), digest: shortHash(sha256) };
}

/** The last part of a path, with slashes or backslashes. */
export function fileName(path: string | null): string {
  return path === null ? t('share.log.noPath') : path.split(/[\\/]/).at(-1)!;
}

/** What the evidence manifest of an exported file has, or why there is none. Null when nothing is known of it. */
export function evidenceSentence({ evidence, contributions: n }: ExportedFile): string | null {
  if (evidence === undefined) return null;
  const { absent, error } = evidence;
  if (evidence.path === null) {
    const reason = error === undefined ? t('share.evidence.noReason') : formatCoded(error);
    return t('share.evidence.notWritten', { reason });
  }
  const file = fileName(evidence.path);
  const committed = formatInteger(evidence.committed);
  const without = (['noSlice', 'missing', 'changed', 'unreadable'] as const)
    .filter((reason) => absent[reason] > 0)
    .map((reason) => t(`share.evidence.${reason}`, { n: absent[reason] }));
  if (without.length > 0)
    return t('share.evidence.someExcept', { file, committed, n, without: formatList(without, 'plain') });
  if (evidence.committed === n) return t('share.evidence.all', { file, n });
  return t('share.evidence.some', { file, committed, n });
}
