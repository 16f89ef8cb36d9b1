// Reads captured packets out of a pcapng or classic pcap byte stream that arrives in chunks cut anywhere.
import { viewOf } from './bytes.ts';
import {
  BYTE_ORDER_MAGIC,
  CLASSIC_MAGICS,
  ENHANCED_PACKET_BLOCK,
  INTERFACE_BLOCK,
  LINKTYPE_MESSAGE,
  MAX_CAPTURE_BYTES,
  OBSOLETE_PACKET_BLOCK,
  SECTION_HEADER_BLOCK,
  SIMPLE_PACKET_BLOCK,
  SUPPORTED_LINKTYPES,
} from './constants.ts';
import { HeldBytes } from './held-bytes.ts';
import { classicNanosecondOptions, readTsResolution } from './interface-options.ts';
import { type CapturedPacket, DecodeError, type InterfaceDescription } from './types.ts';

export interface PcapngFeederOptions {
  /** Throw at damage that otherwise only gives a warning. */
  strict?: boolean;
  /**
   * Give each packet a copy of its bytes. Without that, packets are views of the chunks, which the caller must leave
   * unchanged.
   */
  copy?: boolean;
}

interface PcapngStats {
  bytes: number;
  blocks: number;
  packets: number;
  sections: number;
  interfaces: number;
  /** How many blocks of each other type were skipped, by type. */
  skippedBlocks: Map<number, number>;
  droppedPackets: number;
  warnings: number;
}

interface FeedResult {
  packets: CapturedPacket[];
  failure: DecodeError | null;
}

const BLOCK_HEADER = 12;
const PACKET_HEADER = 20;
const FILE_HEADER = 24;
const RECORD_HEADER = 16;

/** No real capture comes near these limits. Without them, a damaged or hostile capture could fill the memory. */
const MAX_INTERFACES = 65_536;
const MAX_SKIPPED_TYPES = 65_536;

/** Reads a capture unit by unit. A unit is a pcapng block, or the header or a record of a classic file. */
export class PcapngFeeder {
  readonly stats: PcapngStats = {
    bytes: 0,
    blocks: 0,
    packets: 0,
    sections: 0,
    interfaces: 0,
    skippedBlocks: new Map(),
    droppedPackets: 0,
    warnings: 0,
  };
  readonly #strict: boolean;
  readonly #copy: boolean;
  #failure: DecodeError | null = null;
  readonly #warnings: string[] = [];

  #format: 'undecided' | 'pcapng' | 'classic' = 'undecided';
  #little = true;
  #section = -1;
  #interfaces: InterfaceDescription[] = [];
  #interfaceBytes = 0;

  /** The beginning of a unit whose end has not arrived. */
  readonly #held = new HeldBytes();

  constructor({ strict = false, copy = true }: PcapngFeederOptions = {}) {
    this.#strict = strict;
    this.#copy = copy;
  }

  /** The packets that the chunk completes. If this throws, these packets are lost. */
  feed(chunk: Uint8Array): CapturedPacket[] {
    const { packets, failure } = this.feedUntilFailure(chunk);
    if (failure !== null) throw failure;
    return packets;
  }

