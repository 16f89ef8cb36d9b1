// Writes the packets of one TCP connection as a capture sees them, from the handshake to the close, with the faults
// that the options ask for.
import { onesSum } from '../../packages/capture/src/packet-rewrite.ts';
import type { Rng } from '../../src/main/fixture/rng.ts';
import type { PacketFile } from './packet-file.ts';
import type { CaptureOptions, PlayedConnection, PlayedFrame, Sender } from './types.ts';

const FIN = 0x01;
const SYN = 0x02;
const RST = 0x04;
const PSH = 0x08;
const ACK = 0x10;

/** Microseconds between the packets of one exchange. */
const PACKET_TIME = 15;
const ROUND_TRIP = 9000;

/** In bytes, over Ethernet. */
const LONGEST_PACKET = 1514;

/** Addresses that are reserved for examples, so that they belong to nobody. */
const ADDRESSES = {
  4: { client: [192, 0, 2, 23], lobby: [203, 0, 113, 10], arena: [203, 0, 113, 20], raid: [203, 0, 113, 30] },
  6: { client: ipv6(0x23), lobby: ipv6(0x10), arena: ipv6(0x20), raid: ipv6(0x30) },
} as const;

function ipv6(last: number): number[] {
  return [0x20, 0x01, 0x0d, 0xb8, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, last];
}

interface Segment {
  from: Sender;
  time: number;
  sequence: number;
  acknowledged: number;
  flags: number;
  payload: Uint8Array;
}

const NOTHING = new Uint8Array();

/** A packet that is being built. Its next part is written at `at`. */
interface PacketRoom {
  bytes: Uint8Array;
  view: DataView;
  at: number;
}

export class Conversation {
  readonly #connection: PlayedConnection;
  readonly #file: PacketFile;
  readonly #options: CaptureOptions;
  readonly #random: Rng;
  readonly #version: 4 | 6;
  /** For each side, the sequence number of the next byte that it sends. */
  readonly #next: Record<Sender, number>;
  /** A segment that is written only after the one that follows it. */
  #late: Segment | null = null;
  /** The next value of the IPv4 field by which a receiver would join the pieces of a packet. */
  #identification = 1;

  constructor(connection: PlayedConnection, file: PacketFile, options: CaptureOptions, random: Rng) {
    this.#connection = connection;
    this.#file = file;
    this.#options = options;
    this.#random = random;
    this.#version = options.ipv6 === true ? 6 : 4;
    const start = () => (options.sequenceWrap === true ? 2 ** 32 - 2000 : random.int(1, 2 ** 31));
    this.#next = { client: start(), server: start() };
  }

  open(): void {
    const at = this.#connection.openedAt;
    this.#signal('client', at, SYN);
    this.#signal('server', at + ROUND_TRIP, SYN | ACK);
    this.#signal('client', at + ROUND_TRIP + PACKET_TIME, ACK);
  }

  close(): void {
    this.#sendLate();
    const { closedAt, closedBy } = this.#connection;
    const at = closedAt!;
    if (closedBy === 'rst') {
      this.#signal('client', at, RST | ACK);
    } else {
      this.#signal('client', at, FIN | ACK);
      this.#signal('server', at + 200, FIN | ACK);
      this.#signal('client', at + 200 + PACKET_TIME, ACK);
    }
  }

  carry(frame: PlayedFrame): void {
    const { from, bytes } = frame;
    const size = this.#version === 4 ? 1460 : 1440;
    let time = frame.at;
    for (let part = 0, start = 0; start < bytes.length; part += 1, start += size) {
      const payload = bytes.subarray(start, start + size);
      const last = start + size >= bytes.length;
      const sequence = this.#advance(from, payload.length);
      if (!frame.captured) continue;
      if (!this.#isLost(frame, part)) {
        const flags = last ? PSH | ACK : ACK;
        this.#sendData({ from, time, sequence, acknowledged: this.#next[other(from)], flags, payload });
      }
      time += PACKET_TIME;
      // The receiver acknowledges every second segment, and the last one.
      if (part % 2 === 1 || last) this.#signal(other(from), time, ACK);
      time += PACKET_TIME;
    }
  }

