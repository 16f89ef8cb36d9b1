/*
 * Runs stored units through unitFromDetail and reconstructRanked and checks either the finished
 * stats or the codes of the holds. Each case changes a few fields of one stored unit that computes
 * without a hold, so whatever appears comes from those changes. Most cases use a small test
 * catalog; the last test walks the built-in one. Holds are compared by code and in order, which
 * leaves their wording free.
 */
import type { StoredUnitDetail } from '@orvane/store/types';
import { describe, expect, test } from 'vitest';
import { statCatalog } from './catalog.ts';
import { reconstructRanked } from './ranked-sheet.ts';
import { holdCode } from './sheet-holds.ts';
import { unitFromDetail } from './sheet-unit.ts';
import { gear, plainGear, statLine, storedUnit, testCatalog, vector } from './test-units.ts';
import type { RankedSheet } from './types.ts';

const catalog = testCatalog();
const RANKED = 'NBT_PVP_RANK_SINGLE';

/**
 * The catalog goes in twice, once to build the unit and once to compute the sheet; both have to be
 * the same for gear and sets to agree.
 */
function sheetOf(changes: Partial<StoredUnitDetail> = {}, mode: string | null = RANKED): RankedSheet {
  return reconstructRanked(unitFromDetail(storedUnit(changes), { catalog }), mode, catalog);
}

/**
 * Besides returning the codes, it checks on each call that issues and result exclude each other:
 * any issue means no result and 'incomplete', none means a result and 'candidate'.
 */
function holdsOf(changes: Partial<StoredUnitDetail>, mode: string | null = RANKED): (string | undefined)[] {
  const { issues, result, status } = sheetOf(changes, mode);
  expect([result, status]).toEqual(
    issues.length > 0 ? [null, 'incomplete'] : [expect.anything(), 'candidate'],
  );
  // A sentence that holdCode does not know becomes undefined and fails the comparison. The key of
  // an unsupported contribution is dropped here.
  return issues.map((issue) => holdCode(issue)?.code);
}

const journey = (points: number) => ({
  strength: points,
  vitality: points,
  endurance: points,
  focus: points,
  protection: points,
});

describe('a sheet comes out to the digit', () => {
  const [weapon, ...otherGear] = plainGear();
  // The stats are whole numbers that depend on where the calculation rounds, so moving a rounding
  // step can shift one of them by 1. No case raises speed, which stays at 100.
  test.each<[string, Partial<StoredUnitDetail>, [atk: number, hp: number, def: number, spd: number]]>([
    ['bare', {}, [551, 2844, 132, 100]],
    ['with favor, stars and sigils', { favor: 60, limitBreak: 3, sigil: 7 }, [717, 3482, 175, 100]],
    [
      'with Journey, gear and account',
      {
        limitBreak: 1,
        sigil: 7,
        favor: 10,
        journey: journey(1000),
        equipment: [{ ...weapon!, mainStat: statLine(14, 2500), substats: [statLine(2, 300)] }, ...otherGear],
        statVector: vector({ 0: 9000, 14: 500, 12: 300, 15: 200 }),
      },
      [995, 4083, 211, 100],
    ],
  ])('%s', (_, changes, [atk, hp, def, spd]) => {
    expect(sheetOf(changes).result?.values).toMatchObject({ atk, hp, def, spd });
  });

  test('rates and the caps of critical hits', () => {
    const { result } = sheetOf({
      journey: journey(1500),
      equipment: [gear('Weapon', 11, 1, statLine(4, 9900), statLine(5, 90_000)), ...otherGear],
    });
    // The weapon's lines push critical hits past their limits, so 1 and 3 are the caps themselves.
    // eff_rate has no cap at 1, as its 1.6 shows.
    expect(result?.values).toMatchObject({ crit_rate: 1, crit_dmg: 3, eff_rate: 1.6, eff_resist: 0.6 });
    // Compared to 12 places because a sum of decimal fractions need not be exactly 0.14 as a
    // double.
    expect(sheetOf().result?.values.crit_rate).toBeCloseTo(0.14, 12);
  });
});

