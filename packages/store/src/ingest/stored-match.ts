// Reads what is stored of a match when another copy of it arrives, and deletes the rows that a better copy replaces.
import { EVIDENCE_SLICE_INCOMPLETE, type MatchStatus, type TeamName } from '@orvane/engine';
import type { BreakSkill } from '../../types.ts';
import type { StoreContext } from '../context.ts';
import type { SqlInteger, SqliteDriver } from '../driver.ts';
import { idOf } from '../ids.ts';
import { textList } from '../json-columns.ts';
import { HISTORY_SOURCE_SESSION } from '../rank-history.ts';
import { ROTATION_EVIDENCE_SOURCE } from '../weeks.ts';

/** The columns of a stored match that are needed to compare it with another copy, or to replace it. */
export interface StoredMatch {
  status: MatchStatus;
  content_hash: string | null;
  sides_hash: string | null;
  evidence_hash: string | null;
  conflict: number;
  self_team: TeamName | null;
  self_attribution: string | null;
  frames: number;
  match_frames: number | null;
  issues: string;
  warnings: string;
  evidence_path: string | null;
  ended_at: string | null;
  week_of: string | null;
}

export function storedMatch({ driver }: StoreContext, matchId: bigint): StoredMatch | null {
  const row = driver
    .prepare<StoredMatch>(
      `SELECT status, content_hash, sides_hash, evidence_hash, conflict, self_team,
         self_attribution, frames, match_frames, issues, warnings, evidence_path, ended_at, week_of
       FROM matches WHERE match_id = ?`,
    )
    .get(matchId);
  return row ?? null;
}

/** Values of the deleted rows that are needed when the match is written again. */
interface ReplacedParts {
  selfUid: bigint | null;
  /** Kept because they may have been read from the slice later, and the new copy may lack them. */
  breakSkills: Record<TeamName, BreakSkill | null>;
}

/** Deletes the rows that are about to be written again. `slicePath` is the slice that the match will name then. */
export function clearForReplace(
  { driver }: StoreContext,
  matchId: bigint,
  stored: StoredMatch,
  slicePath: string | null,
): ReplacedParts {
  const replaced = readReplacedParts(driver, matchId, stored.self_team);
  // Deleting a unit deletes its gear and potentials too.
  for (const table of ['match_players', 'match_units', 'draft_events']) {
    driver.prepare(`DELETE FROM ${table} WHERE match_id = ?`).run(matchId);
  }
  if (slicePath !== stored.evidence_path) {
    driver
      .prepare('DELETE FROM evidence_files WHERE match_id = ? AND path = ?')
      .run(matchId, stored.evidence_path);
  }
  driver
    .prepare(
      `DELETE FROM history_entries WHERE captured_match_id = ? AND source = '${HISTORY_SOURCE_SESSION}'`,
    )
    .run(matchId);
  // The table has an index by week, but none by match. A match without a known start has no week, while its rows are of
  // the week in which it was stored: then all rows are searched.
  const isOfWeek = stored.week_of === null ? '?1 IS NULL' : 'week_of = ?1';
  driver
    .prepare(
      `DELETE FROM rotation_observations
       WHERE ${isOfWeek} AND match_id = ?2 AND source = '${ROTATION_EVIDENCE_SOURCE}'`,
    )
    .run(stored.week_of, matchId);
  driver.prepare('DELETE FROM rating_observations WHERE match_id = ? AND ingest_copy = 1').run(matchId);
  return replaced;
}

function readReplacedParts(driver: SqliteDriver, matchId: bigint, selfTeam: TeamName | null): ReplacedParts {
  const players = driver
    .prepare<{
      side: TeamName;
      uid: SqlInteger | null;
      break_skill_id: number | null;
      break_skill_level: number | null;
    }>('SELECT side, uid, break_skill_id, break_skill_level FROM match_players WHERE match_id = ?')
    .all(matchId);
  const breakSkillOf = (team: TeamName) => {
    const player = players.find(({ side }) => side === team);
    if (player?.break_skill_id == null || player.break_skill_level === null) return null;
    return { skillId: player.break_skill_id, level: player.break_skill_level };
  };
  return {
    selfUid: idOf(players.find(({ side }) => side === selfTeam)?.uid),
    breakSkills: { Ateam: breakSkillOf('Ateam'), Bteam: breakSkillOf('Bteam') },
  };
}

/** The stored slice, which stays if the new copy of the match has none, and the warning that the match gets then. */
export function keptSlice(
  stored: StoredMatch,
  incomingStatus: MatchStatus,
): { path: string; warning: string | null } | null {
  if (stored.evidence_path === null) return null;
  return { path: stored.evidence_path, warning: keptSliceWarning(stored, incomingStatus) };
}

function keptSliceWarning({ status, warnings }: StoredMatch, incomingStatus: MatchStatus): string | null {
  const lacksPackets = textList(warnings).find((text) => text.startsWith(EVIDENCE_SLICE_INCOMPLETE));
  if (lacksPackets !== undefined) return lacksPackets;
  // The slice of a complete match holds the whole fight, so nothing is missing from it.
  if (status === 'complete') return null;
  return `${EVIDENCE_SLICE_INCOMPLETE}: the slice kept is the stored ${status} observation's; this ${incomingStatus} one's was not written`;
}
