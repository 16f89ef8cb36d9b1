/*
 * Runs the catalog view over three kinds of data: the built-in files, the built-in files with some
 * replaced by small invented ones, and no catalog at all. A replacement takes the place of a whole
 * file, so a test that passes its own units sees those units and no others. The invented rows
 * carry the rare cases, such as rows out of order or words lacking in a language, while the
 * built-in files show that real data comes through. Two views are shared by the tests, and other
 * languages are reached through `withLocale`, which answers with a view of its own.
 */
import { type CatalogData, createCatalog, type JsonObject, loadCatalogData } from '@orvane/catalog';
import { RANKED_TIER_TABLE } from '@orvane/stats';
import { expect, test } from 'vitest';
import { createCatalogView, emptyCatalogView } from './catalog-view.ts';
import { GAME_TERM_IDS } from './game-terms.ts';
import { plainText } from './rich-text.ts';

const view = createCatalogView(createCatalog('en'));
const empty = emptyCatalogView();

/** A view over the built-in files, some of them replaced. */
const viewOf = (files: Partial<Record<keyof CatalogData, JsonObject>>, locale = 'en') =>
  createCatalogView(createCatalog(locale, { data: { ...loadCatalogData(), ...files } }));

test('Champions of one name are told apart by their titles, in each language for itself', () => {
  // The title exists in English only, so the Japanese view has to fall back to it: `Red` stands
  // beside a Japanese name below.
  const champion = (en: string, ja: string, title: string | null, kind = 'champion') => ({
    kind,
    name: { en, ja },
    title: title === null ? null : { en: title },
  });
  // Units 1 to 3 share a name in English, but only 1 and 3 do in Japanese. Units 4 and 5 share
  // theirs in both, yet 5 is no champion, so `Thorn` does not count as shared. The blanks after
  // `Red` and `Sharp` show that a title is trimmed only where it joins the name.
  const units = {
    1: champion('Rose', 'ローズ', 'Red '),
    2: champion('Rose', 'バラ', 'White'),
    3: champion('Rose', 'ローズ', null),
    4: champion('Thorn', 'ソーン', 'Sharp '),
    5: champion('Thorn', 'ソーン', 'Blunt', 'npc'),
  };
  const names = (locale: string) =>
    Object.keys(units).map((id) => {
      const unit = viewOf({ units: { units } }, locale).unit(id);
      return [unit?.name, unit?.title];
    });
  // A title that moved into the name is null, so that it is not shown twice. The third `Rose` has
  // no title to add and keeps the bare name.
  expect(names('en')).toEqual([
    ['Rose (Red)', null],
    ['Rose (White)', null],
    ['Rose', null],
    ['Thorn', 'Sharp '],
    ['Thorn', 'Blunt'],
  ]);
  expect(names('ja').slice(0, 3)).toEqual([
    ['ローズ（Red）', null],
    ['バラ', 'White'],
    ['ローズ', null],
  ]);
  // Only the form is checked for the last two: full-width brackets without a blank in Chinese,
  // plain brackets after a blank in Korean.
  expect(['en', 'zh-Hant', 'ko'].map((locale) => view.withLocale(locale).unitRef(1003).name)).toEqual([
    'Clover (Spring)',
    expect.stringMatching(/^\S+（\S+）$/),
    expect.stringMatching(/^\S+ \(\S+\)$/),
  ]);
});

test("descriptions lose the game's rich-text tags and nothing else", () => {
  // Each pair is an input and its plain text. Unknown tags stay, and so does a `color` tag without
  // its equals sign; a text of nothing but tags and blanks becomes null.
  const cases: [string | null, string | null][] = [
    ['<color=#DD982C>DEF</color> < B >up</ b ><SPRITE="a b"/>!', 'DEF up!'],
    ['a<br>b<img><align=left>c<color x=1>', 'a<br>b<img><align=left>c<color x=1>'],
    [' <b> </b> ', null],
    [null, null],
  ];
  expect(cases.map(([text]) => plainText(text))).toEqual(cases.map(([, plain]) => plain));
});

