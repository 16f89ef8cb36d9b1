/*
 * Checks how the start and end packets of a battle are reduced to digests, and how these are
 * combined with other facts about the match. Small builders assemble packets whose fields sit at
 * the positions the digests read, all on one shared test schema. The digests of these packets are
 * then compared with expected values or passed on to `assembleExtras`. The test of the battle's
 * end makes a schema of its own, because it needs named enum members.
 */
import { type Decoded, PID_BATTLE_NEXT_TURN_NOT, PID_PVP_START_BATTLE_NOT } from '@orvane/capture';
import { describe, expect, it } from 'vitest';
import { member, testObjects } from '../test-objects.ts';
import type { EndDigest, StartDigest } from '../types.ts';
import {
  assembleExtras,
  breakSkillDisagreement,
  digestEnd,
  digestStart,
  unnamedEnumValues,
} from './extras.ts';

const { schema, object, sparse } = testObjects();
const teamA = member(1, 'Ateam');
const teamB = member(2, 'Bteam');
/**
 * This is 2^53 + 1, which a plain number cannot hold: it would round to 9007199254740992. A uid or
 * match id that passes through a number on the way therefore fails the tests.
 */
const UID = 9007199254740993n;

function side(team: Decoded, uid: bigint, breakSkill: Decoded) {
  // The mix of values is deliberate: a uid, an integer above 32 bits of signed range, a text and
  // two small integers, of which just the small ones should turn up as candidates.
  const profile = sparse(19, { 1: uid, 2: 3000000000n, 3: 'name', 5: 7n, 6: 12 });
  return sparse(11, { 0: team, 1: object(profile, null, member(4, null), [5, 6]), 2: [], 10: breakSkill });
}

function participant(team: Decoded, levels: number[], pair: Decoded) {
  // The levels decide `starLinkLevel`: three times 5 is expected to give 5, while 5 and 4 disagree
  // and give null.
  const candidates = levels.map((level) => object(1001, level));
  return object(team, null, [], candidates, [], 0, 0, pair);
}

function start(sides: [Decoded, Decoded], participants: Decoded[]) {
  // Draft at 3 and battle at 4 of the match state, with the two sides at 5 and 6 of the battle, is
  // the layout the expected field paths below rely on.
  const draft = sparse(7, { 6: participants });
  const battle = object(UID, null, member(9, null), null, null, ...sides);
  return object(sparse(7, { 3: draft, 4: battle }));
}

describe('the battle start', () => {
  const packet = start(
    [side(teamA, UID, object(501, 0, 0, 101, 3)), side(teamB, 8n, object(1))],
    [participant(teamA, [5, 5, 5], object(101, 2)), participant(teamB, [5, 4], object(102, 1))],
  );
  // Built once and shared by several tests of this group, so none of them may change it.
  const digest = digestStart(packet, schema);

  it('keeps the Break Skill of the battle side and names the draft that differs', () => {
    const [a, b] = digest.sides;
    expect(a).toMatchObject({
      team: 'Ateam',
      uid: UID,
      starLinkLevel: 5,
      breakSkill: { skillId: 101, level: 3, templateId: 501 },
      breakSkillDraftDiffers: { skillId: 101, level: 2, templateId: null },
    });
    // The battle side of team B holds no usable skill, so the draft's pair is taken. With one
    // source there is nothing to differ from.
    expect(b).toMatchObject({
      starLinkLevel: null,
      breakSkill: { skillId: 102, level: 1, templateId: null },
      breakSkillDraftDiffers: null,
    });
    expect(a && breakSkillDisagreement(a)).toBe(
      "PVP_START_BATTLE_NOT (1609) names Break Skill 101 level 3 for Ateam in its battle side (f10) but 101 level 2 in its draft copy (f7); the battle side's is kept",
    );
    expect(b && breakSkillDisagreement(b)).toBeNull();
  });

  it('reads skill id 0 as "no skill", whatever the level is', () => {
    // The battle side gives level 5 and template 9 next to skill id 0; both must be discarded
    // along with the skill. The second side is null and must not appear in `sides`.
    const none = start(
      [side(teamA, 1n, object(9, 0, 0, 0, 5)), null],
      [participant(teamA, [], object(0, 0))],
    );
    expect(digestStart(none, schema).sides).toMatchObject([
      { breakSkill: { skillId: 0, level: 0, templateId: null }, breakSkillDraftDiffers: null },
    ]);
  });

  it("gathers the player's small integers by path, without the uid", () => {
    // An exact comparison, so it also proves that 3000000000 at `f0.f2` is left out. The 7 went in
    // as a bigint and comes out as a number.
    expect(digest.sides[0]?.candidates).toEqual({ 'f0.f5': 7, 'f0.f6': 12, 'f3[0]': 5, 'f3[1]': 6 });
  });

  it('lists the enum values that the schema does not name, with their count and role', () => {
    expect(digest).toMatchObject({
      matchId: String(UID),
      battleType: 9,
      sideTeams: { Ateam: 1, Bteam: 2 },
    });
    const packetId = PID_PVP_START_BATTLE_NOT;
    expect(digest.unnamed).toEqual([
      { packetId, field: 'f0.f4.f2', enumType: 'SomeEnum', value: 9, count: 1, role: 'battleType' },
      { packetId, field: 'f0.f4.f5.f1.f2', enumType: 'SomeEnum', value: 4, count: 1 },
      { packetId, field: 'f0.f4.f6.f1.f2', enumType: 'SomeEnum', value: 4, count: 1 },
    ]);
  });

  it('lists no more than a thousand of these enum values', () => {
    // The values must differ from one another, since equal ones would be joined into a single
    // entry and the limit would not be reached.
    const list = object(Array.from({ length: 3000 }, (_, value) => member(value, null)));
    expect(unnamedEnumValues(PID_BATTLE_NEXT_TURN_NOT, list, schema)).toHaveLength(1000);
  });

  it('joins equal values of one list', () => {
    const list = object([member(7, null), member(7, null), member(8, null)]);
    expect(
      unnamedEnumValues(PID_BATTLE_NEXT_TURN_NOT, list, schema).map(({ field, value, count }) => [
        field,
        value,
        count,
      ]),
    ).toEqual([
      ['f0[]', 7, 2],
      ['f0[]', 8, 1],
    ]);
  });

  it('reads nothing from a packet with another shape', () => {
    expect(digestStart(object(1), schema)).toMatchObject({ matchId: null, sides: [], unnamed: [] });
  });
});

