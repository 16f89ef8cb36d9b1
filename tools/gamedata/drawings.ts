// Draws the game's pictures as SVG from the tables in world.ts, with colours for the elements.
import { catalogFiles } from './catalog.ts';
import { capitals, type Glyph, glyphs } from './glyphs.ts';
import { assetKey } from './lookups.ts';
import { potentials } from './stats.ts';
import { terms } from './terms.ts';
import {
  breakSkills,
  buffs,
  type Champion,
  champions,
  type Element,
  type GearSlot,
  gearSets,
  otherUnits,
  type Potential,
  type SheetStat,
  type UnitClass,
} from './world.ts';

/** The kinds of icons, each with its folder and its size in pixels. */
export const kinds = {
  'unit-small': { dir: 'units/small', size: 64 },
  'unit-medium': { dir: 'units/medium', size: 128 },
  'unit-portrait': { dir: 'units/portrait', size: 256 },
  skill: { dir: 'skills', size: 64 },
  equipment: { dir: 'equipment', size: 64 },
  set: { dir: 'sets', size: 64 },
  stat: { dir: 'stats', size: 64 },
  buff: { dir: 'buffs', size: 64 },
  ui: { dir: 'ui', size: 64 },
  'potential-bg': { dir: 'potentials/bg', size: 64 },
  potential: { dir: 'potentials', size: 64 },
  'break-skill': { dir: 'break-skills', size: 64 },
} as const;

type Kind = keyof typeof kinds;
/**
 * `kind` selects folder and size in `kinds`, and `key` names the picture within its kind. Two
 * drawings may share a key as long as their kinds differ, as the small and medium unit pictures
 * do.
 */
export type Drawing = { readonly kind: Kind; readonly key: string; readonly svg: string };

/**
 * Built once, when the module loads. Units, skills and gear names are read from here, so those
 * pictures follow the names that the data files use.
 */
const catalog = catalogFiles();

// Colours, light to dark

type Shades = readonly [light: string, middle: string, dark: string];

/**
 * The order within each triple matters, because the shades are taken apart by position. They must
 * be written with six hex digits: `flower` and `thorns` append two more for opacity, as in
 * `${dark}cc`.
 */
const elementShades: Readonly<Record<Element, Shades>> = {
  sun: ['#ffe08a', '#f2933a', '#a5331b'],
  moon: ['#c6d0ff', '#6f7fe0', '#2e2a75'],
  star: ['#b9f7ee', '#2fb5c4', '#0d4a70'],
  order: ['#f4efe2', '#b9a36f', '#59502f'],
  chaos: ['#ffc2ea', '#c24ba3', '#4d1658'],
};

const positive: Shades = ['#c9f5d0', '#3da66b', '#155239'];
const negative: Shades = ['#ffc9c2', '#d1524f', '#6b1a2b'];
const neutral: Shades = ['#dfe6ef', '#72839b', '#2b3648'];

// Shapes

const gradient = ([light, middle, dark]: Shades): string =>
  `<defs><radialGradient id="g" cx=".35" cy=".25" r="1"><stop offset="0" stop-color="${light}"/>` +
  `<stop offset=".45" stop-color="${middle}"/><stop offset="1" stop-color="${dark}"/></radialGradient></defs>`;

/**
 * Only a `viewBox` is set and no width or height, so one drawing can be rendered at any of the
 * sizes in `kinds`.
 */
const svg = (size: number, body: string): string =>
  `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${size} ${size}">${body}</svg>`;

/**
 * The transform scales the stroke as well: a width of 2 at scale 1.7 comes out 3.4 wide.
 */
const lines = (path: string, colour: string, width: number, transform: string): string =>
  `<path d="${path}" transform="${transform}" fill="none" stroke="${colour}" stroke-width="${width}" ` +
  'stroke-linecap="round" stroke-linejoin="round"/>';

