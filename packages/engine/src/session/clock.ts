// Capture time, kept for each interface by itself, and everything that runs out on it.
import { ticksBetween } from '@orvane/capture';
import { giveUpParked } from './battle-ends.ts';
import { closeMatch } from './follow-match.ts';
import { finish } from './lobby.ts';
import { awaitsReconnect, battleStart } from './matches.ts';
import type { InterfaceClock, ParkedEnd, SessionState, TrackedMatch } from './state.ts';
import { releaseSlices, settleOverdue } from './write-slices.ts';

/** Steps an interface's clock. The timers compare with the time given, even when the clock is already past it. */
export function step(
  session: SessionState,
  nowTicks: bigint,
  interfaceId: number,
  tsResolution: number,
): void {
  let clock = session.clocks.get(interfaceId);
  if (clock !== undefined && clock.tsResolution !== tsResolution) {
    endClock(session, interfaceId, clock);
    clock = undefined;
  }
  if (clock === undefined) {
    clock = { ticks: nowTicks, tsResolution, oldestParked: null };
    session.clocks.set(interfaceId, clock);
  } else if (nowTicks >= clock.ticks) {
    clock.ticks = nowTicks;
  }

  if (clock.oldestParked !== null && parkedTooLong(session, clock.oldestParked, nowTicks)) {
    releaseParked(session, clock, interfaceId, nowTicks);
  }
  for (const match of session.matches) {
    if (match.interfaceId === interfaceId && !match.finalized) stepMatch(session, match, nowTicks);
  }
  session.pending.trim(nowTicks, interfaceId);
  for (const [connKey, queue] of session.keptQueues) {
    if (queue.interfaceId !== interfaceId) continue;
    const kept = ticksBetween(queue.ticks, nowTicks, queue.tsResolution);
    if (kept > session.settings.expiredQueueSeconds) session.keptQueues.delete(connKey);
  }
  session.settings.claimer?.tick?.(interfaceId, nowTicks, tsResolution);
  if (session.waiting.length > 0) {
    settleOverdue(session, interfaceId, nowTicks);
    releaseSlices(session);
  }
}

/** An interface that counts otherwise than before is another capture's: what the first one followed has ended. */
function endClock(session: SessionState, interfaceId: number, { ticks }: InterfaceClock): void {
  for (const match of session.matches) {
    if (match.interfaceId !== interfaceId || match.finalized) continue;
    closeMatch(session, match, 'session-closed', ticks);
    finish(session, match);
  }
  const [ended, others] = [true, false].map((isEnded) =>
    session.parked.filter(({ att }) => (att.frame.interfaceId === interfaceId) === isEnded),
  ) as [ParkedEnd[], ParkedEnd[]];
  session.parked = others;
  for (const end of ended) giveUpParked(session, end, 'before the capture ended');
  session.pending.take();
}

function parkedTooLong({ settings }: SessionState, { att }: ParkedEnd, nowTicks: bigint): boolean {
  return ticksBetween(att.frame.arrivalTicks, nowTicks, att.frame.tsResolution) > settings.parkSeconds;
}

function releaseParked(
  session: SessionState,
  clock: InterfaceClock,
  interfaceId: number,
  nowTicks: bigint,
): void {
  const released: ParkedEnd[] = [];
  const staying: ParkedEnd[] = [];
  clock.oldestParked = null;
  for (const end of session.parked) {
    const { frame } = end.att;
    if (frame.interfaceId === interfaceId && parkedTooLong(session, end, nowTicks)) {
      released.push(end);
      continue;
    }
    staying.push(end);
    if (frame.interfaceId !== interfaceId) continue;
    const oldest = clock.oldestParked as ParkedEnd | null;
    if (oldest === null || frame.arrivalTicks < oldest.att.frame.arrivalTicks) clock.oldestParked = end;
  }
  session.parked = staying;
  for (const end of released) giveUpParked(session, end, `within ${session.settings.parkSeconds} s`);
}

function stepMatch(session: SessionState, match: TrackedMatch, nowTicks: bigint): void {
  const { tsResolution } = match;
  const { unfinishedSeconds, settleSeconds } = session.settings;
  const started = battleStart(match);
  const isOverdue = started !== null && ticksBetween(started, nowTicks, tsResolution) > unfinishedSeconds;
  if (match.state === 'in-battle' && isOverdue) closeMatch(session, match, 'unfinished-timeout', nowTicks);
  const { closedTicks } = match;
  if (match.state !== 'closed' || closedTicks === null || match.settleTicks === null) return;
  if (awaitsReconnect(session, match)) {
    // The fight goes on elsewhere, so the match settles only from when that connection ends.
    if (nowTicks > match.settleTicks) match.settleTicks = nowTicks;
    // A fight goes on over its own connection, after that had gone silent, only where the capture's clock leapt.
    const since = match.reconnectKey === match.connKey ? closedTicks : started;
    if (since !== null && ticksBetween(since, nowTicks, tsResolution) > unfinishedSeconds)
      finish(session, match);
  } else if (ticksBetween(match.settleTicks, nowTicks, tsResolution) > settleSeconds) {
    finish(session, match);
  }
}
