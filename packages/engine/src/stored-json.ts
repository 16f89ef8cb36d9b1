// The two JSON forms whose text is stored or hashed: every byte of them is a format.
import { hash } from 'node:crypto';
import { pyFloatRepr, pyTruthy } from '@orvane/capture';
import { JsonText } from './json-text.ts';

/** What the record model refuses: the match is then stored without its record. No other error is taken for that. */
export class ValueError extends Error {
  override name = 'ValueError';
}

/** Room for a match document of usual size. */
const USUAL_BYTES = 1 << 20;

/**
 * All texts are written in this one place: most are short, and to make room for a whole document each time would take
 * longer.
 */
let workspace = new JsonText(USUAL_BYTES);

/** A value in the default form. The text stands until the next one is written. */
function textOf(value: unknown): JsonText {
  // The room that a huge document took is not kept for good.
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

/** The form of the content hashes, as Python writes it: members sorted by key, ASCII only, with or without spaces between. */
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

/** Records are read by what Python holds to be true, as their format is defined. */
export const truthy = pyTruthy;

/** The first value unless Python holds it to be false. */
export function or<A, B>(a: A, b: B): A | B {
  return pyTruthy(a) ? a : b;
}
