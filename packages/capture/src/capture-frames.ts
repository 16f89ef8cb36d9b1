// Reads a whole capture at once: all its frames in reading order, and what went wrong on the way.
import { FeederChain } from './feeder-chain.ts';
import { pyRepr } from './python-text.ts';
import type { ChainEvent, Flow, FrameEvent, FrameWarning, StreamWarning } from './types.ts';

export interface CaptureFrames {
  /** By the order in which their flows began, then by their place in the flow. */
  frames: FrameEvent[];
  tcpStreams: number;
  /** One text for each flow with holes. */
  warnings: string[];
  packets: number;
  streamWarnings: StreamWarning[];
  frameWarnings: FrameWarning[];
  chain: FeederChain;
}

export function collectCaptureFrames(
  capture: Uint8Array,
  { strict = true }: { strict?: boolean } = {},
): CaptureFrames {
  const chain = new FeederChain({ strict, pcapng: { copy: false } });
  const result: CaptureFrames = {
    frames: [],
    tcpStreams: 0,
    warnings: [],
    packets: 0,
    streamWarnings: [],
    frameWarnings: [],
    chain,
  };
  for (const event of chain.feed(capture)) sortIn(event, result);
  for (const event of chain.close()) sortIn(event, result);
  const order = (flowKey: string) => chain.tcp.flowOrder(flowKey)!;
  result.frames.sort((a, b) => order(a.flowKey) - order(b.flowKey) || a.offset - b.offset);
  result.tcpStreams = chain.tcp.stats.flowsSeen;
  result.warnings = gapWarnings(result.streamWarnings, order);
  return result;
}

function sortIn(event: ChainEvent, result: CaptureFrames): void {
  if (event.kind === 'packet') result.packets++;
  else if (event.kind === 'frame') result.frames.push(event);
  else if (event.kind === 'warning' && 'resync' in event) result.frameWarnings.push(event);
  else if (event.kind === 'warning') result.streamWarnings.push(event);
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
