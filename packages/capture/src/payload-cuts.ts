// Calculates what remains when bytes are cut out of TCP streams: which payload stays, and which sequence numbers it
// gets.
import { firstPast } from '@orvane/base';
import { signedDistance } from './flow-stream.ts';
import type { PayloadCut } from './types.ts';

/**
 * A stretch of a flow's bytes; the byte at `end` is not part of it. Both are distances from a fixed sequence number,
 * the anchor, since sequence numbers start again at 0 after 2^32.
 */
export interface Range {
  start: number;
  end: number;
}

/** Byte ranges of one flow. */
export interface FlowRanges {
  anchor: number;
  ranges: Range[];
}

/**
 * The runs of each flow by flow key, in the order given. The anchor is the sequence number at which the flow's first
 * run begins.
 */
export function flowRanges(runs: Iterable<PayloadCut>): Map<string, FlowRanges> {
  const flows = new Map<string, FlowRanges>();
  for (const { flowKey, seq, length } of runs) {
    if (length <= 0) continue;
    const flow = flows.getOrInsertComputed(flowKey, () => ({ anchor: seq >>> 0, ranges: [] }));
    flow.ranges.push(rangeAt(flow.anchor, seq, length));
  }
  return flows;
}

/** What is cut out of a flow: sorted ranges that neither overlap nor touch. */
export interface FlowCuts {
  anchor: number;
  ranges: CutRange[];
}

interface CutRange extends Range {
  /** How many cut bytes lie before this range. */
  before: number;
}

export function flowCuts(cuts: readonly PayloadCut[]): Map<string, FlowCuts> {
  const flows = new Map<string, FlowCuts>();
  for (const [flowKey, { anchor, ranges }] of flowRanges(cuts)) {
    let before = 0;
    const apart = joined(ranges).map(({ start, end }) => {
      const range = { start, end, before };
      before += end - start;
      return range;
    });
    flows.set(flowKey, { anchor, ranges: apart });
  }
  return flows;
}

export function rangeAt(anchor: number, seq: number, length: number): Range {
  const start = signedDistance(seq, anchor);
  return { start, end: start + length };
}

function joined(ranges: Range[]): Range[] {
  const apart: Range[] = [];
  for (const range of ranges.sort((a, b) => a.start - b.start)) {
    const last = apart.at(-1);
    if (last !== undefined && range.start <= last.end) last.end = Math.max(last.end, range.end);
    else apart.push(range);
  }
  return apart;
}

/** How many cut bytes lie before a position. */
function removedBefore({ ranges }: FlowCuts, position: number): number {
  const last = ranges[firstPast(ranges, ({ start }) => start >= position) - 1];
  return last === undefined ? 0 : last.before + Math.min(position, last.end) - last.start;
}

/** The sequence number that a byte has once the cut bytes before it are gone. */
export function closedUp(cuts: FlowCuts, seq: number): number {
  return (seq - removedBefore(cuts, signedDistance(seq, cuts.anchor))) >>> 0;
}

/** The parts of a payload that stay, as positions within it. */
export function keptPieces({ anchor, ranges }: FlowCuts, seq: number, length: number): Range[] {
  const payload = rangeAt(anchor, seq, length);
  const first = firstPast(ranges, ({ end }) => end > payload.start);
  const past = firstPast(ranges, ({ start }) => start >= payload.end);
  const pieces: Range[] = [];
  let at = payload.start;
  for (const { start, end } of ranges.slice(first, past)) {
    if (start > at) pieces.push({ start: at - payload.start, end: start - payload.start });
    at = end;
  }
  if (at < payload.end) pieces.push({ start: at - payload.start, end: length });
  return pieces;
}
