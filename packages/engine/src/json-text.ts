// Builds JSON text piece by piece, in UTF-8: members in their order, characters as they are, ", " and ": " between.
// JSON.stringify writes neither these spaces nor 64-bit integers. Numbers look as JavaScript writes them, except -0 and
// floats from 2^53 on. Python would write some of them otherwise, but the evidence hashes in every database are made of
// this text.
import { PythonError, pyFloatRepr } from '@orvane/capture';

const SPACE = 0x20;
const QUOTE = 0x22;
const COMMA = 0x2c;
const COLON = 0x3a;
const LIST = 0x5b;
const BACKSLASH = 0x5c;
const LIST_END = 0x5d;
const RECORD = 0x7b;
const RECORD_END = 0x7d;
const TILDE = 0x7e;

/** Lists whose text is known already, as it was written while they were read from packets. It is copied from here. */
const WRITTEN_LISTS = new WeakMap<readonly unknown[], Uint8Array>();

/** Remembers the text of a list. The list must not change afterwards. */
export function keepListText(list: readonly unknown[], text: Uint8Array): void {
  WRITTEN_LISTS.set(list, text);
}

export class JsonText {
  /** How many bytes are written. Setting it back to an earlier length removes what was written after that. */
  length = 0;
  #bytes: Buffer;

  constructor(capacity: number) {
    this.#bytes = Buffer.allocUnsafe(capacity);
  }

  get capacity(): number {
    return this.#bytes.length;
  }

  /** The text so far, as a view: it is valid until more is written. */
  written(): Uint8Array {
    return this.#bytes.subarray(0, this.length);
  }

  toString(): string {
    return this.#bytes.toString('utf8', 0, this.length);
  }

  /**
   * Makes room for more bytes. Without room, bytes written past the end of the buffer would be lost without an error.
   */
  #reserve(count: number): void {
    if (this.length + count > this.#bytes.length) this.#grow(count);
  }

  #grow(count: number): void {
    const grown = Buffer.allocUnsafe(2 * (this.length + count));
    grown.set(this.written());
    this.#bytes = grown;
  }

  // ---- Structure. A separator is written after every item and member, and the one after the last is removed again. ----

  openList(): void {
    this.#byte(LIST);
  }

  closeList(): void {
    this.#close(LIST_END);
  }

  openRecord(): void {
    this.#byte(RECORD);
  }

  closeRecord(): void {
    this.#close(RECORD_END);
  }

  #close(end: number): void {
    // If the text ends with a space, the separator after the last item is removed. An empty list ends with its bracket.
    if (this.#bytes[this.length - 1] === SPACE) this.length -= 2;
    this.#byte(end);
  }

  #byte(byte: number): void {
    this.#reserve(1);
    this.#bytes[this.length++] = byte;
  }

  separator(): void {
    this.#reserve(2);
    this.#bytes[this.length++] = COMMA;
    this.#bytes[this.length++] = SPACE;
  }

  key(name: string): void {
    this.string(name);
    this.#reserve(2);
    this.#bytes[this.length++] = COLON;
    this.#bytes[this.length++] = SPACE;
  }

  member(name: string, value: unknown): void {
    this.key(name);
    this.value(value);
    this.separator();
  }

  // ---- Values. ----

  /** Adds a piece of finished JSON text. */
  piece(text: Uint8Array): void {
    this.#reserve(text.length);
    this.#bytes.set(text, this.length);
    this.length += text.length;
  }

  /** For short texts such as numbers: this loop is faster than a call of Buffer.write. */
  #ascii(text: string): void {
    this.#reserve(text.length);
    const bytes = this.#bytes;
    const start = this.length;
    for (let at = 0; at < text.length; at++) bytes[start + at] = text.charCodeAt(at);
    this.length += text.length;
  }

  number(value: number): void {
    this.#ascii(numberText(value));
  }

  /** Copies the text while it looks for characters to escape, since most texts have none. */
  string(text: string): void {
    // An escaped character takes up to six bytes, and the quotes take two.
    this.#reserve(6 * text.length + 2);
    const bytes = this.#bytes;
    let to = this.length;
    bytes[to++] = QUOTE;
    for (let at = 0; at < text.length; at++) {
      const code = text.charCodeAt(at);
      if (code < SPACE || code > TILDE || code === QUOTE || code === BACKSLASH) {
        this.length += bytes.write(JSON.stringify(text), this.length);
        return;
      }
      bytes[to++] = code;
    }
    bytes[to++] = QUOTE;
    this.length = to;
  }

  value(value: unknown): void {
    if (typeof value === 'number') this.number(value);
    else if (typeof value === 'string') this.string(value);
    else if (value === null || typeof value === 'boolean' || typeof value === 'bigint')
      this.#ascii(String(value));
    else if (Array.isArray(value)) this.#list(value);
    else this.#record(value);
  }

  #list(list: readonly unknown[]): void {
    const written = WRITTEN_LISTS.get(list);
    if (written !== undefined) {
      this.piece(written);
      return;
    }
    this.openList();
    for (const item of list) {
      this.value(item);
      this.separator();
    }
    this.closeList();
  }

  #record(value: unknown): void {
    this.openRecord();
    if (value instanceof Map) for (const [key, item] of value) this.member(String(key), item);
    else if (isRecord(value)) for (const key in value) this.member(key, value[key]);
    else throw new PythonError('TypeError', `Object of type ${typeName(value)} is not JSON serializable`);
    this.closeRecord();
  }
}

function numberText(value: number): string {
  // Match documents hold texts in place of such floats, so only a fault of the program leads here. The error has
  // Python's name, but is not of the class `ValueError`, by which the store knows a match that gets no record.
  if (!Number.isFinite(value))
    throw new PythonError(
      'ValueError',
      `Out of range float values are not JSON compliant: ${pyFloatRepr(value)}`,
    );
  if (Object.is(value, -0)) return '-0.0';
  // Integers from 2^53 on are bigints, so a number of that size is a float: the exponent tells the two apart.
  const isLarge = Number.isInteger(value) && !Number.isSafeInteger(value);
  return isLarge ? value.toExponential() : String(value);
}

function isRecord(value: unknown): value is Record<string, unknown> {
  if (typeof value !== 'object' || value === null) return false;
  // This check settles nearly every record, and is faster than to ask for the prototype.
  if (value.constructor === Object) return true;
  const prototype = Object.getPrototypeOf(value);
  return prototype === Object.prototype || prototype === null;
}

function typeName(value: unknown): string {
  return typeof value === 'object' && value !== null ? value.constructor.name : typeof value;
}
