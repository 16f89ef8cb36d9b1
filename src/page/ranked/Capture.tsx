// The live capture: its state, its adapter and what stands in its way.
import type { CaptureStatus } from '@orvane/shared';
import { ScreenHeader } from '../kit/layout.tsx';
import { t } from '../kit/messages.tsx';

export interface CaptureScreenProps {
  capture: CaptureStatus | null;
}

export function CaptureScreen(_: CaptureScreenProps) {
  return <ScreenHeader title={t('common.screen.capture')} />;
}
