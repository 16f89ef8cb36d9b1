// Stores a match that has ended. If the match is stored already, the new copy is compared with the stored one.
import {
  dumpsJson,
  EVIDENCE_SLICE_INCOMPLETE,
  type SessionMatch,
  ValueError,
  warningsWithSlice,
} from '@orvane/engine';
import { rememberVerifiedSelfUid } from '../attribution.ts';
import type { StoreContext } from '../context.ts';
import type { SqlRow } from '../driver.ts';
import { StoreError } from '../errors.ts';
import { storedEvidencePath } from '../evidence-paths.ts';
import { extrasPlan } from '../extras.ts';
import { sidesHash, swappedContentHash, visibilityHashes } from '../hashes.ts';
import { textList } from '../json-columns.ts';
import { normalize } from '../make-record.ts';
import { insertOrphan } from '../orphans.ts';
import { type StoredMatchRecord, selfTeamOf } from '../stored-record.ts';
import { conflictStands } from './conflicts.ts';
import { evidenceHashOf } from './evidence-hash.ts';
import { sideUid } from './plan-sides.ts';
import { awaitsSlice, recordSlice, sliceDigest } from './record-slice.ts';
import { type StoredMatch, storedMatch } from './stored-match.ts';
import {
  attributionOf,
  decide,
  type IncomingProvenance,
  type PriorFacts,
  provenanceUpgrade,
  qualityUpgrade,
  requireMatchId,
  sawEndOf,
  verifyFramesOf,
} from './which-copy-wins.ts';
import { type MatchWrite, writeMatch } from './write-match.ts';

/** What was done with an incoming match, and the hash and issues of its own record. */
export interface IngestResult {
  status: 'imported' | 'duplicate' | 'conflict' | 'updated';
  matchId: string;
  contentHash: string | null;
  issues: string[];
}

export function ingest(context: StoreContext, session: SessionMatch): IngestResult {
  const matchId = requireMatchId(session);
  const { decoded, timing } = session;
  const warnings = [...session.warnings];
  const record = recordOf(context, session, matchId, warnings);
  const now = context.now();
  const write: MatchWrite = {
    session,
    record,
    matchId,
    selfTeam: selfTeamOf(record),
    contentHash: record?.content_hash ?? null,
    sidesHash: record && orNullOnValueError(() => sidesHash(decoded, context.identityKey, record)),
    evidenceHash: decoded && evidenceHashOf(decoded),
    warnings,
    now,
    extras: extrasPlan(session, decoded, timing.closedAt ?? timing.endedAt ?? now),
  };
  const status = context.driver.transaction(() => {
    const stored = storedMatch(context, matchId);
    if (stored) return takeCopy(context, write, stored);
    writeMatch(context, write, null);
    return 'imported';
  });
  return {
    status,
    matchId: matchId.toString(),
    contentHash: write.contentHash,
    issues: record?.issues ?? [],
  };
}

/**
 * Makes the record of a match from its document. If that fails, a warning says so and the match is stored without one.
 */
function recordOf(
  { identityKey }: StoreContext,
  { matchId: named, decoded }: SessionMatch,
  matchId: bigint,
  warnings: string[],
): StoredMatchRecord | null {
  if (!decoded) return null;
  let record: StoredMatchRecord;
  try {
    record = normalize(decoded, identityKey);
  } catch (error) {
    if (!(error instanceof ValueError)) throw error;
    warnings.push(`record normalisation failed: ${error.message}`);
    return null;
  }
  if (record.match_id !== matchId.toString()) {
    throw new StoreError(
      `SessionMatch.matchId ${named} does not match the decoded match id ${record.match_id}`,
    );
  }
  return record;
}

/** Decides on a copy of a stored match and records the outcome. */
function takeCopy(
  context: StoreContext,
  write: MatchWrite,
  stored: StoredMatch,
): 'duplicate' | 'conflict' | 'updated' {
  const { session, selfTeam, contentHash, evidenceHash } = write;
  const prior = priorFacts(stored);
  const provenance = incomingProvenance(context, write, prior);
  const decision = decide(prior, session.status, contentHash, evidenceHash, selfTeam, provenance);
  if (decision === 'duplicate') {
    const unplaced = prior.status === 'complete' && prior.selfTeam === null;
    if (unplaced && session.status === 'complete' && provenance.attribution === 'verify') {
      rememberSelf(context, write);
    }
    if (takeSlice(context, write, stored)) return 'updated';
  } else if (decision === 'conflict') {
    recordConflict(context, write, stored);
  } else {
    replace(context, write, stored, prior, provenance);
  }
  return decision;
}

