// Writes the evidence slices of finalised matches, and tells of each match once its slice is done.
import { errorMessage } from '@orvane/base';
import {
  type CapturedPacket,
  cutsWithin,
  type EvidenceSlice,
  encodeEvidenceSlice,
  evidencePacketIndexes,
  selectEvidencePackets,
  ticksBetween,
  uncutBytes,
} from '@orvane/capture';
import type { DecodedMatch, SessionMatch } from '../types.ts';
import { claimedBeside } from './claims.ts';
import { isClaimed } from './frame-kinds.ts';
import { snapshot } from './match-status.ts';
import type { LeftOut } from './sort-frames.ts';
import type { Attributed, SessionState, SliceJob, TrackedMatch } from './state.ts';
import { isoOf, matchIdText, warn } from './warnings.ts';

/** How the warning of a slice that lacks packets begins. */
export const EVIDENCE_SLICE_INCOMPLETE = 'evidence slice incomplete';
const NOT_WRITTEN = /^evidence slice for \S+ not written: /;

/** The warnings about a match that hold on once it has got a slice after all. */
export function warningsWithSlice(warnings: readonly string[]): string[] {
  return warnings.filter((text) => !NOT_WRITTEN.test(text));
}

/** Selects the packets of a match's slice, warning of those that are lost. */
export function sliceJob(
  session: SessionState,
  match: TrackedMatch,
  all: readonly Attributed[],
  left: LeftOut,
  decoded: DecodedMatch | null,
): SliceJob {
  const sliced = [...all, ...left.kept, ...left.reconnect];
  const pinned = new Map<number, CapturedPacket>();
  for (const att of sliced) for (const packet of att.packets) pinned.set(packet.index, packet);
  const wanted = evidencePacketIndexes(sliced.map((att) => att.frame));
  const { packets, missing } = selectEvidencePackets(wanted, (index) => pinned.get(index) ?? null);
  if (missing.length > 0 || sliced.some((att) => att.missing > 0)) {
    match.warnings.push(`${EVIDENCE_SLICE_INCOMPLETE}: ${missing.length} packet(s) no longer buffered`);
  }
  return {
    match,
    matchId: matchIdText(match),
    decoded,
    all,
    claimed: left.claimed,
    sliced,
    packets,
    missingPackets: missing.length,
    selected: new Set(packets.map((packet) => packet.index)),
    flows: new Set(sliced.map((att) => att.frame.flowKey)),
    settled: [],
    settledFlows: new Set(),
    since: session.clocks.get(match.interfaceId)?.ticks ?? match.lastTicks,
  };
}

// ---- Waiting: only the next frame of a flow tells whose the bytes behind its last frame are. ----

/** More matches than end in the time that a slice waits. Each keeps its frames and its packets in memory. */
const MAX_WAITING = 16;

/** Writes the slice now, or lets it wait for the frames that its last packets begin. */
export function writeOrWait(session: SessionState, job: SliceJob): void {
  const { settings, runs, waiting } = session;
  const mayWait = settings.writeEvidence !== null && runs !== null;
  if (!mayWait || (waiting.length === 0 && !hasUnframed(session, job))) {
    closeWithSlice(session, job);
    return;
  }
  waiting.push(job);
  if (waiting.length <= MAX_WAITING) return;
  settleAllFlows(session, waiting[0]!);
  releaseSlices(session);
}

function hasUnframed(session: SessionState, job: SliceJob): boolean {
  for (const flowKey of job.flows) {
    if (!job.settledFlows.has(flowKey) && session.runs!.unframed(flowKey, job.selected).length > 0)
      return true;
  }
  return false;
}

/** Gives up waiting for a flow: its bytes behind the last frame are cut out. */
export function settleFlow(session: SessionState, job: SliceJob, flowKey: string): void {
  if (!job.flows.has(flowKey) || job.settledFlows.has(flowKey)) return;
  job.settled.push(...session.runs!.unframed(flowKey, job.selected));
  job.settledFlows.add(flowKey);
}

export function settleAllFlows(session: SessionState, job: SliceJob): void {
  for (const flowKey of job.flows) settleFlow(session, job, flowKey);
}

