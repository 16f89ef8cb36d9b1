// Stands in for the browser's socket in the window, which reaches no network: the development server's messages
// come as the answers of requests that wait for them.
import { HOT_HEAR, HOT_TELL } from './hot-addresses.ts';

class HotSocket extends EventTarget {
  readonly OPEN = 1;
  readyState = 0;

  constructor(address: string) {
    super();
    this.#hear(`${HOT_HEAR}${new URL(address).search}&page=${crypto.randomUUID()}`);
  }

  async #hear(path: string): Promise<void> {
    try {
      for (;;) {
        const messages: string[] = await (await fetch(path)).json();
        if (this.readyState === 0) {
          this.readyState = this.OPEN;
          this.dispatchEvent(new Event('open'));
        }
        for (const data of messages) this.dispatchEvent(new MessageEvent('message', { data }));
      }
    } catch {
      this.readyState = 3;
      this.dispatchEvent(new Event('close'));
    }
  }

  send(text: string): void {
    void fetch(`${HOT_TELL}?text=${encodeURIComponent(text)}`);
  }
}

Object.assign(globalThis, { WebSocket: HotSocket });