function priorFacts(stored: StoredMatch): PriorFacts {
  return {
    status: stored.status,
    contentHash: stored.content_hash,
    evidenceHash: stored.evidence_hash,
    selfTeam: stored.self_team,
    selfAttribution: attributionOf(stored.self_team, stored.self_attribution),
    frames: stored.frames,
    matchFrames: stored.match_frames,
    hasSlice: stored.evidence_path !== null,
    sidesHash: stored.sides_hash,
    sawEnd: sawEndOf(stored.status, stored.ended_at),
    captureWarnings: textList(stored.issues).includes('capture_warnings'),
    sliceIncomplete: tellsIncompleteSlice(textList(stored.warnings)),
  };
}

function incomingProvenance(
  { identityKey }: StoreContext,
  { session, record, selfTeam, contentHash, extras }: MatchWrite,
  prior: PriorFacts,
): IncomingProvenance {
  const { decoded, status, timing, counts, evidence, warnings } = session;
  const missedSomething = status !== 'complete' || selfTeam === null;
  const differs = prior.contentHash !== null && prior.contentHash !== contentHash;
  const end = { self: sawEndOf(status, timing.endedAt), other: prior.sawEnd };
  return {
    attribution: attributionOf(selfTeam, extras.selfAttribution),
    frames: counts.frames,
    matchFrames: counts.matchFrames,
    verifyFrames: verifyFramesOf(decoded),
    sliceIncomplete: tellsIncompleteSlice(warnings),
    captureWarnings: record?.issues.includes('capture_warnings') ?? true,
    hasSlice: evidence.path !== null,
    swappedContentHash: record && swappedContentHash(record),
    visibilityHashes:
      record && missedSomething && differs
        ? orNullOnValueError(() => visibilityHashes(decoded, identityKey, end, record))
        : null,
  };
}

function tellsIncompleteSlice(warnings: readonly string[]): boolean {
  return warnings.some((warning) => warning.startsWith(EVIDENCE_SLICE_INCOMPLETE));
}

/** Gives a stored match whose slice is missing the slice of an equal copy. */
function takeSlice(context: StoreContext, write: MatchWrite, stored: StoredMatch): boolean {
  const { session, matchId, contentHash, now } = write;
  const { evidence, status, warnings } = session;
  const tellsTheSame = status === stored.status && contentHash === stored.content_hash;
  const holdsNoLess = !tellsIncompleteSlice(warnings) || tellsIncompleteSlice(textList(stored.warnings));
  if (evidence.path === null || !tellsTheSame || !holdsNoLess || !awaitsSlice(context, matchId)) return false;

  const { driver } = context;
  const path = storedEvidencePath(evidence.path);
  driver
    .prepare('DELETE FROM evidence_files WHERE match_id = ? AND path = ?')
    .run(matchId, stored.evidence_path);
  driver
    .prepare('UPDATE matches SET evidence_path = ?, warnings = ?, updated_at = ? WHERE match_id = ?')
    .run(path, JSON.stringify(warningsWithSlice(textList(stored.warnings))), now, matchId);
  leaveFightUnread(context, matchId);
  recordSlice(context, matchId, path, evidence, now);
  return true;
}

/** The copy is not stored, but its verify request proves a uid of the collecting player. */
function rememberSelf(context: StoreContext, { session: { decoded }, selfTeam }: MatchWrite): void {
  const uid = decoded && selfTeam && sideUid(decoded, selfTeam);
  if (uid) rememberVerifiedSelfUid(context, uid);
}

function recordConflict(context: StoreContext, write: MatchWrite, stored: StoredMatch): void {
  const { session, matchId, contentHash, now } = write;
  // A known conflict is recorded again if the match's conflict flag was cleared in the meantime.
  if (stored.conflict === 1 && conflictRecorded(context, write, stored)) return;
  context.driver
    .prepare('UPDATE matches SET conflict = 1, updated_at = ? WHERE match_id = ?')
    .run(now, matchId);
  insertOrphan(context, {
    kind: 'conflict',
    match_id: matchId,
    reason: 'content-hash-conflict',
    observed_at: now,
    content_hash: contentHash,
    payload: dumpsJson({
      stored: { status: stored.status, content_hash: stored.content_hash },
      incoming: session,
    }),
  });
  if (session.evidence.path !== null) recordConflictSlice(context, write, session.evidence.path);
}

