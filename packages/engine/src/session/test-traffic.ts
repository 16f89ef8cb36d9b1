// Hand-made traffic for the session's tests: a tiny protocol, and connections whose every frame is told to a session.
import {
  type CapturedPacket,
  type ChainEvent,
  type ExpiryReason,
  type Flow,
  type FrameEvent,
  flowDirection,
  flowKeyString,
  type InterfaceDescription,
  type ProtocolSchema,
  reverseFlow,
  xorTransform,
} from '@orvane/capture';
import type { DriftReport, LobbyObservation, SessionEvent, SessionMatch, SessionOptions } from '../types.ts';
import { Session } from './session.ts';

const EMPTY_IDS = [
  200, 201, 602, 604, 605, 607, 608, 609, 610, 611, 617, 630, 1628, 1688, 1690, 1691, 1692, 1693, 1694,
];

type Fields = [name: string, type: string, kind?: 'enum'][];

function classOf(...fields: Fields): ProtocolSchema['classes'][string] {
  return {
    fields: Object.fromEntries(fields.map(([name, type]) => [name, type])),
    order: fields.map(([name, , kind]) => [name, kind ?? 'value']),
  };
}

const int = (name: string): Fields[number] => [name, 'int'];
const packet = (id: number, name: string) => [id, { class: name, name: `P${id}` }] as const;

const SCHEMA: ProtocolSchema = {
  schema_version: 'hand-made',
  classes: {
    Empty: classOf(),
    Verify: classOf(['a', 'long']),
    Start: classOf(['a', 'State']),
    State: classOf(int('a'), int('b'), int('c'), int('d'), ['e', 'Battle']),
    Battle: classOf(['a', 'long'], int('b'), int('c'), int('d'), int('e'), int('f'), int('g')),
    End: classOf(int('a'), ['b', 'EndState']),
    EndState: classOf(int('a'), ['b', 'long']),
    RankData: classOf(
      ['a', 'Result', 'enum'],
      int('b'),
      ['c', 'Rating'],
      int('d'),
      int('e'),
      int('f'),
      int('g'),
      int('h'),
      ['i', 'Rotation'],
    ),
    Rating: classOf(int('a'), int('b')),
    Rotation: classOf(['a', 'List<Row>']),
    Row: classOf(int('a'), int('b'), int('c')),
    History: classOf(['a', 'List<Entry>']),
    Entry: classOf(['a', 'long'], ['b', 'long']),
  },
  enums: { Result: { 0: 'NEC_OK' } },
  packet_ids: Object.fromEntries([
    ...EMPTY_IDS.map((id) => packet(id, 'Empty')),
    packet(612, 'End'),
    packet(1609, 'Start'),
    packet(1673, 'RankData'),
    packet(1681, 'History'),
    packet(1687, 'Verify'),
  ]),
};

/** A number as the protocol writes it: its sign in the lowest bit, 7 bits a byte. */
export function long(value: bigint | number): number[] {
  const signed = BigInt(value);
  let rest = BigInt.asUintN(64, (signed << 1n) ^ (signed >> 63n));
  const bytes: number[] = [];
  for (; rest > 0x7fn; rest >>= 7n) bytes.push(Number(rest & 0x7fn) | 0x80);
  return [...bytes, Number(rest)];
}

export const startBody = (matchId: bigint) => [1, 0, 0, 0, 0, 1, ...long(matchId), 0, 0, 0, 0, 0, 0];
export const endBody = (matchId: bigint) => [0, 1, 0, ...long(matchId)];
export const ratingBody = (rating: number, rows: [id: number, level: number][] = []) => [
  ...[0, 0, 1, 0, ...long(rating), 0, 0, 0, 0, 0, 1, rows.length],
  ...rows.flatMap(([id, level]) => [1, ...long(id), ...long(level), 0]),
];
export const historyBody = (ids: bigint[]) => [
  ids.length,
  ...ids.flatMap((id) => [1, ...long(5), ...long(id)]),
];

const SECOND = 1_000_000n;

interface Place {
  /** The client's port; tells connections apart. */
  port: number;
  client?: string;
  server?: string;
  interfaceId?: number;
}

/** One connection between the client and a game server. */
export class Wire {
  readonly fromServer: Flow;
  readonly interfaceId: number;
  readonly #traffic: Traffic;

  constructor(
    traffic: Traffic,
    { port, client = '10.0.0.5', server = '203.0.113.7', interfaceId = 0 }: Place,
  ) {
    this.#traffic = traffic;
    this.interfaceId = interfaceId;
    this.fromServer = { ipVersion: 4, src: server, dst: client, sport: 9301, dport: port };
  }

  server(packetId: number, body: number[] = []): FrameEvent {
    return this.#traffic.frame(this.fromServer, this.interfaceId, packetId, body);
  }

  client(packetId: number, body: number[] = []): FrameEvent {
    return this.#traffic.frame(reverseFlow(this.fromServer), this.interfaceId, packetId, body);
  }

