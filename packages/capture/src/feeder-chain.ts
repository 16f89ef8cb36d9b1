// Joins the capture reader, the TCP reassembly and the frame cutter into one ordered stream of events.

import { Framer } from './flow-framers.ts';
import type { FramerOptions } from './frame-cutter.ts';
import { PcapngFeeder, type PcapngFeederOptions } from './pcapng-reader.ts';
import { TcpFeeder, type TcpFeederOptions } from './reassembly.ts';
import type { CapturedPacket, ChainEvent, DecodeError, StreamEvent } from './types.ts';

interface FeederChainOptions {
  /**
   * Throw at the first damage or missing byte, for captures that are known to be whole. The application itself never
   * sets this.
   */
  strict?: boolean;
  /**
   * For a caller that overwrites its chunks after each call. Only packets on the game's ports are copied then, and the
   * bytes of all other packets are lost. Without this option, every packet is copied.
   */
  reusedChunks?: boolean;
  pcapng?: PcapngFeederOptions;
  tcp?: TcpFeederOptions;
  framer?: FramerOptions;
}

/** Thrown when a capture is too damaged to be read further. `events` are those of the packets before the damage. */
export class ChainFeedError extends Error {
  override name = 'ChainFeedError';
  override readonly cause: DecodeError;
  readonly events: ChainEvent[];

  constructor(cause: DecodeError, events: ChainEvent[]) {
    super(cause.message);
    this.cause = cause;
    this.events = events;
  }
}

export class FeederChain {
  readonly strict: boolean;
  readonly pcapng: PcapngFeeder;
  readonly tcp: TcpFeeder;
  readonly framer: Framer;
  /** The capture reader's failure, once `feed` has thrown it. */
  reportedFailure: DecodeError | null = null;

  constructor({ strict = false, reusedChunks = false, pcapng, tcp, framer }: FeederChainOptions = {}) {
    this.strict = strict;
    this.pcapng = new PcapngFeeder({ strict, copy: !reusedChunks, ...pcapng });
    this.framer = new Framer({ strict, ...framer });
    this.tcp = new TcpFeeder({
      carriedFrame: (flowKey) => this.framer.carriedFrame(flowKey),
      strict,
      ownBytes: reusedChunks,
      ...tcp,
    });
  }

  /**
   * Takes the next bytes of the capture, which may end in the middle of a packet. Gives the events of all packets that
   * are now complete.
   */
  feed(chunk: Uint8Array): ChainEvent[] {
    const { packets, failure } = this.pcapng.feedUntilFailure(chunk);
    this.reportedFailure = failure;
    if (this.strict && failure !== null) throw failure;
    const events: ChainEvent[] = [];
    for (const packet of packets) {
      // Holes that are too old by now are given up before the packet event: whoever takes the time from packets has
      // then seen all earlier bytes. Flows end only after the packet event: a match that runs out of time at this
      // packet is then closed for that reason, not because its flow ended.
      const { timestampTicks, interfaceId, tsResolution } = packet;
      this.#forward(this.tcp.declareOverdueGaps(timestampTicks, interfaceId, tsResolution), events);
      events.push({ kind: 'packet', packet });
      this.feedPacket(packet, events);
    }
    if (failure !== null) throw new ChainFeedError(failure, events);
    return events;
  }

  /** Takes a packet that was already read from the capture. */
  feedPacket(packet: CapturedPacket, into: ChainEvent[] = []): ChainEvent[] {
    return this.#forward(this.tcp.feed(packet), into);
  }

  /** Tells the time of an interface on which no packets arrive, so that its silent flows can end. */
  expireIdle(nowTicks: bigint, interfaceId: number): ChainEvent[] {
    return this.#forward(this.tcp.expireIdle(nowTicks, interfaceId), []);
  }

  /** Ends the capture, and gives the events of all bytes that were still held back. */
  close(): ChainEvent[] {
    // After a failure, `end` would throw it again, and the events that the other two stages still hold would be lost.
    if (this.strict || this.reportedFailure === null) this.pcapng.end();
    const events = this.#forward(this.tcp.close(), []);
    // The reassembled flows have all ended by now. Only flows that a caller fed to `framer` directly are left.
    events.push(...this.framer.close());
    return events;
  }

  /** Adds each stream event, and right after it the frames and warnings that the frame cutter makes of it. */
  #forward(streamEvents: StreamEvent[], into: ChainEvent[]): ChainEvent[] {
    for (const event of streamEvents) {
      into.push(event);
      this.framer.forward(event, into);
    }
    return into;
  }
}
