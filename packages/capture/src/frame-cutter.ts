// Cuts the frames out of one flow's bytes, and finds its way back after damage.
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
import { HeldRun } from './held-run.ts';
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

/** What all flows together brought. */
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
  /** Null when the run simply follows what came before. */
  streamOffset: number | null;
  packetIndex: number | null;
}

/** What a shorter frame with a damaged length swallows soon comes out again. */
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
  readonly #held = new HeldRun();
  /** How many bytes must be held before another look can tell more. */
  #awaited = 0;
  /** The stream offset of the first byte held, or of the next one expected. */
  #position = 0;
  /** Bytes passed over since the last frame. */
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
    const { bytes, streamOffset } = run;
    const held = this.#held;
    this.interfaceId = run.interfaceId;
    this.tsResolution = run.tsResolution;
    this.sectionIndex = run.sectionIndex;
    this.#stats.runs++;
    this.#stats.bytes += bytes.length;
    const repeated = streamOffset === null ? 0 : this.#position + held.length - streamOffset;
    if (repeated < 0) this.#skipGap(run, -repeated, into);

    const start = Math.max(0, repeated);
    if (held.length > 0 && this.#awaited > LONG_FRAME && isWholeFrame(bytes, start))
      this.#giveUpHeld(run, into);
    let from = start;
    while (held.length > 0 && from < bytes.length) {
      const to = Math.min(bytes.length, from + this.#awaited - held.length);
      held.append(bytes.subarray(from, to), this.#awaited, run.packetIndex);
      from = to;
      if (held.length === this.#awaited) held.drop(this.#cut(held.bytes, held, run, into));
      if (held.length > from - start) continue;
      // All that is held now came with this run, and is read there without a copy.
      from -= held.length;
      held.drop(held.length);
    }
    if (from >= bytes.length) return;
    const rest = from === 0 ? bytes : bytes.subarray(from);
    const kept = this.#cut(rest, null, run, into);
    if (kept < rest.length) held.append(rest.subarray(kept), this.#awaited, run.packetIndex);
  }

  /** Bytes are missing before the run: a frame that spans them is lost. */
  #skipGap(run: Run, missing: number, into: ChainEvent[]): void {
    const { length } = this.#held;
    if (length > 0) {
      const message = `Partial DadaDureva frame dropped at a TCP gap (${length} byte(s) held)`;
      into.push(this.#warn(run, 'gap', message, this.#position, true));
      this.#held.drop(length);
    }
    this.#skipped = 0;
    this.#position += length + missing;
  }

  /** Where the held frame should go on, another one begins: its length is damaged, and it would swallow all that comes. */
  #giveUpHeld(run: Run, into: ChainEvent[]): void {
    const held = this.#held;
    this.#refuse(BAD_FOOTER, this.#position, run, into);
    while (held.length > 0) held.drop(this.#cut(held.bytes, held, run, into, 1));
  }

  /**
   * Cuts the frames that are whole in `data`, which begins at the flow's position: what is held, or a part of the
   * run. Moves the position to the first byte to be held on, answers where in `data` that is, and notes how many
   * bytes it takes to go on.
   */
  #cut(data: Uint8Array, held: HeldRun | null, run: Run, into: ChainEvent[], from = 0): number {
    const base = this.#position;
    let at = from;
    for (;;) {
      const start = indexOfBytes(data, START_MAGIC, at);
      const next = start < 0 ? data.length - magicPrefixAtEnd(data, at) : start;
      this.#skipped += next - at;
      const frame = start < 0 ? data.length - next + 1 : readFrame(data, start);
      if (typeof frame === 'number') {
        this.#awaited = frame;
        this.#position = base + next;
        return next;
      }
      if ('code' in frame) {
        this.#refuse(frame, base + start, run, into);
        at = start + 1;
      } else {
        at = start + frame.frameLen;
        const packets = held === null ? packetOf(run) : held.packetsOf(start, at);
        this.#accept(frame, base + start, packets, run, into);
      }
    }
  }

  #refuse({ code, message, fatal }: FrameProblem, offset: number, run: Run, into: ChainEvent[]): void {
    if (this.#options.strict && fatal) throw new DecodeError(message);
    this.#resyncing = true;
    into.push(this.#warn(run, code, message, offset, true));
  }

  #accept(parts: FrameParts, offset: number, packets: number[], run: Run, into: ChainEvent[]): void {
    const skipped = this.#skipped;
    if (skipped > 0) {
      this.#stats.skippedBytes += skipped;
      const message = `${skipped} byte(s) skipped before a DadaDureva frame`;
      if (!this.#resyncing)
        into.push(this.#warn(run, 'skipped-bytes', message, offset - skipped, false, skipped));
    }
    this.#skipped = 0;
    this.#resyncing = false;
    const frame = new Frame(run, offset, parts, packets, this.#options.decodeTransport ?? true);
    // Asking for the error decodes the body, so only a flow that has proved nothing yet is asked.
    this.carriedFrame ||= frame.transportError === null;
    this.#stats.frames++;
    into.push(frame);
  }

  /** The flow is over: a frame begun and not finished is reported and lost. */
  end(seen: Sighting): FrameWarning[] {
    const held = this.#held.length;
    // Fewer bytes than a start magic may as well have been the end of something else.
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

function isWholeFrame(data: Uint8Array, at: number): boolean {
  if (!matchesAt(data, START_MAGIC, at, START_MAGIC.length)) return false;
  const frame = readFrame(data, at);
  return typeof frame === 'object' && 'body' in frame;
}

function packetOf({ packetIndex }: Run): number[] {
  return packetIndex === null ? [] : [packetIndex];
}

/** The length of the longest beginning of a start magic that ends the bytes, looked for from `from` on. */
function magicPrefixAtEnd(bytes: Uint8Array, from: number): number {
  let length = Math.min(START_MAGIC.length - 1, bytes.length - from);
  while (length > 0 && !matchesAt(bytes, START_MAGIC, bytes.length - length, length)) length--;
  return length;
}
