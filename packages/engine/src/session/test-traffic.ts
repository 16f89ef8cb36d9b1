// For tests: connections on which packets of the game are sent one by one, straight into a session.
import {
  type ChainEvent,
  type ExpiryReason,
  type Flow,
  type FrameEvent,
  flowDirection,
  flowKeyString,
  PID_ARENA_MATCHING_START_NOT,
  PID_ARENA_VERIFY_ACK,
  PID_VERIFY_REQ,
  reverseFlow,
  xorTransform,
} from '@orvane/capture';
import type { Value } from '../../../../tools/traffic/encode.ts';
import { Frame } from '../../../capture/src/frame.ts';
import { captured, ETHERNET, ethernet, ipv4Packet } from '../../../capture/src/test-packets.ts';
import { protocol, schema } from '../test-frames.ts';
import type { DriftReport, LobbyObservation, SessionEvent, SessionMatch, SessionOptions } from '../types.ts';
import { Session } from './session.ts';

/** The fields of some packets, by position. */
export const startBody = (matchId: bigint): Value => [{ 4: [matchId] }];
export const endBody = (matchId: bigint): Value => ['NEC_OK', { 1: matchId }];
export const ratingBody = (rating: number): Value => ({ 0: 'NEC_OK', 2: { 1: rating }, 8: [] });
export const historyBody = (matchIds: bigint[]): Value => ['NEC_OK', matchIds.map((id) => [5n, id])];

const SECOND = 1_000_000n;

interface Place {
  /** The client's port, which is different for each connection. */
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

  /** Sends a packet, given by its fields, or by its bytes to send a damaged one. */
  server(packetId: number, content: Value = []): FrameEvent {
    return this.#traffic.frame(this.fromServer, this.interfaceId, packetId, content);
  }

  client(packetId: number, content: Value = []): FrameEvent {
    return this.#traffic.frame(reverseFlow(this.fromServer), this.interfaceId, packetId, content);
  }

  /** The client names the player, the server answers, and the search for a match begins. */
  queue(uid = 77n): void {
    this.client(PID_VERIFY_REQ, [uid]);
    this.server(PID_ARENA_VERIFY_ACK);
    this.server(PID_ARENA_MATCHING_START_NOT);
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

/** Feeds a session, and collects the events that it returns. */
export class Traffic {
  readonly session: Session;
  /** Microseconds. */
  now = 1_790_000_000n * SECOND;
  #told: SessionEvent[] = [];
  #packets = 0;
  readonly #offsets = new Map<string, number>();

  constructor(options: Partial<SessionOptions> = {}) {
    this.session = new Session({ schema, lookups: { units: {}, equipment: {} }, ...options });
  }

  wire(port: number, place: Omit<Place, 'port'> = {}): Wire {
    return new Wire(this, { port, ...place });
  }

  /** Lets capture time pass, by seconds and microseconds, and tells the session of it. */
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

  frame(flow: Flow, interfaceId: number, packetId: number, content: Value): FrameEvent {
    const index = this.#packets++;
    const on = { ...ETHERNET, id: interfaceId };
    const packet = { ...captured(EMPTY_PACKET, { index, on }), timestampTicks: this.now };
    const body = bytesOf(packetId, content);
    const sighting = this.sighting(flow, interfaceId);
    const offset = this.#offsets.get(sighting.flowKey) ?? 0;
    const frameLen = body.length + 20;
    this.#offsets.set(sighting.flowKey, offset + frameLen);
    const sequence = BigInt(this.#packets);
    const parts = { frameLen, sequence, packetId, compressed: false, body: xorTransform(body) };
    const frame = new Frame(sighting, offset, parts, [index], true);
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

  /** The session's events since the last call. */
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

/** A packet of the game without payload: a session needs only to know that there was one. */
const EMPTY_PACKET = ethernet(ipv4Packet({}));

/** The bytes of a packet. A packet that the protocol lacks is empty. */
function bytesOf(packetId: number, content: Value): Uint8Array {
  if (content instanceof Uint8Array) return content;
  return packetId in schema.packet_ids ? protocol.encode(packetId, content) : new Uint8Array();
}

interface Told {
  /** The matches' events in words: "match-1 opened queueing", "match-1 ended", "match-1 done 1694". */
  course: string[];
  closed: SessionMatch[];
  warnings: string[];
  observations: LobbyObservation[];
  drift: DriftReport[];
}
