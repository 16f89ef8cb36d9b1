// One attempt at a boss of the Cosmo Gate: its result, compared with the best attempt, and its fight.
import type { CosmoAttemptDetail, CosmoBossSummary } from '@orvane/shared';
import { useState } from 'react';
import { BattleLogPanel } from '../battle/BattleLogPanel.tsx';
import { type MatchTab, MatchTabs } from '../battle/MatchTabs.tsx';
import { CosmoBoundary } from '../kit/boundaries.tsx';
import { Button } from '../kit/controls.tsx';
import { dateText } from '../kit/formatters.ts';
import { Empty, Notice, ScreenHeader } from '../kit/layout.tsx';
import { t } from '../kit/messages.tsx';
import { orvane, useAsync, useIpcEvent } from '../kit/requests.ts';
import { panelProps } from '../kit/Tabs.tsx';
import { AttemptSummary } from './AttemptSummary.tsx';
import { CosmoStatusBadge, LocalOnlyLine, OutcomeChip } from './pieces.tsx';
import { attemptTime, type BossName, bossName, seasonLabel, stepAndEx } from './words.ts';
import './AttemptScreen.css';

/**
 * Loads one attempt together with the list of bosses and shows it under a header, with tabs for
 * its summary and its fight. Both requests count as one result, so the title can look up the boss
 * as soon as there is an attempt. The summary tab works on the loaded attempt, while the battle
 * tab fetches its log by `battleUid` through its own loader. An attempt counts as gone only if
 * loading is over, no error is set and the attempt is still null.
 */
interface AttemptScreenProps {
  battleUid: string;
  onBack(): void;
  onOpen(battleUid: string): void;
}

export function AttemptScreen({ battleUid, onBack, onOpen }: AttemptScreenProps) {
  const [tab, setTab] = useState<MatchTab>('summary');
  const { data, error, loading, reload } = useAsync(async () => {
    const { cosmo } = orvane();
    // The requests run side by side. If either fails, the whole load fails and the error notice
    // shows, not a half-filled screen.
    const [attempt, bosses] = await Promise.all([cosmo.attempt(battleUid), cosmo.bosses()]);
    return { attempt, bosses };
  }, `cosmo-attempt:${battleUid}`);
  useIpcEvent('cosmo:changed', reload);
  // Before the first answer `data` is null, and the defaults stand in: no attempt and an empty
  // list.
  const { attempt = null, bosses = [] } = data ?? {};
  // Null without an attempt, which makes the title fall back to the general one.
  const boss = attempt && bossOf(attempt, bosses);
  return (
    <>
      <ScreenHeader
        title={boss === null ? t('cosmo.attempt.title') : <span {...boss.marks}>{boss.text}</span>}
        aside={
          <Button data-back="" onClick={onBack}>
            {t('common.back')}
          </Button>
        }
      >
        {attempt !== null ? <HeaderFacts attempt={attempt} /> : loading && t('cosmo.loading')}
      </ScreenHeader>
      <LocalOnlyLine />
      {error !== null && <Notice tone="error">{t('cosmo.loadFailed', { error })}</Notice>}
      {attempt === null && !loading && error === null && <Empty title={t('cosmo.attempt.gone')} />}
      {attempt !== null && (
        <>
          <MatchTabs tab={tab} onSelect={setTab} idBase="cosmo" />
          <div {...panelProps('cosmo', tab)} data-panel={tab === 'battle' ? 'cosmo-battle' : undefined}>
            {tab === 'summary' ? (
              <AttemptSummary attempt={attempt} onOpen={onOpen} />
            ) : (
              <BattleLogPanel
                load={() => orvane().cosmo.battleLog(battleUid)}
                cacheKey={`cosmo-battle:${battleUid}`}
                boundary={(fight) => <CosmoBoundary>{fight}</CosmoBoundary>}
              />
            )}
          </div>
        </>
      )}
    </>
  );
}

function HeaderFacts({ attempt }: { attempt: CosmoAttemptDetail }) {
  const { season, step, exStage, outcome, status } = attempt;
  // The time may be unknown. It is then said in words, so that null never reaches the date
  // formatter.
  const at = attemptTime(attempt);
  return (
    <span className="attempt-facts">
      {season !== null && <span data-season={season.id}>{seasonLabel(season)}</span>}
      <span>{stepAndEx(step, exStage)}</span>
      <OutcomeChip outcome={outcome} />
      <CosmoStatusBadge status={status} />
      <span>{at === null ? t('cosmo.time.unknown') : dateText(at, 'when')}</span>
    </span>
  );
}

/** The boss's name: from the list of bosses, else from the boss unit among the attempt's units. */
function bossOf(attempt: CosmoAttemptDetail, bosses: readonly CosmoBossSummary[]): BossName {
  const { mode, raidGroup, units } = attempt;
  // Mode and raidGroup must both match. No matching entry gives undefined and an entry without a
  // boss gives null; both lead on to the units.
  const listed = bosses.find((entry) => entry.mode === mode && entry.raidGroup === raidGroup)?.boss;
  // The unit needs a templateId to be of use for a name, and a boss flag that is exactly true.
  const seen = units.find(
    ({ side, boss, templateId }) => side === 'B' && boss === true && templateId !== null,
  );
  // If neither source knows the boss, the name has to be made from raidGroup alone.
  return bossName(listed ?? seen ?? null, raidGroup);
}
