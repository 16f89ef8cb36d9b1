// The stage on which an evening is played: a clock, the client's connections, and the frames sent on them.
import type { Protocol, Value } from './encode.ts';
import { frameOf } from './frame.ts';
import type { PlayedConnection, PlayedFrame, Sender } from './types.ts';

/** Bodies from this size on are compressed; smaller ones are only masked. */
const COMPRESS_FROM = 400;
const HEARTBEAT_MS = 10_000;

/** The packet ids of a heartbeat and of its answer, by the role of the connection. */
const HEARTBEATS = { lobby: [200, 201], arena: [210, 211], raid: [200, 201] } as const;

export class Stage {
  readonly protocol: Protocol;
  readonly connections: PlayedConnection[] = [];
  readonly frames: PlayedFrame[] = [];
  /** False while the capture misses everything. */
  captured = true;
  /** Microseconds since 1970. */
  now: number;
  #sequences: Record<Sender, bigint>[] = [];
  /** When the next heartbeat of each connection is due: never, once it is closed. */
  #heartbeats: number[] = [];
  #nextClientPort: number;

  constructor(protocol: Protocol, startMs: number, firstClientPort: number) {
    this.protocol = protocol;
    this.now = startMs * 1000;
    this.#nextClientPort = firstClientPort;
  }

  open(role: PlayedConnection['role'], serverPort: number): number {
    this.connections.push({
      role,
      clientPort: this.#nextClientPort,
      serverPort,
      openedAt: this.now,
      openCaptured: this.captured,
      closedAt: null,
      closedBy: null,
    });
    this.#nextClientPort += 1;
    this.#sequences.push({ client: 0n, server: 0n });
    this.#heartbeats.push(this.now + HEARTBEAT_MS * 1000);
    this.now += 30_000;
    return this.connections.length - 1;
  }

  close(connection: number, by: 'fin' | 'rst' = 'fin'): void {
    Object.assign(this.connections[connection]!, { closedAt: this.now, closedBy: by });
    this.#heartbeats[connection] = Infinity;
    this.now += 2000;
  }

  /** `tools/gamedata/protocol.ts` tells which packet has this id, and what its fields are. */
  send(connection: number, from: Sender, packetId: number, fields: Value): void {
    const packet = this.protocol.encode(packetId, fields);
    const sequences = this.#sequences[connection]!;
    sequences[from] += 1n;
    const sequence = sequences[from];
    const compressed = packet.length >= COMPRESS_FROM;
    const bytes = frameOf(packetId, sequence, compressed, packet);
    this.frames.push({
      at: this.now,
      connection,
      from,
      packetId,
      sequence,
      compressed,
      packet,
      bytes,
      captured: this.captured,
    });
    // How long the connection is busy with one frame.
    this.now += 200 + bytes.length;
  }

  /** Sends a request and its answer. */
  ask(connection: number, packetId: number, fields: Value, answerId: number, answer: Value): void {
    this.send(connection, 'client', packetId, fields);
    this.wait(35);
    this.send(connection, 'server', answerId, answer);
  }

  /** Lets time pass, and sends the heartbeats that become due. */
  wait(ms: number): void {
    const until = this.now + Math.round(ms * 1000);
    for (;;) {
      const due = Math.min(...this.#heartbeats);
      if (due > until) break;
      const connection = this.#heartbeats.indexOf(due);
      this.now = Math.max(this.now, due);
      this.#heartbeats[connection] = this.now + HEARTBEAT_MS * 1000;
      this.beat(connection);
    }
    this.now = Math.max(this.now, until);
  }

  /** Sends a heartbeat and its answer. */
  beat(connection: number): void {
    const [request, answer] = HEARTBEATS[this.connections[connection]!.role];
    const clientTime = BigInt(Math.floor(this.now / 1000));
    this.send(connection, 'client', request, [clientTime]);
    this.now += 30_000;
    this.send(connection, 'server', answer, [clientTime, gameTime(this.now)]);
  }
}

/** A moment as packets contain it: in tenths of a microsecond since the year 1. */
export function gameTime(microseconds: number): bigint {
  return (62_135_596_800_000_000n + BigInt(Math.round(microseconds))) * 10n;
}
