// Compares the whole numbers of sheets and hits with those that Python's fractions give for the same builds.

import { spawnSync } from 'node:child_process';
import { canonicalText, sha256Hex } from '@orvane/base';
import type { StoredUnitDetail } from '@orvane/store/types';
import { expect, test } from 'vitest';
import { Rng } from '../../../src/main/fixture/rng.ts';
import { needs } from '../../../test/this-computer.ts';
import { computeDamage, type DamageInput } from './damage.ts';
import { reconstructRanked } from './ranked-sheet.ts';
import { unitFromDetail } from './sheet-unit.ts';
import { gear, statLine, storedUnit, testCatalog, vector } from './test-units.ts';

/**
 * A second implementation of the same rules, kept in exact arithmetic: parse_float reads decimals
 * as fractions, rates are raw values over 10000, and only floor rounds. A product that is exactly
 * whole therefore cannot land just below itself, as a binary float may. For a striker with 1001
 * strength, floor(1001 × 1.1) gives 1101, which is added to 199 times the stat per level before
 * the sum is divided by 10. A change to the formulas in TypeScript has to be made here too, or the
 * comparison fails.
 */
const PROGRAM = `
import hashlib, json, sys
from fractions import Fraction as F
from math import floor

data = json.load(sys.stdin, parse_float=F)
catalog = data['catalog']
MARKS = {0: 'hp', 1: 'spd', 2: 'atk', 3: 'def', 12: 'hp_rate', 14: 'atk_rate', 15: 'def_rate'}
JOURNEY = {'striker': (F('1.1'), 6, F('0.45')), 'defender': (F('0.8'), F('6.6'), F('0.55'))}

def sheet(unit):
    character = catalog['characters'][str(unit['templateId'])]
    gains, resonance, favor = {}, {}, {}
    def gain(table, key, value): table[key] = table.get(key, 0) + value
    worn = {}
    for piece in unit['equipment']:
        gain(worn, str(catalog['equipment']['items'][str(piece['templateId'])]), 1)
        for line in [piece['mainStat']] + piece['substats']:
            key = MARKS.get(line['statId'])
            if key: gain(gains, key, F(line['valueRaw'], 10000 if key.endswith('rate') else 1))
    for set_id, pieces in worn.items():
        bonus = catalog['equipment']['sets'][set_id]
        for line in bonus['stats']: gain(gains, line['stat'], line['value'] * (pieces // bonus['needParts']))
    for potential in unit['potentials']:
        entry = catalog['potentials'][str(potential['potentialId'])][str(potential['level'])]
        for key, value in entry['stats'].items(): gain(gains, key, value)
    for key, channel in (('atk_rate', 14), ('hp_rate', 12), ('def_rate', 15)):
        gain(gains, key, F(unit['statVector'][channel], 10000))
    for star in character['passiveStatsByStar'][unit['limitBreak']]: gain(gains, star['type'], F(star['value'], 10000))
    for step in character['resonances']:
        for stat in step['stats']: gain(resonance, stat['type'], stat['value'])
    for entry in catalog['favorStatsPerLevel']:
        if entry['level'] <= unit['favor']:
            for stat in entry['stats']: gain(favor, stat['type'], stat['value'])
    points = [unit['journey'][key] for key in ('strength', 'vitality', 'endurance')]
    values = []
    for key, share, reached in zip(('atk', 'hp', 'def'), JOURNEY[character['class']], points):
        primary = 1 + F(unit['sigil'], 50) + gains.get(key + '_rate', 0)
        growth = 199 * character['statPerLevel'][key] + floor(reached * share)
        core = (character['stats'][key] + F(growth, 10)) * primary * (1 + resonance.get(key + '_rate', 0))
        values.append(floor(core + (resonance.get(key, 0) * primary + favor.get(key, 0) + gains.get(key, 0)) / 10))
    return values + [floor(character['stats']['spd'] + resonance.get('spd', 0) + gains.get('spd', 0))]

def hit(h):
    factor = h['damageFactor']
    stat = sum(F(h[key] * factor[key], 10000) * h[key + 'Mult'] for key in ('atk', 'hp', 'def'))
    speed = 1 + F(factor['spd'], 10000) * h['spd'] * h['spdMult'] / 100
    guard = h['targetDef'] * h['targetDefMult']
    kept = (1 - guard / (guard + h['defConst']) * (1 - h['defPen'])) * (1 - h['targetDamageShare'])
    up = h['skillLevelDmgBonus'] + h['extraDamageUp'] + h['boost'] + (F('0.1') if h['isCounter'] else 0)
    down = h['extraDamageDown'] - (F('0.15') if h['targetBroken'] else 0)
    normal = 1 + up - min(F('0.5'), down)
    modifiers = (normal, normal + min(3, h['critDamage']), 1 + up - min(F('0.5'), down + F('0.5')))
    damage = [stat * speed * F('1.85') / h['hitCount'] * kept * modifier for modifier in modifiers]
    return [[max(1 if stat else 0, floor(d * roll)) for roll in (1, F('0.95'), F('1.0499'))] for d in damage]

texts = [json.dumps(row, sort_keys=True, separators=(',', ':'), ensure_ascii=False) for row in data['gear']]
json.dump({
    'sheets': [sheet(unit) for unit in data['units']],
    'hits': [hit(h) for h in data['hits']],
    'gear': [[text, hashlib.sha256(text.encode()).hexdigest()] for text in texts],
}, sys.stdout)
`;

