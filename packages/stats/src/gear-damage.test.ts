/*
 * Checks what substats are worth in damage, first as a whole readout and then in its parts. A
 * stored unit goes through unitFromDetail and reconstructRanked to stat values, rotationDamage
 * turns these into one number, and the readout compares that number with and without substats.
 * Expected gains are either decimals or rebuilt from that same chain, so a change in sheet
 * rounding or skill weights fails here too. The last two tests leave the sheet out and feed skills
 * or a bare atk value directly.
 */
import type { GearLine } from '@orvane/store/types';
import { expect, test } from 'vitest';
import { gearDamageReadout } from './gear-damage.ts';
import { reconstructRanked } from './ranked-sheet.ts';
import { unitFromDetail } from './sheet-unit.ts';
import { type RotationSkill, rotationDamage, rotationSkills, rotationWeights } from './skill-rotation.ts';
import { gear, plainGear, statLine, storedUnit, testCatalog } from './test-units.ts';
import type { SkillDamageFact } from './types.ts';

const catalog = testCatalog();
const RANKED = 'NBT_PVP_RANK_SINGLE';
/**
 * Factors count in ten-thousandths, so atk 9000 is 0.9 of the unit's atk. The one bonus, 20
 * percent, belongs to level 1.
 */
const special: SkillDamageFact = {
  slot: 'special',
  factor: { atk: 9000, hp: 0, def: 0, spd: 0 },
  target: 'enemy_one',
  hitCount: 1,
  cooldown: 0,
  dmgBonusByLevel: [20],
  level: 1,
};
const [, gloves, ...otherGear] = plainGear();
/**
 * The gloves' value of 5 leaves the damage as it is, but it is above 0, so the gloves are valued
 * and get 0. The pieces after them have no substats and get null.
 */
const valued = [
  gear('Weapon', 11, 1, statLine(14, 2000), statLine(4, 1000)),
  { ...gloves!, substats: [statLine(1, 5)] },
  ...otherGear,
];

const readoutOf = (facts: SkillDamageFact[], equipment: GearLine[] = valued, mode = RANKED) =>
  gearDamageReadout(unitFromDetail(storedUnit({ equipment }), { catalog }), mode, facts, catalog);

test('substats are worth what the unit deals more with them', () => {
  const { unit, pieces, ...rest } = readoutOf([special]);
  expect(unit).toBeCloseTo(0.25327, 5);
  expect(pieces).toEqual([unit, 0, null, null, null, null]);
  // The mode here is the calculation's own, not the match mode that was passed in.
  expect(rest).toEqual({ unavailable: null, unavailableCode: null, hold: null, skills: 1, mode: 'ranked' });
});

test('the rotation behind it comes out to the digit', () => {
  const damageWith = (equipment: GearLine[]) => {
    const unit = unitFromDetail(storedUnit({ equipment }), { catalog });
    return rotationDamage(
      reconstructRanked(unit, RANKED, catalog).result!.values,
      rotationSkills([special]),
      'ranked',
    );
  };
  // These two explain the readout above: 744.04 / 593.68 - 1 is about 0.25327.
  expect(damageWith(valued)).toBeCloseTo(744.04, 9);
  expect(damageWith(plainGear())).toBeCloseTo(593.68, 9);
});

test('a piece is worth what the whole sheet loses without its substats, to the last digit', () => {
  const facts = [special, { ...special, slot: 'basic', factor: { atk: 0, hp: 700, def: 4100, spd: 300 } }];
  // Each piece skips the stat IDs where ID plus place divides by 3, so neighbours carry different
  // lines: place 0 keeps 1, 2, 4, 5 and 14, the first with 117 + 31 = 148.
  const equipment = plainGear().map((piece, place) => ({
    ...piece,
    substats: [0, 1, 2, 3, 4, 5, 12, 14, 15]
      .filter((statId) => (statId + place) % 3 > 0)
      .map((statId) => statLine(statId, 117 + 31 * statId + 7 * place)),
  }));
  // Strips the stored gear before the unit is built, a separate route from the readout, which
  // strips the finished unit.
  const damageWithout = (isBare: (place: number) => boolean) => {
    const left = equipment.map((piece, place) => (isBare(place) ? { ...piece, substats: [] } : piece));
    const unit = unitFromDetail(storedUnit({ equipment: left }), { catalog });
    const { values } = reconstructRanked(unit, RANKED, catalog).result!;
    return rotationDamage(values, rotationSkills(facts), 'ranked')!;
  };
  const full = damageWithout(() => false);
  const { unit, pieces } = readoutOf(facts, equipment);
  // Exact equality works only while both sides divide in the same order; another formula for the
  // same gain could differ in the last bit.
  expect(unit).toBe(full / damageWithout(() => true) - 1);
  expect(pieces).toEqual(equipment.map((_, bare) => full / damageWithout((place) => place === bare) - 1));
  // A null would become 0 through Number and fail here, so this also proves that every piece was
  // valued.
  expect(Math.min(...pieces.map(Number))).toBeGreaterThan(0);
});

