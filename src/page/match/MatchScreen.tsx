// One stored match: who won and by how much, then what both teams brought, or the fight itself.
import { useId, useState } from 'react';
import { BattleLogPanel } from '../battle/BattleLogPanel.tsx';
import { type MatchTab, MatchTabs } from '../battle/MatchTabs.tsx';
import { ErrorBoundary } from '../kit/boundaries.tsx';
import { Button } from '../kit/controls.tsx';
import { formatWhen } from '../kit/formatters.ts';
import { Notice, ScreenHeader } from '../kit/layout.tsx';
import { rich, t } from '../kit/messages.tsx';
import { orvane, useAsync, useIpcEvent } from '../kit/requests.ts';
import { panelProps } from '../kit/Tabs.tsx';
import { StatusBadge } from '../kit/units.tsx';
import { DuelBand } from './draft/DuelBand.tsx';
import { HeldNotice } from './HeldNotice.tsx';
import { SummaryTab } from './SummaryTab.tsx';
import './MatchScreen.css';

/**
 * Loads one match by its id and draws it, or a header with a notice when there is nothing to draw.
 * The request's result decides between the two, and change events from the main process repeat the
 * request. Once there is data, the result band and held notice stay above two tabs, of which the
 * summary remains mounted and the battle is mounted on demand. The battle makes its own request
 * when its panel loads, apart from that of the match.
 */
interface MatchScreenProps {
  matchId: string;
  onBack(): void;
}

export function MatchScreen({ matchId, onBack }: MatchScreenProps) {
  const [tab, setTab] = useState<MatchTab>('summary');
  // Passed to the tabs and to both panels, so that their ids are built from the same base. It must
  // be the same value in all three places.
  const idBase = useId();
  const { data, error, loading, reload } = useAsync(() => orvane().matches.get(matchId), `match:${matchId}`);
  useIpcEvent('matches:changed', ({ reason, matchIds }) => {
    // A reset reloads whatever ids it carries. Other reasons reload only if this match is among
    // them, so changes to other matches cost no request.
    if (reason === 'reset' || matchIds.includes(matchId)) reload();
  });

  const back = <Button onClick={onBack}>{t('common.back')}</Button>;
  // An error wins over data that is already there. With no error and no data, the header shows the
  // loading text while the request runs, and only afterwards does the notice say that the match is
  // gone. Below this return, `data` is not null.
  if (error !== null || data === null)
    return (
      <>
        <ScreenHeader title={t('common.screen.match')} aside={back}>
          {error === null && loading && t('common.loading')}
        </ScreenHeader>
        {error !== null ? (
          <Notice tone="error">{t('match.screen.loadFailed', { error })}</Notice>
        ) : (
          !loading && <Notice tone="warn">{t('match.screen.gone', { id: matchId })}</Notice>
        )}
      </>
    );
  return (
    <div className="match" data-unplaced={data.selfTeam === null || undefined}>
      <ScreenHeader
        title={formatWhen(data.playedAt)}
        aside={
          <>
            <StatusBadge status={data.status} />
            {back}
          </>
        }
      >
        {rich('match.screen.id', {
          id: (
            <span className="code" data-verbatim="">
              {data.matchId}
            </span>
          ),
        })}
      </ScreenHeader>
      <DuelBand match={data} />
      <HeldNotice detail={data} />
      <MatchTabs tab={tab} onSelect={setTab} idBase={idBase} />
      {/* The summary is only hidden while the fight is shown, so that opened builds stay open. */}
      <div {...panelProps(idBase, 'summary')} className="match__panel" hidden={tab !== 'summary'}>
        <SummaryTab detail={data} />
      </div>
      {tab === 'battle' && (
        <div {...panelProps(idBase, 'battle')} className="match__panel">
          <BattlePanel matchId={matchId} />
        </div>
      )}
    </div>
  );
}

/** Has its own error boundary: if the fight cannot be drawn, the rest of the screen still works. */
function BattlePanel({ matchId }: { matchId: string }) {
  // The boundary catches what is thrown while the fight is drawn. A rejected battleLog request is
  // no drawing error, and is left to BattleLogPanel, which gets `load`.
  return (
    <BattleLogPanel
      load={() => orvane().matches.battleLog(matchId)}
      cacheKey={`battle:${matchId}`}
      boundary={(fight) => (
        <ErrorBoundary
          fallback={(error) => <Notice tone="error">{t('match.battle.showFailed', { error })}</Notice>}
        >
          {fight}
        </ErrorBoundary>
      )}
    />
  );
}
