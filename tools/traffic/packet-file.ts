// A capture file under construction: pcapng or classic pcap, handed on in large pieces.
import type { CaptureOptions } from './types.ts';

const PIECE = 1 << 18;
/** Longer than any packet with its record around it. */
const LONGEST_RECORD = 2048;
const SNAP_LENGTH = 262_144;

const LINK_TYPES = { null: 0, ethernet: 1, raw: 101, loop: 108 } as const;

/** Where a packet may be built: in place, so that its bytes are never copied. */
export interface PacketRoom {
  bytes: Uint8Array;
  view: DataView;
  at: number;
}

export class PacketFile {
  readonly #write: (bytes: Uint8Array) => void;
  readonly #format: NonNullable<CaptureOptions['format']>;
  readonly #room: PacketRoom;
  /** Where the open record starts. */
  #start = 0;
  #lastTime = 0;

  constructor({ format = 'pcapng', link = 'ethernet' }: CaptureOptions, write: (bytes: Uint8Array) => void) {
    const bytes = new Uint8Array(PIECE);
    this.#write = write;
    this.#format = format;
    this.#room = { bytes, view: new DataView(bytes.buffer), at: 0 };
    if (format === 'pcapng') {
      this.#words(0x0a0d0d0a, 28, 0x1a2b3c4d, 1, 0xffffffff, 0xffffffff, 28);
      this.#words(1, 20, LINK_TYPES[link], SNAP_LENGTH, 20);
    } else {
      const magic = format === 'pcap' ? 0xa1b2c3d4 : 0xa1b23c4d;
      this.#words(magic, 0x00040002, 0, 0, SNAP_LENGTH, LINK_TYPES[link]);
    }
  }

  /** Room for a packet; `commit` says that it is complete. */
  begin(): PacketRoom {
    if (this.#room.at + LONGEST_RECORD > PIECE) this.#flush();
    this.#start = this.#room.at;
    this.#room.at += this.#format === 'pcapng' ? 28 : 16;
    return this.#room;
  }

  /** Times are microseconds since 1970; no packet is earlier than the one before it. */
  commit(time: number): void {
    const room = this.#room;
    const end = room.at;
    this.#lastTime = Math.max(time, this.#lastTime + 1);
    room.at = this.#start;
    if (this.#format === 'pcapng') {
      const length = end - this.#start - 28;
      const block = 32 + ((length + 3) & ~3);
      const high = Math.floor(this.#lastTime / 2 ** 32);
      this.#words(6, block, 0, high, this.#lastTime % 2 ** 32, length, length);
      room.bytes.fill(0, end, this.#start + block - 4);
      room.at = this.#start + block - 4;
      this.#words(block);
    } else {
      const length = end - this.#start - 16;
      const seconds = Math.floor(this.#lastTime / 1e6);
      const fraction = this.#lastTime % 1e6;
      this.#words(seconds, this.#format === 'pcap' ? fraction : fraction * 1000, length, length);
      room.at = end;
    }
  }

  end(): void {
    this.#flush();
  }

  #flush(): void {
    this.#write(this.#room.bytes.subarray(0, this.#room.at));
    this.#room.at = 0;
  }

  #words(...words: number[]): void {
    for (const word of words) {
      this.#room.view.setUint32(this.#room.at, word, true);
      this.#room.at += 4;
    }
  }
}