/** A line drawing with a soft shadow below it, in a field of 64 by 64. */
const glyph = (name: Glyph, scale = 1.7, x = 32, y = 32): string => {
  // Puts the point (12, 12) of the line drawing at (x, y). With the defaults the offset is 32 - 12
  // * 1.7 = 11.6, so a drawing 24 units wide reaches from 11.6 to 52.4. `down` is added outside
  // the scaling and is therefore measured in units of the picture.
  const at = (down: number) => `translate(${x - 12 * scale} ${y - 12 * scale + down}) scale(${scale})`;
  // SVG paints in document order, so the shadow has to come before the white lines. It is slightly
  // wider, so its edge shows around them.
  return lines(glyphs[name], '#0006', 2.2, at(1.5)) + lines(glyphs[name], '#fff', 2, at(0));
};

/**
 * The frames are filled from the gradient with the id `g`, which `gradient` defines. They need
 * `framed`, which puts that definition into the same picture.
 */
const tile = '<rect x="2" y="2" width="60" height="60" rx="13" fill="url(#g)"/>';
const disc = '<circle cx="32" cy="32" r="30" fill="url(#g)"/>';
const hexagon = '<path d="M32 2L58 17V47L32 62L6 47V17Z" fill="url(#g)" stroke-linejoin="round"/>';
const octagon = '<path d="M20 2H44L62 20V44L44 62H20L2 44V20Z" fill="url(#g)"/>';

const framed = (shades: Shades, frame: string, ...parts: readonly string[]): string =>
  svg(64, gradient(shades) + frame + parts.join(''));

const letters = (text: string, scale: number, x: number, y: number): string => {
  // Each letter advances by 14 units, of which 4 are the gap, and the gap after the last letter is
  // taken off so that the text is centred on `x`. Two letters at scale 2.7 around 128 are 24 * 2.7
  // = 64.8 wide and start at 95.6. `y` is not centred; it goes to the letters' origin as it is.
  const start = x - ((text.length * 14 - 4) * scale) / 2;
  return [...text]
    .map((letter, place) => {
      const at = (down: number) => `translate(${start + 14 * scale * place} ${y + down}) scale(${scale})`;
      // Each character must have an entry in `capitals`. The `!` only satisfies the compiler and
      // checks nothing at run time.
      const path = capitals[letter]!;
      return lines(path, '#0007', 3, at(0.8 * scale)) + lines(path, '#fff', 2.2, at(0));
    })
    .join('');
};

// Units: each Champion is a flower of its own, bosses are thorns, and the Break Skill units are rings

const petals = (count: number, length: number, width: number, turn: number, fill: string): string => {
  // One petal stands with its base at the origin and its tip straight up at `-length`. The right
  // and left curves mirror each other. `width` places the control points, so the visible petal is
  // narrower than twice that value.
  const path = `M0 0C${width} ${-0.35 * length} ${0.8 * width} ${-0.9 * length} 0 ${-length}C${-0.8 * width} ${-0.9 * length} ${-width} ${-0.35 * length} 0 0Z`;
  // The rightmost transform applies first: a petal turns about its base, then moves to (128, 112).
  // Five petals stand 72 degrees apart, the first of them at `turn`.
  return Array.from(
    { length: count },
    (_, place) =>
      `<path d="${path}" transform="translate(128 112) rotate(${turn + (360 / count) * place})" fill="${fill}" stroke="#0003" stroke-width="2"/>`,
  ).join('');
};

/**
 * The circles share the centre (128, 112) with the petals and rings. It lies above the middle of
 * the 256 square, away from the initials in the lower part.
 */
const backdrop = (shades: Shades): string =>
  `${gradient(shades)}<rect width="256" height="256" fill="url(#g)"/>` +
  '<g fill="none" stroke="#fff" stroke-opacity=".13" stroke-width="3"><circle cx="128" cy="112" r="100"/><circle cx="128" cy="112" r="124"/></g>';

/**
 * The shape follows from the id alone, so every run draws the same flower. An id of 12 gives 5
 * petals with length 88 and width 38. The remainders by 4, 5 and 3 repeat together after 60, so
 * ids that differ by a multiple of 60 share a shape.
 */
