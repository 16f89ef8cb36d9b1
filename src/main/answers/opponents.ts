// The players that were faced, each with what their matches add up to and the player's own note.
import type {
  AnswerOf,
  MatchSummaryView,
  OpponentDetail,
  OpponentNote,
  OpponentSummary,
} from '@orvane/shared';
import type { OpponentNoteRecord, OpponentRecord } from '@orvane/store/types';
import { playerTexts } from '../catalog/player-text.ts';
import type { CatalogView } from '../catalog/view-types.ts';
import type { RecordContext } from './context.ts';
import { matchRows } from './matches.ts';

/** How many of the units that an opponent fields most are told. */
const MOST_FIELDED = 5;

type OpponentFacts = Pick<
  OpponentSummary,
  'pseudonym' | 'displayName' | 'guild' | 'region' | 'starLinkLevel' | 'firstSeen' | 'lastSeen'
>;

export function listOpponents({ store, view }: RecordContext): AnswerOf<'opponents.list'> {
  const notes = store.listOpponentNotes();
  const shown = view();
  const opponents = store
    .opponentRecords()
    .map((record) => summaryOf(record, shown, noteOf(notes.get(record.pseudonym))));
  return { opponents, total: opponents.length };
}

/** Null for a player who was never faced. */
export function getOpponent(context: RecordContext, pseudonym: string): OpponentDetail | null {
  const { store, view } = context;
  const found = store.opponentHistory(pseudonym);
  if (found === null || found.matches.length === 0) return null;
  // One match at a time. For all together, every rating between the first and the last match would be read: perhaps
  // years.
  const history = found.matches.flatMap((match) => matchRows(context, [match]));
  const facts = {
    ...found,
    // The level in the newest match, else the latest one known, as in the list of opponents.
    starLinkLevel: history[0]!.opponent.starLinkLevel ?? found.level,
    // The store gives '' when no match has a time.
    firstSeen: found.firstSeen || null,
    lastSeen: found.lastSeen || null,
  };
  return { ...opponentSummary(facts, history, view(), noteOf(store.getOpponentNote(pseudonym))), history };
}

export function setOpponentNote(
  { store }: RecordContext,
  pseudonym: string,
  text: string,
  tags: readonly string[],
): OpponentNote | null {
  return noteOf(store.setOpponentNote(pseudonym, { note: text, tags }));
}

/** Sums up the matches against one opponent, the newest first. */
export function opponentSummary(
  { pseudonym, starLinkLevel, firstSeen, lastSeen, ...texts }: OpponentFacts,
  history: readonly MatchSummaryView[],
  view: CatalogView,
  note: OpponentNote | null,
): OpponentSummary {
  const ended = (won: boolean | null) => history.filter(({ selfWon }) => selfWon === won).length;
  const counts = new Map<number, number>();
  for (const { templateId, fielded } of history.flatMap(({ opponent }) => opponent.roster)) {
    if (fielded) counts.set(templateId, (counts.get(templateId) ?? 0) + 1);
  }
  const mostFielded = Array.from(counts, ([templateId, count]) => ({ templateId, count })).sort(
    (a, b) => b.count - a.count || a.templateId - b.templateId,
  );
  return {
    pseudonym,
    note,
    ...playerTexts(texts),
    starLinkLevel,
    firstSeen,
    lastSeen,
    matches: history.length,
    wins: ended(true),
    losses: ended(false),
    undecided: ended(null),
    lastRating: history[0]?.opponentRating ?? null,
    mostFielded: withNames(mostFielded, view),
  };
}

/** The same summary from sums that the database makes. For the whole list, reading every match would take too long. */
function summaryOf(record: OpponentRecord, view: CatalogView, note: OpponentNote | null): OpponentSummary {
  const { newest, firstSeen, lastSeen, level, fielded, ...rest } = record;
  return {
    ...rest,
    ...playerTexts(rest),
    note,
    starLinkLevel: newest.starLinkLevel ?? level,
    firstSeen: firstSeen || null,
    lastSeen: lastSeen || null,
    lastRating: newest.rating,
    mostFielded: withNames(fielded, view),
  };
}

function withNames(
  fielded: readonly { templateId: number; count: number }[],
  view: CatalogView,
): OpponentSummary['mostFielded'] {
  return fielded
    .slice(0, MOST_FIELDED)
    .map(({ templateId, count }) => ({ ...view.unitRef(templateId), count }));
}

function noteOf(record: OpponentNoteRecord | null | undefined): OpponentNote | null {
  return record ? { text: record.note, tags: record.tags, updatedAt: record.updatedAt } : null;
}
