// Where a flow's bytes lie in TCP sequence space, so that another game mode's bytes can be cut out of a slice.
import {
  type CapturedPacket,
  DecodeError,
  emptyPlace,
  type FrameEvent,
  locateTcp,
  type PayloadCut,
  type StreamData,
} from '@orvane/capture';

const MAX_RUNS_PER_FLOW = 16384;

interface DataRun {
  /** The stream offset of its first byte. */
  offset: number;
  length: number;
  /** The TCP sequence number of its first byte. */
  seq: number;
  packetIndex: number;
}

interface FlowRuns {
  runs: DataRun[];
  /** The stream offset behind the last frame placed. */
  framed: number;
}

export class StreamRuns {
  readonly #flows = new Map<string, FlowRuns>();

  add(event: StreamData, packet: CapturedPacket | null): void {
    if (packet === null || event.bytes.length === 0) return;
    const seq = sequenceOf(event.bytes, packet);
    if (seq === null) return;
    const { flowKey, streamOffset, packetIndex } = event;
    let flow = this.#flows.get(flowKey);
    if (flow === undefined) {
      flow = { runs: [], framed: 0 };
      this.#flows.set(flowKey, flow);
    }
    flow.runs.push({ offset: streamOffset, length: event.bytes.length, seq, packetIndex });
    if (flow.runs.length > MAX_RUNS_PER_FLOW) flow.runs.shift();
  }

  /** Places a frame's bytes and forgets the runs before its end; null when some bytes have no run. */
  take(frame: FrameEvent): PayloadCut[] | null {
    const flow = this.#flows.get(frame.flowKey);
    if (flow === undefined) return null;
    const end = frame.offset + frame.frameLen;
    const cuts: PayloadCut[] = [];
    let placed = 0;
    let passed = 0;
    for (const run of flow.runs) {
      if (run.offset >= end) break;
      const cut = cutOf(frame.flowKey, run, frame.offset, end);
      if (cut !== null) {
        cuts.push(cut);
        placed += cut.length;
      }
      if (run.offset + run.length <= end) passed += 1;
    }
    if (passed === 1) flow.runs.shift();
    else if (passed > 1) flow.runs.splice(0, passed);
    flow.framed = Math.max(flow.framed, end);
    return placed === frame.frameLen ? cuts : null;
  }

  /** The bytes of the given packets that lie beyond the flow's last frame. */
  unframed(flowKey: string, packetIndexes: ReadonlySet<number>): PayloadCut[] {
    const flow = this.#flows.get(flowKey);
    if (flow === undefined) return [];
    const cuts: PayloadCut[] = [];
    for (const run of flow.runs) {
      if (!packetIndexes.has(run.packetIndex)) continue;
      const cut = cutOf(flowKey, run, flow.framed, Number.POSITIVE_INFINITY);
      if (cut !== null) cuts.push(cut);
    }
    return cuts;
  }

  forget(flowKey: string): void {
    this.#flows.delete(flowKey);
  }
}

/** The part of a run from one stream offset to another, or null when there is none. */
function cutOf(flowKey: string, run: DataRun, from: number, to: number): PayloadCut | null {
  const start = Math.max(run.offset, from);
  const end = Math.min(run.offset + run.length, to);
  return start < end ? { flowKey, seq: (run.seq + start - run.offset) % 2 ** 32, length: end - start } : null;
}

const place = emptyPlace();

/** The sequence number of bytes that are a view of the packet's payload; null when they cannot be placed in it. */
function sequenceOf(bytes: Uint8Array, packet: CapturedPacket): number | null {
  const held = packet.bytes;
  try {
    if (!locateTcp(held, packet.linkType, packet.endian, place)) return null;
  } catch (error) {
    // A packet that cannot be read has no place for the bytes; anything else is a fault of ours.
    if (error instanceof DecodeError) return null;
    throw error;
  }
  const start = bytes.byteOffset - held.byteOffset;
  const isView = bytes.buffer === held.buffer && start >= place.payloadStart;
  if (!isView || start + bytes.length > place.payloadEnd) return null;
  return (place.seq + start - place.payloadStart) % 2 ** 32;
}
