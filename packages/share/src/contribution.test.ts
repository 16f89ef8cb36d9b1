/*
 * Pins down how a stored match becomes a contribution and how the two checkers judge it. One
 * fixture match goes through `contributionFromDetail`, and small helpers swap in another unit or
 * side before that step, or damage the finished contribution after it. The first tests look at
 * what is shared, rounded, nulled or held. The later ones feed damaged contributions to
 * `validateContribution`, then compare its verdicts with those of a second validator. All tests
 * read the same `match`, so the helpers build copies and must not write to it.
 */
import type { MatchDetail, SideDetail, StoredUnitDetail } from '@orvane/store/types';
import { expect, test } from 'vitest';
import { matchAt } from '../../../test/matches-to-share.ts';
import { contributionFromDetail, type RankedMatchContribution, unknownUnitFields } from './contribution.ts';
import { contributionPolicyErrors, validateContribution } from './contribution-policy.ts';
import { opponentRatingBand } from './rating-bands.ts';
import { followSchema } from './test-verifier.ts';

const CONTEXT = { selfRating: 2417, clientBuild: 'schema 1' };
const match = matchAt(0);

/** The match with another unit in the first place of one side. */
function withUnit(changes: Partial<StoredUnitDetail>, side: 'self' | 'opponent' = 'self'): MatchDetail {
  // Units are spread into new objects and the rest keep their places, so a finding about the
  // changed unit is at `units[0]` of its roster.
  const [first, ...others] = match.sides[side].units;
  return withSide({ units: [{ ...first!, ...changes }, ...others] }, side);
}

function withSide(changes: Partial<SideDetail>, side: 'self' | 'opponent' = 'self'): MatchDetail {
  return { ...match, sides: { ...match.sides, [side]: { ...match.sides[side], ...changes } } };
}

const share = (detail: MatchDetail) => contributionFromDetail(detail, CONTEXT);

// Unit 1013 shows how bans cross over. It is marked as banned in the own roster, so it is the
// opponent's draft ban, and it comes last because units that did not fight are appended after
// those that did.
test('a match is shared with its builds, and without who played', () => {
  const shared = share(match);
  expect(validateContribution(shared)).toEqual([]);
  expect(shared).toMatchObject({
    playedAt: '2026-11-18T20:30:00Z',
    players: [
      { side: 'self', uid: '9207199254740993011', rating: 2417, starLinkLevel: null },
      { side: 'opponent', uid: null, rating: 3000, starLinkLevel: null },
    ],
    // Each side's banned unit stands in the roster of the other.
    bans: { preBan: { self: 1014, opponent: 1014 }, draftBan: { self: 1003, opponent: 1013 } },
    firstPick: 'self',
    holds: [],
  });
  const [own] = shared.rosters;
  expect(
    own.units.map(({ templateId, fielded, bannedInDraft }) => [templateId, fielded, bannedInDraft]),
  ).toEqual([
    [1015, true, false],
    [1021, true, false],
    [1025, true, false],
    [1001, true, false],
    [1013, false, true],
  ]);
  expect(own.units[0]!.statVector).toHaveLength(93);
  // The banned unit has no stored build, so its fields are nulls and empty lists rather than
  // guesses.
  expect(own.units[4]).toMatchObject({ level: null, equipment: [], statVector: null });
});

test('what was not observed stays unknown, or keeps the match from being shared', () => {
  const first = (detail: MatchDetail) => share(detail).rosters[0].units[0]!;
  expect(first(withUnit({ levelObserved: false })).level).toBeNull();
  // A single null drops the whole vector, because the remaining numbers cannot be shared with a
  // gap.
  expect(first(withUnit({ statVector: [null, ...Array(92).fill(1)] })).statVector).toBeNull();
  // Fractions are cut towards zero: -3.7 becomes -3, where rounding down would give -4.
  expect(first(withUnit({ statVector: Array(93).fill(-3.7) })).statVector![0]).toBe(-3);
  expect(first(withUnit({ journey: { focus: 3 } })).journey).toEqual({ focus: 3 });
  expect(first(withUnit({ journey: {} })).journey).toBeNull();

  // `skillLevels` has no null in its type, so the null passes through the conversion unchanged and
  // is reported afterwards. Index 1 in `rosters` is the opponent.
  expect(unknownUnitFields(share(withUnit({ skillLevels: [1, null] }, 'opponent')))).toEqual([
    '$.rosters[1].units[0].skillLevels[1]: unknown in the record, and v1 has no null for it',
  ]);
  const [piece, ...others] = match.sides.self.units[0]!.equipment;
  // Three fields are null but one finding is expected: gear may lack a set and a main stat, but
  // not a level.
  const equipment = [{ ...piece!, setId: null, mainStat: null, level: null }, ...others];
  expect(unknownUnitFields(share(withUnit({ equipment })))).toEqual([
    '$.rosters[0].units[0].equipment[0].level: unknown in the record, and v1 has no null for it',
  ]);
});

test('holds tell of a side that was inferred, and once of stats of another length', () => {
  // 92 values are complete but one short of 93, so the vector is withheld and a hold says so. A
  // vector with a null in it gives no such hold.
  const short = withUnit({ statVector: Array(92).fill(1) });
  const shared = share({ ...short, selfAttribution: 'known-uid' });
  expect(shared.rosters[0].units[0]!.statVector).toBeNull();
  expect(shared.holds).toEqual(['self_team_inferred', 'stat_vector_length_unexpected']);
  expect(validateContribution(shared)).toEqual([]);
});