/**
 * The seed is fixed, so each run draws the same builds and hits and a failure can be repeated.
 * Units and then hits come from this one stream: an added or moved draw changes what is drawn
 * after it.
 */
const random = new Rng(20_261_022);

/**
 * Stats 4 to 7 have no entry in MARKS, so the program skips them. They are drawn to show that they
 * leave the four compared values alone.
 */
const GEAR_STATS = [0, 1, 2, 3, 4, 5, 6, 7, 12, 14, 15];
const randomLine = () => {
  const statId = random.pick(GEAR_STATS);
  // Ids above 3 get up to 4000, which for the rates 12, 14 and 15 means 0.4 after the division by
  // 10000. Ids 0 to 3 are plain amounts of up to 900.
  return statLine(statId, random.int(0, statId > 3 ? 4000 : 900));
};

function randomUnit(): StoredUnitDetail {
  const templateId = random.int(1001, 1002);
  const piece = (slot: string, templates: [number, number][]) => {
    const [template, setId] = random.pick(templates);
    const lines = Array.from({ length: random.int(0, 4) }, randomLine);
    return { ...gear(slot, template, setId, ...lines), mainStat: randomLine() };
  };
  // The program uses limitBreak as an index into passiveStatsByStar, so its upper bound depends on
  // the template; a higher one could run past the list. Necklace and ring are given set 5, so a
  // unit wears two to six pieces of that set and none to four of set 1, which varies how often the
  // set bonus is granted.
  return storedUnit({
    templateId,
    limitBreak: random.int(0, templateId === 1001 ? 3 : 1),
    sigil: random.int(0, 7),
    favor: random.int(1, 60),
    journey: {
      strength: random.int(0, 1500),
      vitality: random.int(0, 1500),
      endurance: random.int(0, 1500),
      focus: random.int(0, 1500),
      protection: random.int(0, 1500),
    },
    equipment: [
      piece('Weapon', [
        [11, 1],
        [21, 5],
      ]),
      piece('Gloves', [
        [12, 1],
        [22, 5],
      ]),
      piece('Armor', [
        [13, 1],
        [23, 5],
      ]),
      piece('Shoes', [
        [14, 1],
        [24, 5],
      ]),
      piece('Necklace', [[15, 5]]),
      piece('Ring', [[16, 5]]),
    ],
    potentials: [
      { potentialId: 20001, level: random.int(1, 5) },
      { potentialId: 20002, level: 1 },
    ],
    statVector: vector({
      0: random.int(0, 9000),
      12: random.int(0, 3000),
      14: random.int(0, 3000),
      15: random.int(0, 3000),
    }),
  });
}

