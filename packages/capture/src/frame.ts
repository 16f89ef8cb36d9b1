// One frame of the game, cut out of a flow. Most frames are only counted or passed on, so a body is decoded
// when somebody first reads it.
import type { FrameParts } from './frame-format.ts';
import { decodeTransportBody } from './transport.ts';
import { DecodeError, type Direction, type Flow, type FrameEvent, type Sighting } from './types.ts';

export class Frame implements FrameEvent {
  readonly flow: Flow;
  readonly flowKey: string;
  readonly direction: Direction;
  readonly arrivalTicks: bigint;
  readonly interfaceId: number;
  readonly tsResolution: number;
  readonly sectionIndex: number;
  readonly kind = 'frame';
  readonly offset: number;
  readonly frameLen: number;
  readonly sequence: bigint;
  readonly packetId: number;
  readonly compressed: boolean;
  readonly body: Uint8Array;
  readonly src: string;
  readonly dst: string;
  readonly sport: number;
  readonly dport: number;
  readonly arrival: bigint;
  readonly interface: number;
  readonly packetIndexes: number[];
  /**
   * Null until somebody asks for the decoded body. When decoding is switched off, `body` and `error` are null from the
   * start.
   */
  #transport: { body: Uint8Array | null; error: string | null } | null;

  constructor(
    seen: Sighting,
    offset: number,
    parts: FrameParts,
    packetIndexes: number[],
    decodeTransport: boolean,
  ) {
    const { flow } = seen;
    this.flow = flow;
    this.flowKey = seen.flowKey;
    this.direction = seen.direction;
    this.arrivalTicks = seen.arrivalTicks;
    this.interfaceId = seen.interfaceId;
    this.tsResolution = seen.tsResolution;
    this.sectionIndex = seen.sectionIndex;
    this.offset = offset;
    this.frameLen = parts.frameLen;
    this.sequence = parts.sequence;
    this.packetId = parts.packetId;
    this.compressed = parts.compressed;
    this.body = parts.body;
    this.src = flow.src;
    this.dst = flow.dst;
    this.sport = flow.sport;
    this.dport = flow.dport;
    this.arrival = seen.arrivalTicks;
    this.interface = seen.interfaceId;
    this.packetIndexes = packetIndexes;
    this.#transport = decodeTransport ? null : { body: null, error: null };
  }

  get transportBody(): Uint8Array | null {
    this.#transport ??= decode(this);
    return this.#transport.body;
  }

  get transportError(): string | null {
    this.#transport ??= decode(this);
    return this.#transport.error;
  }
}

function decode(frame: Frame): { body: Uint8Array | null; error: string | null } {
  try {
    return { body: decodeTransportBody(frame), error: null };
  } catch (error) {
    if (!(error instanceof DecodeError)) throw error;
    return { body: null, error: error.message };
  }
}
