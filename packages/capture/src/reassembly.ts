// Turns captured packets into the in-order byte streams of the game's connections, one for each direction.
import { copyOf } from './byte-pool.ts';
import { ConnectionBook, isOlder } from './connection-book.ts';
import { FlowNameCache, type FlowNames } from './flow-names.ts';
import { type Backlog, FlowStream, type StreamCounters, signedDistance } from './flow-stream.ts';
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
import { ticksBetween, ticksIn } from './time.ts';
import {
  type CapturedPacket,
  type ChainEvent,
  DecodeError,
  type ExpiryReason,
  type Flow,
  type StreamEvent,
} from './types.ts';

export interface TcpFeederOptions {
  /** Deliver nothing before `close`, and fail on everything that streaming mode only warns of. */
  strict?: boolean;
  idleTimeoutSeconds?: number;
  gapTimeoutSeconds?: number;
  /** Bytes that one flow may hold behind a hole. */
  maxReorderBytes?: number;
  maxFlows?: number;
  /** Whether a flow has carried a whole game frame: such flows are closed last. */
  carriedFrame?: (flowKey: string) => boolean;
  /** Bytes that all flows may hold together. */
  maxHeldBytes?: number;
  /** Entries of each kind that are remembered beside the open flows. */
  maxBookkeeping?: number;
  /** Delivered bytes of a flow against which repeated ones are compared. */
  overlapWindowBytes?: number;
  tombstoneSeconds?: number;
  /** Remember every flow's place in the order of opening, and go on with its offsets when it opens again. */
  recordFlowOrder?: boolean;
  /** Give the game's packets bytes of their own, so that whoever feeds them may write over theirs. */
  ownBytes?: boolean;
}

interface TcpStats extends StreamCounters {
  packets: number;
  segments: number;
  flowsSeen: number;
  expired: number;
  droppedSegments: number;
  evictedFlows: number;
  forgottenEntries: number;
  /** How often each message refused a packet. */
  packetWarnings: Map<string, number>;
}

interface TcpRetained {
  flows: number;
  synSequences: number;
  connections: number;
  tombstones: number;
  flowOrders: number;
}

/** The clock of one capture interface, moved by its packets. */
interface InterfaceClock {
  tsResolution: number | null;
  gapsChecked: bigint | null;
  swept: bigint | null;
  /** Between these two readings no flow can be idle and no sweep is due. */
  quietFrom: bigint;
  quietUntil: bigint;
}

interface FlowOrder {
  order: number;
  /** Where the next life of the flow begins. */
  resume: number;
}

type Names = FlowNames<FlowStream>;

interface Closing {
  names: Names;
  /** The packet with the second FIN. */
  packet: CapturedPacket;
}

const SWEEP_SECONDS = 60;
const ENTRIES_SWEPT_PER_PACKET = 64;

/** Far more than any capture of the game has. Flows beyond have no place in the order, and begin at offset 0 each time. */
const MAX_FLOW_ORDERS = 262_144;

/** Small segments cost more than their bytes: a flow that holds this many is as full as one at its byte limit. */
const MAX_HELD_SEGMENTS = 4096;
const MAX_HELD_SEGMENTS_OF_ALL = 65_536;

const DEFAULTS = {
  strict: false,
  idleTimeoutSeconds: 600,
  gapTimeoutSeconds: 5,
  maxReorderBytes: 4 * 1024 * 1024,
  maxFlows: 64,
  maxHeldBytes: 16 * 1024 * 1024,
  maxBookkeeping: 4096,
  overlapWindowBytes: 1024 * 1024,
  tombstoneSeconds: 60,
  recordFlowOrder: true,
  ownBytes: false,
};