/** The Python program leaves out elements, chain hits, and the caps and reductions of critical hits: so does this. */
function randomHit() {
  // Gives at most four decimals, which JSON carries as written and Python reads exactly: 1234
  // becomes 0.1234.
  const part = (highest: number) => random.int(0, highest) / 10_000;
  // Some ranges reach past the limits in the formula: critDamage goes to 3.5 where the cap is 3,
  // and extraDamageDown to 0.7 where at most 0.5 counts. The factors are multiplied by 0 or 1, so
  // some hits scale with no stat at all; those must give 0, while the others give at least 1.
  return {
    atk: random.int(300, 2000),
    hp: random.int(2000, 9000),
    def: random.int(100, 900),
    spd: random.int(80, 200),
    atkMult: 1 + part(5000),
    hpMult: 1 - part(5000),
    defMult: 1 + part(5000),
    spdMult: 1 + part(5000),
    critRate: part(10_000),
    critDamage: part(35_000),
    damageFactor: {
      atk: random.int(0, 1) * random.int(1, 20_000),
      hp: random.int(0, 1) * random.int(1, 900),
      def: random.int(0, 1) * random.int(1, 9000),
      spd: random.int(0, 1) * random.int(1, 5000),
    },
    hitCount: random.int(1, 5),
    skillLevelDmgBonus: part(3000),
    isCounter: random.chance(0.5),
    extraDamageUp: part(9000),
    extraDamageDown: part(7000),
    boost: part(500),
    targetDef: random.int(0, 2000),
    targetDefMult: 1 + part(9000),
    defConst: random.chance(0.5) ? 300 : 3000,
    defPen: part(10_000),
    targetDamageShare: part(6000),
    targetBroken: random.chance(0.5),
  } satisfies DamageInput;
}

test('every whole number of 400 random builds and hits agrees, and so does every digest', () => {
  const catalog = testCatalog();
  const units = Array.from({ length: 400 }, randomUnit);
  const hits = Array.from({ length: 400 }, randomHit);
  // The name holds characters that JSON writers may escape differently: a letter outside ASCII, a
  // slash, a quote and the line separator U+2028. Both sides have to write them alike for the
  // digests to agree.
  const pieces = units.map(({ equipment, potentials }) => ({ equipment, potentials, name: 'é/"\u2028' }));
  needs('python3');
  // By default, spawnSync ends the child once its output passes 1 MiB; this allows 64 MiB.
  const { stdout, stderr } = spawnSync('python3', ['-c', PROGRAM], {
    input: JSON.stringify({ catalog, units, hits, gear: pieces }),
    encoding: 'utf8',
    maxBuffer: 2 ** 26,
  });
  // Comes before stdout is parsed, so an error in Python fails the test with its traceback and not
  // as broken JSON.
  expect(stderr).toBe('');
  const sheets = units.map((unit) => {
    const { result } = reconstructRanked(unitFromDetail(unit, { catalog }), 'NBT_PVP_RANK_SINGLE', catalog);
    // A missing result gives undefined values, which fail the comparison below instead of throwing
    // here.
    return [result?.values.atk, result?.values.hp, result?.values.def, result?.values.spd];
  });
  const bands = hits.map((hit) => {
    const { nonCrit, crit, evaded } = computeDamage(hit);
    // The order follows the rolls 1, 0.95 and 1.0499 in the program, each floored on its own:
    // damage of 100.5 gives 100, 95 and 105.
    return [nonCrit, crit, evaded].map(({ mid, min, max }) => [mid, min, max]);
  });
  // The text is kept beside its digest, so that a mismatch shows where the two sides differ.
  const texts = pieces.map((piece) => canonicalText(piece, String)).map((text) => [text, sha256Hex(text)]);
  const expected = JSON.parse(stdout);
  expect(sheets).toEqual(expected.sheets);
  expect(bands).toEqual(expected.hits);
  expect(texts).toEqual(expected.gear);
});
