// The events of a battle, out of its turn packets. They are most of a match document, and hardly anyone but its hash
// reads them: their text is written at once, and a payload is built when somebody asks for it.
import {
  at,
  type Decoded,
  decodeTransportBody,
  elementType,
  enumValues,
  type FrameEvent,
  type NonFiniteCounter,
  orderedValues,
  PID_BATTLE_NEXT_TURN_NOT,
  type ProtocolSchema,
  pyOrEmptyList,
  pyTruthy,
  Reader,
} from '@orvane/capture';
import { JsonText, keepListText } from '../json-text.ts';
import type { BattleEventRecord } from '../types.ts';
import { NotWritable, objectWriter, type Write } from './numbered-text.ts';
import { decodeKnownFrame, normalizeEvent, packetClassForId } from './readers.ts';

/** Enough for the events of most battles. */
const TEXT_CAPACITY = 1 << 19;

const PAYLOAD = Buffer.from(', "payload": ');
const RECORD_END = Buffer.from('}');

export class BattleEvents {
  readonly #schema: ProtocolSchema;
  readonly #records: BattleEventRecord[] = [];
  readonly #text = new JsonText(TEXT_CAPACITY);

  constructor(schema: ProtocolSchema) {
    this.#schema = schema;
    this.#text.openList();
  }

  /** Adds the events of a turn packet, or none of them when it fails to decode. */
  read(frame: FrameEvent, counter: NonFiniteCounter): void {
    const text = this.#text;
    const start = text.length;
    let events: BattleEventRecord[];
    try {
      events = writeTurn(frame, this.#schema, text);
    } catch {
      // The decoder reads what cannot be written like this, and words what cannot be read.
      text.length = start;
      events = decodeTurn(frame, this.#schema, counter);
      for (const event of events) {
        text.value(event);
        text.separator();
      }
    }
    this.#records.push(...events);
  }

  /** All events, in the order in which they were read. No more may follow. */
  finish(): BattleEventRecord[] {
    this.#text.closeList(this.#records.length === 0);
    keepListText(this.#records, this.#text.written());
    return this.#records;
  }
}

function decodeTurn(
  frame: FrameEvent,
  schema: ProtocolSchema,
  counter: NonFiniteCounter,
): BattleEventRecord[] {
  const [packet] = decodeKnownFrame(frame, schema, counter);
  return pyOrEmptyList<Decoded>(at(orderedValues(packet, schema), 0))
    .filter(pyTruthy)
    .map((event) => normalizeEvent(event, frame.sequence, schema));
}

// ---- From the packet's bytes to the text. ----

/** Of each event of a turn packet: the names of its types, and the writers of its payload slots. */
interface EventLayout {
  types: Readonly<Record<string, string>>;
  slots: Write[];
}

const LAYOUTS = new WeakMap<ProtocolSchema, EventLayout>();

/** Takes a packet that is a list of events, each of them an id, a type and payload slots; refuses any other. */
function eventLayout(schema: ProtocolSchema): EventLayout {
  const turn = schema.classes[packetClassForId(schema, PID_BATTLE_NEXT_TURN_NOT)!]!;
  const [list, ...others] = typesOf(turn);
  const event = schema.classes[elementType(list!)]!;
  const [id, type, ...payloads] = typesOf(event);
  if (others.length > 0 || id !== 'long' || event.order[1]![1] !== 'enum') throw new NotWritable('turns');
  return { types: enumValues(schema, type!), slots: payloads.map((name) => objectWriter(schema, name)) };
}

function typesOf({ fields, order }: ProtocolSchema['classes'][string]): string[] {
  return order.map(([field]) => fields[field]!.trim());
}

/** Writes the events of a turn packet, each with a separator behind it, and gives their records. */
function writeTurn(frame: FrameEvent, schema: ProtocolSchema, text: JsonText): BattleEventRecord[] {
  const { types, slots } = LAYOUTS.getOrInsertComputed(schema, eventLayout);
  const from = new Reader(decodeTransportBody(frame));
  const events: BattleEventRecord[] = [];
  let decoded: BattleEventRecord[] | null = null;
  const payloadOf = (index: number) => {
    decoded ??= decodeTurn(frame, schema, { nonFiniteFloats: 0 });
    return decoded[index]!.payload;
  };
  for (let left = from.ushort(); left > 0; left--) {
    if (!from.boolean()) continue;
    const event_id = from.int64();
    const type_id = from.int32();
    let slot = 0;
    while (slot < slots.length && !from.boolean()) slot++;
    const isEmpty = slot === slots.length;
    const head = {
      event_id,
      type_id,
      type: types[type_id] ?? null,
      frame_sequence: frame.sequence,
      payload_slot: isEmpty ? null : slot,
    };
    const index = events.length;
    events.push({
      ...head,
      get payload() {
        return payloadOf(index);
      },
    });
    text.value(head);
    // The payload goes on where the record of the others ended.
    text.length -= RECORD_END.length;
    text.piece(PAYLOAD);
    if (isEmpty) text.value(null);
    else slots[slot]!(from, text, 0);
    text.piece(RECORD_END);
    text.separator();
    // Only the first payload counts, but the others must be read.
    const end = text.length;
    for (slot++; slot < slots.length; slot++) if (from.boolean()) slots[slot]!(from, text, 0);
    text.length = end;
  }
  if (from.position !== from.bytes.length) throw new NotWritable('bytes left over');
  return events;
}
