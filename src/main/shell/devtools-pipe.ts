// Speaks the DevTools protocol with one browser over a pair of pipes, so that no port is open. When this process ends,
// in whatever way, the pipes break and the browser ends, too.
import type { Readable, Writable } from 'node:stream';
import type { CommandName, Commands, EventName, Events } from './devtools-protocol.ts';

const END = '\0';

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
  /** What has come of a message that has not ended yet. */
  #begun = '';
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
    params: Commands[C][0],
    sessionId?: string,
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
    this.#listeners.getOrInsertComputed(sessionId + method, () => []).push(listener as Listener);
  }

  #read(text: string): void {
    const [more = '', ...next] = text.split(END);
    this.#begun += more;
    for (const begun of next) {
      const message = JSON.parse(this.#begun) as Incoming;
      this.#begun = begun;
      this.#take(message);
    }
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
