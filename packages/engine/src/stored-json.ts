// Writes the two JSON forms that are stored or hashed: not one byte of their text may change.
import { hash } from 'node:crypto';
import { pyFloatRepr } from '@orvane/capture';
import { JsonText } from './json-text.ts';

/**
 * Thrown for a match document that cannot become a record. The match is then stored without one. Any other error is a
 * fault of the program.
 */
export class ValueError extends Error {
  override name = 'ValueError';
}

/** The length of a usual match document. */
const USUAL_BYTES = 1 << 20;

/** All texts are written into this one buffer: a new buffer of this size for each text would take longer. */
let workspace = new JsonText(USUAL_BYTES);

/** Writes a value in the default form. The result is valid until the next call. */
function textOf(value: unknown): JsonText {
  // A huge document has made the buffer grow: a new one frees that memory.
  if (workspace.capacity > 8 * USUAL_BYTES) workspace = new JsonText(USUAL_BYTES);
  workspace.length = 0;
  workspace.value(value);
  return workspace;
}

/** The default form: members in their order, characters as they are, ", " and ": " between. */
export function dumpsJson(value: unknown): string {
  return textOf(value).toString();
}

/** The SHA-256 of a value's default form, in hex. */
export function hashJson(value: unknown): string {
  return hash('sha256', textOf(value).written());
}

/**
 * The form of the content hashes, as Python writes it: members sorted by key, ASCII only, with or without a space after
 * each comma and colon.
 */
export function pyJsonDumps(value: unknown, { compact }: { compact: boolean }): string {
  return compact ? sortedText(value, ',', ':') : sortedText(value, ', ', ': ');
}

function sortedText(value: unknown, comma: string, colon: string): string {
  if (value === null || typeof value !== 'object') return scalarText(value);
  let text = '';
  if (Array.isArray(value)) {
    for (const item of value) text += (text && comma) + sortedText(item, comma, colon);
    return `[${text}]`;
  }
  const record = value as Record<string, unknown>;
  for (const key of Object.keys(record).sort())
    text += (text && comma) + escapeAscii(key) + colon + sortedText(record[key], comma, colon);
  return `{${text}}`;
}

function scalarText(value: unknown): string {
  if (typeof value === 'string') return escapeAscii(value);
  if (typeof value !== 'number') return dumpsJson(value);
  if (!Number.isFinite(value)) throw new ValueError('Out of range float values are not JSON compliant');
  return Number.isSafeInteger(value) && !Object.is(value, -0) ? String(value) : pyFloatRepr(value);
}

/** One text in quotes, with everything but printable ASCII escaped. */
export function escapeAscii(text: string): string {
  if (/^[ !#-[\]-~]*$/.test(text)) return `"${text}"`;
  return JSON.stringify(text).replace(
    /[\x7f-\uffff]/g,
    (unit) => `\\u${unit.charCodeAt(0).toString(16).padStart(4, '0')}`,
  );
}
