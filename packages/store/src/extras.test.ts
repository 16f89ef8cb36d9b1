/*
 * Feeds incomplete, outdated and out-of-range extras to the planner and checks that a bad value
 * becomes null or is dropped while the rest of the plan survives. The last group covers the list
 * of unnamed enum values: first which entries are kept, then which summary value each one
 * supplies.
 */
import { describe, expect, test } from 'vitest';
import { extrasPlan, unnamedEnumValuesOf, unnamedSummaryValues } from './extras.ts';

/**
 * The text 'closed' stands in as the capture time for rank entries that have none.
 */
const planOf = (extras: unknown, decoded: unknown = null) => extrasPlan({ extras }, decoded, 'closed');

test('a session of an older build tells at most how the battle ended', () => {
  const plan = planOf(undefined, { capture: { battle_end_reason: 'GiveUpBattle' } });
  expect(plan).toMatchObject({ battleEndReason: 'GiveUpBattle', surrendered: null, rankHistory: [] });
  expect(planOf(null, { capture: { battle_end_reason: 'Meteor' } }).battleEndReason).toBeNull();
});

// An explicit flag wins over the acknowledgement. A missing acknowledgement means no surrender
// only when the end reason was read too; otherwise the answer stays null.
test.each([
  [{ surrendered: false, giveUpAckSeen: true }, false],
  [{ giveUpAckSeen: true }, true],
  [{ giveUpAckSeen: false, battleEndReason: 'Normal' }, false],
  [{ giveUpAckSeen: false }, null],
  [{ battleEndReason: 'Normal' }, null],
])('%o means surrendered: %s', (extras, surrendered) => {
  expect(planOf(extras).surrendered).toBe(surrendered);
});

// Levels must be above zero, and 2 ** 31 is one more than a signed 32-bit integer holds, while -(2
// ** 31) just fits. Skill 0 forces its level to 0, so 3 is lost. A rank entry needs a raw key, but
// that may be null.
test('values out of their range are unknown', () => {
  const plan = planOf({
    starLinkLevels: { self: 0, opponent: 61n },
    breakSkills: { self: { skillId: 0, level: 3 }, opponent: { skillId: 5 } },
    breakSkillsByTeam: {
      Ateam: { skillId: 2 ** 31, level: 1 },
      Bteam: { skillId: 5n, level: 1, templateId: 9 },
    },
    enumValues: { battleType: 2 ** 31, winner: -(2 ** 31), sideTeams: { Ateam: 1.5 } },
    rankHistory: [{ matchId: '1' }, { raw: null, matchId: '007', capturedAt: '' }, null],
    selfAttribution: 'guess',
  });
  expect(plan).toMatchObject({
    starLinkLevels: { self: null, opponent: 61 },
    breakSkills: { self: { skillId: 0, level: 0 }, opponent: null },
    breakSkillsByTeam: { Ateam: null, Bteam: { skillId: 5, level: 1 } },
    enumValues: { battleType: null, winner: -(2 ** 31), sideTeams: { Ateam: null, Bteam: null } },
    rankHistory: [{ raw: null, matchId: '7', capturedAt: 'closed' }],
    selfAttribution: null,
  });
});

describe('enum values that the schema did not name', () => {
  const entry = { packetId: 612, field: 'f1.f24', enumType: 'Reason', value: 9, count: 1 };

  test('are kept when no part of them is missing', () => {
    // A bigint is refused here, unlike in levels. An unknown role is left out without costing the
    // entry its place.
    const bad = [{ ...entry, count: 0 }, { ...entry, enumType: undefined }, { ...entry, value: 9n }, null, 5];
    expect(unnamedEnumValuesOf([...bad, { ...entry, role: 'other', more: 1 }])).toEqual([entry]);
    expect(unnamedEnumValuesOf('[]')).toEqual([]);
  });

  test('belong to the summary by their role, or else by their packet and field', () => {
    const none = { battleType: null, winner: null, battleEndReason: null };
    expect(unnamedSummaryValues([entry])).toEqual({ ...none, battleEndReason: 9 });
    // The role outranks the location: this entry lies where the end reason does, yet counts only
    // as the winner.
    expect(unnamedSummaryValues([{ ...entry, role: 'winner' }])).toEqual({ ...none, winner: 9 });
  });
});