/** Settles the slices that have waited too long on an interface. */
export function settleOverdue(session: SessionState, interfaceId: number, nowTicks: bigint): void {
  for (const job of session.waiting) {
    const { match, since } = job;
    if (match.interfaceId !== interfaceId) continue;
    const waited = ticksBetween(since, nowTicks, match.tsResolution);
    if (waited > session.settings.sliceWaitSeconds) settleAllFlows(session, job);
  }
}

/** Writes the waiting slices in their order, up to the first that still waits for a frame. */
export function releaseSlices(session: SessionState): void {
  while (session.waiting.length > 0 && !hasUnframed(session, session.waiting[0]!)) {
    closeWithSlice(session, session.waiting.shift()!);
  }
}

// ---- Writing. ----

function closeWithSlice(session: SessionState, job: SliceJob): void {
  const { match, matchId } = job;
  const { bytes, path } = writeSlice(session, job);
  const closed: SessionMatch = {
    ...snapshot(session, match, job.all),
    matchId,
    decoded: job.decoded,
    evidence: { path, bytes, packets: job.packets.length },
  };
  session.stats.matchesClosed += 1;
  session.stats[closed.status] += 1;
  session.events.push({
    kind: 'match-closed',
    key: match.key,
    match: closed,
    state: 'closed',
    closeReason: match.closeReason ?? 'session-closed',
    at: isoOf(match.closedTicks, match.tsResolution),
  });
}

function writeSlice(session: SessionState, job: SliceJob): { bytes: number; path: string | null } {
  const { match, matchId } = job;
  const { writeEvidence } = session.settings;
  if (writeEvidence === null) return { bytes: 0, path: null };
  const notWritten = (why: string) =>
    warn(session, 'evidence', `evidence slice for ${match.key} not written: ${why}`, null, match, matchId);

  const slice = encodeWithoutClaimed(session, job);
  if (slice === null) {
    notWritten('a packet it holds could not be rewritten');
    return { bytes: 0, path: null };
  }
  if (slice.splitInterfaceIds.length > 0) {
    match.warnings.push(
      `evidence slice: capture interface ${slice.splitInterfaceIds.join(', ')} was declared again with another ` +
        'description after a capture restart, so the slice gives its packets separate interfaces and a re-decode ' +
        'of it may not reproduce this match',
    );
  }
  const { bytes, packets, interfaces } = slice;
  const { missingPackets } = job;
  try {
    const path = writeEvidence({ matchKey: match.key, matchId, bytes, packets, interfaces, missingPackets });
    return { bytes: bytes.length, path };
  } catch (error) {
    notWritten(errorMessage(error));
    return { bytes: bytes.length, path: null };
  }
}

/** Null when the slice would still hold bytes of another game mode: then there must be none. */
function encodeWithoutClaimed(session: SessionState, job: SliceJob): EvidenceSlice | null {
  const { packets, selected } = job;
  const inSlice = ({ frame }: Attributed) => frame.packetIndexes.some((index) => selected.has(index));
  const others = [...new Set([...job.claimed, ...claimedBeside(session, job.sliced)])];
  const unplaced = others.some((att) => att.runs === null && inSlice(att));
  const runs = others.flatMap((att) => att.runs ?? []);
  const cut = [...cutsWithin(packets, runs), ...job.settled];
  const left = unplaced ? [] : uncutBytes(packets, runs, cut);
  if (!unplaced) checkStrictly(session, job, cut, left.length > 0);
  if (unplaced || left.length > 0) return null;
  const slice = encodeEvidenceSlice(packets, { cut });
  return slice.uncuttable > 0 ? null : slice;
}

/** For checking runs: looks at every claimed frame that a selected packet carried, not only at the known ones. */
function checkStrictly(
  session: SessionState,
  { packets, selected }: SliceJob,
  cut: Parameters<typeof uncutBytes>[2],
  bytesLeft: boolean,
): void {
  if (session.strictPackets === null) return;
  const { claimer } = session.settings;
  const carried = new Set([...selected].flatMap((index) => session.strictPackets!.get(index) ?? []));
  const claimed = [...carried].filter((att) => isClaimed(claimer, att));
  const runs = claimed.flatMap((att) => att.runs ?? []);
  if (bytesLeft || claimed.some((att) => att.runs === null) || uncutBytes(packets, runs, cut).length > 0) {
    throw new Error("strictClaims: another mode's bytes reached an evidence slice without a cut");
  }
}
