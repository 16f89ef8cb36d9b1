// One match: the draft, both teams and the battle.
import { useState } from 'react';
import { ErrorBoundary } from '../kit/boundaries.tsx';
import { Notice, ScreenHeader } from '../kit/layout.tsx';
import { t } from '../kit/messages.tsx';
import { orvane } from '../kit/requests.ts';
import { panelProps, Tabs } from '../kit/Tabs.tsx';
import { BattleLogPanel } from './battle/BattleLogPanel.tsx';

export interface MatchScreenProps {
  matchId: string;
  onBack(): void;
}

const TABS = ['summary', 'battle'] as const;

export function MatchScreen({ matchId }: MatchScreenProps) {
  const [tab, setTab] = useState<(typeof TABS)[number]>('summary');
  return (
    <>
      <ScreenHeader title={t('common.screen.match')} />
      <Tabs
        tabs={TABS}
        selected={tab}
        onSelect={setTab}
        idBase="match"
        label={(key) => t(`match.tab.${key}`)}
        ariaLabel={t('match.tabs.aria')}
      />
      <div {...panelProps('match', tab)}>
        {tab === 'battle' && (
          <BattleLogPanel
            load={() => orvane().matches.battleLog(matchId)}
            cacheKey={`battle:${matchId}`}
            boundary={(player) => (
              <ErrorBoundary
                fallback={(error) => (
                  <Notice tone="error">{t('match.battle.showFailed', { error: error })}</Notice>
                )}
              >
                {player}
              </ErrorBoundary>
            )}
          />
        )}
      </div>
    </>
  );
}