const STRICT = {
  maxFlows: Infinity,
  maxHeldBytes: Infinity,
  maxBookkeeping: Infinity,
  overlapWindowBytes: Infinity,
  recordFlowOrder: true,
};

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
  readonly #options: typeof DEFAULTS & Pick<TcpFeederOptions, 'carriedFrame'>;
  #failure: DecodeError | null = null;
  #warnings: string[] = [];

  /** Open flows by key, in the order in which they opened. */
  readonly #flows = new Map<string, FlowStream>();
  readonly #backlog: Backlog = { bytes: 0, segments: 0 };
  readonly #book: ConnectionBook;
  readonly #flowOrders = new Map<string, FlowOrder>();
  /** By connection key: both FINs were seen, but not all bytes before them. */
  readonly #closing = new Map<string, Closing>();
  /** By interface id. */
  readonly #clocks: InterfaceClock[] = [];
  /** The packet count at the last sweep. */
  #sweptPackets = 0;

  /** The segment of the packet being fed. */
  readonly #place = emptyPlace();
  readonly #names = new FlowNameCache<FlowStream>();

  constructor(options: TcpFeederOptions = {}) {
    this.#options = { ...DEFAULTS, ...options, ...(options.strict ? STRICT : null) };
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

  /** Takes the next captured packet and tells what it made known. */
  feed(packet: CapturedPacket): StreamEvent[] {
    const events: StreamEvent[] = [];
    this.forward(packet, events);
    return events;
  }

  /** The same, with its events added to a list that others share. */
  forward(packet: CapturedPacket, into: ChainEvent[]): void {
    if (this.#failure !== null) throw this.#failure;
    this.stats.packets++;
    if (this.#options.strict) {
      this.#failingForGood(() => this.#collect(packet, into));
      return;
    }
    const isSegment = this.#locate(packet);
    const now = packet.timestampTicks;
    const clock = this.#clockOf(packet.interfaceId);
    this.#declareOverdueGaps(clock, now, packet.interfaceId, into);
    const isQuiet = now >= clock.quietFrom && now <= clock.quietUntil;
    if (!isQuiet) this.#expireIdle(clock, now, packet.interfaceId, into);
    if (isSegment) this.#apply(packet, into);
    if (!isQuiet) this.#tidy(clock, packet);
  }

  /**
   * Gives up the holes that are too old at this reading of an interface's clock. A clock that counts otherwise than
   * before is another capture's, as in a file of several: the flows of the first one have ended.
   */
  declareOverdueGaps(
    nowTicks: bigint,
    interfaceId: number,
    tsResolution: number | null = null,
  ): StreamEvent[] {
    const events: StreamEvent[] = [];
    if (this.#options.strict) return events;
    let clock = this.#clockOf(interfaceId);
    if (tsResolution !== null && tsResolution !== clock.tsResolution) {
      if (clock.tsResolution !== null) clock = this.#renewClock(interfaceId, events);
      clock.tsResolution = tsResolution;
    }
    this.#declareOverdueGaps(clock, nowTicks, interfaceId, events);
    return events;
  }

  #renewClock(interfaceId: number, into: ChainEvent[]): InterfaceClock {
    for (const flow of this.#flows.values()) {
      if (flow.interfaceId === interfaceId) this.#expireFlow(flow, 'idle', flow.lastTicks, into);
    }
    delete this.#clocks[interfaceId];
    return this.#clockOf(interfaceId);
  }

  /** Moves an interface's clock while no packet arrives. */
  expireIdle(nowTicks: bigint, interfaceId: number): StreamEvent[] {
    const events: StreamEvent[] = [];
    if (!this.#options.strict) {
      this.#expireIdle(this.#clockOf(interfaceId), nowTicks, interfaceId, events);
    }
    return events;
  }

  /** The end of the capture: every open flow ends with it. */
  close(): StreamEvent[] {
    if (this.#failure !== null) throw this.#failure;
    const events: StreamEvent[] = [];
    this.#failingForGood(() => {
      for (const flow of this.#flows.values()) {
        if (this.#options.strict) flow.merge(events);
        this.#expireFlow(flow, 'end', flow.lastTicks, events);
      }
    });
    return events;
  }

  activeFlows(): Flow[] {
    return Array.from(this.#flows.values(), (flow) => flow.names.flow);
  }

  /** The flow's place in the order in which flows first opened, or null when it has none. */
  flowOrder(flowKey: string): number | null {
    return this.#flowOrders.get(flowKey)?.order ?? null;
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
    const warnings = this.#warnings;
    this.#warnings = [];
    return warnings;
  }

  #warn(text: string): void {
    this.stats.warnings++;
    this.#warnings.push(text);
  }

  #failingForGood(work: () => void): void {
    try {
      work();
    } catch (error) {
      if (error instanceof DecodeError) this.#failure = error;
      throw error;
    }
  }

  #locate(packet: CapturedPacket): boolean {
    try {
      return locateTcp(packet.bytes, packet.linkType, packet.endian, this.#place);
    } catch (error) {
      if (!(error instanceof DecodeError)) throw error;
      const { packetWarnings } = this.stats;
      packetWarnings.set(error.message, (packetWarnings.get(error.message) ?? 0) + 1);
      this.#warn(`${error.message} (packet ${packet.index})`);
      return false;
    }
  }

  #apply(packet: CapturedPacket, into: ChainEvent[]): void {
    this.stats.segments++;
    const { sport, dport, seq, flags, payloadStart, payloadEnd } = this.#place;
    if (!isServerPort(sport) && !isServerPort(dport)) return;
    if (this.#options.ownBytes) packet.bytes = copyOf(packet.bytes);
    const names = this.#names.find(packet.bytes, this.#place);
    const isSyn = (flags & TCP_SYN) !== 0;
    const closing = this.#closing.size > 0 ? this.#closing.get(names.connectionKey) : undefined;
    if (isSyn && closing !== undefined) this.#expireConnection(names, 'fin', packet.timestampTicks, into);
    // A connection with an open stream is not buried.
    if (names.stream === null && this.#book.isBuried(names.connectionKey, isSyn, packet)) {
      this.stats.droppedSegments++;
      return;
    }
    if (isSyn) this.#noteSyn(names, packet, into);
    const sequence = isSyn ? (seq + 1) >>> 0 : seq;
    const length = payloadEnd - payloadStart;
    const flow = this.#touchedFlow(names, sequence, length, packet, into);
    if (flow !== undefined && length > 0) {
      flow.place(sequence, payloadAt(packet.bytes, this.#place), packet, into);
      if (flow.heldBytes > 0) this.#limitBacklog(flow, into);
    }
    if (flags & TCP_RST) this.#expireConnection(names, 'rst', packet.timestampTicks, into);
    else if (flags & TCP_FIN) this.#noteFin(names, (sequence + length) >>> 0, packet, into);
    else if (closing !== undefined) this.#endIfWhole(names, packet.timestampTicks, into);
  }

  /** Strict mode: keeps every payload until `close`. */
  #collect(packet: CapturedPacket, into: ChainEvent[]): void {
    const place = this.#place;
    if (!locateTcp(packet.bytes, packet.linkType, packet.endian, place)) return;
    this.stats.segments++;
    if (!isServerPort(place.sport) && !isServerPort(place.dport)) return;
    const names = this.#names.find(packet.bytes, place);
    const isSyn = (place.flags & TCP_SYN) !== 0;
    const length = place.payloadEnd - place.payloadStart;
    if (isSyn) {
      const known = this.#book.syns.get(names.key);
      if (known !== undefined && known.isn !== place.seq) {
        throw new DecodeError('Reused TCP connection; capture one match at a time');
      }
      this.#book.noteSyn(names.key, packet, place.seq, length);
    }
    const sequence = isSyn ? (place.seq + 1) >>> 0 : place.seq;
    const flow = this.#touchedFlow(names, sequence, length, packet, into);
    if (flow !== undefined && length > 0) flow.collect(sequence, payloadAt(packet.bytes, place), packet);
  }

  /** The segment's flow, refreshed. Only payload opens one. */
  #touchedFlow(
    names: Names,
    sequence: number,
    length: number,
    packet: CapturedPacket,
    into: ChainEvent[],
  ): FlowStream | undefined {
    let flow = names.stream ?? this.#flows.get(names.key);
    if (flow === undefined && length > 0) flow = this.#open(names, sequence, packet, into);
    flow?.touch(packet, this.stats.packets);
    return flow;
  }

  #open(names: Names, sequence: number, packet: CapturedPacket, into: ChainEvent[]): FlowStream {
    const { maxFlows, overlapWindowBytes, recordFlowOrder } = this.#options;
    if (this.#flows.size >= maxFlows) this.#evict(packet, into);
    const order = this.#flowOrders.get(names.key);
    const flow = new FlowStream(
      names,
      this.#firstSequence(names.key, sequence, packet),
      order?.resume ?? 0,
      overlapWindowBytes,
      this.stats,
      this.#backlog,
    );
    this.#flows.set(names.key, flow);
    names.stream = flow;
    const { fins } = this.#book.join(names.connectionKey, names.key, packet);
    const fin = fins.get(names.key);
    // A payload behind the FIN belongs to a later life of the flow than the FIN did.
    if (fin !== undefined && signedDistance(sequence, fin) >= 0) fins.delete(names.key);
    if (order === undefined) this.stats.flowsSeen++;
    if (order === undefined && recordFlowOrder && this.#flowOrders.size < MAX_FLOW_ORDERS) {
      this.#flowOrders.set(names.key, { order: this.#flowOrders.size, resume: 0 });
    }
    return flow;
  }

  /** A flow whose handshake was seen begins behind its SYN, so that bytes lost before its first payload are missed. */
  #firstSequence(flowKey: string, sequence: number, packet: CapturedPacket): number {
    const syn = this.#book.syns.get(flowKey);
    if (
      this.#options.strict ||
      syn === undefined ||
      syn.interfaceId !== packet.interfaceId ||
      isOlder(syn, packet.timestampTicks, this.#options.idleTimeoutSeconds) ||
      signedDistance(sequence, syn.isn + 1) < 0
    ) {
      return sequence;
    }
    return (syn.isn + 1) >>> 0;
  }

  #limitBacklog(flow: FlowStream, into: ChainEvent[]): void {
    const { maxReorderBytes, maxHeldBytes } = this.#options;
    if (flow.heldBytes > maxReorderBytes || flow.heldSegments > MAX_HELD_SEGMENTS) {
      flow.declareGaps('reorder buffer full', into);
    }
    while (this.#backlog.bytes > maxHeldBytes || this.#backlog.segments > MAX_HELD_SEGMENTS_OF_ALL) {
      let fullest: FlowStream | undefined;
      for (const other of this.#flows.values()) {
        if (other.heldBytes > (fullest?.heldBytes ?? 0)) fullest = other;
      }
      if (fullest === undefined) return;
      fullest.declareGaps('held bytes across flows over the limit', into);
    }
  }

  /** Tells a repeated SYN and the handshake's answer from a new connection on the same addresses and ports. */
  #noteSyn(names: Names, packet: CapturedPacket, into: ChainEvent[]): void {
    const { seq, ack, flags, payloadStart, payloadEnd } = this.#place;
    const { syns, connections } = this.#book;
    const known = syns.get(names.key);
    if (known?.isn === seq) return;
    const { reverseKey } = names;
    const other = syns.get(reverseKey);
    const acknowledged = other === undefined ? -1 : signedDistance(ack, other.isn + 1);
    const isAnswer =
      other !== undefined && (flags & TCP_ACK) !== 0 && acknowledged >= 0 && acknowledged <= other.dataLength;
    const flow = this.#flows.get(names.key);
    if (flow === undefined && !this.#flows.has(reverseKey)) {
      connections.delete(names.connectionKey);
      if (!isAnswer) syns.delete(reverseKey);
    } else if (!isAnswer || known !== undefined) {
      this.stats.warnings++;
      const message = 'Reused TCP connection; new SYN on an open 4-tuple';
      into.push(streamWarning(names, packet, 'reused-connection', message, flow?.expected ?? 0));
      this.#expireConnection(names, 'reused', packet.timestampTicks, into);
    }
    this.#book.noteSyn(names.key, packet, seq, payloadEnd - payloadStart);
  }

  /**
   * A connection ends with the FIN of its second direction: until then the other side may still send. What is missing
   * before a FIN is waited for as long as for any hole.
   */
  #noteFin(names: Names, position: number, packet: CapturedPacket, into: ChainEvent[]): void {
    const { fins } = this.#book.join(names.connectionKey, names.key, packet);
    fins.set(names.key, position);
    if (fins.size > 1) {
      if (!this.#closing.has(names.connectionKey)) this.#closing.set(names.connectionKey, { names, packet });
      this.#endIfWhole(names, packet.timestampTicks, into);
    } else if (!this.#flows.has(names.key) && !this.#flows.has(names.reverseKey)) {
      this.#book.syns.delete(names.key);
      this.#book.syns.delete(names.reverseKey);
    }
  }

  /** Ends a connection with both FINs unless bytes before one of them are still missing. */
  #endIfWhole(names: Names, now: bigint, into: ChainEvent[]): void {
    const { fins } = this.#book.connections.get(names.connectionKey) ?? {};
    const isOpen = this.#flows.has(names.key) || this.#flows.has(names.reverseKey);
    for (const [flowKey, fin] of fins ?? []) if (isOpen && this.#lacks(flowKey, fin)) return;
    this.#expireConnection(names, 'fin', now, into);
  }

  /** Whether bytes before a position are missing. Of a flow that has not begun, its SYN tells where they would. */
  #lacks(flowKey: string, position: number): boolean {
    const flow = this.#flows.get(flowKey);
    if (flow !== undefined) return flow.lacks(position);
    const syn = this.#book.syns.get(flowKey);
    return syn !== undefined && signedDistance(position, syn.isn + 1) > 0;
  }

  #endOverdueClosings(now: bigint, interfaceId: number, into: ChainEvent[]): void {
    for (const { names, packet } of this.#closing.values()) {
      if (packet.interfaceId !== interfaceId) continue;
      const waited = ticksBetween(packet.timestampTicks, now, packet.tsResolution);
      if (waited > this.#options.gapTimeoutSeconds) this.#expireConnection(names, 'fin', now, into);
      else this.#endIfWhole(names, now, into);
    }
  }

  #expireConnection(names: Names, reason: 'rst' | 'fin' | 'reused', now: bigint, into: ChainEvent[]): void {
    const { connections, syns } = this.#book;
    this.#closing.delete(names.connectionKey);
    let last: FlowStream | undefined;
    for (const flowKey of connections.get(names.connectionKey)?.flows ?? []) {
      const flow = this.#flows.get(flowKey);
      if (flow === undefined) continue;
      this.#expireFlow(flow, reason, now, into);
      last = flow;
    }
    connections.delete(names.connectionKey);
    syns.delete(names.key);
    syns.delete(names.reverseKey);
    if (last !== undefined && reason !== 'reused') {
      const { tsResolution, interfaceId } = last;
      this.#book.bury(names.connectionKey, { ticks: now, tsResolution, interfaceId });
    }
  }

  #expireFlow(flow: FlowStream, reason: ExpiryReason, arrivalTicks: bigint, into: ChainEvent[]): void {
    const { key, connectionKey } = flow.names;
    flow.declareGaps(`flow expired (${reason})`, into);
    flow.close();
    this.#flows.delete(key);
    if (!this.#flows.has(flow.names.reverseKey)) this.#closing.delete(connectionKey);
    flow.names.stream = null;
    const order = this.#flowOrders.get(key);
    if (order !== undefined) order.resume = flow.expected;
    this.stats.expired++;
    into.push(streamExpired(flow.names, flow, reason, arrivalTicks, flow.expected));
    this.#book.syns.delete(key);
    this.#book.leave(connectionKey, key);
  }

  /** Closes one flow to open another: first those without a game frame, then the quietest. */
  #evict(packet: CapturedPacket, into: ChainEvent[]): void {
    const { carriedFrame } = this.#options;
    const candidates = Array.from(this.#flows.values(), (flow) => ({
      flow,
      carried: carriedFrame?.(flow.names.key) ?? false,
    }));
    const [victim] = candidates.sort(
      (a, b) =>
        Number(a.carried) - Number(b.carried) ||
        a.flow.delivered - b.flow.delivered ||
        a.flow.lastPacket - b.flow.lastPacket,
    );
    if (victim === undefined) return;
    let why = 'it had carried no game frame, and delivered the fewest bytes of those that had not';
    if (carriedFrame === undefined) why = 'it had delivered the fewest bytes';
    else if (victim.carried)
      why = 'every open flow had carried a game frame, and it had delivered the fewest bytes';
    const message = `TCP flow limit: ${this.#flows.size} flows open, so this one was closed to open another: ${why}`;
    this.stats.evictedFlows++;
    this.stats.warnings++;
    into.push(streamWarning(victim.flow.names, packet, 'flow-limit', message, victim.flow.expected));
    this.#expireFlow(victim.flow, 'evicted', packet.timestampTicks, into);
  }

  #clockOf(interfaceId: number): InterfaceClock {
    let clock = this.#clocks[interfaceId];
    if (clock === undefined) {
      clock = { tsResolution: null, gapsChecked: null, swept: null, quietFrom: 0n, quietUntil: -1n };
      this.#clocks[interfaceId] = clock;
    }
    return clock;
  }

  #declareOverdueGaps(clock: InterfaceClock, now: bigint, interfaceId: number, into: ChainEvent[]): void {
    const waiting = this.#backlog.segments + this.#closing.size;
    if (waiting === 0 || clock.gapsChecked === now) return;
    clock.gapsChecked = now;
    for (const flow of this.#flows.values()) {
      if (flow.interfaceId === interfaceId) {
        flow.declareOverdueGaps(now, this.#options.gapTimeoutSeconds, into);
      }
    }
    this.#endOverdueClosings(now, interfaceId, into);
  }

  #expireIdle(clock: InterfaceClock, now: bigint, interfaceId: number, into: ChainEvent[]): void {
    const { idleTimeoutSeconds, gapTimeoutSeconds } = this.#options;
    const areGapsDue = clock.gapsChecked !== now;
    for (const flow of this.#flows.values()) {
      if (flow.interfaceId !== interfaceId) continue;
      if (ticksBetween(flow.lastTicks, now, flow.tsResolution) > idleTimeoutSeconds) {
        this.#expireFlow(flow, 'idle', now, into);
      } else if (areGapsDue) {
        flow.declareOverdueGaps(now, gapTimeoutSeconds, into);
      }
    }
    if (areGapsDue) this.#endOverdueClosings(now, interfaceId, into);
    clock.gapsChecked = now;
  }

  /** Sweeps the book when it is due, and finds how long the interface may now go without a look at its flows. */
  #tidy(clock: InterfaceClock, { timestampTicks: now, tsResolution, interfaceId }: CapturedPacket): void {
    const { idleTimeoutSeconds } = this.#options;
    clock.quietUntil = -1n;
    const sinceSweep = clock.swept === null ? -1 : ticksBetween(clock.swept, now, tsResolution);
    if (clock.swept === null || sinceSweep < 0 || sinceSweep >= SWEEP_SECONDS) {
      // A clock that leaps with every packet would make each of them pay for a look at the whole book.
      if (this.stats.packets - this.#sweptPackets < this.#book.size / ENTRIES_SWEPT_PER_PACKET) return;
      this.#sweptPackets = this.stats.packets;
      clock.swept = now;
      this.#book.sweep(now, interfaceId);
    }
    clock.quietFrom = now;
    clock.quietUntil = clock.swept + ticksIn(SWEEP_SECONDS, tsResolution) - 1n;
    // A flow that is refreshed from now on cannot be idle before this.
    const refreshed = now + ticksIn(idleTimeoutSeconds, tsResolution);
    if (refreshed < clock.quietUntil) clock.quietUntil = refreshed;
    for (const flow of this.#flows.values()) {
      if (flow.interfaceId !== interfaceId) continue;
      const idle = flow.lastTicks + ticksIn(idleTimeoutSeconds, flow.tsResolution);
      if (idle < clock.quietUntil) clock.quietUntil = idle;
    }
  }
}