/**
 * Whether this conflict is recorded already: the same copy against the same stored match. Damaged payloads are skipped.
 */
function conflictRecorded(
  { driver }: StoreContext,
  { session, matchId, contentHash }: MatchWrite,
  stored: StoredMatch,
): boolean {
  const same = driver
    .prepare(
      `SELECT 1 FROM orphans
       WHERE match_id = ? AND kind = 'conflict' AND content_hash = ?
         AND CASE WHEN json_valid(payload) THEN
           json_extract(payload, '$.stored.content_hash') IS ?
           AND json_extract(payload, '$.incoming.status') = ?
         END`,
    )
    .get(matchId, contentHash, stored.content_hash, session.status);
  return same !== undefined;
}

/**
 * Records the slice of the refused copy as well: a slice file that no row names would be deleted. Unlike `recordSlice`,
 * leaves a row that is there already, since a refused copy changes nothing that is stored of a slice.
 */
function recordConflictSlice(
  { driver, dataDir }: StoreContext,
  { session: { evidence }, matchId, now }: MatchWrite,
  slicePath: string,
): void {
  const path = storedEvidencePath(slicePath);
  driver
    .prepare(
      `INSERT OR IGNORE INTO evidence_files (match_id, path, bytes, packets, sha256, recorded_at)
       VALUES (?, ?, ?, ?, ?, ?)`,
    )
    .run(matchId, path, evidence.bytes, evidence.packets, sliceDigest(dataDir, path), now);
}

function replace(
  context: StoreContext,
  write: MatchWrite,
  stored: StoredMatch,
  prior: PriorFacts,
  provenance: IncomingProvenance,
): void {
  const { session, record, matchId, contentHash, now } = write;
  if (stored.content_hash !== null && stored.content_hash !== contentHash) {
    insertOrphan(context, {
      kind: 'superseded',
      match_id: matchId,
      reason: `superseded-by-${session.status}`,
      observed_at: now,
      content_hash: stored.content_hash,
      payload: dumpsJson({ stored: wholeRow(context, matchId) }),
    });
  }
  // `decide` only says that the copy wins. This finds out why.
  const upgrade = provenanceUpgrade(prior, session.status, contentHash, provenance);
  const isBetter = upgrade !== null || qualityUpgrade(prior, session.status, contentHash, provenance);
  if (record && isBetter) {
    // Both copies show the same match, so the issues of both are kept. Any issue keeps a match out of the statistics.
    const before = textList(stored.issues);
    const seenFromHere = upgrade === 'perspective-swap' ? before.map(swapSide) : before;
    writeMatch(context, write, stored, [...new Set([...seenFromHere, ...record.issues])].sort());
  } else {
    writeMatch(context, write, stored);
  }
  // The stored copy had the player on the wrong side, so copies with the right side were recorded as conflicts.
  if (upgrade === 'perspective-swap' && !conflictStands(context, matchId, contentHash)) {
    context.driver.prepare('UPDATE matches SET conflict = 0 WHERE match_id = ?').run(matchId);
  }
  leaveFightUnread(context, matchId);
}

/** Has the fight read again, since it was read from another slice: now, or when Orvane starts next. */
function leaveFightUnread({ driver }: StoreContext, matchId: bigint): void {
  driver.prepare('UPDATE match_fight_state SET checked_revision = NULL WHERE match_id = ?').run(matchId);
}

function wholeRow({ driver }: StoreContext, matchId: bigint): SqlRow | undefined {
  return driver.prepare('SELECT * FROM matches WHERE match_id = ?').get(matchId);
}

/** Turns "self_" into "opponent_" at the start of an issue, and the other way round. */
function swapSide(issue: string): string {
  if (issue.startsWith('self_')) return issue.replace('self_', 'opponent_');
  return issue.replace(/^opponent_/, 'self_');
}

function orNullOnValueError<Result>(compute: () => Result): Result | null {
  try {
    return compute();
  } catch (error) {
    // A side that cannot be read has no hash. The match is stored without it.
    if (error instanceof ValueError) return null;
    throw error;
  }
}