test('a skill and a potential are described at the level in question', () => {
  const text = (en: string) => ({ en });
  // The levels are out of order on purpose: a lookup that trusted the order of the rows would pick
  // the wrong one for a potential.
  const levels = [1, 5, 2].map((level) => ({ level, desc: text(`<b>${level}</b>`) }));
  const custom = viewOf({
    skills: { skills: { 1: { desc: text('all'), levels: [...levels, { level: 7, desc: null }] } } },
    potentials: {
      potentials: {
        1: {
          effect: text('all'),
          levels: [{ level: 0, desc: text('none') }, ...levels, { level: 3, desc: text('<i></i>') }],
        },
      },
    },
  });
  const skill = custom.skill(1)!;
  // A skill needs a row of exactly the level asked for. Level 7 has a row without text and level 9
  // has no row, so both give the summary.
  expect([null, 5, 7, 9].map(skill.descAt)).toEqual(['all', '5', 'all', 'all']);
  expect('damage' in skill).toBe(false);
  const potential = custom.potential(1)!;
  // A potential takes the highest row reached that has text. Level 3 holds only tags, so level 2
  // answers for it, and level 9 gets the text of level 5. The row of level 0 is passed over.
  expect([null, 0, 1, 3, 9].map(potential.effectAt)).toEqual([
    { text: 'all', level: null },
    { text: 'all', level: null },
    { text: '1', level: 1 },
    { text: '2', level: 2 },
    { text: '5', level: 5 },
  ]);
  expect(view.set(1)).toMatchObject({ name: 'Speed Set', pieces: 4, desc: 'SPD +18' });
  expect([view.set(null), view.gear(7)]).toEqual([null, null]);
});

test('a tier is marked in the words of the language', () => {
  const row = (tier: string, division: number, scoreMin: number, names: object | null = null) => ({
    key: `${tier}-${division}`,
    tier,
    division,
    scoreMin,
    rotationBan: false,
    name: names,
  });
  const tiers = {
    rankedGroupId: 9,
    build: 'b1',
    groups: {
      9: {
        tiers: [
          row('silver', 7, 0),
          row('gold', 2, 500, { en: 'Gold', ja: 'ゴールド' }),
          row('grandMaster', 5, 3200, { en: 'Grand Master' }),
          row('eternium', 1, 4000, { en: 'Eternium' }),
        ],
      },
    },
  };
  // `$&` would insert the matched text if the pattern went to `String.replace` as a plain
  // replacement; here it must survive, and only the first `{0}` is filled. The Japanese `GM` has
  // no place for a number, so that label is built from the name instead.
  const strings = {
    strings: {
      SI_SILVER_NUMBER: { ja: '$&{0}{0}' },
      SI_GOLD_NUMBER: { ja: 'ゴールド{0}', en: 'G{0}' },
      SI_GRANDMASTER_NUMBER: { ja: 'GM' },
    },
  };
  const labels = (locale: string) =>
    viewOf({ tiers, strings }, locale)
      .tierMarks()
      .map((mark) => mark.label);
  expect(labels('en')).toEqual(['Silver 7', 'Gold II', 'Grand Master V', 'Eternium']);
  expect(labels('ja')).toEqual(['$&7{0}', 'ゴールドII', 'Grand Master V', 'Eternium']);
  expect(labels('ko')).toEqual(labels('en'));

  const custom = viewOf({ tiers, strings }, 'ja');
  expect(custom.tierSource).toBe('catalog tiers.json group 9 (b1)');
  // A rating below the lowest floor still gets the lowest tier, and a floor belongs to its own
  // tier. What is not a number gets none.
  expect([-5, 499, 3200, Number.NaN].map((rating) => custom.tierFor(rating)?.key)).toEqual([
    'silver-7',
    'silver-7',
    'grandMaster-5',
    undefined,
  ]);
  const [bronze, gold] = [0, 500].map((floor) =>
    RANKED_TIER_TABLE.brackets.find((bracket) => bracket.scoreMin === floor),
  );
  // The floor of 500 exists in both tables, so the catalog's words win. No catalog tier starts at
  // 7, so the altered bronze bracket keeps its built-in label.
  expect(custom.markOf(gold!)?.label).toBe('ゴールドII');
  expect(custom.markOf({ ...bronze!, scoreMin: 7 })).toMatchObject({ key: 'bronze-6', label: 'Bronze VI' });
  expect(custom.markOf(null)).toBeNull();

  const groupless = viewOf({ tiers: { ...tiers, groups: {} } });
  expect([groupless.tierMarks(), groupless.tierFor(5), groupless.tierTable]).toEqual([[], null, null]);
  expect(groupless.tierSource).toBe(RANKED_TIER_TABLE.source);
});