  #isLost(frame: PlayedFrame, part: number): boolean {
    const { lose = 0 } = this.#options;
    if (typeof lose === 'number') return this.#happens(lose);
    return lose({ frame, part });
  }

  #sendData(segment: Segment): void {
    if (this.#late === null && this.#happens(this.#options.reorder ?? 0)) {
      this.#late = segment;
      return;
    }
    this.#write(segment);
    if (this.#happens(this.#options.repeat ?? 0))
      this.#write({ ...segment, time: segment.time + PACKET_TIME });
    this.#sendLate();
  }

  #sendLate(): void {
    if (this.#late !== null) this.#write(this.#late);
    this.#late = null;
  }

  /** Writes a segment without data. A SYN or a FIN still takes one sequence number. */
  #signal(from: Sender, time: number, flags: number): void {
    const sequence = this.#advance(from, (flags & (SYN | FIN)) === 0 ? 0 : 1);
    const acknowledged = (flags & ACK) === 0 ? 0 : this.#next[other(from)];
    this.#write({ from, time, sequence, acknowledged, flags, payload: NOTHING });
  }

  #advance(from: Sender, count: number): number {
    const sequence = this.#next[from];
    this.#next[from] = (sequence + count) % 2 ** 32;
    return sequence;
  }

  /**
   * Decides whether a fault happens. A rate of 0 draws no random number, so the places of all other faults stay the
   * same.
   */
  #happens(rate: number): boolean {
    return rate > 0 && this.#random.chance(rate);
  }

  #write({ from, time, sequence, acknowledged, flags, payload }: Segment): void {
    const bytes = new Uint8Array(LONGEST_PACKET);
    const room: PacketRoom = { bytes, view: new DataView(bytes.buffer), at: 0 };
    const options = (flags & SYN) === 0 ? 0 : 4;
    const length = 20 + options + payload.length;
    this.#linkHeader(room, from);
    const pseudo =
      this.#version === 4 ? this.#ipv4Header(room, from, length) : this.#ipv6Header(room, from, length);
    const { view, at } = room;
    const { clientPort, serverPort } = this.#connection;
    view.setUint16(at, from === 'client' ? clientPort : serverPort);
    view.setUint16(at + 2, from === 'client' ? serverPort : clientPort);
    view.setUint32(at + 4, sequence);
    view.setUint32(at + 8, acknowledged);
    view.setUint16(at + 12, ((5 + options / 4) << 12) | flags);
    view.setUint16(at + 14, 64_240);
    view.setUint32(at + 16, 0);
    // The only option of a SYN: the largest segment size.
    if (options > 0) view.setUint32(at + 20, 0x02040000 | (this.#version === 4 ? 1460 : 1440));
    bytes.set(payload, at + 20 + options);
    view.setUint16(at + 16, ~onesSum(bytes.subarray(at, at + length), pseudo));
    room.at += length;
    this.#file.add(time, bytes.subarray(0, room.at));
  }

  #linkHeader(room: PacketRoom, from: Sender): void {
    const link = this.#options.link ?? 'ethernet';
    if (link === 'ethernet') {
      room.view.setUint32(room.at, 0x02000000);
      room.view.setUint16(room.at + 4, from === 'client' ? 1 : 2);
      room.view.setUint32(room.at + 6, 0x02000000);
      room.view.setUint16(room.at + 10, from === 'client' ? 2 : 1);
      room.view.setUint16(room.at + 12, this.#version === 4 ? 0x0800 : 0x86dd);
      room.at += 14;
    } else if (link !== 'raw') {
      // The address family as BSD numbers it: in the byte order of the computer for "null", in the network's for "loop".
      room.view.setUint32(room.at, this.#version === 4 ? 2 : 30, link === 'null');
      room.at += 4;
    }
  }

  /**
   * Writes the header, and gives the part of the TCP checksum that covers the addresses, the protocol and the length.
   * `#ipv6Header` does the same.
   */
  #ipv4Header(room: PacketRoom, from: Sender, length: number): number {
    const { bytes, view, at } = room;
    view.setUint32(at, 0x45000000 | (20 + length));
    view.setUint32(at + 4, ((this.#identification & 0xffff) << 16) | 0x4000);
    // The time to live, and the number of the protocol TCP. The server's packets have come a long way, so their time to
    // live is lower.
    view.setUint32(at + 8, from === 'client' ? 0x80060000 : 0x34060000);
    this.#identification += 1;
    this.#addresses(room, from, at + 12);
    view.setUint16(at + 10, ~onesSum(bytes.subarray(at, at + 20)));
    room.at += 20;
    return onesSum(bytes.subarray(at + 12, at + 20), 6 + length);
  }

  #ipv6Header(room: PacketRoom, from: Sender, length: number): number {
    const { bytes, view, at } = room;
    view.setUint32(at, 0x60000000);
    view.setUint32(at + 4, (length << 16) | 0x0640);
    this.#addresses(room, from, at + 8);
    room.at += 40;
    return onesSum(bytes.subarray(at + 8, at + 40), 6 + length);
  }

  #addresses({ bytes }: PacketRoom, from: Sender, at: number): void {
    const { client, [this.#connection.role]: server } = ADDRESSES[this.#version];
    bytes.set(from === 'client' ? client : server, at);
    bytes.set(from === 'client' ? server : client, at + client.length);
  }
}

const other = (from: Sender): Sender => (from === 'client' ? 'server' : 'client');
