// Words the answers to the page. Long ones are packed, the longest in short steps, so that they hold up nothing else.
import { buffer } from 'node:stream/consumers';
import { createGzip, gzipSync } from 'node:zlib';
import type { Heard } from '../../bridge/road.ts';

/** The browser takes longer over each letter than packing does: from here on it pays. */
const LONG_TEXT = 250_000;
/** An answer with a longer list than this is worded in steps. */
const LONG_LIST = 500;
const ENTRIES_AT_ONCE = 250;
const FASTEST = { level: 1 };

/** The browser takes twice as long over one long message as over several short ones. */
const PART_LETTERS = 80_000;

type Part = Pick<Heard & { kind: 'part' }, 'packed' | 'isLast'>;

/** An answer that is given again costs nothing more. */
const wordedBefore = new WeakMap<object, Promise<Part[]>>();

/** The answer's member of the message that takes it to the page, or its parts. Throws when it has no JSON form. */
export function answerWords(answer: unknown): string | Part[] | Promise<Part[]> {
  if (hasLongList(answer)) return wordedBefore.getOrInsertComputed(answer, () => packInSteps(answer));
  const text = JSON.stringify(answer);
  if (text === undefined) return '';
  return text.length < LONG_TEXT ? `,"answer":${text}` : partsOf(gzipSync(text, FASTEST));
}

function partsOf(bytes: Buffer): Part[] {
  const text = bytes.toString('base64');
  return Array.from({ length: Math.ceil(text.length / PART_LETTERS) }, (_, place) => {
    const end = (place + 1) * PART_LETTERS;
    return { packed: text.slice(end - PART_LETTERS, end), isLast: end >= text.length };
  });
}

function hasLongList(answer: unknown): answer is object {
  if (typeof answer !== 'object' || answer === null || Array.isArray(answer)) return false;
  return Object.values(answer).some((part) => Array.isArray(part) && part.length > LONG_LIST);
}

async function packInSteps(answer: object): Promise<Part[]> {
  // The window opens before the rest of the application is loaded.
  const { inSteps } = await import('@orvane/store');
  const gzip = createGzip(FASTEST);
  const packed = buffer(gzip);
  const write = function* () {
    for (const text of jsonParts(answer)) {
      gzip.write(text);
      yield;
    }
  };
  await inSteps(write());
  gzip.end();
  return partsOf(await packed);
}

/** What `JSON.stringify` gives for a record, piece by piece. */
export function* jsonParts(record: object): Generator<string, void> {
  let before = '{';
  for (const [name, value] of Object.entries(record)) {
    const text = Array.isArray(value) && value.length > ENTRIES_AT_ONCE ? null : JSON.stringify(value);
    if (text === undefined) continue;
    yield `${before}${JSON.stringify(name)}:`;
    before = ',';
    if (text === null) yield* listParts(value);
    else yield text;
  }
  yield before === '{' ? '{}' : '}';
}

function* listParts(list: readonly unknown[]): Generator<string, void> {
  for (let from = 0; from < list.length; from += ENTRIES_AT_ONCE) {
    const entries = JSON.stringify(list.slice(from, from + ENTRIES_AT_ONCE)).slice(1, -1);
    yield `${from === 0 ? '[' : ','}${entries}`;
  }
  yield ']';
}