test('tiers that do not say whether the rotation list counts have it from platinum on', () => {
  const row = (tier: string, scoreMin: number) => ({ key: `${tier}-1`, tier, division: 1, scoreMin });
  const rows = [row('gold', 800), row('platinum', 1400), row('grandMaster', 3800)];
  const bans = (tiers: object[]) =>
    viewOf({ tiers: { rankedGroupId: 9, groups: { 9: { tiers } } } })
      .tierMarks()
      .map(({ rotationBan }) => rotationBan);
  expect(bans(rows)).toEqual([false, true, true]);
  // One row that states the flag is enough to turn the platinum rule off for the whole list: the
  // silent rows then count as false.
  expect(bans([{ ...rows[0], rotationBan: true }, ...rows.slice(1)])).toEqual([true, false, false]);
});

test('the game terms stand in the languages in use, without one filling in for another', () => {
  const { data, ui, en } = view.withLocale('ko').terms('ja');
  expect([data.NST_ATK, ui.NST_ATK, en.NST_ATK]).toEqual(['공격력', '攻撃力', 'ATK']);
  expect([GAME_TERM_IDS.length, Object.keys(en)]).toEqual([83, GAME_TERM_IDS]);
  const sparse = viewOf({ strings: { strings: { NST_ATK: { en: 'ATK', ja: '' } } } }, 'ja');
  // Japanese, the language of the data here, stays empty instead of borrowing `ATK`, while the
  // interface language `en-XA` reads the English words.
  expect(sparse.terms('en-XA')).toEqual({ data: {}, ui: { NST_ATK: 'ATK' }, en: { NST_ATK: 'ATK' } });
});

test('every fixed picture has an address', () => {
  const { art, ...info } = view.info();
  // A null address stays in the list, so a missing picture fails the match below instead of
  // dropping out unnoticed.
  const addresses = Object.values(art).flatMap((entry) =>
    typeof entry === 'object' && entry !== null ? Object.values(entry) : [entry],
  );
  // Two stars and the badge, then stats, classes, elements and squares.
  expect(addresses).toHaveLength(3 + 8 + 6 + 5 + 5);
  for (const address of addresses) expect(address).toMatch(/^orvane-asset:\/\/icons\/(ui|stats)\//);
  expect(info).toMatchObject({
    present: true,
    build: 'invented_01_2026_11_18',
    ripper: { bridgesDirty: false },
  });
  expect(info.files[0]).toEqual({ name: 'units', entries: 49, build: 'invented_01_2026_11_18' });
});

test('without a catalog there are ids, and the built-in tiers', () => {
  expect(empty.withLocale('ja')).toBe(empty);
  expect(empty.unitRef(1001)).toEqual({ templateId: 1001, name: null, portrait: null });
  // The lookups are taken off the view and called alone, so none of them may depend on `this`.
  const { unit, skill, gear, set, potential, buff, breakSkill, capabilities, statIcon } = empty;
  const lookups = [unit, skill, gear, set, potential, buff, breakSkill, capabilities];
  expect([...lookups.map((lookup) => lookup(1001)), statIcon('NST_ATK'), empty.buffHasFlag(1, 'x')]).toEqual(
    Array(10).fill(null),
  );
  expect(empty.terms('ja')).toEqual({ data: {}, ui: {}, en: {} });
  expect(empty.info()).toMatchObject({ present: false, locale: 'en', files: [], icons: null, ripper: null });
  expect(empty.info().art).toMatchObject({ sigilBadge: null, stats: { atk: null }, classes: {} });
  expect(empty.tierMarks()).toHaveLength(25);
  // The built-in table writes `grandmaster` where catalog rows write `grandMaster`, which is why
  // tiers are matched by floor and not by key.
  expect([3200, 4000].map((rating) => empty.tierFor(rating))).toMatchObject([
    { key: 'grandmaster-3', label: 'Grandmaster III', rotationBan: true },
    { key: 'eternium-1', label: 'Eternium' },
  ]);
});