describe('whatever is not known holds the sheet', () => {
  const [weapon, gloves, ...rest] = plainGear();
  // Many rows sit right at a limit: 10,000,000 passes and one more holds. A vector of 92 raises
  // two codes, being both the wrong shape and unusable. Five pieces raise two as well, while six
  // with one unknown slot raise only 'six-slots'. Two pieces that disagree with the catalog still
  // raise 'set-mapping' once. Potential level 0 is accepted, but listing the same potential twice
  // holds the sheet even when both levels are 0.
  test.each<[Partial<StoredUnitDetail>, string[]]>([
    [{ templateId: 1003 }, ['bloom']],
    [{ level: 199 }, ['level-resonance']],
    [{ levelObserved: false }, ['level-resonance']],
    [{ resonance: 9 }, ['level-resonance']],
    [{ limitBreak: 4 }, ['star-level']],
    [{ sigil: null }, ['sigil-stage']],
    [{ favor: 0 }, ['favor-level']],
    [{ favor: 61 }, ['favor-level']],
    [{ journey: { ...journey(0), focus: 1501 } }, ['journey-range']],
    [{ journey: {} }, ['journey-range']],
    [{ statVector: null }, ['vector-missing']],
    [{ statVector: vector({}, 92) }, ['evidence-malformed', 'vector-missing']],
    [{ statVector: vector({ 1: 5 }) }, ['vector-unmapped']],
    [{ statVector: vector({ 5: -1 }) }, ['vector-unmapped']],
    [{ statVector: vector({ 12: 10_000_000 }) }, []],
    [{ statVector: vector({ 12: 10_000_001 }) }, ['vector-bounds']],
    [{ equipment: [gloves!, ...rest] }, ['substats-not-captured', 'six-slots']],
    [{ equipment: [{ ...weapon!, slot: null }, gloves!, ...rest] }, ['six-slots']],
    [{ equipment: [{ ...weapon!, setId: 5 }, gloves!, ...rest] }, ['set-mapping']],
    [
      { equipment: [{ ...weapon!, templateId: 99 }, { ...gloves!, templateId: 0 }, ...rest] },
      ['set-mapping'],
    ],
    [{ equipment: [{ ...weapon!, substats: [statLine(8, 1)] }, gloves!, ...rest] }, ['gear-stat']],
    [{ equipment: [{ ...weapon!, substats: [statLine(2, 12.5)] }, gloves!, ...rest] }, ['gear-stat']],
    [{ equipment: [{ ...weapon!, mainStat: null }, gloves!, ...rest] }, ['gear-stat']],
    [{ potentials: [{ potentialId: 20001, level: 0 }] }, []],
    [{ potentials: [{ potentialId: 20001, level: 6 }] }, ['potential-unmapped']],
    [{ potentials: [{ potentialId: 1, level: 0 }] }, ['potential-unmapped']],
    [{ potentials: [{ potentialId: null, level: null }] }, ['potential-unmapped']],
    [{ potentials: [0, 0].map((level) => ({ potentialId: 20001, level })) }, ['duplicate-potential']],
    [{ potentials: [{ potentialId: 20003, level: 1 }] }, ['potential-stat']],
    [{ potentials: [{ potentialId: 20004, level: 1 }] }, ['unsupported-contribution']],
  ])('%o: %j', (changes, codes) => {
    // An exact match, so an additional hold fails the row just as an absent one does; an empty
    // list stands for a computed sheet.
    expect(holdsOf(changes)).toEqual(codes);
  });

  test('in the order of the checks, and a conflict of the match first', () => {
    const changes = { statVector: vector({}, 92) };
    expect(holdsOf(changes, 'NBT_PVP_FRIEND')).toEqual([
      'not-ranked',
      'evidence-malformed',
      'vector-missing',
    ]);
  });

  test('an unknown character ends the checks', () => {
    // Level 1 and the empty equipment would raise holds of their own, but without the character's
    // data those checks are not reached. A null mode counts as not ranked.
    expect(holdsOf({ templateId: 7, level: 1, equipment: [] }, null)).toEqual([
      'not-ranked',
      'character-missing',
    ]);
    expect(sheetOf({ templateId: 0 })).toMatchObject({ accountRates: null, completedSets: 0 });
  });

  test('rates and counts are given beside a hold', () => {
    // Channel 1 and the unranked mode hold this sheet, yet channels 14, 12 and 15 are still
    // reported as atk, hp and def. The five pieces of one set count as one completed set, and the
    // ring from another adds none.
    const sheet = sheetOf(
      {
        statVector: vector({ 1: 5, 14: 500, 12: 300, 15: 200 }),
        potentials: [{ potentialId: 20002, level: 1 }],
        equipment: [
          gear('Weapon', 21, 5),
          gear('Gloves', 22, 5),
          gear('Armor', 23, 5),
          gear('Shoes', 24, 5),
          gear('Necklace', 15, 5),
          gear('Ring', 12, 1),
        ],
      },
      'NBT_PVP_FRIEND',
    );
    expect(sheet).toMatchObject({
      status: 'incomplete',
      revision: '0123456789abcdef',
      accountRates: { atk: 500, hp: 300, def: 200 },
      completedSets: 1,
      combatPotentials: 1,
    });
  });
});

test('every Champion of the built-in catalog has a sheet, unless it can Bloom', () => {
  // Without gear every sheet is held for two reasons, which are therefore expected throughout. Any
  // further code besides 'bloom' points at a catalog entry that the calculation cannot use.
  const unit = unitFromDetail(storedUnit({ equipment: [] }));
  for (const [id, { bloom }] of Object.entries(statCatalog.characters)) {
    // Only the template ID changes between rounds. No catalog is passed, so the built-in one
    // applies.
    const { issues } = reconstructRanked({ ...unit, template_id: Number(id) }, RANKED);
    const codes = issues.map((issue) => holdCode(issue)?.code);
    expect(codes).toEqual([...(bloom ? ['bloom'] : []), 'substats-not-captured', 'six-slots']);
  }
});
