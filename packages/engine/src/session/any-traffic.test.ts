// Frames in no order that the game would send them in: whatever comes, no match is lost and none is told of twice.
import type { FrameEvent } from '@orvane/capture';
import { expect, test } from 'vitest';
import type { Claimer } from '../types.ts';
import { endBody, historyBody, long, ratingBody, startBody, Traffic } from './test-traffic.ts';

const IDS = [
  200, 202, 602, 605, 608, 611, 612, 617, 630, 1609, 1628, 1673, 1681, 1687, 1688, 1690, 1691, 1692, 1694,
  9999,
];
const REASONS = ['idle', 'fin', 'rst', 'end', 'reused', 'evicted'] as const;

function dice(seed: number): (sides: number) => number {
  return (sides) => {
    seed = (Math.imul(seed, 1_103_515_245) + 12_345) & 0x7fffffff;
    return (seed >> 8) % sides;
  };
}

function bodyOf(packetId: number, roll: (sides: number) => number): number[] {
  if (roll(10) === 0) return [roll(256), roll(256)];
  const matchId = BigInt(roll(4));
  if (packetId === 612) return endBody(matchId);
  if (packetId === 1609) return startBody(matchId);
  if (packetId === 1673) return ratingBody(roll(3000));
  if (packetId === 1681) return historyBody([matchId]);
  return packetId === 1687 ? long(roll(9)) : [];
}

function claimerOf(roll: (sides: number) => number): Claimer {
  const claims = new WeakSet();
  const mayClaim = (frame: FrameEvent, sides: number): boolean => {
    if (roll(sides) === 0) claims.add(frame);
    return claims.has(frame);
  };
  return {
    observe: (frame) => void mayClaim(frame, 5),
    claimEnd: (frame) => mayClaim(frame, 4),
    claimed: (frame) => claims.has(frame),
  };
}

test('every match that opens ends once', () => {
  for (let round = 1; round <= 150; round++) {
    const roll = dice(round);
    const traffic = new Traffic({
      claimer: roll(2) === 0 ? claimerOf(roll) : null,
      maxLobbyFrames: 1 + roll(20),
      maxPacketBuffer: roll(50),
      writeEvidence: () => {
        if (roll(3) === 0) throw new Error('the disk is full');
        return 'slice';
      },
    });
    const places = [{}, {}, {}, { client: '10.0.0.6' }, { interfaceId: 1 }];
    const wires = places.map((place, index) => traffic.wire(50_000 + index, place));
    for (let i = 0; i < 150; i++) {
      const wire = wires[roll(wires.length)]!;
      const packetId = IDS[roll(IDS.length)]!;
      const chance = roll(20);
      if (chance === 0) wire.expire(REASONS[roll(6)]!, roll(2) === 0 ? ['server'] : ['server', 'client']);
      else if (chance === 1) traffic.wait([1, 31, 121, 700, 1801][roll(5)]!, 0n, roll(2));
      else if (roll(3) === 0) wire.client(packetId, bodyOf(packetId, roll));
      else wire.server(packetId, bodyOf(packetId, roll));
    }
    traffic.close();
    const { course } = traffic.look();
    const opened = course.filter((step) => step.includes(' opened ')).map((step) => step.split(' ')[0]);
    const ended = course.filter((step) => / done | abandoned$/.test(step)).map((step) => step.split(' ')[0]);
    expect(ended.toSorted()).toEqual(opened.toSorted());
    expect(traffic.session.openMatches()).toEqual([]);
  }
});
