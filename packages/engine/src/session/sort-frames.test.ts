import {
  type FrameEvent,
  PID_ARENA_RECONNECT_REQ,
  PID_BATTLE_END_NOT,
  PID_BATTLE_LOAD_COMPLETE_REQ,
  PID_BATTLE_NEXT_TURN_NOT,
  PID_HEART_BEAT_ACK,
  PID_HEART_BEAT_REQ,
  PID_PVP_START_BATTLE_NOT,
  PID_RANK_PVP_DATA_ACK,
} from '@orvane/capture';
import { expect, test } from 'vitest';
import { endBody, ratingBody, startBody, Traffic } from './test-traffic.ts';

const ID = 9_007_199_254_740_993n;

test('a match keeps its own frames, and warns of others that came during it', () => {
  const traffic = new Traffic();
  const lobby = traffic.wire(50_000);
  lobby.client(PID_HEART_BEAT_REQ);
  lobby.server(PID_HEART_BEAT_ACK);
  const arena = traffic.wire(50_001);
  arena.queue();
  // A battle outside ranked play on the lobby connection, while no match is in battle.
  lobby.server(PID_BATTLE_NEXT_TURN_NOT);
  lobby.server(PID_BATTLE_END_NOT, endBody(ID + 2n));
  arena.server(PID_PVP_START_BATTLE_NOT, startBody(ID));
  // Two more connections continue the fight: one during the battle, the other after the first connection has ended.
  const again = traffic.wire(50_002);
  again.server(PID_BATTLE_NEXT_TURN_NOT);
  const stray = traffic.wire(50_003);
  stray.client(PID_BATTLE_LOAD_COMPLETE_REQ);
  arena.server(PID_BATTLE_END_NOT, endBody(ID));
  arena.expire('fin');
  stray.server(PID_BATTLE_NEXT_TURN_NOT);
  traffic.close();

  const [match] = traffic.look().closed;
  const kept = match!.warnings.filter((text) => text.includes('frame(s)'));
  expect(kept).toEqual([
    "2 frame(s) the lobby connection carried in this match's window are not its own (1 battle frame(s) of a battle " +
      "outside ranked play, 1 BATTLE_END_NOT that is not this match's): they were left out of this match, and its " +
      'evidence slice keeps them so that its lobby flow runs on whole',
    '2 battle frame(s) another connection carried while this match was in battle (a reconnect) are in its evidence ' +
      "slice and the Battle tab but not in the match record: decoder reads a match's turns from its own connection only",
  ]);
  // Two frames of the lobby, five of the arena, and the request (602) of the last connection.
  expect(match!.counts.frames).toBe(8);
  expect(match!.evidence.packets).toBe(12);
});

test("a match keeps the lobby's other frames if the first one belongs to a boss fight", () => {
  const isBossFight = ({ packetId, dport }: FrameEvent) =>
    packetId === PID_BATTLE_NEXT_TURN_NOT && dport === 50_000;
  const traffic = new Traffic({
    claimer: { observe: () => {}, claimEnd: () => false, claimed: isBossFight },
  });
  const lobby = traffic.wire(50_000);
  lobby.server(PID_BATTLE_NEXT_TURN_NOT);
  lobby.server(PID_RANK_PVP_DATA_ACK, ratingBody(1500));
  traffic.wait(60);
  traffic.wire(50_001).server(PID_PVP_START_BATTLE_NOT, startBody(ID));
  traffic.close();
  const [match] = traffic.look().closed;
  expect(match!.decoded!.ranked_rating.observations).toMatchObject([{ rating: 1500 }]);
});

test("the frames of a connection that fights outside the match's battle are not in its evidence", () => {
  const traffic = new Traffic();
  const arena = traffic.wire(50_001);
  const other = traffic.wire(50_002, { interfaceId: 1 });
  const first = traffic.wire(50_003, { interfaceId: 1 });
  first.server(PID_PVP_START_BATTLE_NOT, startBody(ID + 2n));
  arena.server(PID_PVP_START_BATTLE_NOT, startBody(ID));
  other.client(PID_ARENA_RECONNECT_REQ);
  other.server(PID_BATTLE_NEXT_TURN_NOT);
  traffic.close();
  const [, match] = traffic.look().closed;
  expect(match).toMatchObject({ counts: { frames: 1 }, evidence: { packets: 1 } });
  expect(match!.warnings).toContain(
    "1 battle frame(s) another connection carried outside this match's battle (another match's reconnect, or a battle " +
      'the session never saw start) were left out of this match and its evidence slice, with the 1 other frame(s) ' +
      'that connection carried in its window',
  );
});
