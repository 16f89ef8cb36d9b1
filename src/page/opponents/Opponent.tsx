// One opponent: the record against them, the player's notes, and every match.
import type { MatchSummaryView, OpponentDetail } from '@orvane/shared';
import type { ReactNode } from 'react';
import { Button } from '../kit/controls.tsx';
import { formatList, formatRating, formatWhen, timeAgo } from '../kit/formatters.ts';
import { playerFacts, recordLabel } from '../kit/labels.ts';
import { Facts, Notice, ScreenHeader, Section, useNow } from '../kit/layout.tsx';
import { t } from '../kit/messages.tsx';
import { Readout, Readouts } from '../kit/readouts.tsx';
import { orvane, useAsync, useIpcEvent } from '../kit/requests.ts';
import { gameText, term } from '../kit/terms.ts';
import { Verbatim } from '../kit/Verbatim.tsx';
import { MemoHistoryRow } from '../match/HistoryRow.tsx';
import { fieldedUnits } from './fielded-units.tsx';
import { OpponentNotes } from './OpponentNotes.tsx';
import './Opponent.css';

interface OpponentScreenProps {
  pseudonym: string;
  onBack(): void;
  onOpenMatch(matchId: string): void;
}

export function OpponentScreen({ pseudonym, onBack, onOpenMatch }: OpponentScreenProps) {
  const { data, error, loading, reload } = useAsync(
    () => orvane().opponents.get(pseudonym),
    `opponent:${pseudonym}`,
  );
  useIpcEvent('matches:changed', reload);
  const header = (title: ReactNode, intro?: ReactNode) => (
    <ScreenHeader
      title={title}
      aside={
        <Button data-back="" onClick={onBack}>
          {t('common.back')}
        </Button>
      }
    >
      {intro}
    </ScreenHeader>
  );

  if (error !== null)
    return (
      <>
        {header(t('opponents.opponent.title'))}
        <Notice tone="error">{t('opponents.opponent.loadFailed', { error })}</Notice>
      </>
    );
  if (data === null)
    return (
      <>
        {header(t('opponents.opponent.title'), loading && t('common.loading'))}
        {!loading && <Notice tone="warn">{t('opponents.opponent.gone')}</Notice>}
      </>
    );
  const { displayName } = data;
  return (
    <>
      {header(
        displayName === null ? t('opponents.name.notCaptured') : <Verbatim>{displayName}</Verbatim>,
        <Verbatim>{formatList(playerFacts(data), 'plain')}</Verbatim>,
      )}
      <Record opponent={data} />
      <Section title={t('opponents.opponent.notes')}>
        <OpponentNotes pseudonym={data.pseudonym} note={data.note} onSaved={reload} />
      </Section>
      <Matches matches={data.history} onOpen={onOpenMatch} />
    </>
  );
}

function Record({ opponent }: { opponent: OpponentDetail }) {
  const { wins, losses, undecided, matches, starLinkLevel, firstSeen, lastSeen } = opponent;
  const now = useNow();
  const levelLabel = <span {...gameText('SI_STAR_LINK_LEVEL')}>{term('SI_STAR_LINK_LEVEL')}</span>;
  const pseudonym = <code data-verbatim="">{opponent.pseudonym}</code>;
  const seen = t('opponents.facts.lastSeenAgo', { when: formatWhen(lastSeen), ago: timeAgo(lastSeen, now) });
  return (
    <div className="opponent-record">
      <Readouts>
        <Readout
          label={t('common.record')}
          size="hero"
          note={t('opponents.opponent.recordAcross', { n: matches })}
        >
          {/* 0, as undecided matches follow in smaller letters. */}
          {recordLabel(wins, losses, 0)}
          {undecided > 0 && (
            <span className="opponent-record__undecided">
              {` ${t('stats.record.undecided', { n: undecided })}`}
            </span>
          )}
        </Readout>
      </Readouts>
      <Facts
        rows={[
          [t('opponents.facts.lastRating'), formatRating(opponent.lastRating)],
          [levelLabel, starLinkLevel === null ? t('opponents.facts.unknown') : String(starLinkLevel)],
          [t('opponents.facts.firstSeen'), formatWhen(firstSeen)],
          [t('opponents.facts.lastSeen'), seen],
          [t('opponents.facts.fieldsMost'), fieldedUnits(opponent.mostFielded)],
          [t('opponents.facts.pseudonym'), pseudonym],
        ]}
      />
    </div>
  );
}

interface MatchesProps {
  matches: readonly MatchSummaryView[];
  onOpen(matchId: string): void;
}

function Matches({ matches, onOpen }: MatchesProps) {
  const now = useNow();
  return (
    <Section title={t('opponents.opponent.matches')}>
      <ul className="opponent-matches">
        {matches.map((match) => (
          <li key={match.matchId}>
            <MemoHistoryRow match={match} now={now} onOpen={onOpen} />
          </li>
        ))}
      </ul>
    </Section>
  );
}