  /** The client names the player, the server answers, and the search for a match begins. */
  queue(uid = 77n): void {
    this.client(1687, long(uid));
    this.server(1688);
    this.server(1690);
  }

  expire(reason: ExpiryReason, sides: ('server' | 'client')[] = ['server', 'client']): void {
    for (const side of sides) {
      const flow = side === 'server' ? this.fromServer : reverseFlow(this.fromServer);
      this.#traffic.feed({
        kind: 'expired',
        reason,
        streamOffset: 0,
        ...this.#traffic.sighting(flow, this.interfaceId),
      });
    }
  }
}

/** Feeds a session, and keeps what it answers. */
export class Traffic {
  readonly session: Session;
  /** Microseconds. */
  now = 1_790_000_000n * SECOND;
  #told: SessionEvent[] = [];
  #packets = 0;
  #sequence = 0n;
  readonly #offsets = new Map<string, number>();
  readonly #interfaces = new Map<number, InterfaceDescription>();

  constructor(options: Partial<SessionOptions> = {}) {
    this.session = new Session({ schema: SCHEMA, lookups: { units: {}, equipment: {} }, ...options });
  }

  wire(port: number, place: Omit<Place, 'port'> = {}): Wire {
    return new Wire(this, { port, ...place });
  }

  /** Lets capture time pass, to the microsecond, and steps an interface's clock. */
  wait(seconds: number, ticks = 0n, interfaceId = 0): void {
    this.now += BigInt(seconds) * SECOND + ticks;
    this.#told.push(...this.session.advance(this.now, interfaceId));
  }

  feed(event: ChainEvent): void {
    this.#told.push(...this.session.feed(event));
  }

  close(): void {
    this.#told.push(...this.session.close());
  }

  frame(flow: Flow, interfaceId: number, packetId: number, body: number[]): FrameEvent {
    const packet = this.#packet(interfaceId);
    const sighting = this.sighting(flow, interfaceId);
    const offset = this.#offsets.get(sighting.flowKey) ?? 0;
    const frameLen = body.length + 20;
    this.#offsets.set(sighting.flowKey, offset + frameLen);
    this.#sequence += 1n;
    const frame: FrameEvent = {
      ...sighting,
      kind: 'frame',
      offset,
      frameLen,
      sequence: this.#sequence,
      packetId,
      compressed: false,
      body: xorTransform(Uint8Array.from(body)),
      transportBody: Uint8Array.from(body),
      transportError: null,
      src: flow.src,
      dst: flow.dst,
      sport: flow.sport,
      dport: flow.dport,
      arrival: this.now,
      interface: interfaceId,
      packetIndexes: [packet.index],
    };
    this.feed({ kind: 'packet', packet });
    this.feed(frame);
    return frame;
  }

  sighting(flow: Flow, interfaceId: number) {
    return {
      flow,
      flowKey: flowKeyString(flow),
      direction: flowDirection(flow),
      arrivalTicks: this.now,
      interfaceId,
      tsResolution: 1_000_000,
      sectionIndex: 0,
    };
  }

  #packet(interfaceId: number): CapturedPacket {
    return {
      index: this.#packets++,
      sectionIndex: 0,
      interfaceId,
      interface: this.#interfaces.getOrInsertComputed(interfaceId, (id) => ({
        sectionIndex: 0,
        id,
        linkType: 101,
        snapLen: 65535,
        tsResolution: 1_000_000,
        endian: '<',
        options: new Uint8Array(),
      })),
      timestampTicks: this.now,
      tsResolution: 1_000_000,
      linkType: 101,
      endian: '<',
      bytes: EMPTY_SEGMENT,
    };
  }

  /** What the session told since the last look. */
  look(): Told {
    const told: Told = { course: [], closed: [], warnings: [], observations: [], drift: [] };
    for (const event of this.#told) {
      if (event.kind === 'match-opened') told.course.push(`${event.key} opened ${event.state}`);
      else if (event.kind === 'match-updated') told.course.push(`${event.key} ${event.reason}`);
      else if (event.kind === 'match-closed') {
        told.course.push(`${event.key} done ${event.closeReason}`);
        told.closed.push(event.match);
      } else if (event.kind === 'warning') told.warnings.push(event.warning.message);
      else if (event.kind === 'drift') told.drift.push(event.drift);
      else told.observations.push(event.observation);
    }
    this.#told = [];
    return told;
  }
}

/** An IPv4 packet with a TCP header from port 9300 and no payload. */
export const EMPTY_SEGMENT = new Uint8Array(40);
EMPTY_SEGMENT.set([0x45, 0, 0, 40, 0, 0, 0, 0, 64, 6]);
EMPTY_SEGMENT.set([9300 >> 8, 9300 & 0xff], 20);
EMPTY_SEGMENT[32] = 0x50;

interface Told {
  /** The matches' events in words: "match-1 opened queueing", "match-1 ended", "match-1 done 1694". */
  course: string[];
  closed: SessionMatch[];
  warnings: string[];
  observations: LobbyObservation[];
  drift: DriftReport[];
}