  /** The packets that the chunk completes, up to its end or to the first damage. */
  feedUntilFailure(chunk: Uint8Array): FeedResult {
    const packets: CapturedPacket[] = [];
    if (this.#failure === null) {
      this.stats.bytes += chunk.length;
      try {
        this.#take(chunk, packets);
      } catch (error) {
        if (error !== this.#failure) throw error;
      }
    }
    return { packets, failure: this.#failure };
  }

  /**
   * Ends the stream, and gives the number of bytes that were dropped because their unit is unfinished. Unless `strict`
   * is set, more bytes may be fed afterwards.
   */
  end(): number {
    if (this.#failure !== null) throw this.#failure;
    const dropped = this.#held.length;
    if (dropped === 0) return 0;
    const message = this.#truncation();
    this.#held.drop(dropped);
    if (this.#strict) this.#fail(message);
    this.#warn(`${message}: ${dropped} byte(s) at end of stream`);
    return dropped;
  }

  #truncation(): string {
    if (this.#format === 'classic') {
      return this.#section < 0 ? 'Truncated pcap header' : 'Truncated pcap record';
    }
    return this.#held.length < BLOCK_HEADER ? 'Truncated PCAPNG block' : 'Invalid PCAPNG block length';
  }

  takeWarnings(): string[] {
    return this.#warnings.splice(0);
  }

  interfaces(): InterfaceDescription[] {
    return [...this.#interfaces];
  }

  get pendingBytes(): number {
    return this.#held.length;
  }

  /**
   * Reads the unit that an earlier chunk began, then the units that lie whole in this chunk, then the beginning of the
   * next unit.
   */
  #take(chunk: Uint8Array, packets: CapturedPacket[]): void {
    let at = this.#held.length > 0 ? this.#readAcross(chunk, 0, packets) : 0;
    at += this.#readInPlace(chunk.subarray(at), packets);
    this.#readAcross(chunk, at, packets);
  }

  /** Reads the units that lie whole in the data, and gives the place where the first unfinished one begins. */
  #readInPlace(data: Uint8Array, packets: CapturedPacket[]): number {
    const view = viewOf(data);
    let at = 0;
    for (;;) {
      const length = this.#unitLength(view, at);
      if (length > data.length - at) return at;
      this.#readUnit(view, at, length, packets);
      at += length;
    }
  }

  /**
   * Collects a unit that is spread over several chunks, and gives the place in this chunk from which reading goes on.
   */
  #readAcross(chunk: Uint8Array, at: number, packets: CapturedPacket[]): number {
    const held = this.#held;
    for (;;) {
      const view = viewOf(held.bytes);
      const length = this.#unitLength(view, 0);
      if (length <= held.length) {
        this.#readUnit(view, 0, length, packets);
        held.drop(length);
        return at;
      }
      if (at === chunk.length) return at;
      const end = Math.min(at + length - held.length, chunk.length);
      held.append(chunk.subarray(at, end), length);
      at = end;
    }
  }

  /** The length of the unit that begins at `at`. While its header is incomplete, the length of the header. */
  #unitLength(view: DataView, at: number): number {
    const present = view.byteLength - at;
    if (this.#format === 'undecided') {
      if (present < 4) return 4;
      this.#format = CLASSIC_MAGICS.has(view.getUint32(at)) ? 'classic' : 'pcapng';
    }
    if (this.#format === 'classic') return this.#recordLength(view, at, present);
    return present < BLOCK_HEADER ? BLOCK_HEADER : this.#blockLength(view, at);
  }

  #blockLength(view: DataView, at: number): number {
    const opensSection = view.getUint32(at) === SECTION_HEADER_BLOCK;
    if (!opensSection && this.#section < 0) this.#fail('Expected a PCAPNG section header');
    const little = opensSection ? this.#sectionOrder(view, at) : this.#little;
    const length = view.getUint32(at + 4, little);
    if (length < BLOCK_HEADER || length % 4 !== 0 || length > MAX_CAPTURE_BYTES) {
      this.#fail('Invalid PCAPNG block length');
    }
    return length;
  }

  /** Whether the section that begins at `at` is little-endian. */
  #sectionOrder(view: DataView, at: number): boolean {
    if (view.getUint32(at + 8, true) === BYTE_ORDER_MAGIC) return true;
    if (view.getUint32(at + 8, false) === BYTE_ORDER_MAGIC) return false;
    return this.#fail('Invalid PCAPNG byte order');
  }

