// Writes a match with its sides, units and ratings, as a new match or in place of the stored one. Nothing reads some of
// the columns yet, but once a match's slice is deleted, they could not be filled any more.
import { type DecodedMatch, dumpsJson, type SessionMatch, type TeamName } from '@orvane/engine';
import type { StoreContext } from '../context.ts';
import { integerOf, textOf } from '../document-values.ts';
import { storedEvidencePath } from '../evidence-paths.ts';
import type { ExtrasPlan } from '../extras.ts';
import { type Columns, insertRow } from '../insert-row.ts';
import { instant } from '../instants.ts';
import { HISTORY_SOURCE_SESSION, insertHistoryEntries, moveHistoryEntries } from '../rank-history.ts';
import type { StoredMatchRecord } from '../stored-record.ts';
import { containingWeek, ensureWeek } from '../weeks.ts';
import { sidePlans } from './plan-sides.ts';
import { recordSlice } from './record-slice.ts';
import { clearForReplace, keptSlice, type StoredMatch } from './stored-match.ts';
import { attributionOf } from './which-copy-wins.ts';
import { writeDraftEvents, writeRatingEvidence, writeRotationEvidence } from './write-observations.ts';
import { flag, writeSide } from './write-sides.ts';

export interface MatchWrite {
  session: SessionMatch;
  /**
   * When this is null, the stored issues default to an empty list and the map name is taken from
   * the decoded document instead.
   */
  record: StoredMatchRecord | null;
  matchId: bigint;
  /** The collecting player's team; null when the player could not be placed. */
  selfTeam: TeamName | null;
  contentHash: string | null;
  sidesHash: string | null;
  evidenceHash: string | null;
  warnings: readonly string[];
  /**
   * Becomes `updated_at`, and `imported_at` for a new match. It also stands in for a missing start
   * time where a time is needed.
   */
  now: string;
  extras: ExtrasPlan;
}

/** Runs inside the caller's transaction. `issues` is given when the issues of the stored copy are kept as well. */
export function writeMatch(
  context: StoreContext,
  write: MatchWrite,
  stored: StoredMatch | null,
  issues: readonly string[] = write.record?.issues ?? [],
): void {
  const { session, record, matchId, selfTeam, now, extras } = write;
  const { decoded, timing, evidence } = session;
  // A copy, because both planning the sides and keeping an old slice can add to it, and the
  // caller's list must stay as it is. It is serialized into the columns only after both have run.
  const warnings = [...write.warnings];
  const sides = decoded ? sidePlans(decoded, selfTeam, extras, context.unitName, warnings) : [];
  // Stays null when no side belongs to `selfTeam` or that side has no uid. Ratings and rank
  // history are then written without a uid.
  const selfUid = sides.find(({ team }) => team === selfTeam)?.uid ?? null;
  const weekOf = containingWeek(timing.startedAt);
  if (weekOf !== null) ensureWeek(context, weekOf);
  const ownSlice = evidence.path === null ? null : storedEvidencePath(evidence.path);
  // An earlier slice is considered only when a stored match is replaced by a copy that brings no
  // slice of its own. An incoming slice takes precedence.
  const kept = stored && ownSlice === null ? keptSlice(stored, session.status) : null;
  if (kept?.warning) warnings.push(kept.warning);
  const slicePath = kept?.path ?? ownSlice;

  // Has to run before the new rows are written. It also hands back what is needed further down
  // from the replaced copy: its Break Skills by team and the uid it had for the player. For a new
  // match the result is null.
  const replaced = stored && clearForReplace(context, matchId, stored, slicePath);
  const columns = {
    ...documentColumns(decoded, record, selfTeam),
    ...sessionColumns(session),
    ...extrasColumns(extras, selfTeam),
    holds: JSON.stringify(session.holds),
    issues: JSON.stringify(issues),
    warnings: JSON.stringify(warnings),
    content_hash: write.contentHash,
    sides_hash: write.sidesHash,
    evidence_hash: write.evidenceHash,
    week_of: weekOf,
    evidence_path: slicePath,
    updated_at: now,
  };
  if (stored) updateMatch(context, matchId, columns);
  else insertRow(context.driver, 'matches', { match_id: matchId, imported_at: now, ...columns });

  for (const side of sides) {
    // The incoming copy's Break Skill comes first, then the one the replaced copy had for the same
    // team. Without this fallback, a replacement that did not find the skill would lose it.
    const breakSkill = side.breakSkill ?? replaced?.breakSkills[side.team] ?? null;
    // The time of the match, not of the import, decides whether its player details count as the
    // latest. Only a match without a start time is treated as seen now.
    writeSide(context, matchId, { ...side, breakSkill }, timing.startedAt ?? now);
  }
  if (decoded) {
    writeDraftEvents(context, decoded, matchId);
    // Without a start time the lists are still stored under `now`, but they do not fill the week,
    // since the traffic window cannot be placed.
    writeRotationEvidence(context, decoded, matchId, timing.startedAt ?? now, timing);
    // Gets the start time without the fallback, so a rating from a match with no known start keeps
    // a null `observed_at` instead of the import time.
    writeRatingEvidence(context, decoded, matchId, timing.startedAt, selfUid);
  }
  writeRankHistory(context, write, selfUid, replaced?.selfUid ?? null);
  // Only a slice that came with this copy is recorded here. A kept one is just carried on through
  // `evidence_path`.
  if (ownSlice !== null) recordSlice(context, matchId, ownSlice, evidence, now);
}

