// Writes the evidence slice of a finalised match: the packets that carried its frames, without foreign bytes.
import { errorMessage } from '@orvane/base';
import {
  type CapturedPacket,
  cutsWithin,
  encodeEvidenceSlice,
  evidencePacketIndexes,
  type PayloadCut,
  selectEvidencePackets,
  uncutBytes,
} from '@orvane/capture';
import type { SessionMatch } from '../types.ts';
import type { Attributed } from './attributed.ts';
import type { SessionState, TrackedMatch } from './state.ts';
import { matchIdText, warn } from './warnings.ts';

/** The beginning of the warning that a slice lacks packets. */
export const EVIDENCE_SLICE_INCOMPLETE = 'evidence slice incomplete';

/** Whether a warning says that a match's slice could not be written. */
export function tellsOfNoSlice(warning: string): boolean {
  return /^evidence slice for \S+ not written: /.test(warning);
}

/** The warnings of a match that has got a slice after all, without those that say that none was written. */
export function warningsWithSlice(warnings: readonly string[]): string[] {
  return warnings.filter((text) => !tellsOfNoSlice(text));
}

/** `own` are the frames that the slice is to hold, `others` those of other game modes around them. */
export function writeSlice(
  session: SessionState,
  match: TrackedMatch,
  own: readonly Attributed[],
  others: readonly Attributed[],
): SessionMatch['evidence'] {
  const pinned = new Map(own.flatMap((att) => att.packets.map((packet) => [packet.index, packet])));
  const wanted = evidencePacketIndexes(own.map((att) => att.frame));
  const { packets, missing } = selectEvidencePackets(wanted, (index) => pinned.get(index));
  // One frame may have found a packet that another frame no longer found. The slice then has the packet, and 0 are
  // missing, but the player is warned all the same: the buffer was too small for this match.
  if (missing.length > 0 || own.some((att) => att.packets.length < att.frame.packetIndexes.length)) {
    match.warnings.push(`${EVIDENCE_SLICE_INCOMPLETE}: ${missing.length} packet(s) no longer buffered`);
  }
  const { writeEvidence } = session.settings;
  const notWritten = { path: null, bytes: 0, packets: packets.length };
  if (writeEvidence === null) return notWritten;
  const warnNotWritten = (why: string) =>
    warn(session, 'evidence', `evidence slice for ${match.key} not written: ${why}`, null, match);

  const slice = encodeEvidenceSlice(packets, { cut: foreignBytes(packets, own, others) });
  const { bytes, interfaces, splitInterfaceIds } = slice;
  if (slice.uncuttable > 0) {
    warnNotWritten('a packet it holds could not be rewritten');
    return notWritten;
  }
  if (splitInterfaceIds.length > 0) {
    match.warnings.push(
      `evidence slice: capture interface ${splitInterfaceIds.join(', ')} was declared again with another ` +
        'description after a capture restart, so the slice gives its packets separate interfaces and a re-decode ' +
        'of it may not reproduce this match',
    );
  }
  // The length is returned even if the slice cannot be written now: a live capture writes it later.
  const encoded = { ...notWritten, bytes: bytes.length };
  try {
    const path = writeEvidence({
      matchKey: match.key,
      matchId: matchIdText(match),
      bytes,
      packets: slice.packets,
      interfaces,
      missingPackets: missing.length,
    });
    return { ...encoded, path };
  } catch (error) {
    warnNotWritten(errorMessage(error));
    return encoded;
  }
}

/** Longer than the payload of any packet. */
const LONGEST_PAYLOAD = 0xffff;

/**
 * The bytes to cut out of the slice: those of other game modes between its frames, and whatever its packets hold before
 * the first and after the last frame of a flow. That belongs to another match, or may do so.
 */
function foreignBytes(
  packets: readonly CapturedPacket[],
  own: readonly Attributed[],
  others: readonly Attributed[],
): PayloadCut[] {
  const between = cutsWithin(packets, others.map(bytesOf));
  const byFlow = Map.groupBy(own.map(bytesOf), ({ flowKey }) => flowKey);
  const around = [...byFlow.values()].flatMap((frames) => {
    // `| 0` gives the right distance even if the sequence numbers have wrapped around in between.
    const inOrder = frames.toSorted((a, b) => (a.seq - b.seq) | 0);
    const [first, last] = [inOrder[0]!, inOrder.at(-1)!];
    return [
      { ...first, seq: (first.seq - LONGEST_PAYLOAD) >>> 0, length: LONGEST_PAYLOAD },
      { ...last, seq: (last.seq + last.length) >>> 0, length: LONGEST_PAYLOAD },
    ];
  });
  // From `around`, only bytes that the packets really hold are cut, and only once. Other cuts would shift sequence
  // numbers.
  return [...between, ...uncutBytes(packets, around, between)];
}

function bytesOf({ frame, sequence }: Attributed): PayloadCut {
  return { flowKey: frame.flowKey, seq: sequence, length: frame.frameLen };
}
