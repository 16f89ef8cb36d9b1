// Writes a capture file, pcapng or classic pcap, in large pieces.
import type { CaptureOptions } from './types.ts';

const PIECE = 1 << 18;
/** In bytes. No packet together with its record header is longer than this. */
const LONGEST_RECORD = 2048;
const SNAP_LENGTH = 262_144;

const LINK_TYPES = { null: 0, ethernet: 1, raw: 101, loop: 108 } as const;

export class PacketFile {
  /**
   * Receives a view of the reused buffer, so the callback must write or copy the bytes before the
   * next record overwrites them.
   */
  readonly #write: (bytes: Uint8Array) => void;
  readonly #format: NonNullable<CaptureOptions['format']>;
  readonly #bytes = new Uint8Array(PIECE);
  readonly #view = new DataView(this.#bytes.buffer);
  #at = 0;
  /**
   * The latest time written so far. A packet with an earlier time is stored with this one instead,
   * which keeps the file in order.
   */
  #lastTime = 0;

  constructor({ format = 'pcapng', link = 'ethernet' }: CaptureOptions, write: (bytes: Uint8Array) => void) {
    this.#write = write;
    this.#format = format;
    if (format === 'pcapng') {
      // A section header of seven words. Its length, 28, stands at both ends, and the two words of
      // ones leave the section's length unspecified.
      this.#words(0x0a0d0d0a, 28, 0x1a2b3c4d, 1, 0xffffffff, 0xffffffff, 28);
      // The interface names no time resolution, so readers take pcapng's default, microseconds,
      // which is the unit `add` is given.
      this.#words(1, 20, LINK_TYPES[link], SNAP_LENGTH, 20);
    } else {
      // The magic number tells readers the unit of the fraction in each record: microseconds for
      // the first, nanoseconds for the second. `add` scales the fraction to match.
      const magic = format === 'pcap' ? 0xa1b2c3d4 : 0xa1b23c4d;
      this.#words(magic, 0x00040002, 0, 0, SNAP_LENGTH, LINK_TYPES[link]);
    }
  }

  /** Times are microseconds since 1970; no packet is earlier than the one before it. */
  add(time: number, packet: Uint8Array): void {
    // Makes room before the record is begun, since `#put` and `#words` do not check for space and
    // would throw at the end of the buffer.
    if (this.#at + LONGEST_RECORD > PIECE) this.#flush();
    this.#lastTime = Math.max(time, this.#lastTime);
    const { length } = packet;
    if (this.#format === 'pcapng') {
      // Fills the packet up to a multiple of four: 61 bytes need 3 more, which makes a block of
      // 96, and 64 need none.
      const padding = -length & 3;
      const block = 32 + length + padding;
      // Division splits the time because bit operators would cut it to 32 bits.
      const high = Math.floor(this.#lastTime / 2 ** 32);
      this.#words(6, block, 0, high, this.#lastTime % 2 ** 32, length, length);
      this.#put(packet);
      this.#put(new Uint8Array(padding));
      this.#words(block);
    } else {
      const seconds = Math.floor(this.#lastTime / 1e6);
      const fraction = this.#lastTime % 1e6;
      this.#words(seconds, this.#format === 'pcap' ? fraction : fraction * 1000, length, length);
      this.#put(packet);
    }
  }

  end(): void {
    this.#flush();
  }

  #flush(): void {
    this.#write(this.#bytes.subarray(0, this.#at));
    this.#at = 0;
  }

  #put(bytes: Uint8Array): void {
    this.#bytes.set(bytes, this.#at);
    this.#at += bytes.length;
  }

  #words(...words: number[]): void {
    for (const word of words) {
      this.#view.setUint32(this.#at, word, true);
      this.#at += 4;
    }
  }
}