// Rows follow the order of the checks. The last one counts as a skill, yet a factor on spd alone
// gives no damage to compare.
test.each<[SkillDamageFact[], GearLine[], string, string, number]>([
  [[], valued, RANKED, 'no-skill-facts', 0],
  [[{ ...special, slot: 'astand' }], valued, RANKED, 'no-damaging-skill', 0],
  [[{ ...special, factor: { atk: 0, hp: 0, def: 0, spd: 0 } }], valued, RANKED, 'no-damaging-skill', 0],
  [[special], [], RANKED, 'no-equipment', 1],
  [[special], plainGear(), RANKED, 'no-substat-lines', 1],
  [[special], valued, 'NBT_PVP_FRIEND', 'sheet-held', 1],
  [[{ ...special, factor: { atk: 0, hp: 0, def: 0, spd: 900 } }], valued, RANKED, 'no-damage', 1],
])('without something to compare it says why (%#): %4$s', (facts, equipment, mode, code, skills) => {
  const readout = readoutOf(facts, equipment, mode);
  expect(readout).toMatchObject({
    unit: null,
    unavailableCode: code,
    skills,
    pieces: equipment.map(() => null),
  });
  expect(readout.hold).toBe(code === 'sheet-held' ? 'This is not a ranked match.' : null);
  if (readout.hold) expect(readout.unavailable).toContain(`(${readout.hold})`);
});

test('basic skills share the turns that the others leave', () => {
  const skill = (type: RotationSkill['type'], cooltime = 0): RotationSkill => ({
    type,
    cooltime,
    factor: special.factor,
    dmgBonusByIndex: [],
    level: null,
  });
  // A skill with cooltime 3 takes one turn in 4, one with 5 takes one in 6, and the basic gets the
  // remaining 7/12.
  expect(rotationWeights([skill('basic'), skill('special', 3), skill('ultimate', 5)])).toEqual([
    1 - (1 / 4 + 1 / 6),
    1 / 4,
    1 / 6,
  ]);
  // Without a cooltime the special takes every turn, which leaves the basic 0.
  expect(rotationWeights([skill('basic'), skill('special')])).toEqual([0, 1]);
  expect(rotationWeights([skill('basic'), skill('basic')])).toEqual([0.5, 0.5]);
});

test('a skill counts at its level, and spread over all enemies or as a counter', () => {
  const damageOf = (changes: Partial<SkillDamageFact>) =>
    rotationDamage({ atk: 1000 }, rotationSkills([{ ...special, ...changes }]), 'ranked');
  // The list is in percent and starts at level 1, so level 2 adds 10: 832.5 * 1.1 = 915.75, and
  // the fraction is dropped.
  const dmgBonusByLevel = [0, 10, 20, 30, 40, 50, 60, 70];
  // 1000 * 0.9 * 1.85 / 2 = 832.5, before the level's bonus. A level that is unknown counts as 7.
  expect(damageOf({ dmgBonusByLevel, level: 2 })).toBe(915);
  // A level past the list takes its last entry: 832.5 * 1.7 = 1415.25.
  expect(damageOf({ dmgBonusByLevel, level: 99 })).toBe(1415);
  expect(damageOf({ dmgBonusByLevel, level: null })).toBe(1332);
  expect(damageOf({ dmgBonusByLevel: [] })).toBe(832);
  // Hitting all enemies counts a quarter: 832.5 / 4 = 208.125.
  expect(damageOf({ dmgBonusByLevel: [], target: 'enemy_all' })).toBe(208);
  // A counter counts 1.1 times, 915.75 before the fraction goes.
  expect(damageOf({ dmgBonusByLevel: [], target: 'react_enemy_target' })).toBe(915);
});
