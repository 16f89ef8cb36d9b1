// Joins the capture reader, the TCP reassembly and the frame cutter into one ordered stream of events.

import { Framer } from './flow-framers.ts';
import { PcapngFeeder, type PcapngFeederOptions } from './pcapng-reader.ts';
import { TcpFeeder, type TcpFeederOptions } from './reassembly.ts';
import type { ChainEvent, DecodeError, StreamEvent } from './types.ts';

interface FeederChainOptions {
  /** Fail at the first trouble, for captures that are known to be whole. The application itself is never strict. */
  strict?: boolean;
  /** The caller writes over its chunks between calls. Only the game's packets keep their bytes then. */
  reusedChunks?: boolean;
  pcapng?: PcapngFeederOptions;
  tcp?: TcpFeederOptions;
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
  readonly pcapng: PcapngFeeder;
  readonly tcp: TcpFeeder;
  readonly #framer: Framer;
  readonly #strict: boolean;
  /** The capture reader's failure, which `feed` has told. */
  #failure: DecodeError | null = null;

  constructor({ strict = false, reusedChunks = false, pcapng, tcp }: FeederChainOptions = {}) {
    this.#strict = strict;
    this.pcapng = new PcapngFeeder({ strict, copy: !reusedChunks, ...pcapng });
    this.#framer = new Framer(strict);
    this.tcp = new TcpFeeder({
      carriedFrame: (flowKey) => this.#framer.carriedFrame(flowKey),
      strict,
      ownBytes: reusedChunks,
      ...tcp,
    });
  }

  /** Takes the next bytes of the capture, cut anywhere: the events of every packet that they complete. */
  feed(chunk: Uint8Array): ChainEvent[] {
    const { packets, failure } = this.pcapng.feedUntilFailure(chunk);
    this.#failure = failure;
    if (this.#strict && failure !== null) throw failure;
    const events: ChainEvent[] = [];
    for (const packet of packets) {
      // What a packet's time makes overdue comes before the packet itself: whoever sets a clock by it has all until then.
      const { timestampTicks, interfaceId, tsResolution } = packet;
      this.#forward(this.tcp.declareOverdueGaps(timestampTicks, interfaceId, tsResolution), events);
      events.push({ kind: 'packet', packet });
      this.#forward(this.tcp.feed(packet), events);
    }
    if (failure !== null) throw new ChainFeedError(failure, events);
    return events;
  }

  /** Moves the clock of a silent interface. */
  expireIdle(nowTicks: bigint, interfaceId: number): ChainEvent[] {
    return this.#forward(this.tcp.expireIdle(nowTicks, interfaceId), []);
  }

  /** Ends the capture: everything still held comes out. */
  close(): ChainEvent[] {
    // A failure that was told already does not keep the other two stages from giving what they hold.
    if (this.#strict || this.#failure === null) this.pcapng.end();
    return this.#forward(this.tcp.close(), []);
  }

  /** Adds each stream event, and right behind it what the frame cutter makes of it. */
  #forward(streamEvents: StreamEvent[], into: ChainEvent[]): ChainEvent[] {
    for (const event of streamEvents) {
      into.push(event);
      this.#framer.forward(event, into);
    }
    return into;
  }
}
