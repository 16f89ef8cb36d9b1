// Turns captured packets into the in-order byte streams of the game's connections, one for each direction.
import { ConnectionBook, type ConnectionRecord, isOlder, type SynRecord } from './connection-book.ts';
import { FlowNameCache, type FlowNames } from './flow-names.ts';
import { FlowStream, type StreamCounters, signedDistance } from './flow-stream.ts';
import {
  emptyPlace,
  isServerPort,
  locateTcp,
  payloadAt,
  TCP_ACK,
  TCP_FIN,
  TCP_RST,
  TCP_SYN,
} from './headers.ts';
import { streamExpired, streamWarning } from './stream-events.ts';
import { StrictStreams } from './strict-streams.ts';
import { ticksBetween } from './time.ts';
import { type CapturedPacket, DecodeError, type ExpiryReason, type Flow, type StreamEvent } from './types.ts';

const DEFAULTS = {
  /** Deliver nothing before `close`, and throw at damage that otherwise only gives a warning. */
  strict: false,
  idleTimeoutSeconds: 600,
  gapTimeoutSeconds: 5,
  /** Bytes that one flow may hold behind a hole. */
  maxReorderBytes: 4 * 1024 * 1024,
  /** Bytes that all flows may hold together. */
  maxHeldBytes: 16 * 1024 * 1024,
  maxFlows: 64,
  /** How many connections, SYNs and ended connections are each remembered besides the open flows. */
  maxBookkeeping: 4096,
  /** How many delivered bytes of a flow are kept, to compare repeated bytes with them. */
  overlapWindowBytes: 1024 * 1024,
  tombstoneSeconds: 60,
  /** Remember every flow's place in the order of opening, and go on with its offsets when it opens again. */
  recordFlowOrder: true,
  /** Copy the bytes of the game's packets, so that the caller may overwrite its own. */
  ownBytes: false,
  /** Whether a flow has carried a whole game frame. When there are too many flows, such a flow is closed last. */
  carriedFrame: null as ((flowKey: string) => boolean) | null,
};

export type TcpFeederOptions = Partial<typeof DEFAULTS>;

/** How many segments one flow may hold behind a hole. Many small segments take more memory than their bytes alone. */
const MAX_HELD_SEGMENTS = 4096;

interface TcpStats extends StreamCounters {
  packets: number;
  segments: number;
  flowsSeen: number;
  expired: number;
  droppedSegments: number;
  evictedFlows: number;
  forgottenEntries: number;
  /** How many packets could not be read, by error message. */
  packetWarnings: Map<string, number>;
}

interface TcpRetained {
  flows: number;
  synSequences: number;
  connections: number;
  tombstones: number;
  flowOrders: number;
}

interface OpenFlow {
  names: FlowNames;
  stream: FlowStream;
  connection: ConnectionRecord;
  /** The flow's last packet, with payload or without. */
  last: CapturedPacket;
}

interface FlowOrder {
  order: number;
  /** The stream offset at which the flow goes on when it opens again. */
  resume: number;
}

export class TcpFeeder {
  readonly stats: TcpStats = {
    packets: 0,
    segments: 0,
    flowsSeen: 0,
    gaps: 0,
    conflicts: 0,
    expired: 0,
    droppedSegments: 0,
    staleSegments: 0,
    evictedFlows: 0,
    forgottenEntries: 0,
    packetWarnings: new Map(),
    warnings: 0,
  };
  readonly #options: typeof DEFAULTS;
  readonly #strict: StrictStreams | null;
  readonly #warnings: string[] = [];
  /** The segment of the packet being fed. */
  readonly #segment = emptyPlace();
  readonly #names = new FlowNameCache();
  /** The open flows by flow key, in the order in which they opened. */
  readonly #flows = new Map<string, OpenFlow>();
  readonly #flowOrders = new Map<string, FlowOrder>();
  readonly #book: ConnectionBook;

