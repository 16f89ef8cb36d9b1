// Says on every screen that the game has changed in a way that the decoder does not follow.
import type { DriftStatus } from '@orvane/shared';
import { Fold } from '../kit/Fold.tsx';
import { formatWhen, joinSentences } from '../kit/formatters.ts';
import { Notice } from '../kit/layout.tsx';
import { englishNode, has, t } from '../kit/messages.tsx';

/** Draws nothing while the decoder can follow the game. */
export function DriftBanner({ drift }: { drift: DriftStatus }) {
  // Callers may pass any status, active or not. Everything below can count on active drift.
  if (!drift.active) return null;
  // A kind without a text becomes null here and keeps its place in the array, so `kinds.length`
  // counts kinds and not sentences.
  const kinds = drift.kinds.map(kindSentence);
  return (
    <Notice tone="warn">
      <p className="strong">{t('diagnostics.drift.title')}</p>
      <p className="mute">
        {joinSentences([heldSentence(drift), t('diagnostics.drift.reread'), sinceSentence(drift)])}
      </p>
      {kinds.length + drift.reasons.length > 0 && (
        <Fold title={t('diagnostics.drift.details')}>
          <p>{joinSentences(kinds)}</p>
          <ul className="bullets small mute">
            {drift.reasons.map((reason) => (
              <li key={reason}>{englishNode(reason)}</li>
            ))}
          </ul>
        </Fold>
      )}
    </Notice>
  );
}

/**
 * A missing `unidentifiedMatches` counts as 0 here. With 3 held and none unidentified the short
 * text is used; with 3 and 2 the longer one names both numbers.
 */
function heldSentence({ heldMatches: held, unidentifiedMatches: n = 0 }: DriftStatus): string {
  return n === 0
    ? t('diagnostics.drift.held', { held })
    : t('diagnostics.drift.heldAndUnidentified', { held, n });
}

/**
 * Null when the start is not known; the banner's list of sentences then has a null in this place.
 */
function sinceSentence({ since }: DriftStatus): string | null {
  return since === null ? null : t('diagnostics.drift.since', { when: formatWhen(since) });
}

/**
 * The key is put together at run time, so the text is looked up with `has` before `t` is asked for
 * it. A new kind needs a message under `drift.kind.` to be told in words.
 */
function kindSentence(kind: string): string | null {
  const key = `drift.kind.${kind}`;
  return has(key) ? t(key) : null;
}