const flower = (id: number, [light, , dark]: Shades): string => {
  const count = 5 + (id % 4);
  const length = 78 + 5 * (id % 5);
  // Dividing by the count makes petals narrower as they grow in number, which keeps the flower
  // about equally full.
  const width = 190 / count + 3 * (id % 3);
  // Painted from back to front. Half a step of rotation, `180 / count`, lets the dark petals at
  // the back show between the light ones.
  return (
    petals(count, length, width, 180 / count, `${dark}cc`) +
    petals(count, 0.86 * length, width, 0, light) +
    petals(count, 0.45 * length, 0.5 * width, 180 / count, '#ffffffd0') +
    `<circle cx="128" cy="112" r="11" fill="${dark}"/>`
  );
};

/**
 * Uses the same petals, but many and narrow, so that they read as spikes: 11 to 15 long ones
 * behind 7 short ones. The id varies the number of long spikes and the rotation of both layers.
 * The two ellipses form an eye with an upright pupil.
 */
const thorns = (id: number, [light, , dark]: Shades): string =>
  petals(11 + (id % 5), 104, 17, id % 30, dark) +
  petals(7, 62, 16, id % 50, `${light}b0`) +
  `<ellipse cx="128" cy="112" rx="24" ry="15" fill="${dark}"/><ellipse cx="128" cy="112" rx="5" ry="14" fill="${light}"/>`;

/**
 * Three flattened ellipses, each turned 60 degrees further than the one before. The last digit of
 * the id sets the first angle: 10103 gives 108, 168 and 228 degrees. The white dot comes last so
 * that it covers the crossings.
 */
const rings = (id: number, [light]: Shades): string =>
  [88, 62, 36]
    .map(
      (radius, place) =>
        `<ellipse cx="128" cy="112" rx="${radius}" ry="${0.42 * radius}" transform="rotate(${36 * (id % 10) + 60 * place} 128 112)" fill="none" stroke="${light}" stroke-width="8"/>`,
    )
    .concat('<circle cx="128" cy="112" r="14" fill="#fff"/>')
    .join('');

type Unit = Champion | (typeof otherUnits)[number];

/**
 * The id must belong to a Champion or to one of the other units. For an unknown id the result is
 * undefined despite the type, and callers fail when they read its element.
 */
const unitOf = (id: number): Unit => [...champions, ...otherUnits].find((unit) => unit.id === id)!;

/** The first letter of each word of a unit's full name, or the first two of a single word. */
const initialsOf = (unit: Unit): string => {
  const key = assetKey(unit);
  const words = key.split('_');
  // A key such as `ABC_DEF` gives AD, and a plain `ABC` gives AB. The result goes to `letters`, so
  // the keys must begin with characters that `capitals` can draw.
  return words.length > 1 ? words.map((word) => word.charAt(0)).join('') : key.slice(0, 2);
};

const unitDrawing = (id: number): string => {
  const unit = unitOf(id);
  const shades = elementShades[unit.element];
  // Champions have no `kind` field in these tables, so its absence marks them. Among the others,
  // `orbital` gets rings and every other kind gets thorns.
  const emblem = !('kind' in unit) ? flower : unit.kind === 'orbital' ? rings : thorns;
  // The backdrop has to come first: it defines the gradient and covers the whole square. The
  // initials come last, to stay readable over the emblem.
  return svg(256, backdrop(shades) + emblem(id, shades) + letters(initialsOf(unit), 2.7, 128, 204));
};

// Everything else: a frame for the kind, a colour, and a line drawing for the meaning

const moveGlyphs: Readonly<Record<string, Glyph>> = {
  SLASH: 'slash',
  TEMPEST: 'tempest',
  RESOLVE: 'flame',
  ARROW: 'arrow',
  RAIN: 'rain',
  INSTINCT: 'eye',
  SPARK: 'spark',
  BLOOM: 'bloom',
  FORTUNE: 'star',
  WAVE: 'wave',
  VERDICT: 'verdict',
  BLOW: 'blow',
  SHELTER: 'shield',
  CHALLENGE: 'challenge',
  ROOT: 'root',
  HYMN: 'hymn',
  STAB: 'stab',
  WHISPER: 'whisper',
  TOUCH: 'touch',
  RETURN: 'return',
  LANCE: 'lance',
  VOLLEY: 'volley',
  KISS: 'drop',
};

