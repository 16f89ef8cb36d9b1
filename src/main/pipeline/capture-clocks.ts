// The clocks by which a live capture's interfaces stamp their packets. They run on while no packet comes, so that what
// waits for time to pass is not held up.
import { type CapturedPacket, ticksToMilliseconds } from '@orvane/capture';

/** How far a silent interface's clock stays behind, since packets can still be on their way. */
const SLACK_MS = 2_000;

interface ClockOptions {
  now: () => number;
  monotonicNow: () => number;
  /** How close to now a packet's time must lie for the capture to count as live. */
  liveClockToleranceMs: number;
}

interface InterfaceClock {
  interfaceId: number;
  tsResolution: number;
  ticks: bigint;
}

export class CaptureClocks {
  readonly #options: ClockOptions;
  /** As the last packet of each interface set them, by their number. */
  readonly #last = new Map<number, InterfaceClock & { seenAtMs: number }>();
  /** Of packets that are not from now, real time says nothing. */
  #isLive = false;

  constructor(options: ClockOptions) {
    this.#options = options;
  }

  see({ interfaceId, tsResolution, timestampTicks: ticks }: CapturedPacket): void {
    const { now, monotonicNow, liveClockToleranceMs } = this.#options;
    this.#last.set(interfaceId, { interfaceId, tsResolution, ticks, seenAtMs: monotonicNow() });
    this.#isLive ||= Math.abs(now() - ticksToMilliseconds(ticks, tsResolution)) <= liveClockToleranceMs;
  }

  /** What the clocks of the silent interfaces must show by now. */
  silent(): InterfaceClock[] {
    if (!this.#isLive) return [];
    const now = this.#options.monotonicNow();
    return [...this.#last.values()].flatMap(({ interfaceId, tsResolution, ticks, seenAtMs }) => {
      const elapsed = Math.floor(now - seenAtMs) - SLACK_MS;
      if (elapsed <= 0) return [];
      return [{ interfaceId, tsResolution, ticks: ticks + (BigInt(elapsed) * BigInt(tsResolution)) / 1000n }];
    });
  }
}
