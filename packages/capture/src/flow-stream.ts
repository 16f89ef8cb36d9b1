// Puts the segments of one flow in order: delivers what is contiguous, holds what lies behind a hole, and gives holes up.
import { DeliveredWindow } from './delivered-window.ts';
import type { FlowNames } from './flow-names.ts';
import { streamData, streamWarning } from './stream-events.ts';
import { ticksBetween } from './time.ts';
import { type CapturedPacket, type ChainEvent, DecodeError, type StreamWarning } from './types.ts';

/** What goes wrong in streams, counted over all flows. */
export interface StreamCounters {
  gaps: number;
  conflicts: number;
  staleSegments: number;
  warnings: number;
}

/** What waits behind holes, over all flows. */
export interface Backlog {
  bytes: number;
  segments: number;
}

interface HeldSegment {
  offset: number;
  payload: Uint8Array;
  packet: CapturedPacket;
  /** The earliest capture time among this segment and all held behind it. */
  earliest: bigint;
}

/** A longer hole means that the capture was blind for a while, or that a sequence number is damaged. */
const LONG_HOLE = 64 * 1024;

/** Sequence numbers wrap at 2^32: the signed distance is exact within 2 GiB. */
export function signedDistance(seq: number, anchor: number): number {
  return (seq - anchor) | 0;
}

export class FlowStream {
  readonly names: FlowNames<FlowStream>;
  /** Stream offset of the first byte of this life of the flow. */
  readonly start: number;
  /** Everything below was delivered or declared missing. */
  expected: number;
  delivered = 0;
  heldBytes = 0;

  lastTicks = 0n;
  lastPacket = 0;
  interfaceId = 0;
  tsResolution = 0;
  sectionIndex = 0;

  /** The sequence number of the byte at `expected`. */
  #sequence: number;
  /** What it was before a long hole, until the next segment tells whether there was one. */
  #leftAt: number | null = null;
  /** In the order of their offsets, equal ones in order of arrival. */
  readonly #held: HeldSegment[] = [];
  readonly #window: DeliveredWindow;
  readonly #counters: StreamCounters;
  readonly #backlog: Backlog;

  constructor(
    names: FlowNames<FlowStream>,
    sequence: number,
    start: number,
    windowBytes: number,
    counters: StreamCounters,
    backlog: Backlog,
  ) {
    this.names = names;
    this.start = start;
    this.expected = start;
    this.#sequence = sequence;
    this.#window = new DeliveredWindow(windowBytes, start);
    this.#counters = counters;
    this.#backlog = backlog;
  }

  get heldSegments(): number {
    return this.#held.length;
  }

  /** Whether bytes before this sequence number have not come yet. */
  lacks(sequence: number): boolean {
    return signedDistance(sequence, this.#sequence) > 0;
  }

  /** Notes the last packet of the flow, with payload or without. */
  touch(packet: CapturedPacket, packetCount: number): void {
    this.lastTicks = packet.timestampTicks;
    this.lastPacket = packetCount;
    this.interfaceId = packet.interfaceId;
    this.tsResolution = packet.tsResolution;
    this.sectionIndex = packet.sectionIndex;
  }

  place(sequence: number, payload: Uint8Array, packet: CapturedPacket, into: ChainEvent[]): void {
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
      return;
    }
    this.#append(offset, payload, packet, false, into);
    this.#drain(into);
  }

