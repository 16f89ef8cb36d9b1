// The players that were faced in a week, each as its match showed them.
import type { SqliteDriver } from '../driver.ts';
import type { PastReading } from './kept-past.ts';
import type { WeekReading } from './kept-weeks.ts';
import { NEWEST_FIRST } from './matches.ts';

/** The player of the other side, in matches where the collecting player's own side is known. */
export const FACED_WHERE =
  'match_players.uid IS NOT NULL AND matches.self_team IS NOT NULL AND match_players.side <> matches.self_team';

type Facts = [
  uid: string,
  matchId: string,
  startedAt: string | null,
  selfWon: 0 | 1 | null,
  starLinkLevel: number | null,
  rating: number | null,
];

/** A short list, as there is one for every match. The fielded units come last; 0 stands for one that was not decoded. */
export type FacedPlayer = [...Facts, ...templateIds: number[]];

export const FACED_PLAYERS: WeekReading<FacedPlayer[]> = {
  setting: 'week_faced.',
  revision: 2,
  read: readFacedPlayers,
  write: JSON.stringify,
};

export const PAST_FACED: PastReading = { setting: 'past_faced.', revision: FACED_PLAYERS.revision };

function readFacedPlayers(driver: SqliteDriver, weekOf: string | null): FacedPlayer[] {
  const players: FacedPlayer[] = [];
  driver.visit(
    `SELECT count(visit(uid, id, started_at, self_won, star_link_level, rating, lineup)) FROM (
       SELECT CAST(uid AS TEXT) AS uid, CAST(match_id AS TEXT) AS id, started_at, self_won, star_link_level,
              coalesce(rating_candidate, opponent_rating_candidate) AS rating,
              (SELECT group_concat(coalesce(template_id, 0)) FROM match_units
               WHERE match_id = matches.match_id AND side = match_players.side AND fielded = 1) AS lineup
       FROM matches CROSS JOIN match_players USING (match_id)
       WHERE week_of IS ? AND ${FACED_WHERE} ${NEWEST_FIRST} LIMIT -1
     )`,
    (
      ...[uid, matchId, startedAt, selfWon, starLinkLevel, rating, lineup]: [...Facts, lineup: string | null]
    ) => {
      const templateIds = lineup === null ? [] : lineup.split(',').map(Number);
      players.push([uid, matchId, startedAt, selfWon, starLinkLevel, rating, ...templateIds]);
    },
    weekOf,
  );
  return players;
}
