// Speaks the DevTools protocol with one browser over a pair of pipes, so that no port is open.
// The browser ends when its end of the pipes breaks, whatever became of this process.
import type { Readable, Writable } from 'node:stream';
import type { CommandName, Commands, EventName, Events } from './devtools-protocol.ts';

const END = '\0';
/** A picture of a large screen has half of it. What a page makes longer could not be held in memory. */
const LONGEST_MESSAGE = 2 ** 26;

interface Incoming {
  id?: number;
  result?: unknown;
  error?: { message: string };
  method?: string;
  params?: unknown;
  sessionId?: string;
}

interface Waiting {
  method: string;
  answer: PromiseWithResolvers<unknown>;
}

type Listener = (params: unknown) => void;

/** The command could not be carried out, or the browser ended before it was. */
export class DevtoolsError extends Error {
  override readonly name = 'DevtoolsError';
}

export class DevtoolsPipe {
  readonly #toBrowser: Writable;
  readonly #waiting = new Map<number, Waiting>();
  readonly #listeners = new Map<string, Listener[]>();
  #parts: string[] = [];
  #length = 0;
  #lastId = 0;
  #broken = false;

  constructor(toBrowser: Writable, fromBrowser: Readable) {
    this.#toBrowser = toBrowser;
    toBrowser.on('error', () => this.#break());
    fromBrowser.setEncoding('utf8');
    fromBrowser.on('data', (text: string) => this.#read(text));
    fromBrowser.on('error', () => this.#break());
    fromBrowser.on('close', () => this.#break());
  }

  /** Sends a command to the browser itself, or to the page behind a session. */
  send<C extends CommandName>(
    method: C,
    ...[params, sessionId]: Commands[C][0] extends Record<string, never>
      ? [params?: Commands[C][0], sessionId?: string]
      : [params: Commands[C][0], sessionId?: string]
  ): Promise<Commands[C][1]> {
    const answer = Promise.withResolvers<unknown>();
    if (this.#broken) answer.reject(new DevtoolsError(`${method}: the browser has ended`));
    else {
      this.#lastId += 1;
      this.#waiting.set(this.#lastId, { method, answer });
      this.#toBrowser.write(JSON.stringify({ id: this.#lastId, method, params, sessionId }) + END);
    }
    return answer.promise as Promise<Commands[C][1]>;
  }

  /** Hears one event of the browser itself, or of the page behind a session. */
  on<E extends EventName>(method: E, listener: (params: Events[E]) => void, sessionId = ''): void {
    const key = sessionId + method;
    const listeners = this.#listeners.get(key) ?? [];
    this.#listeners.set(key, listeners);
    listeners.push(listener as Listener);
  }

  #read(text: string): void {
    let from = 0;
    for (let end = text.indexOf(END); end !== -1; end = text.indexOf(END, from)) {
      this.#add(text.slice(from, end));
      const message = this.#parts.join('');
      this.#parts = [];
      this.#length = 0;
      from = end + 1;
      if (message !== '') this.#take(JSON.parse(message) as Incoming);
    }
    this.#add(text.slice(from));
  }

  /** Nothing is left of a message that is too long. */
  #add(part: string): void {
    this.#length += part.length;
    if (this.#length <= LONGEST_MESSAGE) this.#parts.push(part);
    else this.#parts = [];
  }

  #take({ id, result, error, method = '', params, sessionId = '' }: Incoming): void {
    if (id === undefined) {
      for (const listener of this.#listeners.get(sessionId + method) ?? []) listener(params);
      return;
    }
    const waiting = this.#waiting.get(id);
    this.#waiting.delete(id);
    if (error) waiting?.answer.reject(new DevtoolsError(`${waiting.method}: ${error.message}`));
    else waiting?.answer.resolve(result);
  }

  #break(): void {
    this.#broken = true;
    for (const { method, answer } of this.#waiting.values())
      answer.reject(new DevtoolsError(`${method}: the browser has ended`));
    this.#waiting.clear();
  }
}