  /** Goes back to before a long hole when the stream went on there: all that comes would else seem old. */
  #checkLongHole(sequence: number, leftAt: number): void {
    const isNear = (place: number) => Math.abs(signedDistance(sequence, place)) <= LONG_HOLE;
    if (isNear(leftAt)) this.#sequence = leftAt;
    if (isNear(this.#sequence)) this.#leftAt = null;
  }

  /** Keeps a segment for `merge`, whatever came before it. */
  collect(sequence: number, payload: Uint8Array, packet: CapturedPacket): void {
    this.#hold(signedDistance(sequence, this.#sequence), payload, packet);
  }

  /** Delivers everything collected from the lowest sequence number on; a hole or a conflict fails. */
  merge(into: ChainEvent[]): void {
    const lowest = this.#held[0]?.offset ?? 0;
    for (const { offset, payload, packet } of this.#held) {
      if (offset - lowest > this.expected) throw new DecodeError('TCP gap detected; capture is incomplete');
      this.#append(offset - lowest, payload, packet, true, into);
    }
    this.#held.length = 0;
  }

  /** Gives up every hole, and so delivers all that is held. */
  declareGaps(why: string, into: ChainEvent[]): void {
    while (this.#held.length > 0) this.#declareFirstGap(why, into);
  }

  /** Ends the stream, whose holes have been declared. */
  close(): void {
    this.#window.close();
  }

  /** Gives up the holes whose earliest held packet is older than the timeout. */
  declareOverdueGaps(now: bigint, timeoutSeconds: number, into: ChainEvent[]): void {
    while (
      this.#held.length > 0 &&
      ticksBetween(this.#held[0]!.earliest, now, this.tsResolution) > timeoutSeconds
    ) {
      this.#declareFirstGap('hole outlived the gap timeout', into);
    }
  }

  #warn(event: StreamWarning, into: ChainEvent[]): void {
    this.#counters.warnings++;
    into.push(event);
  }

  #hold(offset: number, payload: Uint8Array, packet: CapturedPacket): void {
    const held = this.#held;
    let at = held.length;
    // Most segments arrive in order behind the hole, so the search begins at the end.
    if (at > 0 && held[at - 1]!.offset > offset) at = placeAfter(held, offset);
    const ticks = packet.timestampTicks;
    let earliest = held[at]?.earliest ?? ticks;
    if (ticks < earliest) earliest = ticks;
    held.splice(at, 0, { offset, payload, packet, earliest });
    for (let i = at - 1; i >= 0 && held[i]!.earliest > ticks; i--) held[i]!.earliest = ticks;
    this.heldBytes += payload.length;
    this.#backlog.bytes += payload.length;
    this.#backlog.segments++;
  }

  #drain(into: ChainEvent[]): void {
    while (this.#held.length > 0 && this.#held[0]!.offset <= this.expected) {
      const { offset, payload, packet } = this.#held.shift()!;
      this.heldBytes -= payload.length;
      this.#backlog.bytes -= payload.length;
      this.#backlog.segments--;
      this.#append(offset, payload, packet, false, into);
    }
  }

  #declareFirstGap(why: string, into: ChainEvent[]): void {
    const { offset, packet } = this.#held[0]!;
    const missing = offset - this.expected;
    if (missing > 0) {
      this.#counters.gaps++;
      const message = `TCP gap detected; ${missing} byte(s) missing at stream offset ${this.expected} (${why})`;
      this.#warn(streamWarning(this.names, packet, 'gap', message, this.expected, missing), into);
      if (missing > LONG_HOLE) this.#leftAt ??= this.#sequence;
      this.#advance(missing);
      this.#window.restart(offset);
    }
    this.#drain(into);
  }

  /** Delivers what a segment that begins at or before `expected` adds. The bytes delivered first win. */
  #append(
    offset: number,
    payload: Uint8Array,
    packet: CapturedPacket,
    strict: boolean,
    into: ChainEvent[],
  ): void {
    let bytes = payload;
    if (offset < this.expected) {
      const overlap = Math.min(payload.length, this.expected - offset);
      // One old byte of any value is how a silent side asks whether the other is still there.
      const conflict =
        payload.length === 1 ? -1 : this.#window.firstDifference(offset, payload.subarray(0, overlap));
      if (conflict >= 0) {
        if (strict) throw new DecodeError('Conflicting TCP retransmission');
        this.#counters.conflicts++;
        const message = `Conflicting TCP retransmission at stream offset ${conflict}; delivered bytes kept`;
        this.#warn(streamWarning(this.names, packet, 'conflicting-overlap', message, conflict), into);
      }
      bytes = payload.subarray(overlap);
    }
    if (bytes.length === 0) return;
    into.push(streamData(this.names, packet, bytes, this.expected));
    this.#window.append(bytes);
    this.#advance(bytes.length);
    this.delivered += bytes.length;
  }

  #advance(length: number): void {
    this.expected += length;
    this.#sequence = (this.#sequence + length) >>> 0;
  }
}

/** The first place behind every held segment whose offset is not greater. */
function placeAfter(held: readonly HeldSegment[], offset: number): number {
  let low = 0;
  let high = held.length;
  while (low < high) {
    const middle = (low + high) >>> 1;
    if (held[middle]!.offset <= offset) low = middle + 1;
    else high = middle;
  }
  return low;
}
