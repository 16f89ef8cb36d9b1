// Reads a whole capture at once: all its frames in reading order, and what went wrong on the way.
import { FeederChain } from './feeder-chain.ts';
import { pyRepr } from './python-text.ts';
import type { TcpFeederOptions } from './reassembly.ts';
import type { FrameEvent, FrameWarning, StreamExpired, StreamWarning } from './types.ts';

export interface CaptureFrames {
  /** Sorted by the order in which their flows began, then by their place in the flow. */
  frames: FrameEvent[];
  tcpStreams: number;
  /** One text for each flow in which bytes are missing. */
  warnings: string[];
  packets: number;
  streamWarnings: StreamWarning[];
  expiries: StreamExpired[];
  frameWarnings: FrameWarning[];
  chain: FeederChain;
}

/**
 * Reads a whole capture. With `strict`, the first damage or missing byte throws an error. The application reads without
 * `strict`, since bytes may be missing in its captures.
 */
export function collectCaptureFrames(
  capture: Uint8Array,
  { strict = true, tcp = {} }: { strict?: boolean; tcp?: TcpFeederOptions } = {},
): CaptureFrames {
  const chain = new FeederChain({ strict, pcapng: { copy: false }, tcp });
  const events = [...chain.feed(capture), ...chain.close()];
  // With `recordFlowOrder` off, the order of the flows is not known.
  const order = (flowKey: string) => chain.tcp.flowOrder(flowKey) ?? Number.MAX_SAFE_INTEGER;
  const streamWarnings = events.filter((event) => event.kind === 'warning' && 'missingBytes' in event);
  return {
    frames: events
      .filter((event) => event.kind === 'frame')
      .sort((a, b) => order(a.flowKey) - order(b.flowKey) || a.offset - b.offset),
    tcpStreams: chain.tcp.stats.flowsSeen,
    warnings: gapWarnings(streamWarnings, order),
    packets: events.filter(({ kind }) => kind === 'packet').length,
    streamWarnings,
    expiries: events.filter((event) => event.kind === 'expired'),
    frameWarnings: events.filter((event) => event.kind === 'warning' && 'resync' in event),
    chain,
  };
}

function gapWarnings(warnings: StreamWarning[], order: (flowKey: string) => number): string[] {
  const gaps = warnings
    .filter(({ code }) => code === 'gap')
    .sort((a, b) => order(a.flowKey) - order(b.flowKey));
  return Array.from(Map.groupBy(gaps, ({ flowKey }) => flowKey).values(), (ofFlow) => {
    const { src, sport, dst, dport } = ofFlow[0]!.flow;
    const texts = ofFlow.map((gap) => `${gap.missingBytes} byte(s) missing at offset ${gap.streamOffset}`);
    return `TCP gaps in ${src}:${sport} -> ${dst}:${dport}: ${pyRepr(texts)}`;
  });
}
