// Writes a value as its one canonical JSON text, over which digests and signatures are made.
import { hash } from 'node:crypto';

/**
 * The text has no white space, and the members of a record are sorted by their UTF-16 code units. An undefined member
 * of a record is left out; an undefined element of a list becomes null. For a value that JSON has no form for, such as
 * a date, `unwritable` gives the text or throws. Its `at` says where the value stands, like "$.units[2].level".
 */
export function canonicalText(value: unknown, unwritable: (value: unknown, at: string) => string): string {
  const write = (part: unknown, at: string): string => {
    if (typeof part === 'string') return JSON.stringify(part);
    if (part === null || typeof part === 'boolean' || Number.isFinite(part)) return `${part}`;
    if (Array.isArray(part)) {
      // Much of a match is long lists of numbers. Such a list is written at once, without a look at each element's
      // type.
      if (part.every(Number.isFinite)) return `[${part}]`;
      const items = part.map((item, index) => (item === undefined ? 'null' : write(item, `${at}[${index}]`)));
      return `[${items.join(',')}]`;
    }
    if (!isPlainRecord(part)) return unwritable(part, at);
    let members = '';
    for (const name of Object.keys(part).sort()) {
      if (part[name] === undefined) continue;
      if (members !== '') members += ',';
      members += `${JSON.stringify(name)}:${write(part[name], `${at}.${name}`)}`;
    }
    return `{${members}}`;
  };
  return write(value, '$');
}

/**
 * Whether the value is a record. Unlike `isPlainObject`, this refuses dates, maps and bytes: JSON has no form for them.
 */
function isPlainRecord(value: unknown): value is Record<string, unknown> {
  if (typeof value !== 'object' || value === null) return false;
  const prototype = Object.getPrototypeOf(value);
  return prototype === Object.prototype || prototype === null;
}

/** The SHA-256 of some bytes, or of a text's UTF-8 bytes, in lower-case hexadecimal digits. */
export function sha256Hex(data: string | Uint8Array): string {
  return hash('sha256', data);
}