const slotGlyphs: Readonly<Record<GearSlot, Glyph>> = {
  weapon: 'sword',
  gloves: 'gloves',
  armor: 'armor',
  shoes: 'shoes',
  necklace: 'necklace',
  ring: 'ring',
};

const classGlyphs: Readonly<Record<UnitClass, Glyph>> = {
  striker: 'sword',
  defender: 'shield',
  ranger: 'arrow',
  caster: 'spark',
  supporter: 'hymn',
  assassin: 'stab',
};

/**
 * A flat stat and its rate share one drawing. Only the `NST_` pictures add a percent sign to tell
 * them apart.
 */
const sheetGlyphs: Readonly<Record<SheetStat, Glyph>> = {
  atk: 'sword',
  atk_rate: 'sword',
  hp: 'heart',
  hp_rate: 'heart',
  def: 'shield',
  def_rate: 'shield',
  spd: 'chevrons',
  crit_rate: 'target',
  crit_dmg: 'spark',
  eff_rate: 'lance',
  eff_resist: 'order',
};

/** The picture of a stat or status shows the drawing of the first of these words that its name contains. */
const meanings: readonly (readonly [word: string, glyph: Glyph])[] = [
  ['CRITICAL_DAMAGE', 'spark'],
  ['CRIT_DAMAGE', 'spark'],
  ['CRITICAL_EVADE', 'lock'],
  ['CRIT', 'target'],
  ['EFFECT_HIT', 'lance'],
  ['EFFECT_EVADE', 'order'],
  ['EFFECT_RES', 'order'],
  ['PENETRATE', 'lance'],
  ['REDUCE', 'anvil'],
  ['DAMAGE_BREAK', 'lock'],
  ['DAMAGE', 'flame'],
  ['ATK', 'sword'],
  ['BARRIER', 'shield'],
  ['DEF', 'shield'],
  ['SPD', 'chevrons'],
  ['SPEED', 'chevrons'],
  ['GAUGE', 'bolt'],
  ['RECOVERY', 'cross'],
  ['HP', 'heart'],
  ['EVADE', 'wave'],
  ['HIT', 'eye'],
  ['ACC', 'eye'],
  ['ARMOR', 'anvil'],
  ['TOUGHNESS', 'anvil'],
  ['TRUE_AIM', 'target'],
  ['WEAK_SPOT', 'skull'],
  ['PHANTOM', 'wave'],
  ['NULLIFY', 'order'],
  ['LAST_STAND', 'challenge'],
  ['BUFF_BLOCK', 'lock'],
  ['DULLED', 'slash'],
  ['STUN', 'star'],
  ['SILENCE', 'whisper'],
  ['SLEEP', 'sleep'],
  ['TAUNT', 'challenge'],
  ['FREEZE', 'flake'],
  ['BURN', 'flame'],
  ['BLEED', 'drop'],
  ['POISON', 'skull'],
  ['OMEGA', 'return'],
];

const meaningOf = (id: string): Glyph => {
  // The first matching row wins, so longer words must stand before the shorter ones they contain.
  // An id with `CRIT_DAMAGE` also contains `CRIT` and `DAMAGE`, but finds its own row first and
  // gets the spark.
  const found = meanings.find(([word]) => id.includes(word));
  // Stops the whole run, so that a new stat or status cannot end up without a picture unnoticed.
  if (found === undefined) throw new Error(`No drawing for ${id}`);
  return found[1];
};

/**
 * Matched to `gearSets` by position: the first set gets the first shades. Reordering the sets
 * therefore recolours their gear. A family that is not found gives index -1, which reads undefined
 * and falls back to the `order` shades, as does a set beyond the eighth.
 */
