// The match history: pages of matches, newest first, and everything about one match.
import { integer } from '@orvane/base';
import { type MatchStatus, otherTeam, type SelfAttribution, type TeamName } from '@orvane/engine';
import type { MatchDetail, MatchSummary } from '../../types.ts';
import type { StoreContext } from '../context.ts';
import type { SqlInteger, SqliteDriver, SqlValue } from '../driver.ts';
import { resolveEvidencePath } from '../evidence-paths.ts';
import { endReasonOrNull, unnamedEnumValuesOf, unnamedSummaryValues } from '../extras.ts';
import { idOf } from '../ids.ts';
import { attributionOf } from '../ingest/which-copy-wins.ts';
import { REASON_CONFLICTING_IMPORTS } from '../stored-record.ts';
import { readSideDetail, readSides, type SideRows, sideSummary } from './sides.ts';
import { flagOf, listOf } from './values.ts';

export interface MatchListOptions {
  /** At most this many matches. Anything but a positive integer means 50. */
  limit?: number;
  /** Only matches that started before this instant. */
  before?: string | null;
  /**
   * The id of the last match of the page before: this page starts with the next older one. `before` is then only used
   * if that match is no longer stored: it must be the match's start.
   */
  beforeId?: string | SqlInteger | null;
}

/** The columns of `matches` from which a summary and a detail are made. */
export interface MatchRow {
  match_id: SqlInteger;
  mode: string | null;
  map: string | null;
  schema_version: string;
  started_at: string | null;
  battle_started_at: string | null;
  ended_at: string | null;
  closed_at: string | null;
  self_team: TeamName | null;
  self_attribution: SelfAttribution | null;
  winner_team: TeamName | null;
  self_won: number | null;
  surrendered: number | null;
  battle_end_reason: string | null;
  unnamed_enums: string;
  give_up_ack_seen: number | null;
  status: MatchStatus;
  holds: string;
  issues: string;
  warnings: string;
  conflict: number;
  week_of: string | null;
  opponent_rating_candidate: number | null;
  end_transport: string | null;
  evidence_path: string | null;
  imported_at: string;
}

export const MATCH_COLUMNS = `match_id, mode, map, schema_version, started_at, battle_started_at, ended_at, closed_at,
  self_team, self_attribution, winner_team, self_won, surrendered, battle_end_reason, unnamed_enums,
  give_up_ack_seen, status, holds, issues, warnings, conflict, week_of, opponent_rating_candidate, end_transport,
  evidence_path, imported_at`;

export const NEWEST_FIRST = 'ORDER BY started_at DESC, match_id DESC';

const DEFAULT_PAGE = 50;

// ---- The list. ----

/** Matches without a start come last. */
export function listMatches({ driver }: StoreContext, options: MatchListOptions = {}): MatchSummary[] {
  const { before = null, beforeId = null } = options;
  const limit = integer(options.limit, 1, Number.MAX_SAFE_INTEGER) ?? DEFAULT_PAGE;
  let rows: MatchRow[];
  if (beforeId !== null) rows = pageBehind(driver, limit, idOf(beforeId), before);
  else if (before !== null) rows = page(driver, limit, 'started_at < ?', before);
  else rows = page(driver, limit, 'true');
  return rows.map((row) => readSummary(driver, row));
}

function page(driver: SqliteDriver, limit: number, condition: string, ...params: SqlValue[]): MatchRow[] {
  return driver
    .prepare<MatchRow>(`SELECT ${MATCH_COLUMNS} FROM matches WHERE ${condition} ${NEWEST_FIRST} LIMIT ?`)
    .all(...params, limit);
}

function pageBehind(
  driver: SqliteDriver,
  limit: number,
  id: bigint | null,
  before: string | null,
): MatchRow[] {
  const last = driver
    .prepare<{ started_at: string | null }>('SELECT started_at FROM matches WHERE match_id = ?')
    .get(id);
  // The match is gone and its start was not given: nobody knows where this page begins.
  if (!last && before === null) return [];
  const startedAt = last ? last.started_at : before;
  if (startedAt === null) return page(driver, limit, 'started_at IS NULL AND match_id < ?', id);
  // The two conditions are not joined by OR in one query, because SQLite would then sort the whole rest of the history.
  const rows = page(driver, limit, '(started_at, match_id) < (?, ?)', startedAt, id);
  return rows.length < limit ? [...rows, ...page(driver, limit - rows.length, 'started_at IS NULL')] : rows;
}

