// Checks the committed data files as the application reads them: what one file names must exist in the others.
import { existsSync, readFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { LOCALES } from '@orvane/shared';
import { describe, expect, it } from 'vitest';
import { slotOfEquipId } from '../../packages/stats/src/builds/gear-keys.ts';
import { BUFF } from '../../src/main/fixture/fight-state.ts';
import { FIXTURE_GEAR_SLOTS, FIXTURE_SETS, FIXTURE_UNITS } from '../../src/main/fixture/tables.ts';
import { buildGearId } from '../../src/main/fixture/unit-builds.ts';

/**
 * Loads the JSON files of three packages once, while the module is evaluated, and holds their
 * tables against each other, against the tables of the sample fight and against the icon files on
 * disk. The tests share these constants and change none of them, so they do not depend on their
 * order. The first two look for absent texts and for keys that lead nowhere. The later ones
 * compare the copies of the same facts in catalog, stats and protocol, and pin exact values. Most
 * key checks go through `missing`, where an empty list means success.
 */
const root = resolve(import.meta.dirname, '../..');

// The files are read as plain JSON, so that no type of the generator can hide a mistake of its output.
// biome-ignore lint/suspicious/noExplicitAny: see above
type Json = any;

/**
 * Paths start from the repository root, found from this file's own folder, so the working
 * directory does not matter. An absent or malformed file throws while the module loads, before any
 * test is registered.
 */
const read = (path: string): Json => JSON.parse(readFileSync(join(root, path), 'utf8'));
const catalog = (name: string): Json => read(`packages/catalog/data/${name}.json`);

const { units } = catalog('units');
const { skills } = catalog('skills');
const { items, names: gearNames } = catalog('equipment');
const { sets } = catalog('sets');
const { potentials } = catalog('potentials');
const { buffs } = catalog('buffs');
const { breakSkills } = catalog('breakSkills');
const capabilities = catalog('capabilities');
const tiers = catalog('tiers');
const raids = catalog('raids');
const { strings } = catalog('strings');
const stats = read('packages/stats/data/catalog.json');
const lookups = read('packages/engine/assets/protocol/lookups/units.json');
const equipSets = read('packages/engine/assets/protocol/equip-sets.json');
const icons = read('packages/catalog/icons/manifest.json');

/**
 * Integer-like keys are listed in ascending order whatever their order in the file, so this list
 * is sorted as long as the keys of `units` are its ids.
 */
const champions = Object.values<Json>(units).filter(({ kind }) => kind === 'champion');
/**
 * Returns the absent keys themselves, so that a failed `toEqual([])` prints them. `String` lets
 * numeric ids match JSON's text keys, and turns an undefined key into "undefined", which then
 * counts as missing. `Object.hasOwn` ignores inherited names and also works on the prototype-less
 * result of `Object.groupBy`.
 */
const missing = (keys: readonly unknown[], table: Json) =>
  keys.filter((key) => !Object.hasOwn(table, String(key)));

describe('the data files', () => {
  it('have every text in all eight languages', () => {
    const gaps: string[] = [];
    let texts = 0;
    // An object with an `en` member counts as one text and is not entered. Other objects and lists
    // are walked member by member, and plain values end the walk. The path grows on the way: a gap
    // in a unit's name is reported as `/units/10101/name: ` and the locale.
    const walk = (value: Json, path: string): void => {
      if (typeof value !== 'object' || value === null) return;
      if ('en' in value) {
        texts += 1;
        // Absent, empty and blank texts all count as gaps, one for each locale.
        for (const locale of LOCALES) if (!value[locale]?.trim()) gaps.push(`${path}: ${locale}`);
      } else for (const [key, inner] of Object.entries(value)) walk(inner, `${path}/${key}`);
    };
    const tables = {
      units,
      skills,
      gearNames,
      sets,
      potentials,
      buffs,
      breakSkills,
      capabilities,
      tiers,
      strings,
      equipSets,
    };
    walk(tables, '');
    expect(gaps).toEqual([]);
    // A walk that found no texts would leave no gaps either, so the count keeps the check above
    // from passing on empty tables.
    expect(texts).toBeGreaterThan(1000);
  });

  it('name only units, skills, sets, buffs and needs that exist', () => {
    const all = (table: Json): Json[] => Object.values(table);
    const abilities = all(capabilities.units).flat();
    const needs = Object.fromEntries(capabilities.needs.map((need: Json) => [need.key, need]));
    // Abilities name a status by its `strId`, whereas `buffs` has other keys, so the table is
    // indexed again.
    const statuses = Object.fromEntries(all(buffs).map((buff) => [buff.strId, buff]));
    // Each row says that all its keys must exist in its table. A field that may be left out needs
    // `?? []`, which makes `flatMap` add nothing; without it, undefined would enter the list and
    // fail as a missing key.
    const named: [what: string, keys: readonly unknown[], table: Json][] = [
      ['skills of units', all(units).flatMap((unit) => unit.skills), skills],
      ['units of skills', all(skills).flatMap((skill) => skill.unitIds), units],
      ['sets of gear', all(items).map((item) => item.setId), sets],
      ['names of gear', all(items).map((item) => item.nameKey), gearNames],
      ['units of Break Skills', all(breakSkills).map((skill) => skill.unitId), units],
      ['owners of potentials', all(potentials).flatMap((potential) => potential.unitId ?? []), units],
      [
        'bosses',
        all(raids.raidGroups).flatMap(({ steps }) => steps.map((step: Json) => step.bossTemplateId)),
        units,
      ],
      ['seasons of raids', all(raids.raidGroups).map((group) => group.season), raids.seasons],
      ['units with abilities', Object.keys(capabilities.units), units],
      ['needs that abilities meet', abilities.map((ability) => ability.need), needs],
      // Some Champion must meet each need, or no team could ever be told that it has it covered.
      ['abilities that meet needs', Object.keys(needs), Object.groupBy(abilities, ({ need }) => need)],
      ['statuses of abilities', abilities.flatMap((ability) => ability.via ?? []), capabilities.statuses],
      ['statuses', [...Object.keys(capabilities.statuses), ...capabilities.unmapped], statuses],
    ];
    for (const [what, keys, table] of named) expect(missing(keys, table), what).toEqual([]);
    // The rows above start from the needs that are present, so a need that vanished along with its
    // abilities would go unnoticed without this count.
    expect(capabilities.needs).toHaveLength(35);
  });

  it('agree on units, gear and potentials across catalog, stats and protocol', () => {
    // `toEqual` on lists also compares order. Both sides list integer keys in ascending order, so
    // a difference here means a unit too many or too few.
    expect(Object.keys(stats.characters)).toEqual(champions.map(({ id }) => `${id}`));
    expect(Object.keys(lookups.units)).toEqual(Object.keys(units));
    for (const { id, class: unitClass, element } of champions) {
      expect(stats.characters[id]).toMatchObject({ class: unitClass, element });
      // The protocol table holds the same two facts under other names: the class as `role` and the
      // element as `adjust_type`.
      expect(lookups.units[id]).toMatchObject({ role: unitClass, adjust_type: element });
    }

    // Stats and protocol keep only a map from item id to set id, so the catalog's items are
    // reduced to that shape first.
    const setOfItem = Object.fromEntries(Object.values<Json>(items).map(({ id, setId }) => [id, setId]));
    expect(stats.equipment.items).toEqual(setOfItem);
    expect(equipSets.items).toEqual(setOfItem);
    for (const { id, needParts, stats: bonus } of Object.values<Json>(sets)) {
      expect(stats.equipment.sets[id]).toEqual({ needParts, stats: bonus });
      expect(equipSets.sets[id].needParts).toBe(needParts);
    }
    for (const { id, slot, tier, grade } of Object.values<Json>(items)) {
      const info = equipSets.itemInfo[id];
      expect(info).toMatchObject({ tier, grade });
      expect(equipSets.models[info.model].name.en).toBeTruthy();
      // The last part of the model's name is its slot: a name that ends in `_WEAPON` gives
      // `weapon`.
      expect(info.model.split('_').at(-1).toLowerCase()).toBe(slot);
      // The builds report reads the slot from the id. Older ids, of six digits, do not tell it.
      if (id > 100_000_000) expect(slotOfEquipId(id)).toBe(slot);
    }

    expect(Object.keys(stats.potentials)).toEqual(Object.keys(potentials));
    for (const { id, levels } of Object.values<Json>(potentials)) {
      // The catalog keeps the levels as a list, while stats keys them by level number.
      for (const { level, stats: gains } of levels) expect(stats.potentials[id][level].stats).toEqual(gains);
    }
  });

  it('hold what the sample data plays with', () => {
    for (const { templateId: id, name, role } of FIXTURE_UNITS) {
      expect(units[id]).toMatchObject({ kind: 'champion', class: role.toLowerCase() });
      expect(units[id].skills.map((skill: number) => skills[skill].slot)).toEqual([
        'basic',
        'special',
        'hyper',
        'astand',
      ]);
      expect(lookups.units[id].display_name).toBe(name);
      // A Champion that can Bloom shows no sheet, and one without four star levels none at three stars.
      expect(stats.characters[id].bloom).toBeUndefined();
      expect(stats.characters[id].passiveStatsByStar).toHaveLength(4);
    }
    for (const { setId, name, pieces, items: pairs } of FIXTURE_SETS) {
      expect(sets[setId]).toMatchObject({ needParts: pieces, name: { en: name } });
      for (const [place, pair] of pairs.entries()) {
        // The position of a pair in the fixture set is also the index of its slot.
        const slot = FIXTURE_GEAR_SLOTS[place]!;
        const [templateId] = pair;
        // Besides both items of the pair, the id that `buildGearId` derives from the first one
        // must exist, with the same set and slot.
        for (const item of [...pair, buildGearId({ slot, templateId, setId })]) {
          expect(items[item], `item ${item}`).toMatchObject({ setId, slot: slot.toLowerCase() });
        }
      }
    }
    for (let id = 20001; id <= 20008; id += 1) {
      expect(Object.values<Json>(stats.potentials[id])).toHaveLength(5);
      expect(Object.values<Json>(stats.potentials[id]).flatMap((level) => level.unsupportedTypes)).toEqual(
        [],
      );
    }
    expect(missing(Object.values(BUFF), buffs)).toEqual([]);
    const orbitals = Object.values<Json>(breakSkills).map(({ id, unitId }) => [id, unitId]);
    // The unit cannot be computed from the skill id: 103 belongs to 10104 and 104 to 10103.
    expect(orbitals).toEqual([
      [101, 10101],
      [102, 10102],
      [103, 10104],
      [104, 10103],
      [105, 10105],
    ]);
    // The bosses of the sample attempts, and one boss's minion.
    expect(missing([110011, 110081, 110031, 105011], units)).toEqual([]);
    expect(Object.keys(raids.raidGroups)).toEqual(['10543', '10544', '10545']);
  });

  it('carry one example of each state that the screens tell apart', () => {
    const namesakes = champions.filter(({ name }) => name.en === 'Clover');
    // The two share an English name, so only the title tells them apart.
    expect(namesakes.map(({ title }) => title.en)).toEqual(['Spring', 'Summer']);

    const damageOf = ({ skills: ids }: Json) => ids.map((id: number) => skills[id].damage);
    // JSON cannot hold undefined, so this means that the `damage` field is absent from every skill
    // of the unit. The next check wants an explicit null instead, and exactly one Champion must be
    // in each state.
    expect(
      champions.filter((unit) => damageOf(unit).every((damage: Json) => damage === undefined)),
    ).toHaveLength(1);
    expect(champions.filter((unit) => damageOf(unit).every((damage: Json) => damage === null))).toHaveLength(
      1,
    );

    expect(Object.values<Json>(stats.characters).filter(({ bloom }) => bloom)).toHaveLength(8);
    const levels = Object.values<Json>(stats.potentials).flatMap((potential) =>
      Object.values<Json>(potential),
    );
    expect(levels.some(({ combatEffects }) => combatEffects)).toBe(true);
    // Potentials 20001 to 20008 are checked above to have no unsupported types, so this single
    // level belongs to another potential.
    expect(levels.filter(({ unsupportedTypes }) => unsupportedTypes.length > 0)).toHaveLength(1);

    const flags = Object.values<Json>(buffs).flatMap((buff) => buff.flags);
    // Each of these flags must occur on at least one buff. Inside this test the name `read` hides
    // the file reader.
    const read = ['barrier', 'damageBreak', 'forceHit', 'forceCritical', 'forceNonCritical', 'forceEvade'];
    expect(read.filter((flag) => !flags.includes(flag))).toEqual([]);
  });

  it('list the ranked ladder from its lowest floor up', () => {
    const rows = tiers.groups[tiers.rankedGroupId].tiers;
    expect(rows.map(({ scoreMin }: Json) => scoreMin)).toEqual([
      0, 25, 50, 75, 100, 150, 200, 300, 400, 500, 650, 800, 1000, 1200, 1400, 1600, 1900, 2200, 2400, 2700,
      3000, 3200, 3500, 3800, 4000,
    ]);
    // `find` stops at the first match and the rows ascend, so this is the lowest tier with the
    // flag. Higher tiers may carry it too.
    expect(rows.find(({ rotationBan }: Json) => rotationBan).key).toBe('platinum-3');
    for (const tier of ['BRONZE', 'SILVER', 'GOLD', 'PLATINUM', 'DIAMOND', 'MASTER', 'GRANDMASTER']) {
      // Every language must keep the `{0}` placeholder, or that text has no place for its value.
      for (const text of Object.values(strings[`SI_${tier}_NUMBER`])) expect(text).toContain('{0}');
    }
  });
});

describe('the icons', () => {
  it('have a file for everything that can be shown', () => {
    const iconsOf = (table: Json) => Object.values<Json>(table).map(({ icon }) => icon);
    // Names have the form `kind/key`, with the kinds of drawings.ts. Repeats are harmless:
    // Champions of one class all ask for the same `ui/class-` entry. A record without an icon asks
    // for `undefined` and so shows up as missing.
    const wanted = [
      ...iconsOf(units).flatMap((icon) => [`unit-small/${icon}`, `unit-medium/${icon}`]),
      ...Object.keys(units).map((id) => `unit-portrait/${id}`),
      ...iconsOf(skills).map((icon) => `skill/${icon}`),
      ...iconsOf(items).map((icon) => `equipment/${icon}`),
      ...iconsOf(sets).map((icon) => `set/${icon}`),
      ...iconsOf(buffs).map((icon) => `buff/${icon}`),
      ...iconsOf(breakSkills).map((icon) => `break-skill/${icon}`),
      ...Object.keys(potentials).map((id) => `potential/${id}`),
      ...Object.keys(strings).flatMap((id) => (id.startsWith('NST_') ? [`stat/${id}`] : [])),
      ...['red', 'blue', 'normal', 'yellow'].map((name) => `potential-bg/${name}`),
      ...champions.flatMap((unit) => [
        `ui/class-${unit.class}`,
        `ui/element-${unit.element}`,
        `ui/square-${unit.element}`,
      ]),
      ...['limit-break-star-on', 'limit-break-star-off', 'stellar-sigil-badge'].map((name) => `ui/${name}`),
    ];
    expect(missing(wanted, icons.entries)).toEqual([]);
    // The reverse direction: the manifest may hold nothing that is not wanted. The list becomes an
    // object because `missing` looks keys up in a table.
    expect(
      missing(Object.keys(icons.entries), Object.fromEntries(wanted.map((name) => [name, true]))),
    ).toEqual([]);
    for (const { file } of Object.values<Json>(icons.entries)) {
      // The paths that a data pack may carry.
      expect(file).toMatch(/^([a-z0-9-]+\/){1,2}[A-Za-z0-9._-]+\.webp$/);
      expect(existsSync(join(root, 'packages/catalog/icons', file)), file).toBe(true);
    }
    // The total is the one the manifest states, not a sum taken here, and a total equal to the
    // budget already fails.
    expect(icons.totalBytes).toBeLessThan(icons.budgetBytes);
  });
});
