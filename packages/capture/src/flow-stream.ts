// Puts the TCP segments of one flow in order. Segments behind missing bytes (a hole) are held back until those bytes
// arrive or the hole is given up.
import { DeliveredWindow } from './delivered-window.ts';
import type { FlowNames } from './flow-names.ts';
import { streamData, streamWarning } from './stream-events.ts';
import { ticksBetween } from './time.ts';
import type { CapturedPacket, StreamEvent, StreamWarning } from './types.ts';

/** What goes wrong in streams, counted over all flows. */
export interface StreamCounters {
  gaps: number;
  conflicts: number;
  staleSegments: number;
  warnings: number;
}

interface HeldSegment {
  offset: number;
  payload: Uint8Array;
  packet: CapturedPacket;
  /**
   * The earliest capture time of this segment and all segments held behind it. It is stored, since every packet asks
   * for it.
   */
  earliest: bigint;
}

/**
 * In bytes. A longer hole means that the capture missed everything for a while, or that a sequence number is damaged.
 */
const LONG_HOLE = 64 * 1024;

/**
 * How far `seq` lies after `anchor`; negative when it lies before. Sequence numbers start again at 0 after 2^32, so the
 * result is right only within 2 GiB.
 */
export function signedDistance(seq: number, anchor: number): number {
  return (seq - anchor) | 0;
}

export class FlowStream {
  readonly names: FlowNames;
  /** The stream offset at which the flow began when it last opened. */
  readonly start: number;
  /** The stream offset of the next byte: all before it were delivered or declared missing. */
  expected: number;
  delivered = 0;
  heldBytes = 0;

  /** The sequence number of the byte at `expected`. */
  #sequence: number;
  /** The value of `#sequence` before a long hole, until the next segment shows whether there really was a hole. */
  #leftAt: number | null = null;
  /** Sorted by offset. Segments with the same offset stay in order of arrival. */
  readonly #held: HeldSegment[] = [];
  readonly #window: DeliveredWindow;
  readonly #counters: StreamCounters;

  constructor(
    names: FlowNames,
    sequence: number,
    start: number,
    windowBytes: number,
    counters: StreamCounters,
  ) {
    this.names = names;
    this.start = start;
    this.expected = start;
    this.#sequence = sequence;
    this.#window = new DeliveredWindow(windowBytes, start);
    this.#counters = counters;
  }

  get heldSegments(): number {
    return this.#held.length;
  }

  /** Whether bytes before this sequence number are still missing. */
  lacks(sequence: number): boolean {
    return signedDistance(sequence, this.#sequence) > 0;
  }

  place(sequence: number, payload: Uint8Array, packet: CapturedPacket, into: StreamEvent[]): void {
    if (this.#leftAt !== null) this.#checkLongHole(sequence, this.#leftAt);
    let offset = this.expected + signedDistance(sequence, this.#sequence);
    if (offset < this.start) {
      if (offset + payload.length <= this.start) {
        this.#counters.staleSegments++;
        const message = `TCP segment of ${payload.length} byte(s) precedes the flow's first delivered byte`;
        this.#warn(streamWarning(this.names, packet, 'stale-segment', message, this.start), into);
        return;
      }
      payload = payload.subarray(this.start - offset);
      offset = this.start;
    }
    if (offset > this.expected) {
      this.#hold(offset, payload, packet);
    } else {
      this.#append(offset, payload, packet, into);
      this.#drain(into);
    }
  }

  /**
   * A damaged sequence number looks like a long hole. If the next segment continues from before the hole, the stream
   * goes back to that place. Otherwise all later segments would seem to be old ones.
   */
  #checkLongHole(sequence: number, leftAt: number): void {
    const isNear = (place: number) => Math.abs(signedDistance(sequence, place)) <= LONG_HOLE;
    if (isNear(leftAt)) this.#sequence = leftAt;
    if (isNear(this.#sequence)) this.#leftAt = null;
  }

  /** Delivers the new bytes of a segment that begins at or before `expected`. Bytes delivered before never change. */
  #append(offset: number, payload: Uint8Array, packet: CapturedPacket, into: StreamEvent[]): void {
    let bytes = payload;
    if (offset < this.expected) {
      const overlap = Math.min(payload.length, this.expected - offset);
      // A single repeated byte may have any value: it is a keep-alive, by which one side asks whether the other is
      // still there.
      const conflict =
        payload.length === 1 ? -1 : this.#window.firstDifference(offset, payload.subarray(0, overlap));
      if (conflict >= 0) {
        this.#counters.conflicts++;
        const message = `Conflicting TCP retransmission at stream offset ${conflict}; delivered bytes kept`;
        this.#warn(streamWarning(this.names, packet, 'conflicting-overlap', message, conflict), into);
      }
      bytes = payload.subarray(overlap);
    }
    if (bytes.length === 0) return;
    into.push(streamData(this.names, packet, bytes, this.expected, this.#sequence));
    this.#window.append(bytes);
    this.#advance(bytes.length);
    this.delivered += bytes.length;
  }

  #hold(offset: number, payload: Uint8Array, packet: CapturedPacket): void {
    const held = this.#held;
    const ticks = packet.timestampTicks;
    const at = held.findLastIndex((segment) => segment.offset <= offset) + 1;
    held.splice(at, 0, { offset, payload, packet, earliest: held[at]?.earliest ?? ticks });
    for (let i = 0; i <= at; i++) if (ticks < held[i]!.earliest) held[i]!.earliest = ticks;
    this.heldBytes += payload.length;
  }

  /** Delivers the held segments that no longer have a hole before them. */
  #drain(into: StreamEvent[]): void {
    while (this.#held.length > 0 && this.#held[0]!.offset <= this.expected) {
      const { offset, payload, packet } = this.#held.shift()!;
      this.heldBytes -= payload.length;
      this.#append(offset, payload, packet, into);
    }
  }

  /** Gives up the holes behind which a packet has waited for longer than the timeout. */
  declareOverdueGaps(now: bigint, timeoutSeconds: number, into: StreamEvent[]): void {
    for (let first = this.#held[0]; first !== undefined; first = this.#held[0]) {
      if (ticksBetween(first.earliest, now, first.packet.tsResolution) <= timeoutSeconds) return;
      this.#declareFirstGap('hole outlived the gap timeout', into);
    }
  }

  /** Gives up every hole, and so delivers all that is held. */
  declareGaps(why: string, into: StreamEvent[]): void {
    while (this.#held.length > 0) this.#declareFirstGap(why, into);
  }

  #declareFirstGap(why: string, into: StreamEvent[]): void {
    const { offset, packet } = this.#held[0]!;
    const missing = offset - this.expected;
    this.#counters.gaps++;
    const message = `TCP gap detected; ${missing} byte(s) missing at stream offset ${this.expected} (${why})`;
    this.#warn(streamWarning(this.names, packet, 'gap', message, this.expected, missing), into);
    if (missing > LONG_HOLE) this.#leftAt ??= this.#sequence;
    this.#advance(missing);
    this.#window.restart(offset);
    this.#drain(into);
  }

  #advance(length: number): void {
    this.expected += length;
    this.#sequence = (this.#sequence + length) >>> 0;
  }

  #warn(event: StreamWarning, into: StreamEvent[]): void {
    this.#counters.warnings++;
    into.push(event);
  }
}
