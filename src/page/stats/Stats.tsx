// Statistics over the stored matches, and the builds that they were played with.
import { ScreenHeader } from '../kit/layout.tsx';
import { t } from '../kit/messages.tsx';

export function StatsScreen() {
  return <ScreenHeader title={t('common.screen.stats')} />;
}
