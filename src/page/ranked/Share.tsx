// Sharing stored matches: by upload or as a file.
import { ScreenHeader } from '../kit/layout.tsx';
import { t } from '../kit/messages.tsx';

export interface ShareScreenProps {
  onExported(text: string): void;
}

export function ShareScreen(_: ShareScreenProps) {
  return <ScreenHeader title={t('common.screen.share')} />;
}
