// Hands each flow's bytes to the cutter that finds its frames.
import { FrameCutter, type FramerStats } from './frame-cutter.ts';
import type { ChainEvent } from './types.ts';

export class Framer {
  readonly stats: FramerStats = { runs: 0, bytes: 0, frames: 0, warnings: 0, resyncs: 0, skippedBytes: 0 };
  readonly #strict: boolean;
  /** By flow key. */
  readonly #cutters = new Map<string, FrameCutter>();

  constructor(strict: boolean) {
    this.#strict = strict;
  }

  /** Takes an event of the reassembly: cuts the frames that a run completes, and forgets a flow that has ended. */
  forward(event: ChainEvent, into: ChainEvent[]): void {
    if (event.kind === 'data') {
      let cutter = this.#cutters.get(event.flowKey);
      if (cutter === undefined) {
        cutter = new FrameCutter(this.#strict, this.stats);
        this.#cutters.set(event.flowKey, cutter);
      }
      cutter.take(event, into);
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
