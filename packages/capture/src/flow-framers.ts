// Hands each flow's bytes to the cutter that finds its frames.
import { FrameCutter } from './frame-cutter.ts';
import type { ChainEvent } from './types.ts';

export class Framer {
  readonly #strict: boolean;
  /** By flow key. */
  readonly #cutters = new Map<string, FrameCutter>();

  constructor(strict: boolean) {
    this.#strict = strict;
  }

  /** Takes an event of the reassembly: cuts the frames that a run completes, and forgets a flow that has ended. */
  forward(event: ChainEvent, into: ChainEvent[]): void {
    if (event.kind === 'data') {
      this.#cutters.getOrInsertComputed(event.flowKey, () => new FrameCutter(this.#strict)).take(event, into);
    } else if (event.kind === 'expired') {
      this.#cutters.get(event.flowKey)?.end(event, into);
      this.#cutters.delete(event.flowKey);
    }
  }

  /** Whether the flow has brought a frame with a sound body since it began. */
  carriedFrame(flowKey: string): boolean {
    return this.#cutters.get(flowKey)?.carriedFrame ?? false;
  }
}
