/*
 * Checks the sentences, places and tips that explain the first turn, mostly by comparing whole
 * texts. `opened` turns a short line-up text into a complete opening, and each test overrides only
 * the facts it is about. The expected names come from one shared set of names, built from the test
 * fight, so the unit ids in a line-up have to suit that fight. The last test renders the whole
 * fold and looks for phrases in it.
 */
import type { OpeningView, OpeningViewUnit } from '@orvane/shared';
import { expect, test } from 'vitest';
import { namesOf } from '../names.ts';
import { fight } from '../test-log.ts';
import { markup, words } from '../test-words.ts';
import { openingRowTip, openingVerdict, overtakes, SpeedRoll, speedPlace } from './speed-roll.tsx';

const names = namesOf(fight());

/** The opening of a fight: "1:182 6:170" are battle unit ids and their SPD, in the order in which they lined up. */
function opened(lineup: string, facts: Partial<OpeningView> = {}): OpeningView {
  // The position in the text sets the place in the line-up and the gauge, which falls by 100 per
  // unit: 10,000, then 9,900. `speedRank` follows the position too, whatever the speeds are. Only
  // the first unit has a chance of turn 1.
  const units = lineup.split(' ').map((entry, at): OpeningViewUnit => {
    const [unitId, speed] = entry.split(':').map(Number) as [number, number];
    return {
      unitId,
      speed,
      leader: false,
      gauge: 10_000 - at * 100,
      expectedGauge: 9950,
      roll: 10_000,
      rollLow: 9990,
      rollHigh: 10_010,
      turnOneChance: at === 0 ? 0.07 : 0,
      lineup: at + 1,
      speedRank: at + 1,
      buildSpeed: speed,
      rotationStacks: 0,
      speedEffects: [],
    };
  });
  // The first entry also counts as the fastest, even where its speed is lower. The verdict is not
  // misled, as it finds the top speed from the units themselves.
  const { unitId } = units[0]!;
  return {
    units,
    leaderOptions: [],
    leaderBonus: 10,
    firstUnitId: unitId,
    fastestUnitId: unitId,
    fastestUnitIds: [],
    fits: true,
    spread: 9,
    ...facts,
  };
}

// In the third row unit 1 with 177 SPD stands before 182, 182 and 180. That makes three overtaken
// units, of which two are named and the last is counted as "1 more". Id 99 in the fourth row
// matches no unit.
test.each<[lineup: string, facts: Partial<OpeningView>, verdict: string]>([
  [
    '1:182 6:170',
    {},
    'Turn 1 went to Linden (182 SPD), the fastest unit, as it does 7% of the time. The opening line-up is the SPD order.',
  ],
  [
    '1:182 6:182',
    {},
    'Linden and Dahlia tied for the fastest at 182 SPD; the game broke the tie and turn 1 went to Linden , as it does 7% of the time. The opening line-up is the SPD order.',
  ],
  [
    '1:177 6:182 2:182 7:180',
    {},
    'The roll handed turn 1 to Linden (177 SPD) over Dahlia and Poppy (182 SPD each), which happens 7% of the time. The roll put Linden ahead of Dahlia and Linden ahead of Poppy and 1 more in the opening line-up.',
  ],
  ['1:182', { firstUnitId: 99 }, 'The first turn could not be read.'],
  [
    '1:148 6:192',
    { fits: false },
    'Turn 1 went to Linden (148 SPD). No speed roll explains the opening gauges of this fight.',
  ],
])('the verdict says who took turn 1 and how much the roll had to do with it', (lineup, facts, verdict) => {
  expect(words(openingVerdict(opened(lineup, facts), names))).toBe(verdict);
});

test('units of equal speed are placed by the line-up, and never count as overtaken by each other', () => {
  const { units } = opened('1:177 6:182 2:182');
  // Unit 1 has two faster units, so it is 3rd. Units 6 and 2 tie at 182, and the earlier one in
  // the line-up takes 1st place.
  expect(units.map((unit) => speedPlace(unit, units))).toEqual([3, 1, 2]);
  expect(overtakes(units).map(({ ahead, behind }) => [ahead.unitId, behind.unitId])).toEqual([
    [1, 6],
    [1, 2],
  ]);
});

test("a row's tip tells the range of the roll, and how far off all rolls may be only if it is much", () => {
  const tip = (facts: Partial<OpeningView>) => {
    const opening = opened('1:177 6:182', facts);
    return openingRowTip(opening.units[1]!, opening, names).meta;
  };
  // `false` holds the slot for units this one was lined up ahead of, as there are none. The gauge
  // of 9,900 against 9,950 gives the −0.5.
  expect(tip({})).toEqual([
    '182 SPD in the fight, 1st of the field',
    '182 SPD in the build, unchanged',
    'rolled about 0.0%; the wire pins it between −0.1% and +0.1%',
    'opening gauge 99.0%; SPD alone gives 99.5% (−0.5)',
    'lined up 2nd to act, 1st by SPD',
    false,
    'behind Linden because of the roll',
    'could not take turn 1 at any roll',
  ]);
  // The default spread of 9 gives 0.045 either way, just under the limit of 0.05; 10 reaches it
  // exactly.
  expect(tip({ spread: 10 })?.[2]).toMatch(/up to 0\.1% higher or lower, all together\)$/);
});

test.each<[string, Partial<OpeningViewUnit>, boolean]>([
  ['a build that kept its speed', {}, true],
  ['a held sheet', { buildSpeed: null }, false],
  ['another effect', { speedEffects: [{ kind: 'unexplained', delta: -30, stacks: null }] }, false],
])('a tier under the gate is named only where nothing else explains the speed: %s', (_, known, isNamed) => {
  const opening = opened('1:182');
  // All cases have 2 stacks, so only the build speed and the effects decide. The unit is a copy
  // and has to replace the original in `units`, since `openingRowTip` compares by identity and
  // would otherwise call the two tied.
  const unit = { ...opening.units[0]!, rotationStacks: 2, ...known };
  const facts = openingRowTip(unit, { ...opening, units: [unit] }, names).meta;
  expect(facts?.some((fact) => String(fact).includes('under the gate'))).toBe(isNamed);
});

test('without a roll every row says so, and a leader that changes nothing needs no list', () => {
  const opening = opened('1:182', {
    fits: false,
    leaderOptions: [
      { side: 'self', unitId: 1, chance: 0, fielded: true },
      { side: 'self', unitId: 2, chance: 0, fielded: false },
      { side: 'opponent', unitId: 6, chance: 0.2, fielded: true },
      { side: 'opponent', unitId: 7, chance: 0.9, fielded: false },
    ],
  });
  // `fits: false` does not clear the rolls that `opened` filled in, so they are set to null here.
  const units = opening.units.map((unit) => ({ ...unit, roll: null }));
  const shown = <SpeedRoll opening={{ ...opening, units }} names={names} />;
  expect(words(shown)).toContain('Your chance of turn 1 is 0% whoever leads.');
  expect(words(shown)).toContain('by leader: Dahlia (fielded) 20% · unit #1007 90%');
  expect(words(shown)).toContain('do not fit that roll, so no roll is shown');
  expect(markup(shown)).toContain('the roll cannot be read for this fight');
  expect(markup(shown)).not.toContain('of turn 1 before the roll');
});
