// Random frames, in an order in which the game would never send them: each match must still end exactly once.
import {
  type FrameEvent,
  PID_BATTLE_END_NOT,
  PID_PVP_START_BATTLE_NOT,
  PID_RANK_HISTORY_ACK,
  PID_RANK_PVP_DATA_ACK,
  PID_VERIFY_REQ,
} from '@orvane/capture';
import { expect, test } from 'vitest';
import { Rng } from '../../../../src/main/fixture/rng.ts';
import type { Value } from '../../../../tools/traffic/encode.ts';
import type { Claimer } from '../types.ts';
import { endBody, historyBody, ratingBody, startBody, Traffic } from './test-traffic.ts';

/** Packets of every kind that a session tells apart, and one that the protocol lacks. */
const IDS = [
  200, 202, 602, 605, 608, 611, 612, 617, 630, 1609, 1628, 1673, 1681, 1687, 1688, 1690, 1691, 1692, 1694,
  9999,
];
const REASONS = ['idle', 'fin', 'rst', 'end', 'reused', 'evicted'] as const;

function bodyOf(packetId: number, random: Rng): Value {
  if (random.chance(0.1)) return Uint8Array.of(random.int(0, 255), random.int(0, 255));
  const matchId = BigInt(random.int(0, 3));
  if (packetId === PID_BATTLE_END_NOT) return endBody(matchId);
  if (packetId === PID_PVP_START_BATTLE_NOT) return startBody(matchId);
  if (packetId === PID_RANK_PVP_DATA_ACK) return ratingBody(random.int(0, 3000));
  if (packetId === PID_RANK_HISTORY_ACK) return historyBody([matchId]);
  return packetId === PID_VERIFY_REQ ? [BigInt(random.int(0, 8))] : [];
}

function claimerOf(random: Rng): Claimer {
  const claims = new WeakSet();
  const mayClaim = (frame: FrameEvent): boolean => {
    if (random.chance(0.2)) claims.add(frame);
    return claims.has(frame);
  };
  return {
    observe: (frame) => void mayClaim(frame),
    claimEnd: mayClaim,
    claimed: (frame) => claims.has(frame),
  };
}

test('every match that opens ends once', () => {
  for (let round = 1; round <= 150; round++) {
    const random = new Rng(round);
    const traffic = new Traffic({
      claimer: random.chance(0.5) ? claimerOf(random) : null,
      maxLobbyFrames: random.int(1, 20),
      maxPacketBuffer: random.int(0, 49),
      writeEvidence: () => {
        if (random.chance(0.3)) throw new Error('the disk is full');
        return 'slice';
      },
    });
    const places = [{}, {}, {}, { client: '10.0.0.6' }, { interfaceId: 1 }];
    const wires = places.map((place, index) => traffic.wire(50_000 + index, place));
    for (let i = 0; i < 150; i++) {
      const wire = random.pick(wires);
      const packetId = random.pick(IDS);
      const chance = random.int(1, 20);
      if (chance === 1) {
        wire.expire(random.pick(REASONS), random.chance(0.5) ? ['server'] : ['server', 'client']);
      } else if (chance === 2) {
        traffic.wait(random.pick([1, 31, 121, 700, 1801]), 0n, random.int(0, 1));
      } else {
        wire[random.chance(0.3) ? 'client' : 'server'](packetId, bodyOf(packetId, random));
      }
    }
    traffic.close();
    const { course } = traffic.look();
    const opened = course.filter((step) => step.includes(' opened ')).map((step) => step.split(' ')[0]);
    const ended = course.filter((step) => / done | abandoned$/.test(step)).map((step) => step.split(' ')[0]);
    expect(ended.toSorted()).toEqual(opened.toSorted());
    expect(traffic.session.openMatches()).toEqual([]);
  }
});
