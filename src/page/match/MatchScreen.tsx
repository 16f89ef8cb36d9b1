// One match: the draft, both teams and the battle.
import { ScreenHeader } from '../kit/layout.tsx';
import { t } from '../kit/messages.tsx';

export interface MatchScreenProps {
  matchId: string;
  onBack(): void;
}

export function MatchScreen(_: MatchScreenProps) {
  return <ScreenHeader title={t('common.screen.match')} />;
}
