// Joins the capture reader, the TCP reassembly and the frame cutter into one ordered stream of events.

import { Framer } from './flow-framers.ts';
import type { FramerOptions } from './frame-cutter.ts';
import { PcapngFeeder, type PcapngFeederOptions } from './pcapng-reader.ts';
import { TcpFeeder, type TcpFeederOptions } from './reassembly.ts';
import type { CapturedPacket, ChainEvent, DecodeError, StreamEvent } from './types.ts';

interface FeederChainOptions {
  /** Fail at the first trouble, for captures that are known to be whole. The application itself is never strict. */
  strict?: boolean;
  /**
   * For a caller that writes over its chunks between calls. Only packets on the game's ports are copied then: the bytes
   * of all others are lost with their chunk. Without this, every packet is copied.
   */
  reusedChunks?: boolean;
  pcapng?: PcapngFeederOptions;
  tcp?: TcpFeederOptions;
  framer?: FramerOptions;
}

/** A capture that cannot be read on, with the events of the packets before the damage. */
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
   * Takes the next bytes of the capture, wherever they are cut, and gives the events of each packet that they complete.
   */
  feed(chunk: Uint8Array): ChainEvent[] {
    const { packets, failure } = this.pcapng.feedUntilFailure(chunk);
    this.reportedFailure = failure;
    if (this.strict && failure !== null) throw failure;
    const events: ChainEvent[] = [];
    for (const packet of packets) {
      // Holes that are overdue at a packet's time are given up before the packet is told, so that whoever takes the
      // time from packets has all earlier bytes. Flows that end at that time are told after it: a match whose own time
      // is up too is then closed for that reason.
      const { timestampTicks, interfaceId, tsResolution } = packet;
      this.#forward(this.tcp.declareOverdueGaps(timestampTicks, interfaceId, tsResolution), events);
      events.push({ kind: 'packet', packet });
      this.feedPacket(packet, events);
    }
    if (failure !== null) throw new ChainFeedError(failure, events);
    return events;
  }

  /** Takes one packet that was read already. */
  feedPacket(packet: CapturedPacket, into: ChainEvent[] = []): ChainEvent[] {
    return this.#forward(this.tcp.feed(packet), into);
  }

  /** Moves the clock of a silent interface. */
  expireIdle(nowTicks: bigint, interfaceId: number): ChainEvent[] {
    return this.#forward(this.tcp.expireIdle(nowTicks, interfaceId), []);
  }

  /** Ends the capture: everything still held comes out. */
  close(): ChainEvent[] {
    // `end` would throw the reader's failure again, and the other two stages could not give what they hold.
    if (this.strict || this.reportedFailure === null) this.pcapng.end();
    const events = this.#forward(this.tcp.close(), []);
    // The reassembled flows have all ended by now. Only flows that a caller fed to `framer` directly are left.
    events.push(...this.framer.close());
    return events;
  }

  /** Adds each stream event, and right behind it what the frame cutter makes of it. */
  #forward(streamEvents: StreamEvent[], into: ChainEvent[]): ChainEvent[] {
    for (const event of streamEvents) {
      into.push(event);
      this.framer.forward(event, into);
    }
    return into;
  }
}