  constructor(options: TcpFeederOptions = {}) {
    this.#options = { ...DEFAULTS, ...options };
    this.#strict = this.#options.strict ? new StrictStreams(this.stats) : null;
    this.#book = new ConnectionBook({
      maxEntries: this.#options.maxBookkeeping,
      idleTimeoutSeconds: this.#options.idleTimeoutSeconds,
      tombstoneSeconds: this.#options.tombstoneSeconds,
      isOpen: (flowKey) => this.#flows.has(flowKey),
      onForgotten: (what) => {
        this.stats.forgottenEntries++;
        this.#warn(`TCP bookkeeping full: the oldest ${what} was forgotten`);
      },
    });
  }

  /**
   * Takes the next captured packet. Before the packet itself is read, its time may end any flow of the same interface.
   */
  feed(packet: CapturedPacket): StreamEvent[] {
    this.stats.packets++;
    if (this.#strict !== null) {
      this.#strict.keep(packet);
      return [];
    }
    const events = this.expireIdle(packet.timestampTicks, packet.interfaceId);
    if (this.#locate(packet)) this.#apply(packet, events);
    this.#book.sweep(packet);
    return events;
  }

  /**
   * Gives up the holes on an interface that are too old at the time `now`. If the clock's resolution has changed,
   * another capture has begun in the same file, and the flows of the earlier capture end.
   */
  declareOverdueGaps(now: bigint, interfaceId: number, tsResolution: number): StreamEvent[] {
    const events: StreamEvent[] = [];
    for (const flow of this.#flows.values()) {
      const { last, stream } = flow;
      if (last.interfaceId !== interfaceId) continue;
      if (tsResolution !== last.tsResolution) {
        this.#expireFlow(flow, 'idle', last.timestampTicks, events);
      } else {
        stream.declareOverdueGaps(now, this.#options.gapTimeoutSeconds, events);
      }
    }
    return events;
  }

  /**
   * Ends the flows on an interface that have been silent for too long at the time `now`. Also gives up holes that are
   * too old, since nothing else does that while no packets arrive.
   */
  expireIdle(now: bigint, interfaceId: number): StreamEvent[] {
    const events: StreamEvent[] = [];
    for (const flow of this.#flows.values()) {
      const { names, last, stream, connection } = flow;
      if (last.interfaceId !== interfaceId) continue;
      if (this.#isClosed(connection, now)) {
        this.#expireConnection(names, 'fin', now, events);
      } else if (
        ticksBetween(last.timestampTicks, now, last.tsResolution) > this.#options.idleTimeoutSeconds
      ) {
        this.#expireFlow(flow, 'idle', now, events);
      } else {
        stream.declareOverdueGaps(now, this.#options.gapTimeoutSeconds, events);
      }
    }
    return events;
  }

  /** The end of the capture: every open flow ends with it. */
  close(): StreamEvent[] {
    if (this.#strict !== null) return this.#strict.close();
    const events: StreamEvent[] = [];
    for (const flow of this.#flows.values()) this.#expireFlow(flow, 'end', flow.last.timestampTicks, events);
    return events;
  }

  activeFlows(): Flow[] {
    return Array.from(this.#flows.values(), ({ names }) => names.flow);
  }

  /** The flow's place in the order in which flows first opened, or null when it has none. */
  flowOrder(flowKey: string): number | null {
    return this.#strict?.flowOrder(flowKey) ?? this.#flowOrders.get(flowKey)?.order ?? null;
  }

  retained(): TcpRetained {
    return {
      flows: this.#flows.size,
      synSequences: this.#book.syns.size,
      connections: this.#book.connections.size,
      tombstones: this.#book.tombstones.size,
      flowOrders: this.#flowOrders.size,
    };
  }

  takeWarnings(): string[] {
    return this.#warnings.splice(0);
  }

  #warn(text: string): void {
    this.stats.warnings++;
    this.#warnings.push(text);
  }

  #locate(packet: CapturedPacket): boolean {
    try {
      return locateTcp(packet.bytes, packet.linkType, this.#segment);
    } catch (error) {
      if (!(error instanceof DecodeError)) throw error;
      const { packetWarnings } = this.stats;
      packetWarnings.set(error.message, (packetWarnings.get(error.message) ?? 0) + 1);
      this.#warn(`${error.message} (packet ${packet.index})`);
      return false;
    }
  }

  #apply(packet: CapturedPacket, into: StreamEvent[]): void {
    this.stats.segments++;
    const { sport, dport, seq, flags, payloadStart, payloadEnd } = this.#segment;
    if (!isServerPort(sport) && !isServerPort(dport)) return;
    if (this.#options.ownBytes) packet.bytes = new Uint8Array(packet.bytes);
    const names = this.#names.find(packet.bytes, this.#segment);
    const isSyn = (flags & TCP_SYN) !== 0;
    if (this.#book.isBuried(names.connectionKey, isSyn, packet)) {
      this.stats.droppedSegments++;
      return;
    }
    if (isSyn) this.#noteSyn(names, packet, into);
    // A SYN takes one sequence number, and so does a FIN.
    const sequence = isSyn ? (seq + 1) >>> 0 : seq;
    const length = payloadEnd - payloadStart;
    let flow = this.#flows.get(names.key);
    if (flow === undefined && length > 0) flow = this.#open(names, sequence, packet, into);
    if (flow !== undefined) {
      flow.last = packet;
      if (length > 0) this.#place(flow, sequence, packet, into);
    }
    if (flags & TCP_RST) this.#expireConnection(names, 'rst', packet.timestampTicks, into);
    else if (flags & TCP_FIN) this.#noteFin(names, (sequence + length) >>> 0, packet, into);
  }

  /**
   * Notes the SYN. If it is neither a repeated one nor the first answer in a handshake, a new connection begins, and an
   * open one with the same addresses and ports ends.
   */
  #noteSyn(names: FlowNames, packet: CapturedPacket, into: StreamEvent[]): void {
    const { seq, ack, flags, payloadStart, payloadEnd } = this.#segment;
    const { syns, connections } = this.#book;
    const known = syns.get(names.key);
    if (known?.isn === seq) return;
    const isAnswer = (flags & TCP_ACK) !== 0 && answers(ack, syns.get(names.reverseKey));
    const flow = this.#flows.get(names.key);
    if (flow === undefined && !this.#flows.has(names.reverseKey)) {
      // An earlier attempt may have left a lone FIN, or a SYN that nobody answered.
      connections.delete(names.connectionKey);
      if (!isAnswer) syns.delete(names.reverseKey);
    } else if (!isAnswer || known !== undefined) {
      this.stats.warnings++;
      const message = 'Reused TCP connection; new SYN on an open 4-tuple';
      const offset = flow?.stream.expected ?? 0;
      into.push(streamWarning(names, packet, 'reused-connection', message, offset));
      this.#expireConnection(names, 'reused', packet.timestampTicks, into);
    }
    this.#book.noteSyn(names.key, packet, seq, payloadEnd - payloadStart);
  }

  #open(names: FlowNames, sequence: number, packet: CapturedPacket, into: StreamEvent[]): OpenFlow {
    const { maxFlows, overlapWindowBytes, recordFlowOrder } = this.#options;
    if (this.#flows.size >= maxFlows) this.#evict(packet, into);
    const order = this.#flowOrders.get(names.key);
    if (order === undefined) {
      this.stats.flowsSeen++;
      if (recordFlowOrder) this.#flowOrders.set(names.key, { order: this.#flowOrders.size, resume: 0 });
    }
    const first = this.#firstSequence(names.key, sequence, packet);
    const stream = new FlowStream(names, first, order?.resume ?? 0, overlapWindowBytes, this.stats);
    const connection = this.#book.join(names.connectionKey, names.key, packet);
    const fin = connection.fins.get(names.key);
    // Payload after the FIN belongs to a new connection, for which the old FIN does not count.
    if (fin !== undefined && signedDistance(sequence, fin) >= 0) connection.fins.delete(names.key);
    const flow = { names, stream, connection, last: packet };
    this.#flows.set(names.key, flow);
    return flow;
  }

  /**
   * The sequence number at which a flow begins. If its SYN was captured, that is right after the SYN, so that missing
   * first bytes are noticed.
   */
  #firstSequence(flowKey: string, sequence: number, packet: CapturedPacket): number {
    const syn = this.#book.syns.get(flowKey);
    if (
      syn === undefined ||
      syn.interfaceId !== packet.interfaceId ||
      isOlder(syn, packet.timestampTicks, this.#options.idleTimeoutSeconds) ||
      signedDistance(sequence, syn.isn + 1) < 0
    ) {
      return sequence;
    }
    return (syn.isn + 1) >>> 0;
  }

  /**
   * Closes one flow to make room for another. Flows that have carried no game frame go first, and among equals the one
   * that has delivered the fewest bytes.
   */
  #evict(packet: CapturedPacket, into: StreamEvent[]): void {
    const candidates = Array.from(this.#flows.values(), (flow) => ({
      flow,
      carried: this.#options.carriedFrame?.(flow.names.key) ?? null,
    }));
    const victim = candidates.sort(
      (a, b) =>
        Number(a.carried) - Number(b.carried) ||
        a.flow.stream.delivered - b.flow.stream.delivered ||
        a.flow.last.index - b.flow.last.index,
    )[0]!;
    const why = whyEvicted(victim.carried);
    const message = `TCP flow limit: ${this.#flows.size} flows open, so this one was closed to open another: ${why}`;
    const { names, stream } = victim.flow;
    this.stats.evictedFlows++;
    this.stats.warnings++;
    into.push(streamWarning(names, packet, 'flow-limit', message, stream.expected));
    this.#expireFlow(victim.flow, 'evicted', packet.timestampTicks, into);
  }

  #place({ stream }: OpenFlow, sequence: number, packet: CapturedPacket, into: StreamEvent[]): void {
    const { maxReorderBytes, maxHeldBytes } = this.#options;
    stream.place(sequence, payloadAt(packet.bytes, this.#segment), packet, into);
    if (stream.heldBytes === 0) return;
    if (stream.heldBytes > maxReorderBytes || stream.heldSegments > MAX_HELD_SEGMENTS) {
      stream.declareGaps('reorder buffer full', into);
    }
    const streams = Array.from(this.#flows.values(), (flow) => flow.stream);
    while (streams.reduce((sum, { heldBytes }) => sum + heldBytes, 0) > maxHeldBytes) {
      const fullest = streams.reduce((a, b) => (b.heldBytes > a.heldBytes ? b : a));
      fullest.declareGaps('held bytes across flows over the limit', into);
    }
  }

  #noteFin(names: FlowNames, position: number, packet: CapturedPacket, into: StreamEvent[]): void {
    const connection = this.#book.join(names.connectionKey, names.key, packet);
    connection.fins.set(names.key, position);
    if (this.#isClosed(connection, packet.timestampTicks)) {
      this.#expireConnection(names, 'fin', packet.timestampTicks, into);
    } else if (!this.#flows.has(names.key) && !this.#flows.has(names.reverseKey)) {
      // The connection ends without having carried anything.
      this.#book.syns.delete(names.key);
      this.#book.syns.delete(names.reverseKey);
    }
  }

  /**
   * Whether both sides have sent a FIN. After only one FIN, the other side may still send. If bytes before a FIN are
   * missing, the connection stays open until the gap timeout.
   */
  #isClosed(connection: ConnectionRecord, now: bigint): boolean {
    if (connection.fins.size < 2) return false;
    if (isOlder(connection, now, this.#options.gapTimeoutSeconds)) return true;
    return [...connection.fins].every(([flowKey, fin]) => !this.#flows.get(flowKey)?.stream.lacks(fin));
  }

  #expireConnection(
    names: FlowNames,
    reason: 'rst' | 'fin' | 'reused',
    now: bigint,
    into: StreamEvent[],
  ): void {
    const { connections, syns } = this.#book;
    let last: CapturedPacket | undefined;
    for (const flowKey of connections.get(names.connectionKey)?.flows ?? []) {
      const flow = this.#flows.get(flowKey);
      if (flow === undefined) continue;
      this.#expireFlow(flow, reason, now, into);
      last = flow.last;
    }
    connections.delete(names.connectionKey);
    syns.delete(names.key);
    syns.delete(names.reverseKey);
    if (last !== undefined && reason !== 'reused') {
      const { tsResolution, interfaceId } = last;
      this.#book.bury(names.connectionKey, { ticks: now, tsResolution, interfaceId });
    }
  }

  #expireFlow(
    { names, stream, last }: OpenFlow,
    reason: ExpiryReason,
    now: bigint,
    into: StreamEvent[],
  ): void {
    stream.declareGaps(`flow expired (${reason})`, into);
    this.#flows.delete(names.key);
    const order = this.#flowOrders.get(names.key);
    if (order !== undefined) order.resume = stream.expected;
    this.stats.expired++;
    into.push(streamExpired(names, last, reason, now, stream.expected));
    this.#book.syns.delete(names.key);
    this.#book.leave(names.connectionKey, names.key);
  }
}

/** Whether `ack` acknowledges the SYN, with or without the data that the SYN carried. */
function answers(ack: number, syn: SynRecord | undefined): boolean {
  if (syn === undefined) return false;
  const ofData = signedDistance(ack, syn.isn + 1);
  return ofData >= 0 && ofData <= syn.dataLength;
}

/**
 * Why this flow was closed. `carriedFrame` is null when the feeder works without a frame cutter: nobody knows then
 * which flows have carried frames.
 */
function whyEvicted(carriedFrame: boolean | null): string {
  if (carriedFrame === null) return 'it had delivered the fewest bytes';
  return carriedFrame
    ? 'every open flow had carried a game frame, and it had delivered the fewest bytes'
    : 'it had carried no game frame, and delivered the fewest bytes of those that had not';
}
