// What capture, updates and exports report, in words.
import type { CaptureState, CaptureStatus } from '@orvane/shared';
import { formatList, formatWhen, MINUTE } from '../formatters.ts';
import { t } from '../messages.tsx';
import { enumWord } from './enums.ts';

export type ShownCaptureState = CaptureState | 'listening';

/** An open game always sends something within this time. */
const SILENCE_MS = 5 * MINUTE;

/** Shows a capture without packets of the game as "listening", as it may be on the wrong adapter. */
export function shownCaptureState({ state, heardAt }: CaptureStatus): ShownCaptureState {
  const hears = heardAt !== null && Date.now() - Date.parse(heardAt) < SILENCE_MS;
  return state === 'capturing' && !hears ? 'listening' : state;
}

export function lastHeardText({ heardAt }: CaptureStatus): string {
  return heardAt === null ? t('common.nothingHeard') : t('common.lastHeard', { when: formatWhen(heardAt) });
}

/** Whether the capture runs or is about to. */
export function isCapturing(capture: CaptureStatus | null): boolean {
  const state = capture?.state;
  return state === 'capturing' || state === 'starting' || state === 'restarting';
}

export function captureStateLabel(state: ShownCaptureState): string {
  return t(`enum.captureState.${state}`);
}

export function updaterWord(state: string): string {
  return enumWord('updater', state) ?? state;
}

export function shortHash(hex: string | null, length = 12): string {
  return hex ? hex.slice(0, length) : t('format.hash.none');
}

/** Tells how many matches were left out, for each reason. Empty if none was. */
export function skipsSentence(skipped: readonly { reason: string; count: number }[]): string {
  return formatList(
    skipped.map(
      ({ reason, count: n }) =>
        enumWord('skipCount', reason, { n }) ?? t('format.skipped.unknown', { n, reason }),
    ),
  );
}