export function readSummary(driver: SqliteDriver, row: MatchRow): MatchSummary {
  return matchSummary(row, readSides(driver, row.match_id));
}

function matchSummary(row: MatchRow, sides: Record<TeamName, SideRows>): MatchSummary {
  const self = sides[row.self_team ?? 'Ateam'];
  const opponent = sides[otherTeam(self.team)];
  const holds = new Set([...listOf<string>(row.holds), ...listOf<string>(row.issues)]);
  if (row.conflict === 1) holds.add(REASON_CONFLICTING_IMPORTS);
  return {
    matchId: row.match_id.toString(),
    playedAt: row.started_at,
    status: row.status,
    mode: row.mode ?? 'unknown',
    map: row.map ?? 'unknown',
    selfWon: flagOf(row.self_won),
    surrendered: flagOf(row.surrendered),
    ratingDelta: null,
    self: sideSummary(self),
    opponent: sideSummary(opponent),
    opponentRating: row.opponent_rating_candidate,
    holds: [...holds].sort(),
    conflict: row.conflict === 1,
    importedAt: row.imported_at,
    weekOf: row.week_of,
    battleEndReason: endReasonOrNull(row.battle_end_reason),
    unnamedValues: unnamedSummaryValues(unnamedEnumValuesOf(listOf(row.unnamed_enums))),
    selfTeam: row.self_team,
  };
}

// ---- One match. ----

/** Reads in a snapshot, since a thread may ask for a match while the main process writes it again. */
export function getMatch(
  context: Pick<StoreContext, 'driver' | 'dataDir'>,
  matchId: string | SqlInteger,
): MatchDetail | null {
  return context.driver.snapshot(() => readMatch(context, matchId));
}

function readMatch(
  { driver, dataDir }: Pick<StoreContext, 'driver' | 'dataDir'>,
  matchId: string | SqlInteger,
): MatchDetail | null {
  const row = driver
    .prepare<MatchRow>(`SELECT ${MATCH_COLUMNS} FROM matches WHERE match_id = ?`)
    .get(idOf(matchId));
  if (!row) return null;
  const sides = readSides(driver, row.match_id);
  const selfTeam = row.self_team ?? 'Ateam';
  const detail = (team: TeamName) => readSideDetail(driver, row.match_id, sides[team]);
  return {
    ...matchSummary(row, sides),
    sides: { self: detail(selfTeam), opponent: detail(otherTeam(selfTeam)) },
    rotation: { weekOf: row.week_of, entries: rotationEntries(driver, row.week_of) },
    timing: {
      startedAt: row.started_at,
      battleStartedAt: row.battle_started_at,
      endedAt: row.ended_at,
      closedAt: row.closed_at,
    },
    capture: {
      endTransport: row.end_transport,
      evidencePath: row.evidence_path && resolveEvidencePath(dataDir, row.evidence_path),
      schemaVersion: row.schema_version,
      warnings: listOf(row.warnings),
    },
    selfAttribution: attributionOf(row.self_team, row.self_attribution),
    winnerTeam: row.winner_team,
    issues: listOf(row.issues),
    giveUpAckSeen: flagOf(row.give_up_ack_seen),
  };
}

/** The week's rotation-ban list; null when it was not observed. */
function rotationEntries(driver: SqliteDriver, weekOf: string | null): MatchDetail['rotation']['entries'] {
  const week = driver
    .prepare<{ entries: string | null }>('SELECT entries FROM rotation_weeks WHERE week_of = ?')
    .get(weekOf);
  if (!week || week.entries === null) return null;
  return listOf<{ game_id: number; level: number }>(week.entries).map((entry) => ({
    gameId: entry.game_id,
    level: entry.level,
  }));
}
