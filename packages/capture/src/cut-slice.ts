// Makes a match's evidence slice: picks the packets that carried the match's frames, cuts out bytes that do not belong
// to the match, and writes the rest as a capture file.
import { flowKeyString, parseTcp, reverseFlow, TCP_ACK, TCP_FIN, TCP_RST, TCP_SYN } from './headers.ts';
import { rewrite } from './packet-rewrite.ts';
import {
  closedUp,
  type FlowCuts,
  type FlowRanges,
  flowCuts,
  flowRanges,
  keptPieces,
  type Range,
  rangeAt,
} from './payload-cuts.ts';
import { encodePcapng } from './pcapng-writer.ts';
import {
  type CapturedPacket,
  DecodeError,
  type EvidenceSlice,
  type FrameEvent,
  type InterfaceDescription,
  type PayloadCut,
  type TcpSegment,
} from './types.ts';

interface SelectedPackets {
  packets: CapturedPacket[];
  missing: number[];
}

/** `packets` holds every packet that remains: unchanged, rewritten and uncuttable ones. */
interface CutPackets {
  packets: CapturedPacket[];
  dropped: number;
  rewritten: number;
  uncuttable: number;
}

/** The indexes of the packets that carried the frames. */
export function evidencePacketIndexes(frames: readonly FrameEvent[]): number[] {
  return distinct(frames.flatMap((frame) => frame.packetIndexes));
}

export function selectEvidencePackets(
  indexes: readonly number[],
  lookup: (index: number) => CapturedPacket | null | undefined,
): SelectedPackets {
  const selected: SelectedPackets = { packets: [], missing: [] };
  for (const index of distinct(indexes)) {
    const packet = lookup(index);
    if (packet) selected.packets.push(packet);
    else selected.missing.push(index);
  }
  return selected;
}

/** Each index once and in capture order, as a slice holds its packets. */
function distinct(indexes: readonly number[]): number[] {
  return [...new Set(indexes)].sort((a, b) => a - b);
}

/**
 * The cuts that touch what these packets carry, from the first to the last payload byte of each flow. Any other cut
 * would only change sequence numbers.
 */
export function cutsWithin(packets: readonly CapturedPacket[], cuts: readonly PayloadCut[]): PayloadCut[] {
  if (cuts.length === 0) return [];
  const spans = new Map<string, Range & { anchor: number }>();
  for (const [flowKey, { anchor, ranges }] of flowPayloads(packets)) {
    const span = { anchor, start: Infinity, end: -Infinity };
    for (const { start, end } of ranges) {
      span.start = Math.min(span.start, start);
      span.end = Math.max(span.end, end);
    }
    spans.set(flowKey, span);
  }
  return cuts.filter(({ flowKey, seq, length }) => {
    const span = spans.get(flowKey);
    if (span === undefined || length <= 0) return false;
    const { start, end } = rangeAt(span.anchor, seq, length);
    return start < span.end && end > span.start;
  });
}

/** The parts of `runs` that these packets carry and that no cut takes out. */
export function uncutBytes(
  packets: readonly CapturedPacket[],
  runs: readonly PayloadCut[],
  cuts: readonly PayloadCut[],
): PayloadCut[] {
  if (runs.length === 0) return [];
  const payloads = flowPayloads(packets);
  const cutsOf = flowCuts(cuts);
  const left: PayloadCut[] = [];
  for (const { flowKey, seq, length } of runs) {
    const payload = payloads.get(flowKey);
    if (payload === undefined) continue;
    const flow = cutsOf.get(flowKey);
    const run = rangeAt(payload.anchor, seq, length);
    for (const { start, end } of payload.ranges) {
      const from = Math.max(run.start, start);
      const overlap = Math.min(run.end, end) - from;
      if (overlap <= 0) continue;
      const first = (payload.anchor + from) >>> 0;
      const pieces = flow === undefined ? [{ start: 0, end: overlap }] : keptPieces(flow, first, overlap);
      for (const piece of pieces) {
        left.push({ flowKey, seq: (first + piece.start) >>> 0, length: piece.end - piece.start });
      }
    }
  }
  return left;
}

/** The payload ranges of each flow, in packet order. */
function flowPayloads(packets: readonly CapturedPacket[]): Map<string, FlowRanges> {
  return flowRanges(
    packets.flatMap((packet) => {
      const segment = readableSegment(packet);
      return segment === null
        ? []
        : [{ flowKey: flowKeyString(segment), seq: segment.seq, length: segment.payload.length }];
    }),
  );
}

function readableSegment(packet: CapturedPacket): TcpSegment | null {
  const segment = segmentOf(packet);
  return segment instanceof DecodeError ? null : segment;
}

function segmentOf({ bytes, linkType }: CapturedPacket): TcpSegment | DecodeError | null {
  try {
    return parseTcp(bytes, linkType);
  } catch (error) {
    if (error instanceof DecodeError) return error;
    throw error;
  }
}

/**
 * Writes the packets as a capture file: each once and in capture order, except that a flow's earliest bytes come first.
 */
export function encodeEvidenceSlice(
  packets: readonly CapturedPacket[],
  { cut = [] }: { cut?: readonly PayloadCut[] } = {},
): EvidenceSlice {
  const byIndex = new Map<number, CapturedPacket>();
  for (const packet of packets) byIndex.getOrInsert(packet.index, packet);
  const inOrder = [...byIndex.values()].sort((a, b) => a.index - b.index);
  const { packets: own, uncuttable } = cutPackets(inOrder, cut);
  const { packets: written, interfaces, splitInterfaceIds } = mergeInterfaces(earliestBytesFirst(own));
  return {
    bytes: encodePcapng(written),
    packets: written.length,
    interfaces,
    splitInterfaceIds,
    uncuttable,
  };
}

