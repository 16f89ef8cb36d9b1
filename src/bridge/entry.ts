// Runs in the page's frame before the page's own scripts, and hands the page exactly one thing: `orvane`.
import { type BridgePrimitives, createBridge } from './bridge.ts';
import { leaveBrowserHabits } from './browser-habits.ts';
import { keepFocus } from './kept-focus.ts';
import type { Heard, Road, Told } from './road.ts';

/** Stands around this script, out of the page's reach. */
declare const road: Road;

const tell = (told: Told) => road.tell(JSON.stringify(told));
const waiting = new Map<number, { resolve: (answer: unknown) => void; reject: (error: Error) => void }>();
const listeners = new Map<string, Set<(payload: unknown) => void>>();
let requests = 0;

const primitives: BridgePrimitives = {
  invoke(channel, ...request) {
    return new Promise((resolve, reject) => {
      requests += 1;
      tell({ kind: 'request', id: requests, channel, request });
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

function hear(heard: Heard): void {
  if (heard.kind === 'event') {
    for (const listener of [...(listeners.get(heard.event) ?? [])]) callListener(listener, heard.payload);
    return;
  }
  const answer = waiting.get(heard.id);
  waiting.delete(heard.id);
  if (heard.kind === 'answer') answer?.resolve(heard.answer);
  else answer?.reject(new Error(heard.message));
}

/** A listener that throws keeps the event from no other; its error goes to the console as any other does. */
function callListener(listener: (payload: unknown) => void, payload: unknown): void {
  try {
    listener(payload);
  } catch (error) {
    reportError(error);
  }
}

/** JSON text begins with a brace, which base64 does not know. */
async function unpack(text: string): Promise<Heard> {
  if (text.startsWith('{')) return JSON.parse(text);
  const packed = atob(text);
  const bytes = new Uint8Array(packed.length);
  for (let at = 0; at < packed.length; at++) bytes[at] = packed.charCodeAt(at);
  return new Response(new Blob([bytes]).stream().pipeThrough(new DecompressionStream('gzip'))).json();
}

/** What came later waits for a message that is still being unpacked. */
let last = Promise.resolve();
addEventListener(road.event, (event) => {
  const { data } = event as MessageEvent<string>;
  last = last.then(async () => hear(await unpack(data))).catch(reportError);
});
leaveBrowserHabits(tell);
keepFocus();
Object.defineProperty(globalThis, 'orvane', { value: createBridge(primitives), enumerable: true });
