// Reads a whole capture at once: all its frames in reading order, and what went wrong on the way.
import { FeederChain } from './feeder-chain.ts';
import { pyRepr } from './python-text.ts';
import type { Flow, FrameEvent, FrameWarning, StreamWarning } from './types.ts';

export interface CaptureFrames {
  /** By the order in which their flows began, then by their place in the flow. */
  frames: FrameEvent[];
  /** One text for each flow with holes. */
  warnings: string[];
  streamWarnings: StreamWarning[];
  frameWarnings: FrameWarning[];
  chain: FeederChain;
}

export function collectCaptureFrames(
  capture: Uint8Array,
  { strict = true }: { strict?: boolean } = {},
): CaptureFrames {
  const chain = new FeederChain({ strict, pcapng: { copy: false } });
  const events = [...chain.feed(capture), ...chain.close()];
  const order = (flowKey: string) => chain.tcp.flowOrder(flowKey)!;
  const streamWarnings: StreamWarning[] = [];
  const frameWarnings: FrameWarning[] = [];
  for (const event of events) {
    if (event.kind !== 'warning') continue;
    if ('resync' in event) frameWarnings.push(event);
    else streamWarnings.push(event);
  }
  return {
    frames: events
      .filter((event) => event.kind === 'frame')
      .sort((a, b) => order(a.flowKey) - order(b.flowKey) || a.offset - b.offset),
    warnings: gapWarnings(streamWarnings, order),
    streamWarnings,
    frameWarnings,
    chain,
  };
}

function gapWarnings(warnings: StreamWarning[], order: (flowKey: string) => number): string[] {
  const flows = new Map<string, { flow: Flow; gaps: string[] }>();
  for (const { code, flow, flowKey, missingBytes, streamOffset } of warnings) {
    if (code !== 'gap') continue;
    flows
      .getOrInsertComputed(flowKey, () => ({ flow, gaps: [] }))
      .gaps.push(`${missingBytes} byte(s) missing at offset ${streamOffset}`);
  }
  return [...flows]
    .sort(([a], [b]) => order(a) - order(b))
    .map(
      ([, { flow, gaps }]) =>
        `TCP gaps in ${flow.src}:${flow.sport} -> ${flow.dst}:${flow.dport}: ${pyRepr(gaps)}`,
    );
}
