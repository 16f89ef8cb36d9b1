// Words a stored match for the terminal.
import { type MatchDetailView, type SideView, shortened } from '@orvane/shared';

/** Swedish writes a date as 2026-11-18 20:30, which is read in every language. */
const PRINTED_DATE = new Intl.DateTimeFormat('sv-SE', { dateStyle: 'short', timeStyle: 'short' });

/** Describes a match in a few lines: when it was played, how it ended, how the rating changed, and who fought. */
export function matchText(match: MatchDetailView, outcome: string): string {
  const { playedAt, self, opponent, opponentRating, selfTeam } = match;
  const when = playedAt === null ? 'at an unknown time' : PRINTED_DATE.format(new Date(playedAt));
  const rated = opponentRating === null ? '' : ` (${opponentRating})`;
  const [us, them] = selfTeam === null ? ['Team A', 'Team B'] : ['You', nameOf(opponent)];
  const width = Math.max(us.length, them.length);
  const lines = [
    [when, resultText(match), ratingText(match), `against ${nameOf(opponent)}${rated}`],
    [`  ${us.padEnd(width)}`, teamText(self)],
    [`  ${them.padEnd(width)}`, teamText(opponent)],
    [`  ${outcome}`],
  ];
  return lines.map((words) => words.filter((word) => word !== '').join('  ')).join('\n');
}

function nameOf({ displayName }: SideView): string {
  return displayName === null ? 'an unknown player' : shortened(displayName);
}

function resultText({ status, selfWon, surrendered }: MatchDetailView): string {
  if (selfWon === null) return status === 'complete' ? 'no known winner' : status;
  return (selfWon ? 'won' : 'lost') + (surrendered ? ' by surrender' : '');
}

function ratingText({ selfRating, ratingDelta }: MatchDetailView): string {
  if (selfRating === null) return '';
  if (ratingDelta === null) return `rating ${selfRating}`;
  const change = ratingDelta < 0 ? `−${-ratingDelta}` : `+${ratingDelta}`;
  return `rating ${selfRating} → ${selfRating + ratingDelta} (${change})`;
}

function teamText({ roster }: SideView): string {
  const names = (fielded: boolean) =>
    roster.filter((unit) => unit.fielded === fielded).map(({ name, templateId }) => name ?? `#${templateId}`);
  const benched = names(false);
  if (roster.length === 0) return 'unknown units';
  return names(true).join(', ') + (benched.length > 0 ? `; without ${benched.join(', ')}` : '');
}
