// One attempt at a boss of the Cosmo Gate.
import { ScreenHeader } from '../kit/layout.tsx';
import { t } from '../kit/messages.tsx';

export interface AttemptScreenProps {
  battleUid: string;
  onBack(): void;
  onOpen(battleUid: string): void;
}

export function AttemptScreen(_: AttemptScreenProps) {
  return <ScreenHeader title={t('common.screen.cosmo-attempts')} />;
}
