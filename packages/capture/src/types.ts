// The records that capture decoding hands from stage to stage and to the rest of the system.

/** The error that every capture and packet decoder throws for data that it cannot read. */
export class DecodeError extends Error {
  override name = 'DecodeError';
}

/** One capture interface as its file or live stream declared it. */
export interface InterfaceDescription {
  sectionIndex: number;
  id: number;
  linkType: number;
  snapLen: number;
  /** Ticks per second. */
  tsResolution: number;
  endian: Endian;
  /** The raw option bytes, in the section's byte order. */
  options: Uint8Array;
}

export type Endian = '<' | '>';

/**
 * One captured packet with its capture time. Some fields repeat what `interface` says, since every stage asks for them.
 */
export interface CapturedPacket {
  index: number;
  sectionIndex: number;
  interfaceId: number;
  /** The same object for all packets of the interface: by that, the writer of capture files tells interfaces apart. */
  interface: InterfaceDescription;
  timestampTicks: bigint;
  tsResolution: number;
  linkType: number;
  endian: Endian;
  bytes: Uint8Array;
}

/** One direction of a TCP connection. */
export interface Flow {
  ipVersion: 4 | 6;
  src: string;
  dst: string;
  sport: number;
  dport: number;
}

/** A TCP segment; its payload is a view of the packet's bytes. */
export interface TcpSegment extends Flow {
  seq: number;
  ack: number;
  flags: number;
  payload: Uint8Array;
}

export type Direction = 'client-to-server' | 'server-to-client' | 'unknown';

/** Where and when something was seen in a capture. */
export interface Sighting {
  flow: Flow;
  flowKey: string;
  direction: Direction;
  arrivalTicks: bigint;
  interfaceId: number;
  tsResolution: number;
  sectionIndex: number;
}

/** Newly contiguous payload bytes of a flow: a view of the packet that carried them. */
export interface StreamData extends Sighting {
  kind: 'data';
  bytes: Uint8Array;
  streamOffset: number;
  /** The TCP sequence number of the first byte. */
  sequence: number;
  packetIndex: number;
}

export type StreamWarningCode =
  'gap' | 'conflicting-overlap' | 'stale-segment' | 'reused-connection' | 'flow-limit';

export interface StreamWarning extends Sighting {
  kind: 'warning';
  code: StreamWarningCode;
  message: string;
  streamOffset: number;
  missingBytes: number | null;
  packetIndex: number;
}

export type ExpiryReason = 'idle' | 'end' | 'rst' | 'fin' | 'reused' | 'evicted';

export interface StreamExpired extends Sighting {
  kind: 'expired';
  reason: ExpiryReason;
  streamOffset: number;
}

export type StreamEvent = StreamData | StreamWarning | StreamExpired;

/**
 * The part of a frame that packet readers need. Frames of a running capture have it, and so do frames that were kept.
 */
export interface EncodedPacket {
  packetId: number;
  compressed: boolean;
  /** The body as it was sent: masked, or an LZ4 frame. */
  body: Uint8Array;
}

/** One frame of the game, cut out of a flow. */
export interface FrameEvent extends Sighting, EncodedPacket {
  kind: 'frame';
  offset: number;
  frameLen: number;
  sequence: bigint;
  /** The decoded body, null when decoding failed or is switched off. */
  transportBody: Uint8Array | null;
  transportError: string | null;
  /**
   * The fields from `src` to `interface` repeat other fields, under the names by which a battle's end is stored when it
   * belongs to no match.
   */
  src: string;
  dst: string;
  sport: number;
  dport: number;
  /** The same as `arrivalTicks`. */
  arrival: bigint;
  /** The same as `interfaceId`. */
  interface: number;
  /** The packets whose bytes the frame holds, in the order fed. */
  packetIndexes: number[];
}

export type FrameWarningCode =
  | 'frame-limit'
  | 'frame-length'
  | 'frame-footer'
  | 'frame-header'
  | 'frame-body'
  | 'skipped-bytes'
  | 'gap'
  | 'truncated';

/**
 * Something that the frame cutter skipped or could not read. Stream warnings have no `resync`, so this field tells the
 * two kinds apart.
 */
export interface FrameWarning extends Sighting {
  kind: 'warning';
  code: FrameWarningCode;
  message: string;
  offset: number;
  resync: boolean;
  skippedBytes: number;
}

interface PacketEvent {
  kind: 'packet';
  packet: CapturedPacket;
}

/** Everything the feeder chain tells, in capture order. */
export type ChainEvent = PacketEvent | StreamEvent | FrameEvent | FrameWarning;

/** A run of TCP payload bytes in one direction of a connection, for a slice to leave out. */
export interface PayloadCut {
  flowKey: string;
  seq: number;
  length: number;
}

export interface EvidenceSlice {
  bytes: Uint8Array;
  packets: number;
  interfaces: InterfaceDescription[];
  /**
   * The interface ids that stood for more than one interface. This happens when a capture was stopped and started
   * again.
   */
  splitInterfaceIds: number[];
  /** Packets that could not be read or rewritten, and so may still hold what was to be cut out. */
  uncuttable: number;
}

export type FieldKind = 'enum' | 'value';

/**
 * One generation of the game's protocol. Names of classes and fields have no meaning, so packets are read by the
 * position of their fields.
 */
export interface ProtocolSchema {
  schema_version?: string;
  classes: Record<string, { fields: Record<string, string>; order: [string, FieldKind][] }>;
  enums: Record<string, Record<string, string>>;
  packet_ids: Record<string, { class: string; name: string }>;
}

/** The protocol generations, each with the capture time from which it holds. */
export interface SchemaSet {
  generations: { schema: ProtocolSchema; fromMs: number | null }[];
  latest: ProtocolSchema;
  version: string;
  at(ms: number | null): ProtocolSchema;
  forCapture(bytes: Uint8Array): ProtocolSchema;
}

/** A decoded enum value; the name is null when the schema does not know the number. */
export interface EnumValue {
  value: number;
  name: string | null;
}

/** A decoded object of one of the game's classes: `$type` first, then its fields in wire order. */
export interface DecodedObject {
  $type: string;
  [field: string]: Decoded;
}

/** A decoded value. A `long` is a bigint, every other integer a number. */
export type Decoded = null | boolean | number | bigint | string | EnumValue | DecodedObject | Decoded[];

/** Counts the non-finite floats that a decode replaced by their names. */
export interface NonFiniteCounter {
  nonFiniteFloats: number;
}
