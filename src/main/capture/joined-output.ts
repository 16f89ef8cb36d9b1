// Joins what the children of one capture write, one after the other, into one stream for one reader.
import type { ChildProcess } from 'node:child_process';
import { CaptureError } from './errors.ts';

interface Writer {
  child: ChildProcess;
  /** 1 for the first child. */
  generation: number;
}

export class JoinedOutput {
  /** Which child the chunk handed over last came from; 0 before the first chunk. */
  generation = 0;
  bytes = 0;
  chunks = 0;
  /** Children whose output has not been read to its end, in the order of their start. */
  readonly #unread: Writer[] = [];
  readonly #whenLeft: () => void;
  #isTaken = false;
  #isLeft = false;
  #end: { failure: Error | null } | null = null;
  #wakeReader: () => void = () => {};

  /** `whenLeft` is called once the reader wants no more. */
  constructor(whenLeft: () => void) {
    this.#whenLeft = whenLeft;
  }

  /** To be called before the child can exit: Node throws its output away unless somebody waits for it. */
  add(child: ChildProcess, generation: number): void {
    child.stdout?.on('readable', wait);
    this.#unread.push({ child, generation });
    if (this.#isLeft) this.#releaseUnread();
    this.#wakeReader();
  }

  /** No more children follow. With a failure, the stream fails once all was read. */
  end(failure: Error | null): void {
    this.#end = { failure };
    this.#wakeReader();
  }

  read(): AsyncIterable<Uint8Array> {
    if (this.#isTaken) {
      throw new CaptureError('bytes-consumed', 'bytes() may be iterated by one consumer only.');
    }
    this.#isTaken = true;
    return this.#deliver();
  }

  async *#deliver(): AsyncGenerator<Uint8Array, void, void> {
    try {
      for (;;) {
        const writer = this.#unread[0];
        if (writer) {
          yield* this.#outputOf(writer);
          this.#unread.shift();
        } else if (this.#end === null) {
          await new Promise<void>((resolve) => {
            this.#wakeReader = resolve;
          });
        } else if (this.#end.failure) {
          throw this.#end.failure;
        } else {
          return;
        }
      }
    } finally {
      this.#isLeft = true;
      this.#releaseUnread();
      this.#whenLeft();
    }
  }

  async *#outputOf({ child, generation }: Writer): AsyncGenerator<Uint8Array, void, void> {
    if (!child.stdout) return;
    try {
      for await (const chunk of child.stdout.iterator({ destroyOnReturn: false })) {
        this.bytes += chunk.length;
        this.chunks += 1;
        this.generation = generation;
        yield chunk;
      }
    } catch {
      // A pipe that breaks ends this child's output; its exit tells the rest.
    }
  }

  /** Throws away what nobody will read: a child would block on a full pipe, and end with an error on a closed one. */
  #releaseUnread(): void {
    for (const { child } of this.#unread.splice(0)) child.stdout?.off('readable', wait).resume();
  }
}

function wait(): void {}
