// Takes in a closed match: a new one is stored, another copy of a stored one is weighed against it.
import { PID_VERIFY_REQ } from '@orvane/capture';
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
import { sidesHash, swappedContentHash, visibilityHashes } from '../hashes.ts';
import { textList } from '../json-columns.ts';
import { normalize } from '../make-record.ts';
import { insertOrphan } from '../orphans.ts';
import type { StoredMatchRecord } from '../stored-record.ts';
import { conflictStands } from './conflicts.ts';
import { evidenceHashOf } from './evidence-hash.ts';
import { sideUid } from './plan-sides.ts';
import { awaitsSlice, recordSlice, sliceDigest } from './record-slice.ts';
import { type StoredMatch, storedMatch } from './stored-match.ts';
import {
  attributionOf,
  decide,
  type IncomingProvenance,
  type IngestDecision,
  type PriorFacts,
  provenanceUpgrade,
  qualityUpgrade,
  requireMatchId,
  sawEndOf,
} from './which-copy-wins.ts';
import { type MatchWrite, selfTeamOf, writeMatch } from './write-match.ts';

/** What became of an incoming copy, and what it was like itself. */
export interface IngestResult {
  status: 'imported' | 'duplicate' | 'conflict' | 'updated';
  matchId: string;
  contentHash: string | null;
  issues: string[];
}

export function ingest(context: StoreContext, session: SessionMatch): IngestResult {
  const matchId = requireMatchId(session);
  const { decoded } = session;
  const warnings = [...session.warnings];
  const record = recordOf(context, session, matchId, warnings);
  const now = context.now();
  const write: MatchWrite = {
    session,
    record,
    matchId,
    sidesHash: record && orNullOnValueError(() => sidesHash(decoded, context.identityKey, record)),
    evidenceHash: decoded && evidenceHashOf(decoded),
    warnings,
    now,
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
    contentHash: record?.content_hash ?? null,
    issues: record?.issues ?? [],
  };
}

/** The record of a match's document. One that cannot be made is told by a warning: the match is kept all the same. */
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
  // A copy without a record tells nothing that could be compared.
  const decision = write.record ? weigh(context, write, write.record, stored) : 'duplicate';
  return decision === 'duplicate' && takeSlice(context, write, stored) ? 'updated' : decision;
}

