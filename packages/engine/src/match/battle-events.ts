// Reads the events of a battle from its turn packets. They are most of a match document, and are mostly needed as text,
// for its hash. So their text is written straight from the packets, and a payload is decoded only when it is read.
import {
  at,
  type Decoded,
  DecodeError,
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
import { fieldsOf } from '../decoded-values.ts';
import { MAX_FIGHT_ACTIONS, MAX_FIGHT_BYTES, Unpacker } from '../fight-limits.ts';
import { JsonText, keepListText } from '../json-text.ts';
import type { BattleEventRecord } from '../types.ts';
import { objectWriter, type Write } from './numbered-text.ts';
import { decodeKnownFrame, normalizeEvent, packetClassForId } from './readers.ts';

/** Room for the events of most battles. */
const USUAL_BYTES = 1 << 19;

/** The longest text that is written for the events of one fight. */
const MAX_TEXT_BYTES = 4 * MAX_FIGHT_BYTES;

export class BattleEvents {
  readonly #schema: ProtocolSchema;
  readonly #records: BattleEventRecord[] = [];
  readonly #text = new JsonText(USUAL_BYTES);
  readonly #unpacker = new Unpacker();

  constructor(schema: ProtocolSchema) {
    this.#schema = schema;
    this.#text.openList();
  }

  /** Adds the events of a turn packet, or none of them when it fails to decode. */
  read(frame: FrameEvent, counter: NonFiniteCounter): void {
    const text = this.#text;
    const isTooLong = this.#records.length > MAX_FIGHT_ACTIONS || text.length > MAX_TEXT_BYTES;
    if (isTooLong || this.#unpacker.isTooLong)
      throw new DecodeError('The turns before it are longer than any fight');
    const body = this.#unpacker.bodyOf(frame);
    const start = text.length;
    try {
      for (const event of writeTurn(frame, body, this.#schema, text)) this.#records.push(event);
    } catch (error) {
      if (!(error instanceof DecodeError)) throw error;
      // `writeTurn` fails on damaged packets, but also on rare values such as NaN. The decoder tells which it is.
      text.length = start;
      for (const event of decodeTurn(frame, this.#schema, counter)) {
        this.#records.push(event);
        text.value(event);
        text.separator();
      }
    }
  }

  /** All events in the order in which they were read. `read` must not be called afterwards. */
  finish(): BattleEventRecord[] {
    this.#text.closeList();
    keepListText(this.#records, this.#text.written());
    return this.#records;
  }
}

function decodeTurn(
  frame: FrameEvent,
  schema: ProtocolSchema,
  counter?: NonFiniteCounter,
): BattleEventRecord[] {
  const [packet] = decodeKnownFrame(frame, schema, counter);
  return pyOrEmptyList<Decoded>(at(orderedValues(packet, schema), 0))
    .filter(pyTruthy)
    .map((event) => normalizeEvent(event, frame.sequence, schema));
}

// ---- From the packet to the text. ----

/**
 * How an event is laid out after its id: a type, then several slots, of which one holds the payload. `types` has the
 * names of the types, and `slots` a writer for each slot.
 */
interface EventLayout {
  types: Readonly<Record<string, string>>;
  slots: Write[];
}

const LAYOUTS = new WeakMap<ProtocolSchema, EventLayout>();

/** Throws if turn packets are anything but one list of such events. They are then left to the decoder. */
function eventLayout(schema: ProtocolSchema): EventLayout {
  const [list, ...others] = fieldsOf(schema, packetClassForId(schema, PID_BATTLE_NEXT_TURN_NOT) ?? '');
  const [id, type, ...slots] = fieldsOf(schema, elementType(list?.type ?? ''));
  const isUsual = others.length === 0 && id?.type === 'long' && type?.kind === 'enum';
  if (!isUsual || !slots.every((slot) => Object.hasOwn(schema.classes, slot.type)))
    throw new DecodeError('turn packets of another layout');
  return {
    types: enumValues(schema, type.type),
    slots: slots.map((slot) => objectWriter(schema, slot.type)),
  };
}

/** Writes the events of a turn packet, each with a separator after it, and returns their records. */
function writeTurn(
  frame: FrameEvent,
  body: Uint8Array,
  schema: ProtocolSchema,
  text: JsonText,
): BattleEventRecord[] {
  const layout = LAYOUTS.getOrInsertComputed(schema, eventLayout);
  const reader = new Reader(body);
  const events: BattleEventRecord[] = [];
  let decoded: BattleEventRecord[] | null = null;
  for (let left = reader.ushort(); left > 0; left--) {
    if (!reader.boolean()) continue;
    const head = writeEvent(reader, frame.sequence, layout, text);
    const index = events.length;
    events.push({
      ...head,
      get payload() {
        decoded ??= decodeTurn(frame, schema);
        return decoded[index]!.payload;
      },
    });
  }
  if (reader.position < reader.bytes.length) throw new DecodeError('bytes left over');
  return events;
}

function writeEvent(
  reader: Reader,
  sequence: bigint,
  { types, slots }: EventLayout,
  text: JsonText,
): Omit<BattleEventRecord, 'payload'> {
  const id = reader.int64();
  const type = reader.int32();
  let slot = 0;
  while (slot < slots.length && !reader.boolean()) slot++;
  const writePayload = slots[slot];
  const head = {
    event_id: id,
    type_id: type,
    type: types[type] ?? null,
    frame_sequence: sequence,
    payload_slot: writePayload ? slot : null,
  };
  text.openRecord();
  for (const [key, value] of Object.entries(head)) text.member(key, value);
  text.key('payload');
  if (writePayload) writePayload(reader, text, 0);
  else text.value(null);
  text.separator();
  text.closeRecord();
  text.separator();
  // Only the first payload counts. Later slots are read to get past them, and their text is removed again.
  const end = text.length;
  for (const passOver of slots.slice(slot + 1)) if (reader.boolean()) passOver(reader, text, 0);
  text.length = end;
  return head;
}
