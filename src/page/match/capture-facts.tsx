// What the capture saw of a match, fact by fact.
import type { MatchDetailView } from '@orvane/shared';
import type { ReactNode } from 'react';
import { formatDuration, formatWhen } from '../kit/formatters.ts';
import { endFacts, endTransportLabel, teamLabel, winnerFact } from '../kit/labels.ts';
import { englishNode, t } from '../kit/messages.tsx';

/**
 * Builds the rows in reading order, each a label with a value that is ready to show. All ten rows
 * are returned for every match: a missing value gets words of its own instead of dropping its row.
 */
export function captureFacts(detail: MatchDetailView): [label: string, value: ReactNode][] {
  const { timing, capture } = detail;
  const { startedAt, battleStartedAt, endedAt } = timing;
  const { endTransport, schemaVersion, evidencePath, warnings } = capture;
  // A null `endedAt` and a null `endTransport` are tested apart, though both read as the same
  // words for no end. The battle length hands a null end on to `formatDuration`.
  return [
    [t('common.result'), endFacts(detail)],
    [t('match.capture.teams'), teamsFact(detail)],
    [t('match.capture.queued'), formatWhen(startedAt)],
    [t('match.capture.battleStarted'), formatWhen(battleStartedAt)],
    [t('match.capture.ended'), endedAt === null ? t('match.capture.noEnd') : formatWhen(endedAt)],
    [t('match.capture.battleLength'), formatDuration(battleStartedAt, endedAt)],
    [
      t('match.capture.endArrivedOn'),
      endTransport === null ? t('match.capture.noEnd') : endTransportLabel(endTransport),
    ],
    [t('common.schema'), englishNode(schemaVersion)],
    [
      t('match.capture.evidence'),
      evidencePath === null ? t('match.capture.noEvidence') : pathNode(evidencePath),
    ],
    [
      t('match.capture.warnings'),
      warnings.length === 0 ? t('match.capture.noWarnings') : englishNode(warnings.join('; ')),
    ],
  ];
}

function pathNode(path: string): ReactNode {
  return <span className="code">{englishNode(path)}</span>;
}

/** Which team was the player's, how that is known, and which team won. */
function teamsFact(detail: MatchDetailView): string {
  const { selfTeam, selfAttribution } = detail;
  const winner = winnerFact(detail);
  // With no team for the player, only the winner can be named. Leaving here also means that
  // `teamLabel` below gets a team and not null.
  if (selfTeam === null) return t('match.capture.teams.unplaced', { winner });
  // Only `known-uid` reads as inferred. Every other value takes the verified wording, so a new
  // kind of attribution would do so too.
  const isInferred = selfAttribution === 'known-uid';
  return t(isInferred ? 'match.capture.teams.inferred' : 'match.capture.teams.verified', {
    team: teamLabel(selfTeam),
    winner,
  });
}
