// The players that the collecting player has faced, each with the record of their matches.
import type { OpponentHistory, OpponentRecord } from '../../types.ts';
import type { StoreContext } from '../context.ts';
import type { SqlInteger, SqliteDriver } from '../driver.ts';
import { matchPages } from './match-pages.ts';
import { MATCH_COLUMNS, type MatchRow, NEWEST_FIRST, readSummary } from './matches.ts';

/** The player of the other side, in matches where the collecting player's own side is known. */
const FACED_WHERE =
  'match_players.uid IS NOT NULL AND matches.self_team IS NOT NULL AND match_players.side <> matches.self_team';

const MATCHES_AT_ONCE = 500;
const PLAYERS_AT_ONCE = 1_000;

interface PlayerFacts {
  pseudonym: string;
  display_name: string | null;
  guild: string | null;
  region: string | null;
  level: number | null;
}

/** One player's matches; null when nobody has that pseudonym. */
export function opponentHistory({ driver }: StoreContext, pseudonym: string): OpponentHistory | null {
  const player = driver
    .prepare<PlayerFacts & { uid: SqlInteger }>(
      'SELECT uid, pseudonym, display_name, guild, region, level FROM players WHERE pseudonym = ?',
    )
    .get(pseudonym);
  if (!player) return null;
  const matches = driver
    .prepare<MatchRow>(
      `SELECT ${MATCH_COLUMNS} FROM match_players JOIN matches USING (match_id)
       WHERE match_players.uid = ? AND ${FACED_WHERE} ${NEWEST_FIRST}`,
    )
    .all(player.uid)
    .map((row) => readSummary(driver, row));
  const starts = matches.map(({ playedAt }) => playedAt).filter((start) => start !== null);
  const count = (selfWon: boolean | null) => matches.filter((match) => match.selfWon === selfWon).length;
  return {
    pseudonym,
    displayName: player.display_name,
    guild: player.guild,
    region: player.region,
    level: player.level,
    firstSeen: starts.at(-1) ?? '',
    lastSeen: starts[0] ?? '',
    wins: count(true),
    losses: count(false),
    undecided: count(null),
    matches,
    starLinkLevel: player.level,
  };
}

/** Every player faced, the last one first. Each step reads a page of matches, or counts the units of some players. */
export function* readOpponents({ driver }: StoreContext): Generator<void, OpponentRecord[]> {
  const records = new Map<string, OpponentRecord>();
  const lineups = new Map<OpponentRecord, string[]>();
  for (const { where, params } of matchPages(driver, MATCHES_AT_ONCE)) {
    // The newest match comes first, and tells the latest of a player. Without a limit, SQLite would drop the order.
    driver.visit(
      `SELECT count(visit(uid, started_at, self_won, star_link_level, rating, lineup)) FROM (
         SELECT CAST(uid AS TEXT) AS uid, started_at, self_won, star_link_level,
                coalesce(rating_candidate, opponent_rating_candidate) AS rating,
                (SELECT group_concat(coalesce(template_id, 0)) FROM match_units
                 WHERE match_id = matches.match_id AND side = match_players.side AND fielded = 1) AS lineup
         FROM matches CROSS JOIN match_players USING (match_id)
         WHERE ${where} AND ${FACED_WHERE} ${NEWEST_FIRST} LIMIT -1
       )`,
      (
        uid: string,
        startedAt: string | null,
        selfWon: 0 | 1 | null,
        starLinkLevel: number | null,
        rating: number | null,
        lineup: string | null,
      ) => {
        const record = records.getOrInsertComputed(uid, () => ({
          pseudonym: '',
          displayName: null,
          guild: null,
          region: null,
          level: null,
          firstSeen: '',
          lastSeen: startedAt ?? '',
          wins: 0,
          losses: 0,
          undecided: 0,
          matches: 0,
          newest: { starLinkLevel, rating },
          fielded: [],
        }));
        record.firstSeen = startedAt ?? record.firstSeen;
        record.matches++;
        if (selfWon === null) record.undecided++;
        else if (selfWon === 1) record.wins++;
        else record.losses++;
        if (lineup !== null) lineups.getOrInsertComputed(record, () => []).push(lineup);
      },
      ...params,
    );
    yield;
  }
  for (let last: string | null = '0'; last !== null; ) {
    last = readPlayers(driver, last, records);
    yield;
  }
  let counted = 0;
  for (const [record, fielded] of lineups) {
    record.fielded = countUnits(fielded.join().split(','));
    if (++counted % PLAYERS_AT_ONCE === 0) yield;
  }
  return [...records.values()].sort(
    (a, b) => compare(b.lastSeen, a.lastSeen) || compare(a.pseudonym, b.pseudonym),
  );
}

/** Says who some of the players are, and answers the last of them; null when there are no more. */
function readPlayers(
  driver: SqliteDriver,
  after: string,
  records: ReadonlyMap<string, OpponentRecord>,
): string | null {
  const uids: string[] = [];
  driver.visit(
    `SELECT count(visit(CAST(uid AS TEXT), pseudonym, display_name, guild, region, level)) FROM (
       SELECT * FROM players WHERE uid > CAST(? AS INTEGER) ORDER BY uid LIMIT ${PLAYERS_AT_ONCE}
     )`,
    (
      uid: string,
      pseudonym: string,
      displayName: string | null,
      guild: string | null,
      region: string | null,
      level: number | null,
    ) => {
      uids.push(uid);
      const record = records.get(uid);
      if (record) Object.assign(record, { pseudonym, displayName, guild, region, level });
    },
    after,
  );
  return uids[PLAYERS_AT_ONCE - 1] ?? null;
}

/** How often each unit was fielded, the most fielded first. */
function countUnits(templateIds: readonly string[]): OpponentRecord['fielded'] {
  const counts = new Map<string, number>();
  for (const templateId of templateIds) counts.set(templateId, (counts.get(templateId) ?? 0) + 1);
  return Array.from(counts, ([templateId, count]) => ({ templateId: Number(templateId), count })).sort(
    (a, b) => b.count - a.count || a.templateId - b.templateId,
  );
}

function compare(a: string, b: string): number {
  return a < b ? -1 : a > b ? 1 : 0;
}
