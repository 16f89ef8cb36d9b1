// Cuts the game's frames out of one flow's bytes, and finds the next whole frame after damage.
import { indexOfBytes, matchesAt } from './byte-search.ts';
import { DEFAULT_TS_RESOLUTION, START_MAGIC } from './constants.ts';
import { Frame } from './frame.ts';
import {
  BAD_FOOTER,
  type FrameParts,
  type FrameProblem,
  HEADER_MIN,
  readFrame,
  TRUNCATED_FRAME,
} from './frame-format.ts';
import { HeldBytes } from './held-bytes.ts';
import {
  type ChainEvent,
  DecodeError,
  type FrameWarning,
  type FrameWarningCode,
  type Sighting,
} from './types.ts';

export interface FramerOptions {
  strict?: boolean;
  decodeTransport?: boolean;
}

/** Counted over all flows. */
export interface FramerStats {
  runs: number;
  bytes: number;
  frames: number;
  warnings: number;
  resyncs: number;
  skippedBytes: number;
}

/** The next bytes of a flow, in one piece. */
interface Run extends Sighting {
  bytes: Uint8Array;
  /** Null when the run directly follows the run before. */
  streamOffset: number | null;
  packetIndex: number | null;
}

/** A stretch of the stream, and the packet that brought it. */
interface Carrier {
  start: number;
  end: number;
  packetIndex: number;
}

/**
 * In bytes. When a frame still lacks its end and is longer than this, a new frame at the start of the next run shows
 * that its length is damaged. A shorter frame needs no such guess, since its stated end comes soon.
 */
const LONG_FRAME = 256;

export class FrameCutter {
  /** Whether a frame with a sound body came since the flow began. */
  carriedFrame = false;
  /** The interface of the last run. */
  interfaceId = 0;
  tsResolution = DEFAULT_TS_RESOLUTION;
  sectionIndex = 0;

  readonly #options: FramerOptions;
  readonly #stats: FramerStats;
  /** The beginning of a frame, or of what may become one. */
  readonly #held = new HeldBytes();
  /** How many bytes must be held before the frame can be read further. */
  #awaited = 0;
  /** The stream offset of the first held byte, or of the next expected byte when none is held. */
  #position = 0;
  /** Which packets brought the bytes from `#position` on. */
  #carriers: Carrier[] = [];
  /** How many bytes were passed over since the last frame. */
  #skipped = 0;
  /** Whether a bad frame was met since the last good one. */
  #resyncing = false;

  constructor(options: FramerOptions, stats: FramerStats) {
    this.#options = options;
    this.#stats = stats;
  }

  get heldBytes(): number {
    return this.#held.length;
  }

