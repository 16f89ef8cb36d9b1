// A list of the latest frames. It forgets the oldest ones when they are too old, too many or too long.
import { type FrameEvent, ticksBetween } from '@orvane/capture';
import type { Claimer } from '../types.ts';
import { type Attributed, isClaimed, weightOf } from './attributed.ts';

/**
 * The most memory for one list; each connection has a list of its own. No lobby sends nearly as much in the time that
 * is kept.
 */
const MAX_BYTES = 8 * 1024 * 1024;

/**
 * Claimed frames do not count towards `maxLobbyFrames`. To find them, the claimer is asked about every frame. That
 * takes time, so it is done once in this many frames.
 */
const COUNTED_EVERY = 256;

interface LookBackSettings {
  readonly claimer: Claimer | null;
  readonly maxLobbyFrames: number;
  readonly lobbyLookbackSeconds: number;
}

export class LookBack {
  readonly #settings: LookBackSettings;
  #frames: Attributed[] = [];
  #bytes = 0;
  /** How many frames were forgotten so far. */
  dropped = 0;

  constructor(settings: LookBackSettings) {
    this.#settings = settings;
  }

  add(att: Attributed): void {
    this.#frames.push(att);
    this.#bytes += weightOf(att);
    const isTimeToCount = this.#frames.length % COUNTED_EVERY === 0;
    this.#forget(att.frame, isTimeToCount ? this.#countSurplus() : 0);
  }

  /** Puts frames back that were taken out, in front of the newer ones. */
  putBack(frames: readonly Attributed[]): void {
    this.#frames = [...frames, ...this.#frames];
    for (const att of frames) this.#bytes += weightOf(att);
  }

  remove(frames: ReadonlySet<Attributed>): void {
    this.#frames = this.#frames.filter((att) => !frames.has(att));
    this.#bytes = this.#frames.reduce((sum, att) => sum + weightOf(att), 0);
  }

  /** Empties the list, and returns the frames that are not too old at the time of `now`, in arrival order. */
  take(now: FrameEvent): Attributed[] {
    this.#forget(now, this.#countSurplus());
    const frames = this.#frames;
    this.#frames = [];
    this.#bytes = 0;
    return frames;
  }

  #forget(now: FrameEvent, surplus: number): void {
    let left = surplus;
    let count = 0;
    for (const att of this.#frames) {
      if (left === 0 && this.#bytes <= MAX_BYTES && !this.#isStale(att.frame, now)) break;
      if (left > 0 && !isClaimed(this.#settings.claimer, att)) left -= 1;
      this.#bytes -= weightOf(att);
      count += 1;
    }
    if (count === 0) return;
    this.#frames.splice(0, count);
    this.dropped += count;
  }

  #countSurplus(): number {
    const { claimer, maxLobbyFrames } = this.#settings;
    if (this.#frames.length <= maxLobbyFrames) return 0;
    return Math.max(0, this.#frames.filter((att) => !isClaimed(claimer, att)).length - maxLobbyFrames);
  }

  #isStale({ interfaceId, tsResolution, arrivalTicks }: FrameEvent, now: FrameEvent): boolean {
    if (interfaceId !== now.interfaceId) return false;
    // With another resolution, the frame belongs to an earlier capture in the same file.
    if (tsResolution !== now.tsResolution) return true;
    return ticksBetween(arrivalTicks, now.arrivalTicks, tsResolution) > this.#settings.lobbyLookbackSeconds;
  }
}
