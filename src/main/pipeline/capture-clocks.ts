// The clocks of a live capture's adapters, as their packets' times show them. A clock goes on while no packet comes, so
// that a match can still end by time.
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
  /** The time of each adapter's last packet, by the adapter's number in the capture. */
  readonly #last = new Map<number, InterfaceClock & { seenAtMs: number }>();
  /** False while old packets are played in place of the network, as in tests: real time says nothing about them. */
  #isLive = false;

  constructor(options: ClockOptions) {
    this.#options = options;
  }

  see({ interfaceId, tsResolution, timestampTicks: ticks }: CapturedPacket): void {
    const { now, monotonicNow, liveClockToleranceMs } = this.#options;
    this.#last.set(interfaceId, { interfaceId, tsResolution, ticks, seenAtMs: monotonicNow() });
    this.#isLive ||= Math.abs(now() - ticksToMilliseconds(ticks, tsResolution)) <= liveClockToleranceMs;
  }

  /** The present time on the clocks of adapters that have been silent. */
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