  #recordLength(view: DataView, at: number, present: number): number {
    if (this.#section < 0) return FILE_HEADER;
    if (present < RECORD_HEADER) return RECORD_HEADER;
    const captured = view.getUint32(at + 8, this.#little);
    if (captured > MAX_CAPTURE_BYTES) this.#fail('Invalid pcap record length');
    return RECORD_HEADER + captured;
  }

  #readUnit(view: DataView, at: number, length: number, packets: CapturedPacket[]): void {
    if (this.#format === 'pcapng') this.#readBlock(view, at, length, packets);
    else if (this.#section < 0) this.#readFileHeader(view, at);
    else this.#readRecord(view, at, packets);
  }

  #readBlock(view: DataView, at: number, length: number, packets: CapturedPacket[]): void {
    const type = view.getUint32(at, this.#little);
    const little = type === SECTION_HEADER_BLOCK ? this.#sectionOrder(view, at) : this.#little;
    if (view.getUint32(at + length - 4, little) !== length) this.#fail('PCAPNG block trailer mismatch');
    this.stats.blocks++;
    if (type === ENHANCED_PACKET_BLOCK) {
      this.#readPacketBlock(view, at + 8, length - BLOCK_HEADER, packets);
    } else if (type === SECTION_HEADER_BLOCK) {
      this.#openSection(little);
    } else if (type === INTERFACE_BLOCK) {
      this.#readInterface(view, at + 8, length - BLOCK_HEADER);
    } else {
      this.#skipBlock(type);
    }
  }

  #openSection(little: boolean): void {
    this.#little = little;
    this.#section++;
    this.#interfaces = [];
    this.#interfaceBytes = 0;
    this.stats.sections++;
  }

  #readInterface(view: DataView, body: number, length: number): void {
    if (length < 8) this.#fail('Truncated interface description');
    const options = bytesAt(view, body + 8, length - 8).slice();
    this.#addInterface(
      view.getUint16(body, this.#little),
      view.getUint32(body + 4, this.#little),
      readTsResolution(options, this.#little),
      options,
    );
  }

  #addInterface(linkType: number, snapLen: number, tsResolution: number, options: Uint8Array): void {
    if (!SUPPORTED_LINKTYPES.has(linkType)) this.#fail(LINKTYPE_MESSAGE);
    this.#interfaceBytes += options.length;
    if (this.#interfaces.length === MAX_INTERFACES || this.#interfaceBytes > MAX_CAPTURE_BYTES) {
      this.#fail('Too many capture interfaces');
    }
    this.#interfaces.push({
      sectionIndex: this.#section,
      id: this.#interfaces.length,
      linkType,
      snapLen,
      tsResolution,
      endian: this.#little ? '<' : '>',
      options,
    });
    this.stats.interfaces++;
  }

  #readPacketBlock(view: DataView, body: number, length: number, packets: CapturedPacket[]): void {
    if (length < PACKET_HEADER) this.#fail('Truncated enhanced packet block');
    const little = this.#little;
    const source = this.#interfaces[view.getUint32(body, little)];
    const captured = view.getUint32(body + 12, little);
    const original = view.getUint32(body + 16, little);
    if (source === undefined || captured !== original || PACKET_HEADER + captured > length) {
      this.#dropPacket('Truncated packet or unknown capture interface');
      return;
    }
    const ticks =
      (BigInt(view.getUint32(body + 4, little)) << 32n) | BigInt(view.getUint32(body + 8, little));
    packets.push(this.#packet(source, ticks, bytesAt(view, body + PACKET_HEADER, captured)));
  }

  #skipBlock(type: number): void {
    const { skippedBlocks } = this.stats;
    const count = skippedBlocks.get(type) ?? 0;
    if (count > 0 || skippedBlocks.size < MAX_SKIPPED_TYPES) skippedBlocks.set(type, count + 1);
    if (type !== OBSOLETE_PACKET_BLOCK && type !== SIMPLE_PACKET_BLOCK) return;
    if (this.#strict) this.#fail('Unsupported packet block; recapture with Dumpcap');
    this.#warn(`Unsupported packet block type ${type}; recapture with Dumpcap`);
  }

  #readFileHeader(view: DataView, at: number): void {
    const { little, nanoseconds } = CLASSIC_MAGICS.get(view.getUint32(at))!;
    if (view.getUint16(at + 4, little) !== 2) this.#fail('Unsupported pcap version');
    this.#openSection(little);
    this.stats.blocks++;
    this.#addInterface(
      view.getUint32(at + 20, little) & 0xffff,
      view.getUint32(at + 16, little),
      nanoseconds ? 1_000_000_000 : 1_000_000,
      nanoseconds ? classicNanosecondOptions(little) : new Uint8Array(0),
    );
  }

  #readRecord(view: DataView, at: number, packets: CapturedPacket[]): void {
    const little = this.#little;
    const source = this.#interfaces[0]!;
    const captured = view.getUint32(at + 8, little);
    this.stats.blocks++;
    if (captured !== view.getUint32(at + 12, little)) {
      this.#dropPacket('Truncated packet: captured length below the original');
      return;
    }
    const ticks =
      BigInt(view.getUint32(at, little)) * BigInt(source.tsResolution) +
      BigInt(view.getUint32(at + 4, little));
    packets.push(this.#packet(source, ticks, bytesAt(view, at + RECORD_HEADER, captured)));
  }

  #packet(source: InterfaceDescription, timestampTicks: bigint, bytes: Uint8Array): CapturedPacket {
    return {
      index: this.stats.packets++,
      sectionIndex: this.#section,
      interfaceId: source.id,
      interface: source,
      timestampTicks,
      tsResolution: source.tsResolution,
      linkType: source.linkType,
      endian: source.endian,
      bytes: this.#copy ? new Uint8Array(bytes) : bytes,
    };
  }

  #dropPacket(message: string): void {
    if (this.#strict) this.#fail(message);
    this.stats.droppedPackets++;
    this.#warn(message);
  }

  #warn(message: string): void {
    this.stats.warnings++;
    this.#warnings.push(message);
  }

  #fail(message: string): never {
    this.#held.drop(this.#held.length);
    this.#failure = new DecodeError(message);
    throw this.#failure;
  }
}

function bytesAt(view: DataView, at: number, length: number): Uint8Array {
  return new Uint8Array(view.buffer, view.byteOffset + at, length);
}
