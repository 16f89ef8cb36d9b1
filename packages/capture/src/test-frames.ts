// For tests: frames of the game, whole or wrong in one part, and a flow that brings them.
import { Framer } from './flow-framers.ts';
import { flowDirection, flowKeyString } from './headers.ts';
import { xorTransform } from './transport.ts';
import type { ChainEvent, Flow, FrameEvent, FrameWarning, StreamData } from './types.ts';

export interface FrameRecipe {
  /** Its zigzag form, as the wire has it. */
  sequence?: number;
  packetId?: number;
  flag?: number;
  /** The packet's bytes; they are masked unless the flag says otherwise. */
  packet?: Uint8Array;
  /** The header after the length, where it is to be wrong. */
  header?: number[];
  length?: number;
  footer?: string;
}

export function gameFrame({
  sequence = 2,
  packetId = 612,
  flag = 0,
  packet = Uint8Array.of(1, 2, 3),
  header,
  length,
  footer = '44332211',
}: FrameRecipe = {}): Uint8Array {
  const head = header ?? [...varint(sequence), ...varint(packetId), flag, ...varint(2 * packet.length)];
  const body = flag === 0 ? xorTransform(packet) : packet;
  const total = 8 + head.length + body.length + 4;
  const bytes = new Uint8Array(total);
  bytes.setFromHex('ddccbbaa');
  new DataView(bytes.buffer).setUint32(4, length ?? total, true);
  bytes.set(head, 8);
  bytes.set(body, 8 + head.length);
  bytes.subarray(total - 4).setFromHex(footer);
  return bytes;
}

function varint(value: number): number[] {
  return value < 128 ? [value] : [(value % 128) + 128, ...varint(Math.floor(value / 128))];
}

const FLOW: Flow = { ipVersion: 4, src: '203.0.113.7', dst: '10.0.0.2', sport: 9301, dport: 51234 };
const SEEN = {
  flow: FLOW,
  flowKey: flowKeyString(FLOW),
  direction: flowDirection(FLOW),
  arrivalTicks: 0n,
  interfaceId: 0,
  tsResolution: 1_000_000,
  sectionIndex: 0,
};

/** A flow whose runs go to a framer, each behind the one before unless it says where it lies. */
export function framedFlow(strict = false) {
  const framer = new Framer(strict);
  let next = 0;
  const forward = (event: ChainEvent) => {
    const events: ChainEvent[] = [];
    framer.forward(event, events);
    return events as (FrameEvent | FrameWarning)[];
  };
  return {
    carriedFrame: () => framer.carriedFrame(SEEN.flowKey),
    feed(bytes: Uint8Array, { streamOffset = next, ...where }: Partial<StreamData> = {}) {
      next = streamOffset + bytes.length;
      const run = { kind: 'data', bytes, streamOffset, sequence: 0, packetIndex: 0 } as const;
      return forward({ ...SEEN, ...run, ...where });
    },
    end: (arrivalTicks = 0n) =>
      forward({ ...SEEN, kind: 'expired', reason: 'end', streamOffset: next, arrivalTicks }),
  };
}
