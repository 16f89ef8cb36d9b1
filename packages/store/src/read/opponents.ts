// The players that the collecting player has faced, each with the record of their matches.
import type { OpponentHistory, OpponentRecord } from '../../types.ts';
import type { StoreContext } from '../context.ts';
import type { SqlInteger, SqliteDriver } from '../driver.ts';
import { FACED_WHERE, type FacedSum, readFaced } from './faced-players.ts';
import { MATCH_COLUMNS, type MatchRow, NEWEST_FIRST, readSummary } from './matches.ts';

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

/** Every player faced, the last one first. Each step reads a week of matches, or sums up some players. */
export function* readOpponents({ driver }: StoreContext): Generator<void, OpponentRecord[]> {
  const faced = yield* readFaced(driver);
  const records: OpponentRecord[] = [];
  for (let last: string | null = '0'; last !== null; ) {
    last = visitPlayers(driver, last, (uid, names) => {
      const sum = faced.get(uid);
      if (sum) records.push(recordOf(names, sum));
    });
    yield;
  }
  return records.sort((a, b) => compare(b.lastSeen, a.lastSeen) || compare(a.pseudonym, b.pseudonym));
}

type PlayerNames = Pick<OpponentRecord, 'pseudonym' | 'displayName' | 'guild' | 'region' | 'level'>;

/** Tells who some of the players are, and answers the last of them; null when there are no more. */
function visitPlayers(
  driver: SqliteDriver,
  after: string,
  visit: (uid: string, names: PlayerNames) => void,
): string | null {
  let count = 0;
  let last = after;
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
      count++;
      last = uid;
      visit(uid, { pseudonym, displayName, guild, region, level });
    },
    after,
  );
  return count < PLAYERS_AT_ONCE ? null : last;
}

function recordOf(names: PlayerNames, sum: FacedSum): OpponentRecord {
  const { newest, firstSeen, wins, losses, undecided, fielded } = sum;
  return {
    ...names,
    firstSeen: firstSeen ?? '',
    lastSeen: newest.startedAt ?? '',
    wins,
    losses,
    undecided,
    matches: wins + losses + undecided,
    newest: { starLinkLevel: newest.starLinkLevel, rating: newest.rating },
    fielded: fielded.sort((a, b) => b.count - a.count || a.templateId - b.templateId),
  };
}

function compare(a: string, b: string): number {
  return a < b ? -1 : a > b ? 1 : 0;
}
