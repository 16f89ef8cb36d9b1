// The lobby's frames of late: a list that forgets its oldest frames by capture time and by their number.
import type { Claimer } from '../types.ts';
import { isClaimed, type KeptFrame, weightOf } from './frame-kinds.ts';

interface LookBackSettings {
  readonly claimer: Claimer | null;
  readonly maxLobbyFrames: number;
  readonly lobbyLookbackSeconds: number;
}

/**
 * Another mode's frames do not count toward the cap, and only asking for each frame tells which those are.
 * So, beside a claimer, this many frames may lie above the cap before they are counted; whoever takes the
 * frames has them counted first.
 */
const UNCOUNTED = 512;

/** No lobby brings nearly as much in the time that is looked back on, and each connection has a list of its own. */
const MAX_BYTES = 8 * 1024 * 1024;

export class LookBack<Kept extends KeptFrame> {
  readonly #settings: LookBackSettings;
  #frames: Kept[] = [];
  /** How many frames may still come before they must be counted. */
  #room: number;
  #dropped = 0;
  #bytes = 0;
  /** The oldest frame when it was last looked at, and the last time at which it is young enough. */
  #oldest: Kept | undefined;
  #oldestUntil = 0n;

  constructor(settings: LookBackSettings) {
    this.#settings = settings;
    this.#room = settings.maxLobbyFrames;
  }

  get newest(): Kept | undefined {
    return this.#frames.at(-1);
  }

  add(att: Kept): void {
    this.#frames.push(att);
    this.#room -= 1;
    this.#bytes += weightOf(att);
  }

  /** Puts older frames back in front. */
  putBack(frames: readonly Kept[]): void {
    this.#frames = [...frames, ...this.#frames];
    this.#room -= frames.length;
    for (const att of frames) this.#bytes += weightOf(att);
  }

  /** Forgets the leading frames that are too many or too long, or too old at a time of their interface. */
  trim(nowTicks: bigint, interfaceId: number): void {
    if (this.#room < 0) this.#count();
    while (this.#bytes > MAX_BYTES) this.#drop(1);
    // Nearly every call ends here, since the oldest frame's time has not come.
    if (this.#frames.length === 0 || (this.#frames[0] === this.#oldest && nowTicks <= this.#oldestUntil))
      return;
    let stale = 0;
    for (const att of this.#frames) {
      this.#oldest = att;
      this.#oldestUntil = this.#keptUntil(att);
      if (att.frame.interfaceId !== interfaceId || nowTicks <= this.#oldestUntil) break;
      stale += 1;
    }
    this.#drop(stale);
  }

  #keptUntil({ frame }: Kept): bigint {
    const ticks = Math.floor(this.#settings.lobbyLookbackSeconds * frame.tsResolution);
    return frame.arrivalTicks + BigInt(Math.min(ticks, Number.MAX_SAFE_INTEGER));
  }

  /** How many frames were forgotten so far, or will be as soon as they are counted. */
  get dropped(): number {
    return this.#dropped + this.#countSurplus().surplus;
  }

  /** Takes all frames out, in arrival order. */
  take(): Kept[] {
    this.#count();
    const frames = this.#frames;
    this.#frames = [];
    this.#room = this.#settings.maxLobbyFrames;
    this.#bytes = 0;
    return frames;
  }

  remove(frames: ReadonlySet<Kept>): void {
    this.#frames = this.#frames.filter((att) => !frames.has(att));
    this.#bytes = this.#frames.reduce((sum, att) => sum + weightOf(att), 0);
  }

  #count(): void {
    const { claimer, maxLobbyFrames } = this.#settings;
    const { surplus, counted } = this.#countSurplus();
    this.#drop(surplus);
    this.#room = maxLobbyFrames - counted + (claimer === null ? 0 : UNCOUNTED);
  }

  /** How many leading frames are too many, and how many count toward the cap without them. */
  #countSurplus(): { surplus: number; counted: number } {
    const { claimer, maxLobbyFrames } = this.#settings;
    let counted = this.#frames.length;
    let surplus = 0;
    if (counted > maxLobbyFrames) {
      if (claimer !== null) counted = this.#frames.filter((att) => !isClaimed(claimer, att)).length;
      for (; counted > maxLobbyFrames; surplus++) {
        if (!isClaimed(claimer, this.#frames[surplus]!)) counted -= 1;
      }
    }
    return { surplus, counted };
  }

  #drop(count: number): void {
    if (count === 0) return;
    for (let at = 0; at < count; at++) this.#bytes -= weightOf(this.#frames[at]!);
    // The common case, and far cheaper than moving all the others forward.
    if (count === 1) this.#frames.shift();
    else this.#frames.splice(0, count);
    this.#dropped += count;
  }
}
