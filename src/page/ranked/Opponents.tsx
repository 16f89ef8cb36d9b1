// Everyone the player has met, and each of them alone with the player's notes.
import { ScreenHeader } from '../kit/layout.tsx';
import { t } from '../kit/messages.tsx';

export interface OpponentsScreenProps {
  onOpen(pseudonym: string): void;
}

export function OpponentsScreen(_: OpponentsScreenProps) {
  return <ScreenHeader title={t('common.screen.opponents')} />;
}

export interface OpponentScreenProps {
  pseudonym: string;
  onBack(): void;
  onOpenMatch(matchId: string): void;
}

export function OpponentScreen(_: OpponentScreenProps) {
  return <ScreenHeader title={t('common.screen.opponents')} />;
}