const familyShades: readonly Shades[] = [
  elementShades.star,
  neutral,
  elementShades.sun,
  elementShades.moon,
  negative,
  positive,
  elementShades.order,
  elementShades.chaos,
];

/** The colours of a gear family's set. Festival gear belongs to several sets, so it has none of their colours. */
const shadesOfFamily = (family: string): Shades =>
  familyShades[gearSets.findIndex((set) => set.family.toUpperCase() === family)] ?? elementShades.order;

/** An arrow up or down in the lower corner, for a status that raises or lowers something. */
const trend = (id: string): string => {
  if (id.endsWith('_UP')) return lines('M0 6L5 0L10 6M5 0V13', '#fff', 2.6, 'translate(46 42) scale(1.1)');
  if (id.endsWith('_DOWN')) return lines('M0 7L5 13L10 7M5 13V0', '#fff', 2.6, 'translate(46 42) scale(1.1)');
  // An empty string adds nothing when `framed` joins the parts.
  return '';
};

/** A percent sign, for a stat that raises another stat by a percentage. */
const percent = (id: string): string =>
  id.includes('_NV_RATE_')
    ? lines('M0 10L9 0M1 1.5A1 1 0 0 1 1 1.4M8 8.5A1 1 0 0 1 8 8.4', '#fff', 3, 'translate(46 45)')
    : '';

const skillDrawings = (): readonly Drawing[] => {
  // Several skills may name the same icon, but each key may be drawn only once, so the map
  // collects the drawings by icon.
  const drawn = new Map<string, Drawing>();
  for (const { icon, unitIds } of Object.values(catalog.skills.skills)) {
    // The first unit in the list decides the colour when several units share the skill.
    const owner = unitOf(unitIds[0]!);
    // The move is the part after the last underscore. Without an underscore, `lastIndexOf` gives
    // -1 and the whole name is looked up.
    const move = moveGlyphs[icon.slice(icon.lastIndexOf('_') + 1)];
    if (move === undefined) throw new Error(`No drawing for ${icon}`);
    const svg = framed(elementShades[owner.element], tile, glyph(move));
    // `getOrInsert` leaves an existing entry alone, so the first skill with an icon determines its
    // picture.
    drawn.getOrInsert(icon, { kind: 'skill', key: icon, svg });
  }
  return [...drawn.values()];
};

const gearDrawings = (): readonly Drawing[] =>
  Object.keys(catalog.equipment.names).map((key) => {
    // Keys have three parts, of which the first is ignored, so a family name cannot contain an
    // underscore itself. The family stays in capitals, as `shadesOfFamily` compares it, and the
    // slot is lowered to match `slotGlyphs`.
    const [, family = '', slot = ''] = key.split('_');
    return {
      kind: 'equipment',
      key,
      svg: framed(shadesOfFamily(family), tile, glyph(slotGlyphs[slot.toLowerCase() as GearSlot])),
    };
  });

/**
 * The picture of a Champion's own potential includes a disc. All other potentials are shown on a separate background
 * for their category.
 */
const potentialDrawing = ({ unitId, perLevel }: Potential): string => {
  // A potential without an owner has no matching Champion, so `find` gives undefined and the
  // shared form below is used.
  const owner = champions.find(({ id }) => id === unitId);
  if (owner !== undefined) {
    const name = letters(initialsOf(owner), 1.4, 32, 22);
    return framed(elementShades[owner.element], disc, name);
  }
  // Only the first stat decides the drawing, even if a level raises several. With no stats at all
  // it is the cross. No frame or gradient is added, so the background stays transparent and a
  // `potential-bg` picture can lie behind it.
  const [stat] = Object.keys(perLevel);
  return svg(64, glyph(stat === undefined ? 'cross' : sheetGlyphs[stat as SheetStat]));
};

/**
 * Keyed by the id of the Break Skill. A new skill needs an entry here, because the lookup in
 * `drawings` asserts that one exists.
 */
