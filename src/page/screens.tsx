// The one table of screens: what the window shows for each view, and what it hands to it.
import type { ReactNode } from 'react';
import { BuildsSection } from './builds/BuildsSection.tsx';
import { CaptureScreen } from './capture/Capture.tsx';
import { AttemptScreen } from './cosmo/AttemptScreen.tsx';
import { BossesScreen } from './cosmo/Bosses.tsx';
import { CosmoSettingsSection } from './cosmo/CosmoSettings.tsx';
import { DiagnosticsScreen } from './diagnostics/Diagnostics.tsx';
import { CosmoBoundary } from './kit/boundaries.tsx';
import type { RailScreen } from './kit/rail-screens.ts';
import { MatchScreen } from './match/MatchScreen.tsx';
import { RatingScreen } from './rating/Rating.tsx';
import { SettingsScreen } from './settings/Settings.tsx';
import { ShareScreen } from './share/Share.tsx';
import type { SharedFacts } from './shared-facts.ts';
import { StatsScreen } from './stats/Stats.tsx';
import type { ToastText } from './toasts.tsx';
import type { View } from './view.ts';

/** What a screen can ask of the window. */
export interface Ways {
  navigate(screen: RailScreen): void;
  openMatch(matchId: string): void;
  openOpponent(pseudonym: string): void;
  openCosmoAttempt(battleUid: string): void;
  back(): void;
  toast(text: ToastText): void;
}

/** The screen for a view. Null for lists that stay alive behind what was opened from them: `App` draws these. */
export function screenOf(view: View, ways: Ways, facts: SharedFacts): ReactNode {
  switch (view.screen) {
    case 'history':
    case 'opponents':
    case 'opponent':
    case 'cosmo-attempts':
      return null;
    case 'match':
      return <MatchScreen matchId={view.matchId} onBack={ways.back} />;
    case 'stats':
      // Builds always count every week. If the statistics show only one, the builds have a note on that.
      return <StatsScreen builds={(oneWeek) => <BuildsSection everyWeek={oneWeek} />} />;
    case 'rating':
      return <RatingScreen onOpenMatch={ways.openMatch} />;
    case 'share':
      return <ShareScreen onExported={ways.toast} />;
    case 'capture':
      return <CaptureScreen capture={facts.capture} />;
    case 'diagnostics':
      return <DiagnosticsScreen drift={facts.drift} onCopied={ways.toast} />;
    case 'settings':
      return (
        <SettingsScreen onSaved={ways.toast}>
          <CosmoBoundary>
            <CosmoSettingsSection onSaved={ways.toast} onSection={facts.setCosmoSection} />
          </CosmoBoundary>
        </SettingsScreen>
      );
    case 'cosmo-bosses':
      return <BossesScreen onOpen={ways.openCosmoAttempt} onSettings={() => ways.navigate('settings')} />;
    case 'cosmo-attempt':
      return <AttemptScreen battleUid={view.battleUid} onBack={ways.back} onOpen={ways.openCosmoAttempt} />;
  }
}
