// Remembers the texts that name a flow, so that they need not be built again for every packet.
import { matchesAt } from './byte-search.ts';
import {
  connectionKey,
  flowAt,
  flowDirection,
  flowKeyString,
  reverseFlow,
  type SegmentPlace,
} from './headers.ts';
import type { Direction, Flow } from './types.ts';

export interface FlowNames {
  flow: Flow;
  key: string;
  /** The key of the connection's other direction. */
  reverseKey: string;
  connectionKey: string;
  direction: Direction;
}

interface Entry {
  names: FlowNames;
  addresses: Uint8Array;
  sport: number;
  dport: number;
}

const SLOTS = 4096;

/**
 * Each slot remembers one flow. When two flows share a slot, they keep replacing each other, which costs time but never
 * gives a wrong name.
 */
export class FlowNameCache {
  readonly #slots = new Array<Entry | undefined>(SLOTS);

  find(packet: Uint8Array, place: SegmentPlace): FlowNames {
    const { addresses, sport, dport } = place;
    const length = place.ipVersion === 4 ? 8 : 32;
    const hosts = packet[addresses + length / 2 - 1]! * 31 + packet[addresses + length - 1]!;
    const slot = (sport * 31 + dport * 17 + hosts) % SLOTS;
    const known = this.#slots[slot];
    if (
      known !== undefined &&
      known.sport === sport &&
      known.dport === dport &&
      known.addresses.length === length &&
      matchesAt(packet, known.addresses, addresses, length)
    ) {
      return known.names;
    }
    const flow = flowAt(packet, place);
    const names: FlowNames = {
      flow,
      key: flowKeyString(flow),
      reverseKey: flowKeyString(reverseFlow(flow)),
      connectionKey: connectionKey(flow),
      direction: flowDirection(flow),
    };
    const bytes = new Uint8Array(packet.subarray(addresses, addresses + length));
    this.#slots[slot] = { names, addresses: bytes, sport, dport };
    return names;
  }
}