  take(run: Run, into: ChainEvent[]): void {
    const held = this.#held;
    this.interfaceId = run.interfaceId;
    this.tsResolution = run.tsResolution;
    this.sectionIndex = run.sectionIndex;
    this.#stats.runs++;
    this.#stats.bytes += run.bytes.length;
    const expected = this.#position + held.length;
    const offset = run.streamOffset ?? expected;
    if (offset > expected) this.#skipGap(run, offset - expected, into);
    const bytes = offset < expected ? run.bytes.subarray(expected - offset) : run.bytes;
    if (bytes.length === 0) return;

    if (held.length > 0 && this.#awaited > LONG_FRAME && beginsWithFrame(bytes)) this.#giveUpHeld(run, into);
    const start = this.#position + held.length;
    if (run.packetIndex !== null)
      this.#carriers.push({ start, end: start + bytes.length, packetIndex: run.packetIndex });
    if (held.length === 0) {
      // Most frames come whole in one run, and are read there without a copy.
      const kept = this.#cut(bytes, run, into);
      if (kept < bytes.length) held.append(bytes.subarray(kept), this.#awaited);
    } else {
      held.append(bytes, this.#awaited);
      if (held.length >= this.#awaited) held.drop(this.#cut(held.bytes, run, into));
    }
  }

  /** Called when bytes are missing before the run. A frame that began before the missing bytes is lost. */
  #skipGap(run: Run, missing: number, into: ChainEvent[]): void {
    const { length } = this.#held;
    if (length > 0) {
      const message = `Partial DadaDureva frame dropped at a TCP gap (${length} byte(s) held)`;
      into.push(this.#warn(run, 'gap', message, this.#position, true));
      this.#held.drop(length);
    }
    this.#carriers = [];
    this.#skipped = 0;
    this.#position += length + missing;
  }

  /**
   * Called when a new frame begins where the held frame should go on. The held frame's length must be damaged, and
   * waiting for its end would swallow the frames that follow.
   */
  #giveUpHeld(run: Run, into: ChainEvent[]): void {
    const held = this.#held;
    this.#refuse(BAD_FOOTER, this.#position, run, into);
    // Whole frames among the held bytes are still cut out. An unfinished one is given up too.
    while (held.length > 0) held.drop(this.#cut(held.bytes, run, into, 1));
  }

  /**
   * Cuts all whole frames out of `data`, whose first byte stands at `#position`. Gives the place in `data` from which
   * the rest must be held. `#position` moves to that place, and `#awaited` is set to the length that the rest must
   * reach.
   */
  #cut(data: Uint8Array, run: Run, into: ChainEvent[], from = 0): number {
    const base = this.#position;
    let at = from;
    for (;;) {
      const start = indexOfBytes(data, START_MAGIC, at);
      const next = start < 0 ? data.length - magicPrefixAtEnd(data, at) : start;
      this.#skipped += next - at;
      // No whole start magic was found: wait for one more byte than the part of it that stands at the end.
      const frame = start < 0 ? data.length - next + 1 : readFrame(data, start);
      if (typeof frame === 'number') {
        this.#awaited = frame;
        this.#position = base + next;
        this.#carriers = this.#carriers.filter(({ end }) => end > this.#position);
        return next;
      }
      if ('code' in frame) {
        this.#refuse(frame, base + start, run, into);
        at = start + 1;
      } else {
        this.#accept(frame, base + start, run, into);
        at = start + frame.frameLen;
      }
    }
  }

  #refuse({ code, message, fatal }: FrameProblem, offset: number, run: Run, into: ChainEvent[]): void {
    if (this.#options.strict && fatal) throw new DecodeError(message);
    this.#resyncing = true;
    into.push(this.#warn(run, code, message, offset, true));
  }

  #accept(parts: FrameParts, offset: number, run: Run, into: ChainEvent[]): void {
    const skipped = this.#skipped;
    this.#stats.skippedBytes += skipped;
    if (skipped > 0 && !this.#resyncing) {
      const message = `${skipped} byte(s) skipped before a DadaDureva frame`;
      into.push(this.#warn(run, 'skipped-bytes', message, offset - skipped, false, skipped));
    }
    this.#skipped = 0;
    this.#resyncing = false;
    const packets: number[] = [];
    for (const { start, end, packetIndex } of this.#carriers) {
      if (start < offset + parts.frameLen && end > offset) packets.push(packetIndex);
    }
    const frame = new Frame(run, offset, parts, packets, this.#options.decodeTransport ?? true);
    // Reading `transportError` decodes the body, so it is read only until the flow's first sound frame.
    this.carriedFrame ||= frame.transportError === null;
    this.#stats.frames++;
    into.push(frame);
  }

  /** Ends the flow. If it stops in the middle of a frame, a warning says so. */
  end(seen: Sighting): FrameWarning[] {
    const held = this.#held.length;
    // Fewer bytes than a start magic may not belong to a frame at all.
    if (held < START_MAGIC.length) return [];
    const message = held < HEADER_MIN ? 'Truncated DadaDureva frame header' : TRUNCATED_FRAME;
    if (this.#options.strict) throw new DecodeError(message);
    return [this.#warn(seen, 'truncated', message, this.#position, false)];
  }

  #warn(
    { flow, flowKey, direction, arrivalTicks, interfaceId, tsResolution, sectionIndex }: Sighting,
    code: FrameWarningCode,
    message: string,
    offset: number,
    resync: boolean,
    skippedBytes = 0,
  ): FrameWarning {
    this.#stats.warnings++;
    if (resync) this.#stats.resyncs++;
    // Only these fields of the run are kept. The run's bytes would stay in memory as long as the warning.
    const seen: Sighting = {
      flow,
      flowKey,
      direction,
      arrivalTicks,
      interfaceId,
      tsResolution,
      sectionIndex,
    };
    return { ...seen, kind: 'warning', code, message, offset, resync, skippedBytes };
  }
}

function beginsWithFrame(data: Uint8Array): boolean {
  if (!matchesAt(data, START_MAGIC, 0, START_MAGIC.length)) return false;
  const frame = readFrame(data, 0);
  return typeof frame === 'object' && 'body' in frame;
}

/** How many of the last bytes may be the beginning of a start magic. Bytes before `from` do not count. */
function magicPrefixAtEnd(bytes: Uint8Array, from: number): number {
  let length = Math.min(START_MAGIC.length - 1, bytes.length - from);
  while (length > 0 && !matchesAt(bytes, START_MAGIC, bytes.length - length, length)) length--;
  return length;
}
