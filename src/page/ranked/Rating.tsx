// The ranked rating over time, by sessions.
import { ScreenHeader } from '../kit/layout.tsx';
import { t } from '../kit/messages.tsx';

export interface RatingScreenProps {
  onOpenMatch(matchId: string): void;
}

export function RatingScreen(_: RatingScreenProps) {
  return <ScreenHeader title={t('common.screen.rating')} />;
}
