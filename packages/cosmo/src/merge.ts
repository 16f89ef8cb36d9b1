// Joins the two halves of an attempt: one copy that saw no end, and one that saw nothing but the end.
import { sha256Hex } from '@orvane/base';
import type { HeldFrame, PveChecks } from '@orvane/engine';
import { type AttemptRow, framesHash } from './attempt-row.ts';
import { warningsOf } from './decide.ts';

interface Half {
  row: AttemptRow;
  frames: readonly HeldFrame[];
}

/**
 * The row of the whole attempt, with the frames of both halves; with none when those of the stored half were deleted.
 * Its revision is 0, so that `rederive` derives it again from the joined frames.
 */
export function joinHalves(stored: Half, incoming: Half): Half {
  const [start, end] = stored.row.status === 'unfinished' ? [stored, incoming] : [incoming, stored];
  const [first, last] = [start.row, end.row];
  const pruned = stored.row.frames_pruned_at !== null;
  const frames = pruned
    ? []
    : [...start.frames, ...end.frames].map((frame, ordinal) => ({ ...frame, ordinal }));
  // The half with the end did not know the turn limit.
  const pastLimit =
    last.outcome === 'ended' &&
    last.turns !== null &&
    first.turn_limit !== null &&
    last.turns > first.turn_limit;
  const row: AttemptRow = {
    ...first,
    status: 'complete',
    outcome: pastLimit ? 'turn-limit' : last.outcome,
    battle_type: first.battle_type ?? last.battle_type,
    raid_group: first.raid_group ?? last.raid_group,
    battle_id: first.battle_id ?? last.battle_id,
    step: first.step ?? last.step,
    end_reason_raw: last.end_reason_raw,
    cleared: last.cleared,
    winner_raw: last.winner_raw,
    turns: last.turns,
    boss_turns: last.boss_turns,
    damage_share_bp: last.damage_share_bp,
    score: last.score,
    ended_at: last.ended_at,
    gave_up: first.gave_up || last.gave_up,
    retreat_turn: last.retreat_turn ?? first.retreat_turn,
    other_ids: addCounts(first.other_ids, last.other_ids),
    checks: joinChecks(first.checks, last.checks),
    // "merged-checks" goes once the checks are derived from the joined frames; "joined" stays.
    warnings: JSON.stringify([
      ...new Set([...warningsOf(first), ...warningsOf(last), 'joined', 'merged-checks']),
    ]),
    content_hash: hashOfBoth(first.content_hash, last.content_hash),
    frames: pruned ? first.frames + last.frames : frames.length,
    frames_hash: pruned ? hashOfBoth(first.frames_hash, last.frames_hash) : framesHash(frames),
    undecodable_frames: first.undecodable_frames + last.undecodable_frames,
    unknown_ids: first.unknown_ids + last.unknown_ids,
    unnamed_enums: first.unnamed_enums + last.unnamed_enums,
    truncated: first.truncated || last.truncated,
    conflict: first.conflict || last.conflict,
    frames_pruned_at: stored.row.frames_pruned_at,
    derived_revision: 0,
    imported_at: stored.row.imported_at,
    updated_at: incoming.row.updated_at,
  };
  return { row, frames };
}

/**
 * A hash that neither half has alone. The two are sorted as in every joined attempt that is stored already, so that the
 * same halves always have the same hash.
 */
function hashOfBoth(a: string, b: string): string {
  return sha256Hex([a, b].sort().join('|'));
}

function addCounts(a: string, b: string): string {
  const counts: Record<string, number> = JSON.parse(a);
  for (const [packetId, count] of Object.entries<number>(JSON.parse(b))) {
    counts[packetId] = (counts[packetId] ?? 0) + count;
  }
  return JSON.stringify(counts);
}

/** Checks that need the whole fight. They stay open, because the part between the two halves is missing. */
export const UNTOLD_CHECKS = { 'C8-turns': null, 'C8-hp': null, 'C8-share': null };

function joinChecks(first: string, last: string): string {
  const { C1, C2 }: PveChecks = JSON.parse(first);
  const ofEnd: PveChecks = JSON.parse(last);
  return JSON.stringify({ ...ofEnd, C1, C2, ...UNTOLD_CHECKS });
}
