// The players that the collecting player has faced, each with the record of their matches.
import type { OpponentHistory, OpponentRecord } from '../../types.ts';
import type { StoreContext } from '../context.ts';
import type { SqlInteger } from '../driver.ts';
import { MATCH_COLUMNS, type MatchRow, NEWEST_FIRST, readSummary } from './matches.ts';

/** The player of the other side, in matches where the collecting player's own side is known. */
const FACED_WHERE =
  'match_players.uid IS NOT NULL AND matches.self_team IS NOT NULL AND match_players.side <> matches.self_team';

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

/** Every player faced, the last one first. */
export function opponentRecords(context: StoreContext): OpponentRecord[] {
  const fielded = fieldedByPlayer(context);
  return context.driver
    .prepare<
      PlayerFacts & {
        uid: SqlInteger;
        matches: number;
        wins: number;
        losses: number;
        first_seen: string | null;
        last_seen: string | null;
        newest_level: number | null;
        newest_rating: number | null;
      }
    >(
      `WITH faced AS (
         SELECT match_players.uid, started_at, self_won, star_link_level,
                coalesce(rating_candidate, opponent_rating_candidate) AS rating,
                row_number() OVER (
                  PARTITION BY match_players.uid ORDER BY started_at DESC, match_id DESC
                ) AS recency
         FROM match_players JOIN matches USING (match_id)
         WHERE ${FACED_WHERE}
       )
       SELECT players.uid, pseudonym, display_name, guild, region, level,
              count(*) AS matches,
              count(*) FILTER (WHERE self_won = 1) AS wins,
              count(*) FILTER (WHERE self_won = 0) AS losses,
              min(started_at) AS first_seen,
              max(started_at) AS last_seen,
              max(star_link_level) FILTER (WHERE recency = 1) AS newest_level,
              max(rating) FILTER (WHERE recency = 1) AS newest_rating
       FROM faced JOIN players USING (uid)
       GROUP BY players.uid
       ORDER BY last_seen DESC, pseudonym`,
    )
    .all()
    .map((row) => ({
      pseudonym: row.pseudonym,
      displayName: row.display_name,
      guild: row.guild,
      region: row.region,
      level: row.level,
      firstSeen: row.first_seen ?? '',
      lastSeen: row.last_seen ?? '',
      wins: row.wins,
      losses: row.losses,
      undecided: row.matches - row.wins - row.losses,
      matches: row.matches,
      newest: { starLinkLevel: row.newest_level, rating: row.newest_rating },
      fielded: fielded.get(row.uid) ?? [],
    }));
}

/** How often each player faced has fielded each unit, the most fielded first. */
function fieldedByPlayer({ driver }: StoreContext): Map<SqlInteger, OpponentRecord['fielded']> {
  const fielded = new Map<SqlInteger, OpponentRecord['fielded']>();
  const rows = driver
    .prepare<{ uid: SqlInteger; template_id: number; count: number }>(
      `SELECT uid, coalesce(template_id, 0) AS template_id, count(*) AS count
       FROM match_players
       JOIN matches USING (match_id)
       JOIN match_units USING (match_id, side)
       WHERE ${FACED_WHERE} AND fielded = 1
       GROUP BY 1, 2
       ORDER BY uid, count DESC, 2`,
    )
    .all();
  for (const { uid, template_id: templateId, count } of rows) {
    fielded.getOrInsertComputed(uid, () => []).push({ templateId, count });
  }
  return fielded;
}
