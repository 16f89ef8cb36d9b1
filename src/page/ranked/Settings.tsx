// What the player can choose.
import { ScreenHeader } from '../kit/layout.tsx';
import { t } from '../kit/messages.tsx';

export interface SettingsScreenProps {
  onSaved(text: string): void;
  onCosmoSection(on: boolean): void;
}

export function SettingsScreen(_: SettingsScreenProps) {
  return <ScreenHeader title={t('common.screen.settings')} />;
}