function writeRankHistory(
  context: StoreContext,
  { matchId, extras: { rankHistory } }: MatchWrite,
  selfUid: bigint | null,
  earlierUid: bigint | null,
): void {
  // The stored copy had taken another player for the collecting one, who now gets the rank history.
  if (earlierUid !== null && selfUid !== null && earlierUid !== selfUid) {
    // Runs before the insert below. With an earlier uid of 5 and a new one of 7, the entries go
    // from 5 to 7, and this copy's entries are then inserted under 7. If either uid is null or
    // both are equal, nothing is moved.
    moveHistoryEntries(context, {
      from: earlierUid,
      to: selfUid,
      capturedMatchId: matchId,
      raws: rankHistory.map(({ raw }) => dumpsJson(raw)),
    });
  }
  insertHistoryEntries(
    context,
    rankHistory.map((entry) => ({
      ...entry,
      uid: selfUid,
      source: HISTORY_SOURCE_SESSION,
      capturedMatchId: matchId,
    })),
  );
}

/**
 * Without a decoded document, only the map from the record and `selfTeam` can be filled; the other
 * columns become null, which keeps "unknown" apart from "lost" in `self_won`.
 */
function documentColumns(
  decoded: DecodedMatch | null,
  record: StoredMatchRecord | null,
  selfTeam: TeamName | null,
): Columns {
  const match = decoded?.match;
  return {
    mode: match?.battle_type ?? null,
    // The record has the map's name without unprintable characters.
    map: record?.map ?? textOf(match?.map),
    self_team: selfTeam,
    winner_team: match?.winner_team ?? null,
    self_won: flag(match?.self_won ?? null),
    opponent_rating_candidate: integerOf(decoded?.opponent_rating_candidate?.value),
    end_attribution: decoded?.capture.battle_end_attribution ?? null,
  };
}

function sessionColumns({
  decoded,
  status,
  schemaVersion,
  timing,
  connections: { battle, lobby, endTransport },
  counts,
}: SessionMatch): Columns {
  return {
    schema_version: schemaVersion,
    started_at: timing.startedAt,
    battle_started_at: timing.battleStartedAt,
    ended_at: timing.endedAt,
    closed_at: timing.closedAt,
    queue_seconds: secondsBetween(timing.startedAt, timing.battleStartedAt),
    battle_seconds: secondsBetween(timing.battleStartedAt, timing.endedAt),
    status,
    // For a match without a document, only the session knows.
    end_transport: decoded?.capture.battle_end_transport ?? endTransport,
    battle_client_port: battle.clientPort,
    battle_server_port: battle.serverPort,
    battle_ip_version: battle.ipVersion,
    lobby_client_port: lobby?.clientPort ?? null,
    lobby_server_port: lobby?.serverPort ?? null,
    frames: counts.frames,
    match_frames: counts.matchFrames,
    unknown_packet_ids: counts.unknownPacketIds,
  };
}

/**
 * `self_attribution` depends on the team as well: an unplaced match gets null whatever the extras
 * say, and a placed one without a stated rule counts as 'verify'.
 */
function extrasColumns(extras: ExtrasPlan, selfTeam: TeamName | null): Columns {
  return {
    self_attribution: attributionOf(selfTeam, extras.selfAttribution),
    surrendered: flag(extras.surrendered),
    battle_end_reason: extras.battleEndReason,
    battle_type_value: extras.enumValues.battleType,
    winner_value: extras.enumValues.winner,
    battle_end_reason_value: extras.enumValues.battleEndReason,
    unnamed_enums: JSON.stringify(extras.unnamedEnumValues),
    give_up_ack_seen: flag(extras.giveUpAckSeen),
    // Null means that the new slice has not been searched for Break Skills yet.
    break_skill_backfill: null,
  };
}

/**
 * Gives fractions of a second: instants 1500 ms apart become 1.5. A missing or unreadable end
 * point gives null rather than 0, and an end before the start gives a negative number.
 */
function secondsBetween(from: string | null, to: string | null): number | null {
  const start = instant(from);
  const end = instant(to);
  return start === null || end === null ? null : (end - start) / 1000;
}

/** Leaves `imported_at` and `conflict` as they were. */
function updateMatch({ driver }: StoreContext, matchId: bigint, columns: Columns): void {
  // Keys and values of one object come in the same order, so the nth placeholder gets the nth
  // value, and `matchId` fills the last one, in the WHERE clause. The names go into the SQL text
  // itself, so they must be column names set in code.
  const assignments = Object.keys(columns).map((name) => `${name} = ?`);
  driver
    .prepare(`UPDATE matches SET ${assignments.join(', ')} WHERE match_id = ?`)
    .run(...Object.values(columns), matchId);
}
