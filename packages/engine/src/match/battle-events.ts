// The events of a battle, out of its turn packets. They are most of a match document, and hardly anyone but its hash
// reads them: their text is written straight from the packets, and a payload is built when somebody asks for it.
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

/** The text of the longest fight that is read. */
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
      // `writeTurn` does not know rare values. The decoder does, and it decides whether the packet is damaged.
      text.length = start;
      for (const event of decodeTurn(frame, this.#schema, counter)) {
        this.#records.push(event);
        text.value(event);
        text.separator();
      }
    }
  }

  /** All events in the order in which they were read. No more may follow. */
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

/** What each event of a turn packet holds behind its id: a type, and slots of which one carries the payload. */
interface EventLayout {
  types: Readonly<Record<string, string>>;
  slots: Write[];
}

const LAYOUTS = new WeakMap<ProtocolSchema, EventLayout>();

/** Only for packets that are one list of such events. */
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

/** Writes the events of a turn packet, a separator behind each, and gives their records. */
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
  // The first payload counts; what other slots hold is only passed.
  const end = text.length;
  for (const passOver of slots.slice(slot + 1)) if (reader.boolean()) passOver(reader, text, 0);
  text.length = end;
  return head;
}
