// The lobby of an evening: the login, the ranked page with its rating and rotation list, and the latest results.
import { Rng } from '../../src/main/fixture/rng.ts';
import type { Value } from './encode.ts';
import { type Account, accountOf, OPPONENTS, playable, selfAccount } from './players.ts';
import { profileRecord } from './records.ts';
import { gameTime, type Stage } from './stage.ts';
import type { PlayedAttempt, PlayedMatch, RotationEntry } from './types.ts';

const LOBBY_PORT = 9301;
export const ARENA_PORT = 9340;
const DAY_MS = 86_400_000;

/** What stays with a player from one evening to the next. */
interface Career {
  rating: number;
  best: number;
  wins: number;
  losses: number;
  /** The latest results, newest first, as the game lists them. */
  history: Value[];
}

export function newCareer(): Career {
  const { rating } = selfAccount();
  return { rating, best: rating, wins: 0, losses: 0, history: [] };
}

/** The evening under way, as its activities see it. */
export interface Evening {
  stage: Stage;
  random: Rng;
  career: Career;
  account: Account;
  /** The lobby connection, until it is lost. */
  lobby: number | null;
  /** An open connection that the next match will use. */
  arena: number | null;
  matches: PlayedMatch[];
  attempts: PlayedAttempt[];
}

/** The lobby connection; the player logs in again when the last one was lost. */
export function lobbyOf(evening: Evening): number {
  evening.lobby ??= logIn(evening);
  return evening.lobby;
}

export function loseLobby(evening: Evening): void {
  if (evening.lobby !== null) evening.stage.close(evening.lobby, 'rst');
  evening.lobby = null;
  evening.stage.wait(25_000);
}

function logIn({ stage, random, account }: Evening): number {
  const lobby = stage.open('lobby', LOBBY_PORT);
  const token = random.int(0, 0x7fffffff).toString(16).padStart(8, '0');
  const wallet = [
    ['Gold', 48_211_900n],
    ['Crystal', 3120n],
    ['Ticket', 14n],
  ];
  const decks = [1, 2].map((slot) => [slot, ['PvpRank', slot, account.favourites.slice(0, 5)]]);
  const seed = Uint8Array.from({ length: 16 }, () => random.int(0, 255));
  stage.ask(lobby, 402, [account.uid, token, 'client', 1, 'en'], 403, [
    'NEC_OK',
    profileRecord(account),
    wallet,
    decks,
    [11, 14, 20],
    seed,
    ['PvpRank', 'RankingRaid'],
    0.125,
  ]);
  // The first heartbeat tells the lobby connection from connections that only read rankings.
  stage.beat(lobby);
  stage.wait(400);
  const mail = [
    901n,
    gameTime(stage.now - 3.6e9),
    'Daily supplies',
    'Thank you for playing.',
    [['Gold', 50_000]],
  ];
  stage.ask(lobby, 340, [0], 341, ['NEC_OK', [mail]]);
  return lobby;
}

/** The player opens the ranked page: the rating with the week's rotation list, and the latest results. */
export function openRankedPage(evening: Evening, withHistory: boolean): RotationEntry[] {
  const { stage, career } = evening;
  const lobby = lobbyOf(evening);
  const rotation = rotationOf(stage.now / 1000);
  stage.ask(lobby, 1672, [12], 1673, [
    'NEC_OK',
    gameTime(stage.now),
    [12, career.rating, career.best, 812, 7],
    career.wins,
    career.losses,
    0,
    evening.account.favourites.slice(0, 4),
    false,
    [rotation.map(({ templateId, level }) => [templateId, level, 0])],
  ]);
  if (withHistory) {
    stage.wait(300);
    stage.ask(lobby, 1680, [12], 1681, ['NEC_OK', career.history]);
  }
  return rotation;
}

/**
 * Results of the day before, for the list of a player about whom nothing is known yet. The rating does not change in
 * them, so it is the same when the evening begins.
 */
export function earlierResults(startMs: number, random: Rng): Value[] {
  return [1, 2, 3].map((place) => {
    const opponent = accountOf(random.int(1, OPPONENTS));
    const played = (startMs - DAY_MS - place * 900_000) * 1000;
    const { rating, favourites } = selfAccount();
    const won = place !== 2;
    return [
      serverId(played, random),
      opponent.uid,
      opponent.name,
      rating,
      rating,
      won,
      gameTime(played),
      favourites.slice(0, 4),
      opponent.favourites.slice(0, 4),
    ];
  });
}

/** Three Champions a week fight weakened; the week begins on Sunday at 19:00 UTC. */
function rotationOf(ms: number): RotationEntry[] {
  const firstWeek = Date.UTC(2026, 0, 4, 19);
  const week = Math.floor((ms - firstWeek) / (7 * DAY_MS));
  const random = new Rng(5000 + week);
  const listed = random.shuffle(playable).slice(0, 3);
  return listed.map(({ id }) => ({ templateId: id, level: random.int(1, 4) }));
}

/** An id like those that the server makes: the start in seconds in the upper half, another number in the lower half. */
export function serverId(microseconds: number, random: Rng): bigint {
  return (BigInt(Math.floor(microseconds / 1e6)) << 32n) + BigInt(random.int(1, 0xffffffff));
}
