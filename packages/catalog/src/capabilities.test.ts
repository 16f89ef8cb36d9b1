/*
 * Checks how one entry is scored and ranked, and how that ranking then decides what a unit and a
 * team are credited with. The entries are written out in the tests, each naming just the facts
 * that its case turns on, so no data file is read.
 */
import { expect, test } from 'vitest';
import { betterCapability, dependability, teamCoverage, unitCoverage } from './capabilities.ts';
import type { CapabilityEntry } from './types.ts';

const cap = (facts: Partial<CapabilityEntry> = {}): CapabilityEntry => ({
  need: 'heal',
  slot: 'basic',
  ...facts,
});

test('each caveat makes an entry less dependable', () => {
  // A chance of 100 and zero stars cost nothing. In the last row seven caveats would give 3 - 7 =
  // -4, which is held at 0.
  const cases: [Partial<CapabilityEntry>, number][] = [
    [{}, 3],
    [{ chance: 100, stars: 0, only: '' }, 3],
    [{ chance: 75, conditional: true }, 1],
    [{ only: 'sun', onlyStatus: 'BUFF_X' }, 2],
    [{ conditional: true, onCrit: true, chance: 5, nova: true, stars: 1, start: true, only: 'sun' }, 0],
  ];
  expect(cases.map(([facts]) => dependability(cap(facts)))).toEqual(cases.map(([, points]) => points));
});

test('the better entry is the one ahead in the first thing that tells them apart', () => {
  // Size goes by magnitude, so -30 beats 20. A pct of 20 and a count of 20 tie, and 2 turns
  // against 1 decide. A chance of 99 scores 2 against 3, which neither `wide` nor `all` can make
  // up for.
  const fromBest: Partial<CapabilityEntry>[] = [
    { wide: true },
    { all: true },
    { pct: -30, turns: 1 },
    { pct: 20, turns: 2 },
    { count: 20, turns: 1 },
    { chance: 99, wide: true, all: true },
    { chance: 99, stars: 1, wide: true, all: true },
  ];
  fromBest.forEach((better, index) => {
    for (const worse of fromBest.slice(index + 1)) {
      expect([betterCapability(cap(better), cap(worse)), betterCapability(cap(worse), cap(better))]).toEqual([
        true,
        false,
      ]);
    }
    expect(betterCapability(cap(better), cap(better))).toBe(false);
  });
});

test('a unit covers a need in every form, credited with the weaker, or in one form alone', () => {
  const base = cap({ form: 'base', pct: 20 });
  const bloom = cap({ form: 'bloom', pct: 30 });
  const other = cap({ need: 'taunt', form: 'bloom' });
  const plain = cap({ pct: 10 });
  expect(unitCoverage([bloom, base], 'heal')).toEqual({ cap: base });
  // On a tie neither entry is better, and the base one is credited.
  expect(unitCoverage([{ ...bloom, pct: 20 }, base], 'heal')).toEqual({ cap: base });
  expect(unitCoverage([bloom, other], 'heal')).toEqual({ cap: bloom, form: 'bloom' });
  // An entry without a form counts in both, so the result names no form.
  expect(unitCoverage([plain, other], 'heal')).toEqual({ cap: plain });
  expect(unitCoverage([plain, bloom], 'heal')).toEqual({ cap: plain });
  expect([unitCoverage([other], 'heal'), unitCoverage([], 'heal')]).toEqual([null, null]);
});

test('a team covers, half covers or lacks each need', () => {
  const bloom = cap({ form: 'bloom', wide: true });
  const units = [
    { unitId: 1, caps: [bloom, cap({ need: 'taunt', form: 'base' })] },
    { unitId: 2, caps: [cap({ pct: 5 })] },
    { unitId: 3, caps: null },
    { unitId: 4, caps: [cap({ pct: 9 })] },
    { unitId: 5, caps: [cap({ pct: 9 })] },
  ];
  const { covered, formDependent, lacking, unknownUnitIds } = teamCoverage(units, ['heal', 'taunt', 'stun']);
  // Unit 1 has the only wide entry but comes last, since it depends on a form. Units 4 and 5 tie
  // and keep their given order, because the sort is stable.
  expect(covered.get('heal')?.map(({ unitId, form }) => [unitId, form])).toEqual([
    [4, undefined],
    [5, undefined],
    [2, undefined],
    [1, 'bloom'],
  ]);
  expect([...formDependent.keys(), ...lacking, ...unknownUnitIds]).toEqual(['taunt', 'stun', 3]);
});
