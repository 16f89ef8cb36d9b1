// A frame with all that belongs to it, as the session keeps it.
import type { CapturedPacket, Flow, FrameEvent } from '@orvane/capture';
import type { Claimer } from '../types.ts';

/** Made once for each frame: all lists that hold the frame hold this same object. */
export interface Attributed {
  readonly frame: FrameEvent;
  readonly connKey: string;
  /** The captured packets that carried the frame, without those that were no longer buffered when it arrived. */
  readonly packets: readonly CapturedPacket[];
  /** The warnings about the frame's flow that came after the previous frame of that flow. */
  readonly notes: readonly FlowNote[];
  /** The TCP sequence number of the frame's first byte. */
  readonly sequence: number;
  decodeError: string | null;
  /** Whether it is a battle frame on a connection that also carries lobby traffic. */
  outsideRanked: boolean;
  /** Whether it is a battle end that came over a lobby connection, and so is among the lobby's frames already. */
  windowEnd: boolean;
  /** Whether it carries the rating of another account. */
  foreignRating: boolean;
}

/** A warning of the capture stages about a flow. */
export interface FlowNote {
  readonly text: string;
  /** Which bytes are missing, in words; null for a warning about something else. */
  readonly gap: string | null;
  readonly flow: Flow;
  readonly flowKey: string;
  /** Whether bytes of the flow were lost. */
  readonly lost: boolean;
}

const RECORD_BYTES = 1024;
const NOTE_BYTES = 256;

/** About how much memory a kept frame takes. */
export function weightOf({ frame, notes }: Attributed): number {
  return RECORD_BYTES + frame.frameLen + notes.length * NOTE_BYTES;
}

/** Whether the claimer has claimed a frame. It may do so long after the frame arrived, and never takes that back. */
export function isClaimed(claimer: Claimer | null, { frame }: Attributed): boolean {
  return claimer?.claimed(frame) ?? false;
}
