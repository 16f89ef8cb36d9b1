// All attempts at the Cosmo Gate, newest first.
import { ScreenHeader } from '../kit/layout.tsx';
import { t } from '../kit/messages.tsx';

export interface AttemptsScreenProps {
  /** False while an attempt opened from the list stands before it. */
  visible?: boolean;
  onOpen(battleUid: string): void;
}

export function AttemptsScreen(_: AttemptsScreenProps) {
  return <ScreenHeader title={t('common.screen.cosmo-attempts')} />;
}
