// Runs in the page's frame before the page's own scripts, and hands the page exactly one thing: `orvane`.
import { type BridgePrimitives, createBridge } from './bridge.ts';
import type { JsonChannel, PageRequest, ToPage } from './json-channel.ts';
import { unpackedAnswer } from './packed-answer.ts';

/** What the main process hands to this script alone: the page cannot reach it. */
declare const channel: JsonChannel;

const waiting = new Map<number, { resolve: (answer: unknown) => void; reject: (error: Error) => void }>();
const listeners = new Map<string, Set<(payload: unknown) => void>>();
let requests = 0;

function send(request: PageRequest): void {
  channel.tell(JSON.stringify(request));
}

const primitives: BridgePrimitives = {
  invoke(channel, ...request) {
    return new Promise((resolve, reject) => {
      requests += 1;
      send({ id: requests, channel, request });
      waiting.set(requests, { resolve, reject });
    });
  },
  listen(event, listener) {
    // Each subscription is its own, also when two share a function.
    const own = (payload: unknown) => listener(payload);
    const heard = listeners.get(event) ?? new Set();
    listeners.set(event, heard.add(own));
    return () => void heard.delete(own);
  },
};

async function take(message: ToPage): Promise<void> {
  if (message.kind === 'event') {
    for (const listener of [...(listeners.get(message.event) ?? [])]) callListener(listener, message.payload);
    return;
  }
  if (message.kind === 'part') unpack(message);
  if (message.kind === 'part' && !message.isLast) return;
  const answer = waiting.get(message.id);
  waiting.delete(message.id);
  if (message.kind === 'refusal') answer?.reject(new Error(message.message));
  else answer?.resolve(message.kind === 'answer' ? message.answer : await unpacked(message.id));
}

/** A listener that throws keeps the event from no other; its error goes to the console as any other does. */
function callListener(listener: (payload: unknown) => void, payload: unknown): void {
  try {
    listener(payload);
  } catch (error) {
    reportError(error);
  }
}

/** Long answers on their way, each with the text that their parts unpack to. */
const unpacking = new Map<
  number,
  { parts: WritableStreamDefaultWriter<BufferSource>; text: Promise<string> }
>();

function unpack({ id, packed, isLast }: ToPage & { kind: 'part' }): void {
  let answer = unpacking.get(id);
  if (answer === undefined) {
    const { writable, readable } = new DecompressionStream('gzip');
    answer = { parts: writable.getWriter(), text: textOf(readable) };
    unpacking.set(id, answer);
  }
  void answer.parts.write(bytesOf(packed));
  if (isLast) void answer.parts.close();
}

/** The browser's own reader is much faster than one that the page has to warm up, but not all browsers have it yet. */
function bytesOf(base64: string): Uint8Array<ArrayBuffer> {
  const read: typeof Uint8Array.fromBase64 | undefined = Uint8Array.fromBase64;
  if (read !== undefined) return Uint8Array.fromBase64(base64);
  return Uint8Array.from(atob(base64), (letter) => letter.charCodeAt(0));
}

async function unpacked(id: number): Promise<unknown> {
  const { text } = unpacking.get(id)!;
  unpacking.delete(id);
  return unpackedAnswer(JSON.parse(await text));
}

/** Takes half as long as a `Response` does. */
async function textOf(bytes: ReadableStream<BufferSource>): Promise<string> {
  const decoder = new TextDecoder();
  const texts: string[] = [];
  for await (const part of bytes) texts.push(decoder.decode(part, { stream: true }));
  return texts.join('');
}

/** What came later waits for a message that is still being unpacked. */
let last = Promise.resolve();
addEventListener(channel.event, (event) => {
  const { data } = event as MessageEvent<string>;
  last = last.then(() => take(JSON.parse(data))).catch(reportError);
});
Object.defineProperty(globalThis, 'orvane', { value: createBridge(primitives), enumerable: true });
