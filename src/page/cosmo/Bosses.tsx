// The bosses of the Cosmo Gate and the best attempt at each.
import { ScreenHeader } from '../kit/layout.tsx';
import { t } from '../kit/messages.tsx';

export interface BossesScreenProps {
  onOpen(battleUid: string): void;
  onSettings(): void;
}

export function BossesScreen(_: BossesScreenProps) {
  return <ScreenHeader title={t('common.screen.cosmo-bosses')} />;
}