/** Takes the cut bytes out of the packets, and changes the sequence numbers as if those bytes had never been sent. */
export function cutPackets(packets: readonly CapturedPacket[], cuts: readonly PayloadCut[]): CutPackets {
  const result: CutPackets = { packets: [], dropped: 0, rewritten: 0, uncuttable: 0 };
  const cutsOf = flowCuts(cuts);
  // Without cuts, the packets are not even read, so a packet that cannot be read does not count as uncuttable.
  if (cutsOf.size === 0) return { ...result, packets: [...packets] };
  for (const packet of packets) {
    const cut = cutPacket(packet, cutsOf);
    if (cut === 'dropped') {
      result.dropped++;
    } else if (cut === 'uncuttable') {
      result.uncuttable++;
      result.packets.push(packet);
    } else {
      if (cut !== packet) result.rewritten++;
      result.packets.push(cut);
    }
  }
  return result;
}

function cutPacket(
  packet: CapturedPacket,
  cutsOf: ReadonlyMap<string, FlowCuts>,
): CapturedPacket | 'dropped' | 'uncuttable' {
  const segment = segmentOf(packet);
  if (segment === null) return packet;
  if (segment instanceof DecodeError) return 'uncuttable';
  const own = cutsOf.get(flowKeyString(segment));
  const reverse = cutsOf.get(flowKeyString(reverseFlow(segment)));
  const { flags, payload } = segment;
  const seq = own === undefined ? segment.seq : closedUp(own, segment.seq);
  const ack = reverse === undefined || !(flags & TCP_ACK) ? segment.ack : closedUp(reverse, segment.ack);
  const pieces =
    own === undefined || payload.length === 0 ? null : keptPieces(own, segment.seq, payload.length);
  if (pieces?.length === 0 && !(flags & (TCP_SYN | TCP_FIN | TCP_RST))) return 'dropped';
  const isWhole = pieces === null || (pieces[0]?.start === 0 && pieces[0].end === payload.length);
  if (isWhole && seq === segment.seq && ack === segment.ack) return packet;
  const bytes = rewrite(packet, segment, pieces, seq, ack);
  return bytes === null ? 'uncuttable' : { ...packet, bytes };
}

/**
 * Moves packets that carry a flow's earliest bytes, but were captured late, in front of the flow's first payload
 * packet. Whoever reads the slice takes that packet for the flow's beginning and drops all earlier bytes. If bytes are
 * missing in between, nothing is moved.
 */
export function earliestBytesFirst(packets: readonly CapturedPacket[]): CapturedPacket[] {
  const leads = new Map<string, Lead>();
  for (const packet of packets) {
    const segment = readableSegment(packet);
    if (segment === null || segment.payload.length === 0) continue;
    const { seq, payload } = segment;
    const lead = leads.getOrInsertComputed(flowKeyString(segment), () => ({ packet, seq, ahead: [] }));
    const range = rangeAt(lead.seq, seq, payload.length);
    if (range.start < 0) lead.ahead.push({ ...range, packet });
  }

  const movedBefore = new Map<CapturedPacket, CapturedPacket[]>();
  for (const { packet, ahead } of leads.values()) {
    ahead.sort((a, b) => a.start - b.start);
    const earlier = ahead.map((range) => range.packet);
    if (joinsUp(ahead)) movedBefore.set(packet, earlier);
  }
  const moved = new Set([...movedBefore.values()].flat());
  return packets.flatMap((packet) => (moved.has(packet) ? [] : [...(movedBefore.get(packet) ?? []), packet]));
}

/** The first payload packet of a flow. `ahead` lists the packets after it that carry earlier bytes of the flow. */
interface Lead {
  packet: CapturedPacket;
  seq: number;
  ahead: (Range & { packet: CapturedPacket })[];
}

/** Whether the ranges reach from the earliest byte to position 0, where the lead's packet begins, without a hole. */
function joinsUp(ahead: readonly Range[]): boolean {
  let reach = ahead[0]?.start ?? -1;
  for (const { start, end } of ahead) {
    if (start > reach) break;
    reach = Math.max(reach, end);
  }
  return reach >= 0;
}

/**
 * Lets all packets of equal interfaces share one interface object. A capture that was stopped and started again
 * declares each interface twice.
 */
function mergeInterfaces(packets: readonly CapturedPacket[]): {
  packets: CapturedPacket[];
  interfaces: InterfaceDescription[];
  splitInterfaceIds: number[];
} {
  const records = new Map<string, InterfaceDescription>();
  const merged = packets.map((packet) => {
    const { id, linkType, snapLen, tsResolution } = packet.interface;
    const record = records.getOrInsert(`${id}/${linkType}/${snapLen}/${tsResolution}`, packet.interface);
    return record === packet.interface ? packet : { ...packet, interface: record };
  });
  const interfaces = [...records.values()];
  const ids = interfaces.map(({ id }) => id);
  const splitInterfaceIds = [...new Set(ids)].filter((id) => ids.indexOf(id) !== ids.lastIndexOf(id));
  return { packets: merged, interfaces, splitInterfaceIds };
}
