// Strict decoding of TCP: keeps the payloads of the whole capture, and puts each flow in order at the end. It throws at
// an unreadable packet, a hole, a conflict, or a second connection on the same addresses and ports. Every later call
// then throws the same error. A `TcpFeeder` that threw at its first warning would not do: it begins a flow at the first
// byte that it sees, and gives up a hole after a few seconds, though the missing packet may only be late.
import { FlowNameCache, type FlowNames } from './flow-names.ts';
import { FlowStream, type StreamCounters, signedDistance } from './flow-stream.ts';
import { emptyPlace, isServerPort, locateTcp, payloadAt, TCP_SYN } from './headers.ts';
import { streamExpired } from './stream-events.ts';
import { type CapturedPacket, DecodeError, type StreamEvent } from './types.ts';

interface StrictCounters extends StreamCounters {
  segments: number;
  flowsSeen: number;
  expired: number;
}

interface KeptSegment {
  sequence: number;
  payload: Uint8Array;
  packet: CapturedPacket;
}

interface KeptFlow {
  names: FlowNames;
  order: number;
  segments: KeptSegment[];
  /** The flow's last packet, with payload or without. */
  last: CapturedPacket;
}

export class StrictStreams {
  /** The flows by flow key, in the order of their first payloads. */
  readonly #flows = new Map<string, KeptFlow>();
  /** The first sequence number of each flow whose SYN was seen. */
  readonly #isns = new Map<string, number>();
  readonly #names = new FlowNameCache();
  readonly #counters: StrictCounters;
  #failure: DecodeError | null = null;

  constructor(counters: StrictCounters) {
    this.#counters = counters;
  }

  keep(packet: CapturedPacket): void {
    this.#failingForGood(() => {
      const place = emptyPlace();
      if (!locateTcp(packet.bytes, packet.linkType, place)) return;
      this.#counters.segments++;
      if (!isServerPort(place.sport) && !isServerPort(place.dport)) return;
      const names = this.#names.find(packet.bytes, place);
      const isSyn = (place.flags & TCP_SYN) !== 0;
      if (isSyn && this.#isns.getOrInsert(names.key, place.seq) !== place.seq) {
        throw new DecodeError('Reused TCP connection; capture one match at a time');
      }
      const sequence = isSyn ? (place.seq + 1) >>> 0 : place.seq;
      const payload = payloadAt(packet.bytes, place);
      if (payload.length > 0) this.#flowOf(names, packet).segments.push({ sequence, payload, packet });
      const flow = this.#flows.get(names.key);
      if (flow !== undefined) flow.last = packet;
    });
  }

  #flowOf(names: FlowNames, packet: CapturedPacket): KeptFlow {
    return this.#flows.getOrInsertComputed(names.key, () => ({
      names,
      order: this.#counters.flowsSeen++,
      segments: [],
      last: packet,
    }));
  }

  /** Delivers each flow from its lowest sequence number on, and then its end. */
  close(): StreamEvent[] {
    const events: StreamEvent[] = [];
    this.#failingForGood(() => {
      for (const flow of this.#flows.values()) this.#merge(flow, events);
    });
    return events;
  }

  #merge({ names, segments, last }: KeptFlow, into: StreamEvent[]): void {
    const anchor = segments[0]!.sequence;
    segments.sort((a, b) => signedDistance(a.sequence, anchor) - signedDistance(b.sequence, anchor));
    const stream = new FlowStream(names, segments[0]!.sequence, 0, Infinity, this.#counters);
    for (const { sequence, payload, packet } of segments) {
      stream.place(sequence, payload, packet, into);
      if (stream.heldBytes > 0) throw new DecodeError('TCP gap detected; capture is incomplete');
      if (this.#counters.conflicts > 0) throw new DecodeError('Conflicting TCP retransmission');
    }
    this.#counters.expired++;
    into.push(streamExpired(names, last, 'end', last.timestampTicks, stream.expected));
  }

  flowOrder(flowKey: string): number | null {
    return this.#flows.get(flowKey)?.order ?? null;
  }

  #failingForGood(work: () => void): void {
    if (this.#failure !== null) throw this.#failure;
    try {
      work();
    } catch (error) {
      if (error instanceof DecodeError) this.#failure = error;
      throw error;
    }
  }
}
