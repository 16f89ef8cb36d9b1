// A frame with all that belongs to it, as the session keeps it.
import type { CapturedPacket, Flow, FrameEvent } from '@orvane/capture';
import type { Claimer } from '../types.ts';

/** Every list that holds a frame holds this one record. */
export interface Attributed {
  readonly frame: FrameEvent;
  readonly connKey: string;
  /** The packets that carried it, as far as they were still buffered when it arrived. */
  readonly packets: readonly CapturedPacket[];
  /** The warnings about its flow that came since the frame before it. */
  readonly notes: readonly FlowNote[];
  /** The TCP sequence number of its first byte. */
  readonly sequence: number;
  decodeError: string | null;
  /** A battle frame on a connection that carries lobby traffic. */
  outsideRanked: boolean;
  /** Whether it is a battle end that a lobby connection carried. Such an end lies in a lobby window already. */
  windowEnd: boolean;
  /** A rating of another account. */
  foreignRating: boolean;
}

/** A warning of the capture stages about a flow. */
export interface FlowNote {
  readonly text: string;
  /** The bytes that are missing, in words. */
  readonly gap: string | null;
  readonly flow: Flow;
  readonly flowKey: string;
  /** Bytes of the flow were lost. */
  readonly lost: boolean;
}

const RECORD_BYTES = 1024;
const NOTE_BYTES = 256;

/** About how much memory a kept frame takes. */
export function weightOf({ frame, notes }: Attributed): number {
  return RECORD_BYTES + frame.frameLen + notes.length * NOTE_BYTES;
}

/** Whether the claimer has taken a frame. A claim can come after the frame went by; it is never withdrawn. */
export function isClaimed(claimer: Claimer | null, { frame }: Attributed): boolean {
  return claimer?.claimed(frame) ?? false;
}
