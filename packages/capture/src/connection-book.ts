// Remembers what open flows do not hold: how connections began, which of their sides have closed, and which connections
// ended a short time ago.
import { ticksBetween, ticksIn } from './time.ts';
import type { CapturedPacket } from './types.ts';

/** A capture time, and the interface whose clock it was read on. */
interface Moment {
  ticks: bigint;
  tsResolution: number;
  interfaceId: number;
}

/** The SYN of one direction: it tells where the flow's bytes begin. */
export interface SynRecord extends Moment {
  isn: number;
  /** A fast-open SYN carries data. */
  dataLength: number;
}

export interface ConnectionRecord extends Moment {
  /** The keys of the connection's flows that have opened or sent a FIN. */
  flows: Set<string>;
  /** The sequence number that each flow's FIN occupies. */
  fins: Map<string, number>;
}

interface ConnectionBookOptions {
  maxEntries: number;
  idleTimeoutSeconds: number;
  tombstoneSeconds: number;
  isOpen: (flowKey: string) => boolean;
  /** Called for every entry that is dropped because there are too many. */
  onForgotten: (what: string) => void;
}

const SWEEP_SECONDS = 60;

export class ConnectionBook {
  /** By flow key. */
  readonly syns = new Map<string, SynRecord>();
  /** By connection key. */
  readonly connections = new Map<string, ConnectionRecord>();
  /**
   * By connection key: when a connection ended. For a while, late segments of that connection then open no new flow.
   */
  readonly tombstones = new Map<string, Moment>();
  readonly #options: ConnectionBookOptions;
  /**
   * By interface id: `from` is the time of the last sweep, `until` that of the next. If the clock was set back to
   * before `from`, the next packet sweeps at once.
   */
  readonly #swept: { from: bigint; until: bigint }[] = [];

  constructor(options: ConnectionBookOptions) {
    this.#options = options;
  }

  noteSyn(flowKey: string, packet: CapturedPacket, isn: number, dataLength: number): void {
    this.syns.set(flowKey, { ...momentOf(packet), isn, dataLength });
    this.#bound(this.syns, 'SYN record', this.#options.isOpen);
  }

  /** Adds the flow to its connection's record. A missing record is made. */
  join(connectionKey: string, flowKey: string, packet: CapturedPacket): ConnectionRecord {
    const moment = momentOf(packet);
    const known = this.connections.get(connectionKey);
    if (known !== undefined) {
      known.flows.add(flowKey);
      return Object.assign(known, moment);
    }
    const record = { ...moment, flows: new Set([flowKey]), fins: new Map<string, number>() };
    this.connections.set(connectionKey, record);
    // The new record must not be dropped, although its flow is not open yet.
    this.#bound(
      this.connections,
      'connection',
      (key, other) => key === connectionKey || this.#hasOpenFlow(other),
    );
    return record;
  }

  leave(connectionKey: string, flowKey: string): void {
    const record = this.connections.get(connectionKey);
    if (record === undefined) return;
    record.flows.delete(flowKey);
    if (record.flows.size === 0) this.connections.delete(connectionKey);
  }

  bury(connectionKey: string, moment: Moment): void {
    this.tombstones.set(connectionKey, moment);
    this.#bound(this.tombstones, 'tombstone', () => false);
  }

  /**
   * Whether a packet belongs to a connection that has ended, and came late. A SYN, a packet on another interface, or
   * one more than `tombstoneSeconds` after the end belongs to a new connection instead.
   */
  isBuried(connectionKey: string, isSyn: boolean, packet: CapturedPacket): boolean {
    const tombstone = this.tombstones.get(connectionKey);
    if (tombstone === undefined) return false;
    if (
      !isSyn &&
      tombstone.interfaceId === packet.interfaceId &&
      !isOlder(tombstone, packet.timestampTicks, this.#options.tombstoneSeconds)
    ) {
      return true;
    }
    this.tombstones.delete(connectionKey);
    return false;
  }

  /** Forgets old entries of the packet's interface, once a minute by that interface's clock. */
  sweep({ timestampTicks: now, tsResolution, interfaceId }: CapturedPacket): void {
    const swept = this.#swept[interfaceId];
    if (swept !== undefined && now >= swept.from && now < swept.until) return;
    this.#swept[interfaceId] = { from: now, until: now + ticksIn(SWEEP_SECONDS, tsResolution) };

    const { idleTimeoutSeconds, tombstoneSeconds, isOpen } = this.#options;
    const isPast = (entry: Moment, seconds: number) =>
      entry.interfaceId === interfaceId && isOlder(entry, now, seconds);
    for (const [key, tombstone] of this.tombstones) {
      if (isPast(tombstone, tombstoneSeconds)) this.tombstones.delete(key);
    }
    for (const [key, syn] of this.syns) {
      if (isPast(syn, idleTimeoutSeconds) && !isOpen(key)) this.syns.delete(key);
    }
    for (const [key, record] of this.connections) {
      if (isPast(record, idleTimeoutSeconds) && !this.#hasOpenFlow(record)) this.connections.delete(key);
    }
  }

  #hasOpenFlow({ flows }: ConnectionRecord): boolean {
    return [...flows].some((flowKey) => this.#options.isOpen(flowKey));
  }

  #bound<Entry>(map: Map<string, Entry>, what: string, isKept: (key: string, entry: Entry) => boolean): void {
    for (const [key, entry] of map) {
      if (map.size <= this.#options.maxEntries) return;
      if (isKept(key, entry)) continue;
      map.delete(key);
      this.#options.onForgotten(what);
    }
  }
}

function momentOf({ timestampTicks, tsResolution, interfaceId }: CapturedPacket): Moment {
  return { ticks: timestampTicks, tsResolution, interfaceId };
}

/** Whether more than `seconds` lie between the moment and `now`. */
export function isOlder({ ticks, tsResolution }: Moment, now: bigint, seconds: number): boolean {
  return ticksBetween(ticks, now, tsResolution) > seconds;
}