test("the opponent's rating is told in steps", () => {
  // 2199 and 2200 lie on either side of a step, and -5 is raised to 0. Null and NaN both give
  // null.
  const ratings = [2199, 2200, 4500, -5, null, Number.NaN];
  expect(ratings.map(opponentRatingBand)).toEqual([1900, 2200, 4000, 0, null, null]);
});

test('uids are told as the game writes them, or not at all', () => {
  // A uid has 1 to 20 digits and no leading zero, so '0' and the text of 21 ones are refused. A
  // refused uid becomes null and the match is still shared.
  const uids = ['0', '1'.repeat(21), 'x', null, '7'];
  expect(uids.map((uid) => share(withSide({ uid })).players[0].uid)).toEqual([null, null, null, null, '7']);
});

// ---- Whatever arrives is checked, however it was made. ----

type Change = (shared: RankedMatchContribution) => void;

/**
 * The clone matters because a contribution can hold the same arrays as the record, such as
 * `skillLevels`. A change made without it could reach `match` and the tests that follow.
 */
const changed = (change: Change) => {
  const shared = structuredClone(share(match));
  change(shared);
  return shared;
};

// The order of the findings is part of what is expected: first the schema's, then keys outside the
// allowlist, forbidden keys, and last the checks of values. The id used here is exactly 2^63, the
// first one refused. `__proto__` needs `defineProperty`, since plain assignment would set the
// prototype and add no member.
test.each<[string, Change, string[]]>([
  [
    'a name',
    ({ rosters }) => Object.assign(rosters[0].units[0]!, { name: 'Ilse' }),
    [
      '$.rosters[0].units[0]: unexpected property "name"',
      '$.rosters[0].units[0].name: key is not in the contribution allowlist',
      '$.rosters[0].units[0].name: forbidden key',
    ],
  ],
  [
    'players in another order',
    ({ players }) => players.reverse(),
    [
      '$.players[0].side: must equal "self"',
      '$.players[1].side: must equal "opponent"',
      '$.players[0].side: must be "self"',
      '$.players[1].side: must be "opponent"',
    ],
  ],
  [
    'an id beyond the range',
    (shared) => Object.assign(shared, { matchId: '9223372036854775808' }),
    ['$.matchId: must be below 2^63'],
  ],
  [
    'a day that does not exist',
    (shared) => Object.assign(shared, { playedAt: '2026-02-30T10:00:00Z' }),
    ['$.playedAt: is not a valid instant'],
  ],
  ['free text', ({ holds }) => holds.push('I won!'), ['$.holds[0]: not in the holds vocabulary']],
  [
    'a third player',
    ({ players }) => (players as unknown[]).push({}),
    ['$.players: must have at most 2 items', '$.players[2]: no value is allowed here'],
  ],
  [
    'a member that every object inherits',
    ({ bans }) => Object.defineProperty(bans, '__proto__', { value: 1, enumerable: true }),
    ['$.bans: unexpected property "__proto__"', '$.bans.__proto__: key is not in the contribution allowlist'],
  ],
])('%s is found', (_, change, findings) => {
  expect(validateContribution(changed(change))).toEqual(findings);
});

test('a flood of findings is cut short', () => {
  const flood = Object.fromEntries(Array.from({ length: 250 }, (_, index) => [`k${index}`, 1]));
  const findings = validateContribution(flood, '$.contributions[3]');
  // The 250 unknown keys give more findings than the limit, so 200 are kept and one line counts
  // the rest.
  expect(findings).toHaveLength(201);
  expect(findings.at(-1)).toMatch(/^\$\.contributions\[3\]: \d+ more findings not listed$/);
  // A number has no keys or members to check, so refusing it is left to the schema.
  expect(contributionPolicyErrors(5)).toEqual([]);
});

test('another validator judges every broken member the same way', () => {
  const { rosters, ...others } = share(match);
  // One unit of each side stands for the others.
  const shared = {
    ...others,
    rosters: rosters.map(({ side, units }) => ({ side, units: units.slice(0, 1) })),
  };
  const values: unknown[] = [shared];
  // Walks depth first and breaks one member at a time, in place.
  const breakEach = (part: unknown) => {
    if (typeof part !== 'object' || part === null) return;
    const members = part as Record<string, unknown>;
    const names = Object.keys(part);
    // One item of a list stands for the others.
    for (const name of Array.isArray(part) ? names.slice(0, 1) : names) {
      const sound = members[name];
      for (const wrong of [null, -1, 0.5, 'x', [], {}, undefined]) {
        members[name] = wrong;
        // The round trip through JSON takes a snapshot before the next change. It also turns
        // `undefined` into a missing member, or into null inside a list.
        values.push(JSON.parse(JSON.stringify(shared)));
      }
      // The sound value must be back before going deeper, or later snapshots would carry two
      // faults.
      members[name] = sound;
      breakEach(sound);
    }
  };
  breakEach(shared);
  const own = values.map((value) => {
    // Findings that the schema cannot make, such as those about holds and dates, are left out.
    const semantic = new Set(contributionPolicyErrors(value));
    // True means that the schema found nothing, even if the policy did.
    return validateContribution(value).every((finding) => semantic.has(finding));
  });
  // Makes sure that enough values are accepted; two validators that refused everything would agree
  // as well.
  expect(own.filter(Boolean).length).toBeGreaterThan(30);
  expect(own).toEqual(followSchema('RankedMatchContribution', values));
});
