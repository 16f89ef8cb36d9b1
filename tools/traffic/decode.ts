// Reads a whole capture as the application does, and collects what its session reports.
import { FeederChain, type FrameEvent } from '@orvane/capture';
import { Session, type SessionEvent, type SessionMatch, type SessionOptions } from '@orvane/engine';
import { protocol } from '../../src/main/pipeline/test-pipeline.ts';

export interface DecodedCapture {
  frames: FrameEvent[];
  events: SessionEvent[];
  matches: SessionMatch[];
  /** The evidence of each match, unless the options say where else it goes. */
  slices: Uint8Array[];
  session: Session;
}

export function decodeCapture(
  capture: Uint8Array,
  options: Partial<SessionOptions> = {},
  chain = new FeederChain(),
): DecodedCapture {
  const slices: Uint8Array[] = [];
  const session = new Session({
    schema: protocol.schemas.forCapture(capture),
    lookups: protocol.lookups,
    writeEvidence: ({ bytes }) => `slice-${slices.push(bytes)}`,
    ...options,
  });
  const read = [...chain.feed(capture), ...chain.close()];
  const events = [...read.flatMap((event) => session.feed(event)), ...session.close()];
  const frames = read.filter((event) => event.kind === 'frame');
  const matches = events.flatMap((event) => (event.kind === 'match-closed' ? [event.match] : []));
  return { frames, events, matches, slices, session };
}
