// Hands each flow's bytes to the cutter that finds its frames.
import { FrameCutter, type FramerOptions, type FramerStats } from './frame-cutter.ts';
import { flowDirection, flowKeyString } from './headers.ts';
import type { ChainEvent, Flow, FrameEvent, FrameWarning, Sighting } from './types.ts';

type FramerEvent = FrameEvent | FrameWarning;

/**
 * Where a run of bytes came from. An interface, resolution or section that is left out is the same as in the run
 * before.
 */
interface RunDetails {
  interfaceId?: number;
  tsResolution?: number;
  sectionIndex?: number;
  streamOffset?: number;
  packetIndex?: number;
}

interface FlowState {
  flow: Flow;
  cutter: FrameCutter;
}

export class Framer {
  readonly stats: FramerStats = { runs: 0, bytes: 0, frames: 0, warnings: 0, resyncs: 0, skippedBytes: 0 };
  readonly #options: FramerOptions;
  readonly #flows = new Map<string, FlowState>();

  constructor(options: FramerOptions = {}) {
    this.#options = options;
  }

  /** Takes an event of the TCP reassembly: cuts frames out of new data, and forgets a flow that has ended. */
  forward(event: ChainEvent, into: ChainEvent[]): void {
    if (event.kind === 'data') this.#cutterOf(event.flowKey, event.flow).take(event, into);
    else if (event.kind === 'expired') into.push(...this.#forget(event.flowKey, event.arrivalTicks));
  }

  /** Takes the next bytes of a flow that the caller has put in order itself. */
  feed(flow: Flow, bytes: Uint8Array, arrivalTicks: bigint, details: RunDetails = {}): FramerEvent[] {
    const flowKey = flowKeyString(flow);
    const cutter = this.#cutterOf(flowKey, flow);
    const events: FramerEvent[] = [];
    const seen = sightingOf(flowKey, { flow, cutter }, arrivalTicks);
    cutter.take({ ...seen, streamOffset: null, packetIndex: null, ...details, bytes }, events);
    return events;
  }

  /** Ends a flow. If the flow stops in the middle of a frame, a warning says so. */
  reset(flow: Flow, arrivalTicks = 0n): FrameWarning[] {
    return this.#forget(flowKeyString(flow), arrivalTicks);
  }

  close(arrivalTicks = 0n): FrameWarning[] {
    return [...this.#flows.keys()].flatMap((flowKey) => this.#forget(flowKey, arrivalTicks));
  }

  /** Whether the flow has brought a frame with a readable body since the flow began or was reset. */
  carriedFrame(flowKey: string): boolean {
    return this.#flows.get(flowKey)?.cutter.carriedFrame ?? false;
  }

  pendingBytes(flow: Flow): number {
    return this.#flows.get(flowKeyString(flow))?.cutter.heldBytes ?? 0;
  }

  activeFlows(): Flow[] {
    return Array.from(this.#flows.values(), ({ flow }) => flow);
  }

  #cutterOf(flowKey: string, flow: Flow): FrameCutter {
    return this.#flows.getOrInsertComputed(flowKey, () => ({
      flow,
      cutter: new FrameCutter(this.#options, this.stats),
    })).cutter;
  }

  #forget(flowKey: string, arrivalTicks: bigint): FrameWarning[] {
    const state = this.#flows.get(flowKey);
    if (state === undefined) return [];
    this.#flows.delete(flowKey);
    return state.cutter.end(sightingOf(flowKey, state, arrivalTicks));
  }
}

/** Where the flow's last run was seen, with the given time. */
function sightingOf(flowKey: string, { flow, cutter }: FlowState, arrivalTicks: bigint): Sighting {
  const { interfaceId, tsResolution, sectionIndex } = cutter;
  return {
    flow,
    flowKey,
    direction: flowDirection(flow),
    arrivalTicks,
    interfaceId,
    tsResolution,
    sectionIndex,
  };
}
