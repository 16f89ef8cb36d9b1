// Writes the answers to the page as JSON. Long ones are packed, in short steps, so that they hold up nothing else.
import { buffer } from 'node:stream/consumers';
import { createGzip } from 'node:zlib';
import { columnsOf, holdsMore, mergedText } from '@orvane/shared';
import type { ToPage } from '../../bridge/json-channel.ts';

/** A list longer than this is written in columns. */
const LONG_LIST = 500;
/** An answer that holds more is merged: the browser takes longer over each letter than that does. */
const MANY_RECORDS = 500;
const ENTRIES_AT_ONCE = 1000;
const FASTEST = { level: 1 };

/** The browser takes twice as long over one long message as over several short ones. */
const PART_LETTERS = 80_000;

type Part = Pick<ToPage & { kind: 'part' }, 'packed' | 'isLast'>;

/** An answer that is given again costs nothing more. */
const packedBefore = new WeakMap<object, Promise<Part[]>>();

/** The answer's member of the message that takes it to the page, or its parts. Throws when it has no JSON form. */
export function answerJson(answer: unknown): string | Part[] | Promise<Part[]> {
  if (hasLongList(answer) || holdsMore(answer, MANY_RECORDS))
    return packedBefore.getOrInsertComputed(answer, () => packInSteps(answer));
  const text = JSON.stringify(answer);
  return text === undefined ? '' : `,"answer":${text}`;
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
  return Object.values(answer).some(isLongList);
}

function isLongList(part: unknown): part is unknown[] {
  return Array.isArray(part) && part.length > LONG_LIST;
}

async function packInSteps(answer: object): Promise<Part[]> {
  // The window opens before the rest of the application is loaded.
  const { inSteps } = await import('@orvane/base');
  const gzip = createGzip(FASTEST);
  const packed = buffer(gzip);
  const write = function* () {
    if (!hasLongList(answer)) {
      gzip.write(yield* mergedText(answer));
      return;
    }
    for (const text of jsonParts(answer)) {
      gzip.write(text);
      yield;
    }
  };
  await inSteps(write());
  gzip.end();
  return partsOf(await packed);
}

/** The JSON form of a `PackedAnswer` with its long lists, piece by piece. */
function* jsonParts(answer: object): Generator<string, void> {
  const members = Object.entries(answer);
  const short = members.filter(([, value]) => !isLongList(value));
  yield `{"answer":${JSON.stringify(Object.fromEntries(short))},"lists":{`;
  let before = '';
  for (const [name, list] of members.filter(([, value]) => isLongList(value))) {
    yield `${before}${JSON.stringify(name)}:[`;
    before = ',';
    for (let from = 0; from < list.length; from += ENTRIES_AT_ONCE) {
      const entries = list.slice(from, from + ENTRIES_AT_ONCE);
      yield `${from === 0 ? '' : ','}${JSON.stringify(columnsOf(entries) ?? entries)}`;
    }
    yield ']';
  }
  yield '}}';
}