it('names only the three reasons of an end, and keeps the raw value of any', () => {
  // The first enum with these members is the winner's, the second one the reason's.
  const ends = testObjects({ enums: { SomeEnum: { 0: 'AteamWin', 2: 'GiveUpBattle' } } });
  const end = (reason: Decoded) => {
    const packet = ends.object(0, ends.object(0, 1n, member(1, 'BteamWin'), reason));
    // The packet's class is known only once it is built, so the schema entry is set anew on each
    // call, before the digest is made.
    ends.schema.packet_ids[612] = { class: packet.$type, name: 'END' };
    return digestEnd(packet, ends.schema);
  };
  expect(end(member(2, 'GiveUpBattle'))).toEqual({
    reason: 'GiveUpBattle',
    reasonValue: 2,
    winnerValue: 1,
    unnamed: [],
  });
  // 'Crash' has a name but is not one of the accepted reasons, so the name is dropped and 6 is
  // kept. Value 9 below has no name at all and is listed as unnamed as well.
  expect(end(member(6, 'Crash'))).toMatchObject({ reason: null, reasonValue: 6 });
  expect(end(member(9, null)).unnamed).toMatchObject([{ field: 'f1.f3', role: 'battleEndReason' }]);
});

describe('all facts together', () => {
  const none = { start: null, selfUid: null, end: null, giveUpAckSeen: false, rankHistory: null };
  const end: EndDigest = { reason: 'Normal', reasonValue: 0, winnerValue: 1, unnamed: [] };

  // An acknowledged surrender outweighs a normal end. An end alone means false, and with neither
  // fact the answer stays null, not false.
  it.each([
    [{ giveUpAckSeen: true }, true],
    [{ giveUpAckSeen: true, end }, true],
    [{ end }, false],
    [{}, null],
  ])('knows whether the player surrendered (%#)', (facts, surrendered) => {
    expect(assembleExtras({ ...none, ...facts })).toMatchObject({ surrendered });
  });

  it('finds the player by uid, whatever the width of the integer', () => {
    // Team A's uid is the bigint 5n while the player is given as the number 5; a strict comparison
    // would not find the side.
    const packet = start([side(teamA, 5n, object(1, 0, 0, 101, 1)), side(teamB, UID, null)], []);
    const digest: StartDigest = digestStart(packet, schema);
    const placed = assembleExtras({ ...none, start: digest, selfUid: 5, rankHistory: [] });
    expect(placed).toMatchObject({
      selfAttribution: 'verify',
      breakSkills: { self: { skillId: 101 }, opponent: null },
      breakSkillsByTeam: { Ateam: { skillId: 101 }, Bteam: null },
      playerInfoCandidates: { self: { 'f0.f6': 12 }, opponent: { 'f0.f6': 12 } },
      rankHistory: [],
    });
    // Uid 6 is on neither side, so the attribution passed in is dropped and nothing is assigned to
    // the player, yet the facts by team remain.
    const unplaced = assembleExtras({ ...none, start: digest, selfUid: 6n, selfAttribution: 'known-uid' });
    expect(unplaced).toMatchObject({
      selfAttribution: null,
      breakSkillsByTeam: { Ateam: { skillId: 101 } },
      playerInfoCandidates: { self: {}, opponent: {} },
    });
  });
});
