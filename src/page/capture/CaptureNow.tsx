// What the running capture has seen so far.
import type { CaptureCounters, CaptureStatus } from '@orvane/shared';
import { formatBytes, formatInteger, formatWhen } from '../kit/formatters.ts';
import { captureStateLabel, lastHeardText, shownCaptureState } from '../kit/labels.ts';
import { Section } from '../kit/layout.tsx';
import { englishNode, t } from '../kit/messages.tsx';
import { Readout, Readouts } from '../kit/readouts.tsx';

/**
 * Shows the state and counters of a capture as a list of readouts. It keeps no state and draws
 * what the given `CaptureStatus` says. Without a status the fixed readouts show the same "unknown"
 * text instead of a 0, which would look like a real count. The readouts about waiting, unstored
 * and unidentified matches appear only when their count is above 0.
 */
export function CaptureNow({ capture }: { capture: CaptureStatus | null }) {
  const unknown = t('capture.now.unknown');
  const counters = capture?.counters;
  /** Today no counter is ever left out. One that is would be shown as 0. */
  const count = (name: keyof CaptureCounters) =>
    counters === undefined ? unknown : formatInteger(counters[name] ?? 0);
  // The defaults also cover a missing status, so the comparisons with 0 below simply hide these
  // readouts.
  const {
    matchesWaiting: waiting = 0,
    matchesNotStored: notStored = 0,
    matchesNotKept: notKept = 0,
    matchesUnidentified: unidentified = 0,
  } = counters ?? {};
  // Null without a status, which the first readout tests for. The state comes from
  // `shownCaptureState`, as it can differ from the raw one.
  const state = capture && shownCaptureState(capture);
  return (
    <Section title={t('capture.now.title')}>
      <div className="capture-now">
        <Readouts>
          <Readout
            label={t('capture.now.state')}
            size="hero"
            note={capture !== null && state === 'listening' ? lastHeardText(capture) : null}
          >
            {state === null ? unknown : captureStateLabel(state)}
          </Readout>
          <Readout label={t('common.adapter')}>{capture === null ? unknown : adapterOf(capture)}</Readout>
          <Readout label={t('capture.now.since')}>{capture === null ? unknown : sinceOf(capture)}</Readout>
          <Readout label={t('capture.now.bytes')}>
            {counters === undefined ? unknown : formatBytes(counters.bytes)}
          </Readout>
          <Readout label={t('capture.now.packets')}>{count('packets')}</Readout>
          <Readout label={t('capture.now.frames')}>{count('frames')}</Readout>
          <Readout label={t('capture.now.open')}>{count('matchesOpen')}</Readout>
          <Readout label={t('capture.now.imported')}>{count('matchesImported')}</Readout>
          {waiting > 0 && (
            <Readout label={t('capture.now.waiting')} data-wide="">
              {t('capture.now.waitingValue', { n: waiting })}
            </Readout>
          )}
          {notStored > 0 && (
            <Readout label={t('capture.now.notStored')} data-wide="">
              {notStoredText(notStored, notKept)}
            </Readout>
          )}
          {unidentified > 0 && (
            <Readout label={t('capture.now.unidentified')} data-wide="">
              {t('capture.now.unidentifiedValue', { n: unidentified })}
            </Readout>
          )}
          <Readout label={t('capture.now.restarts')}>{count('restarts')}</Readout>
        </Readouts>
      </div>
    </Section>
  );
}

/**
 * Falls back to the id if the adapter has no name. Without an id no adapter is chosen, and the
 * name is not looked at.
 */
function adapterOf({ interfaceId, interfaceName }: CaptureStatus) {
  return interfaceId === null ? t('capture.now.none') : englishNode(interfaceName ?? interfaceId);
}

function sinceOf({ startedAt }: CaptureStatus): string {
  return startedAt === null ? t('capture.now.notRunning') : formatWhen(startedAt);
}

/** What becomes of the matches that could not be written. */
function notStoredText(n: number, notKept: number): string {
  // `notKept` should never exceed `n`. If it does, the text must not tell of a negative number of kept matches.
  const lost = Math.min(n, notKept);
  // Nothing was lost, so the text speaks of `n` alone.
  if (lost === 0) return t('capture.notStored.retried', { n });
  // With `n` = 3 and `notKept` = 4, `lost` is held at 3 and this line applies.
  if (lost === n) return t('capture.notStored.lost', { n });
  // Some of each: with `n` = 5 and `notKept` = 2, the text gets 3 kept and 2 lost. Both are at
  // least 1 here, as the lines above took the other cases.
  return t('capture.notStored.mixed', { n, kept: n - lost, lost });
}