const breakGlyphs: Readonly<Record<number, Glyph>> = {
  101: 'lance',
  102: 'star',
  103: 'drop',
  104: 'moon',
  105: 'anvil',
};

const uiDrawings = (): readonly Drawing[] => {
  const elements = Object.entries(elementShades) as [Element, Shades][];
  const classes = Object.entries(classGlyphs) as [UnitClass, Glyph][];
  // Filled with one flat colour instead of the gradient. The colour may carry opacity: the last
  // two digits of `#7a869a66` make the unlit star 40 percent opaque.
  const star = (fill: string) =>
    svg(
      64,
      `<path d="${glyphs.star}" transform="translate(1 0) scale(2.6)" fill="${fill}" stroke="#0005" stroke-width="1" stroke-linejoin="round"/>`,
    );
  // The element pictures use the element's name as the name of the line drawing, so every element
  // needs a glyph of the same name. The `square-` pictures are the bare tile in the element's
  // colours.
  const pictures: readonly (readonly [key: string, svg: string])[] = [
    ...classes.map(
      ([name, drawing]) => [`class-${name}`, framed(neutral, disc, glyph(drawing, 1.55))] as const,
    ),
    ...elements.map(([name, shades]) => [`element-${name}`, framed(shades, disc, glyph(name))] as const),
    ...elements.map(([name, shades]) => [`square-${name}`, framed(shades, tile)] as const),
    ['limit-break-star-on', star('#ffcf4d')],
    ['limit-break-star-off', star('#7a869a66')],
    ['stellar-sigil-badge', framed(elementShades.moon, hexagon, glyph('star', 1.6))],
  ];
  return pictures.map(([key, picture]) => ({ kind: 'ui', key, svg: picture }));
};

/** Every picture that the data files name, and the pictures that the page always needs. */
export const drawings = (): readonly Drawing[] => [
  ...Object.values(catalog.units.units).flatMap(({ id, icon }): Drawing[] => {
    // Drawn once and shared by all three sizes. The portrait is keyed by the unit's id, the other
    // two by its icon name.
    const picture = unitDrawing(id);
    return [
      { kind: 'unit-small', key: icon, svg: picture },
      { kind: 'unit-medium', key: icon, svg: picture },
      { kind: 'unit-portrait', key: `${id}`, svg: picture },
    ];
  }),
  ...skillDrawings(),
  ...gearDrawings(),
  ...gearSets.map(
    ({ family, bonus: [first] }): Drawing => ({
      kind: 'set',
      key: `SET_${family.toUpperCase()}`,
      svg: framed(shadesOfFamily(family.toUpperCase()), hexagon, glyph(sheetGlyphs[first!.stat], 1.5)),
    }),
  ),
  ...Object.keys(terms)
    .filter((id) => id.startsWith('NST_'))
    .map(
      (id): Drawing => ({
        kind: 'stat',
        key: id,
        svg: framed(neutral, disc, glyph(meaningOf(id), 1.5), percent(id)),
      }),
    ),
  ...buffs.map(
    (buff): Drawing => ({
      kind: 'buff',
      key: buff.strId,
      svg: framed(
        buff.positive ? positive : negative,
        tile,
        glyph(meaningOf(buff.strId), 1.6),
        trend(buff.strId),
      ),
    }),
  ),
  ...uiDrawings(),
  ...Object.entries({
    red: negative,
    blue: elementShades.moon,
    normal: neutral,
    yellow: elementShades.sun,
  }).map(([key, shades]): Drawing => ({ kind: 'potential-bg', key, svg: framed(shades, disc) })),
  ...potentials.map(
    (potential): Drawing => ({ kind: 'potential', key: `${potential.id}`, svg: potentialDrawing(potential) }),
  ),
  ...breakSkills.map(({ id, unitId }): Drawing => {
    // The colour is taken from the element of the unit that the skill belongs to.
    const { element } = unitOf(unitId);
    return {
      kind: 'break-skill',
      key: `BREAK_SKILL_${id}`,
      svg: framed(elementShades[element], octagon, glyph(breakGlyphs[id]!)),
    };
  }),
];
