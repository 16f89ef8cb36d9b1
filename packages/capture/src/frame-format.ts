// Reads one frame of the game, and tells what is wrong with a damaged one.
import { matchesAt } from './byte-search.ts';
import { END_MAGIC, MAX_BODY_BYTES } from './constants.ts';
import type { FrameWarningCode } from './types.ts';
import { varintEnd, varintFault, varintNumber, varintSigned, zigzag32 } from './varint.ts';

export interface FrameParts {
  frameLen: number;
  sequence: bigint;
  packetId: number;
  compressed: boolean;
  /** A view of the bytes that the frame was read from. */
  body: Uint8Array;
}

export interface FrameProblem {
  code: FrameWarningCode;
  message: string;
  /** Whether strict decoding stops at this problem. */
  fatal: boolean;
}

/** The bytes at which every frame begins: the start magic and the frame's length. */
export const HEADER_MIN = 8;
const MIN_FRAME = 12;
const MAX_FRAME = MAX_BODY_BYTES + 128;

export const TRUNCATED_FRAME = 'Invalid or truncated DadaDureva frame';
const TOO_LONG = problem('frame-limit', 'Protocol frame exceeds limit');
const TOO_SHORT = problem('frame-length', TRUNCATED_FRAME);
export const BAD_FOOTER = problem('frame-footer', 'Invalid DadaDureva frame footer');
/**
 * The frame ends before the flag that says how its body is packed. Without the flag there is no body that could be lost,
 * so strict decoding goes on.
 */
const NO_BODY: FrameProblem = {
  code: 'frame-header',
  message: 'DadaDureva frame header runs into the footer',
  fatal: false,
};
const BAD_BODY = problem('frame-body', 'DadaDureva frame body length mismatch');

function problem(code: FrameWarningCode, message: string): FrameProblem {
  return { code, message, fatal: true };
}

/**
 * Reads the frame whose start magic stands at `start`. If the answer is a number, the frame is not complete yet: that
 * many of its bytes are needed to read further.
 */
export function readFrame(data: Uint8Array, start: number): FrameParts | FrameProblem | number {
  const present = data.length - start;
  if (present < HEADER_MIN) return HEADER_MIN;
  const frameLen =
    (data[start + 4]! | (data[start + 5]! << 8) | (data[start + 6]! << 16) | (data[start + 7]! << 24)) >>> 0;
  if (frameLen > MAX_FRAME) return TOO_LONG;
  if (frameLen < MIN_FRAME) return TOO_SHORT;
  if (present < frameLen) return frameLen;

  const end = start + frameLen;
  const footer = end - END_MAGIC.length;
  if (!matchesAt(data, END_MAGIC, footer, END_MAGIC.length)) return BAD_FOOTER;
  // A number that is cut off is read on into the end magic. So the frame is reported for its missing or wrong body, not
  // for a damaged number.
  const sequenceAt = start + HEADER_MIN;
  const idAt = varintEnd(data, sequenceAt, 64, end);
  if (idAt < 0) return badVarint(idAt);
  const flagAt = varintEnd(data, idAt, 32, end);
  if (flagAt < 0) return badVarint(flagAt);
  if (flagAt >= footer) return NO_BODY;
  const bodyAt = varintEnd(data, flagAt + 1, 32, end);
  if (bodyAt < 0) return badVarint(bodyAt);
  if (zigzag32(varintNumber(data, flagAt + 1, bodyAt)) !== footer - bodyAt) return BAD_BODY;
  return {
    frameLen,
    sequence: varintSigned(data, sequenceAt, idAt),
    packetId: varintNumber(data, idAt, flagAt),
    compressed: data[flagAt] !== 0,
    body: data.subarray(bodyAt, footer),
  };
}

function badVarint(end: number): FrameProblem {
  return problem('frame-header', `${varintFault(end)} varint`);
}