function weigh(
  context: StoreContext,
  write: MatchWrite,
  record: StoredMatchRecord,
  stored: StoredMatch,
): IngestDecision {
  const prior = priorFacts(stored);
  const incoming = incomingProvenance(context, write, record, prior);
  const decision = decide(prior, incoming);
  if (decision === 'conflict') recordConflict(context, write, stored, incoming.contentHash);
  else if (decision === 'updated') replace(context, write, stored, prior, incoming);
  else rememberSelf(context, write.session, prior, incoming);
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

/** A copy that has a record has the document that it was made from. */
function incomingProvenance(
  { identityKey }: StoreContext,
  { session, evidenceHash }: MatchWrite,
  record: StoredMatchRecord,
  prior: PriorFacts,
): IncomingProvenance {
  const { decoded, status, timing, counts, evidence, warnings, extras } = session;
  const selfTeam = selfTeamOf(record);
  const missedSomething = status !== 'complete' || selfTeam === null;
  const differs = prior.contentHash !== null && prior.contentHash !== record.content_hash;
  const end = { self: sawEndOf(status, timing.endedAt) ?? true, other: prior.sawEnd };
  return {
    status,
    contentHash: record.content_hash,
    evidenceHash: evidenceHash!,
    selfTeam,
    attribution: attributionOf(selfTeam, extras.selfAttribution),
    frames: counts.frames,
    matchFrames: counts.matchFrames,
    verifyFrames: decoded!.capture.packet_counts.get(`${PID_VERIFY_REQ}`) ?? 0,
    sliceIncomplete: tellsIncompleteSlice(warnings),
    captureWarnings: record.issues.includes('capture_warnings'),
    hasSlice: evidence.path !== null,
    swappedContentHash: swappedContentHash(record),
    visibilityHashes:
      missedSomething && differs
        ? orNullOnValueError(() => visibilityHashes(decoded, identityKey, end, record))
        : null,
  };
}

function tellsIncompleteSlice(warnings: readonly string[]): boolean {
  return warnings.some((warning) => warning.startsWith(EVIDENCE_SLICE_INCOMPLETE));
}

/** A match that still waits for its slice takes that of a copy that tells the same. */
function takeSlice(context: StoreContext, write: MatchWrite, stored: StoredMatch): boolean {
  const { session, record, matchId, now } = write;
  const { evidence, status, warnings } = session;
  const tellsTheSame = status === stored.status && (record?.content_hash ?? null) === stored.content_hash;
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
  recordSlice(context, matchId, path, evidence, now, undefined);
  return true;
}

/** A copy that stays out can still show whose the unplaced match is. */
function rememberSelf(
  context: StoreContext,
  { decoded }: SessionMatch,
  prior: PriorFacts,
  { status, selfTeam, attribution }: IncomingProvenance,
): void {
  const isUnplaced = prior.status === 'complete' && prior.selfTeam === null;
  if (!isUnplaced || status !== 'complete' || attribution !== 'verify') return;
  const uid = sideUid(decoded!, selfTeam!);
  if (uid) rememberVerifiedSelfUid(context, uid);
}

function recordConflict(
  context: StoreContext,
  write: MatchWrite,
  stored: StoredMatch,
  contentHash: string,
): void {
  const { session, matchId, now } = write;
  if (stored.conflict === 1 && conflictRecorded(context, write, stored, contentHash)) return;
  context.driver
    .prepare('UPDATE matches SET conflict = 1, updated_at = ? WHERE match_id = ?')
    .run(now, matchId);
  insertOrphan(context, {
    kind: 'conflict',
    matchId,
    reason: 'content-hash-conflict',
    observedAt: now,
    contentHash,
    payload: dumpsJson({
      stored: { status: stored.status, content_hash: stored.content_hash },
      incoming: session,
    }),
  });
  if (session.evidence.path !== null) recordConflictSlice(context, write, session.evidence.path);
}

/** Whether the very same copy has contradicted the very same stored one before. */
function conflictRecorded(
  { driver }: StoreContext,
  { session, matchId }: MatchWrite,
  stored: StoredMatch,
  contentHash: string,
): boolean {
  const same = driver
    .prepare(
      `SELECT 1 FROM orphans
       WHERE match_id = ? AND kind = 'conflict' AND content_hash = ?
         AND json_extract(payload, '$.stored.content_hash') IS ?
         AND json_extract(payload, '$.incoming.status') = ?`,
    )
    .get(matchId, contentHash, stored.content_hash, session.status);
  return same !== undefined;
}

/** Names the slice beside the stored one, which keeps the file from being swept away. */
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
  incoming: IncomingProvenance,
): void {
  const { record, matchId, now } = write;
  const { status, contentHash } = incoming;
  if (stored.content_hash !== null && stored.content_hash !== contentHash) {
    insertOrphan(context, {
      kind: 'superseded',
      matchId,
      reason: `superseded-by-${status}`,
      observedAt: now,
      contentHash: stored.content_hash,
      payload: dumpsJson({ stored: wholeRow(context, matchId) }),
    });
  }
  const upgrade = provenanceUpgrade(prior, incoming);
  if (upgrade || qualityUpgrade(prior, incoming)) {
    const before = textList(stored.issues);
    const seenFromHere = upgrade === 'perspective-swap' ? before.map(swapSide) : before;
    writeMatch(context, write, stored, [...new Set([...seenFromHere, ...record!.issues])].sort());
  } else {
    writeMatch(context, write, stored);
  }
  if (upgrade === 'perspective-swap' && !conflictStands(context, matchId, contentHash)) {
    context.driver.prepare('UPDATE matches SET conflict = 0 WHERE match_id = ?').run(matchId);
  }
  leaveFightUnread(context, matchId);
}

/** What is stored of the fight was read from another slice. Should nobody read this one now, the next start does. */
function leaveFightUnread({ driver }: StoreContext, matchId: bigint): void {
  driver.prepare('UPDATE match_fight_state SET checked_revision = NULL WHERE match_id = ?').run(matchId);
}

function wholeRow({ driver }: StoreContext, matchId: bigint): SqlRow | undefined {
  return driver.prepare('SELECT * FROM matches WHERE match_id = ?').get(matchId);
}

/** An issue of one side, once the player turns out to be on the other. */
function swapSide(issue: string): string {
  if (issue.startsWith('self_')) return issue.replace('self_', 'opponent_');
  return issue.replace(/^opponent_/, 'self_');
}

function orNullOnValueError<Result>(compute: () => Result): Result | null {
  try {
    return compute();
  } catch (error) {
    // A side that has no record has no hash either; the match's issues say so.
    if (error instanceof ValueError) return null;
    throw error;
  }
}
