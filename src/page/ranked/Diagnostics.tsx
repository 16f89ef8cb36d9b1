// What the application knows about itself, for when something does not work.
import type { DriftStatus } from '@orvane/shared';
import { ScreenHeader } from '../kit/layout.tsx';
import { t } from '../kit/messages.tsx';

export interface DiagnosticsScreenProps {
  drift: DriftStatus | null;
  onCopied(text: string): void;
}

export function DiagnosticsScreen(_: DiagnosticsScreenProps) {
  return <ScreenHeader title={t('common.screen.diagnostics')} />;
}

/** Says on every screen that the game has changed in a way that the decoder does not follow. */
export function DriftBanner(_: { drift: DriftStatus }) {
  return null;
}
