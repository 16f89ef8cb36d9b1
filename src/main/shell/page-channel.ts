// The main process's end of the bridge: takes the page's requests to the application and its answers back.
import { setImmediate } from 'node:timers/promises';
import {
  type Channel,
  COSMO_IPC_CHANNELS,
  type EventContract,
  type EventName,
  IPC_CHANNELS,
} from '@orvane/shared';
import type { FromPage, ToPage } from '../../bridge/json-channel.ts';
import { answerWords } from './answer-words.ts';
import type { AnswerRequest } from './shell.ts';
import { type Documents, PAGE_ORIGIN, type Tab } from './tab.ts';

const CHANNELS: ReadonlySet<string> = new Set([...IPC_CHANNELS, ...COSMO_IPC_CHANNELS]);

/** What the page waits for when its request failed: the shell's wrapper, then the handler's own message. */
function refusalMessage(channel: string, error: unknown): string {
  const message = error instanceof Error ? error.message : String(error);
  return `Error invoking remote method '${channel}': Error: ${message}`;
}

const PARTS_AT_ONCE = 8;

/** Sends messages into the page as long as it is the one that was there when the sending began. */
export class PageChannel {
  readonly #tab: Tab;
  readonly #documents: Documents;
  readonly #event: string;

  constructor(tab: Tab, documents: Documents, event: string) {
    this.#tab = tab;
    this.#documents = documents;
    this.#event = event;
  }

  push<E extends EventName>(event: E, payload: EventContract[E]): void {
    if (this.#documents.page !== null) this.#send(this.#documents.page, { kind: 'event', event, payload });
  }

  async answer(told: FromPage & { kind: 'request' }, answer: AnswerRequest): Promise<void> {
    const { id, channel, request } = told;
    const page = this.#documents.page;
    if (page === null) return;
    try {
      if (!isChannel(channel)) throw new Error('There is no such channel');
      let words = answerWords(await answer(channel, ...request));
      // Other messages may overtake the longest answers: the page asks again when an event comes before one.
      if (words instanceof Promise) words = await words;
      if (typeof words === 'string') this.#sendText(page, `{"kind":"answer","id":${id}${words}}`);
      else {
        for (const [place, part] of words.entries()) {
          if (place > 0 && place % PARTS_AT_ONCE === 0) await setImmediate();
          this.#send(page, { kind: 'part', id, ...part });
        }
      }
    } catch (error) {
      this.#send(page, { kind: 'refusal', id, message: refusalMessage(channel, error) });
    }
  }

  #send(page: number, heard: ToPage): void {
    this.#sendText(page, JSON.stringify(heard));
  }

  /** The text is the JSON form of a `ToPage`. */
  #sendText(page: number, text: string): void {
    if (page !== this.#documents.page) return;
    const data = JSON.stringify(text);
    // A long text reaches the page faster inside the script than as an argument of one.
    const expression = `dispatchEvent(new MessageEvent('${this.#event}', { data: ${data} }))`;
    // A page that goes away with a message on its channel has no more use for it.
    this.#tab.call('Runtime.evaluate', { expression, contextId: page }).catch(() => undefined);
  }
}

function isChannel(name: string): name is Channel {
  return CHANNELS.has(name);
}

/**
 * Runs in every new document before its own scripts. All but the page itself and the window's document lose
 * the way to the main process; the page keeps it inside the bridge script alone.
 */
export function pageScript(binding: string, event: string, bridge: string): string {
  return `(() => {
  if (self === top) return;
  const channel = { tell: globalThis[${JSON.stringify(binding)}], event: ${JSON.stringify(event)} };
  delete globalThis[${JSON.stringify(binding)}];
  if (parent !== top || location.origin !== ${JSON.stringify(PAGE_ORIGIN)}) return;
  ${bridge}
})();`;
}
