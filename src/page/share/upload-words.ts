// What the uploads are doing, in one paragraph.
import type { UploadStatus } from '@orvane/shared';
import { formatWhen, joinSentences } from '../kit/formatters.ts';
import { formatCoded, t } from '../kit/messages.tsx';

/**
 * Null instead of a sentence about 0, so that `joinSentences` drops it.
 */
function refusedSentence(refused: number): string | null {
  return refused === 0 ? null : t('share.upload.refused', { n: refused });
}

function backlogSentence(progress: UploadStatus['progress']): string | null {
  return progress === null ? null : t('share.upload.backlog', backlog(progress));
}

/**
 * Renames the counts to the placeholders that both backlog messages take. Callers have to rule out
 * null progress first.
 */
const backlog = ({ matchesSent, matchesQueued }: NonNullable<UploadStatus['progress']>) => ({
  sent: matchesSent,
  queued: matchesQueued,
});

/**
 * Null means that the queue has not been counted, which is different from an empty queue: 0 gives
 * the ordinary sentence with that number.
 */
function waitingSentence(queued: number | null): string {
  return queued === null ? t('share.upload.notCounted') : t('share.upload.waiting', { n: queued });
}

/** Whether uploading by hand is impossible now. */
export function uploadNowDisabled(status: UploadStatus | null, busy: boolean): boolean {
  // Any running action of the section counts as `busy`, so a manual upload cannot start while an
  // answer is being saved.
  if (status === null || busy || !status.sharing) return true;
  // The other states leave the button usable, including `paused` and `error`, so the player need
  // not wait for the next automatic try.
  return status.state === 'unavailable' || status.state === 'off' || status.state === 'uploading';
}

/**
 * Every state returns from the switch, and a new one needs its own case. Refused bundles are
 * mentioned in each state except `unavailable` and `off`, which return a single sentence.
 */
export function uploadSentence(status: UploadStatus): string {
  const { state, queued, progress } = status;
  const message = status.message === null ? null : formatCoded(status.message);
  const refused = refusedSentence(status.refused);
  const sent = backlogSentence(progress);
  switch (state) {
    case 'unavailable':
      return message ?? t('share.upload.unavailable');
    case 'off':
      return t('share.upload.off');
    case 'idle':
      // `sent` is also set in this state, as a long backlog is sent in several runs with pauses.
      return joinSentences([t('share.upload.idle'), sent ?? waitingSentence(queued), refused]);
    // `queued` decides two sentences together: with 12 queued both carry the 12, and with null
    // both use the wording without a number.
    case 'waiting-for-batch':
      return joinSentences([
        t('share.upload.on'),
        waitingSentence(queued),
        queued === null ? t('share.upload.batchUncounted') : t('share.upload.batch', { n: queued }),
        refused,
      ]);
    case 'uploading':
      return joinSentences([
        progress === null
          ? t('share.upload.uploading')
          : t('share.upload.uploadingBacklog', backlog(progress)),
        refused,
      ]);
    case 'up-to-date':
      return joinSentences([t('share.upload.upToDate'), refused]);
    // Differs from `error` only in the fallback for a missing message. Both end by saying that
    // uploads are tried again, after the backlog and the refusals.
    case 'paused':
      return joinSentences([message ?? t('share.upload.paused'), sent, refused, t('share.upload.retries')]);
    case 'error':
      return joinSentences([message ?? t('share.upload.failed'), sent, refused, t('share.upload.retries')]);
  }
}

/**
 * Null when uploads are unavailable, and `UploadSection` then draws no line of totals.
 */
export function uploadTotals({ state, sent, lastUploadedAt, staged }: UploadStatus): string | null {
  if (state === 'unavailable') return null;
  // Zero bundles is tested first, so a time of the last upload is mentioned only beside a real
  // total. If bundles were sent but no time is known, the total stands alone.
  const total =
    sent.bundles === 0
      ? t('share.totals.none')
      : lastUploadedAt === null
        ? t('share.totals.sent', sent)
        : t('share.totals.sentLast', { ...sent, when: formatWhen(lastUploadedAt) });
  // Staged bundles are added even when nothing has been sent yet.
  return joinSentences([total, staged > 0 ? t('share.totals.staged', { n: staged }) : null]);
}
