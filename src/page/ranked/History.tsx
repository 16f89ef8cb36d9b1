// The stored ranked matches, newest first, and the import of a capture file.
import { ScreenHeader } from '../kit/layout.tsx';
import { t } from '../kit/messages.tsx';

export interface HistoryScreenProps {
  /** False while a match opened from the list stands before it. */
  visible?: boolean;
  onOpen(matchId: string): void;
  /** Called once, when the list first has data. */
  onFirstData(): void;
  onImported(text: string): void;
}

export function HistoryScreen(_: HistoryScreenProps) {
  return <ScreenHeader title={t('common.screen.history')} />;
}
