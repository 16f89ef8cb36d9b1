// The people of the game: the player whose computer is watched, a few hundred opponents, and how each of them
// has built their Champions. The same account always has the same name, Champions and gear.
import { Rng } from '../../src/main/fixture/rng.ts';
import { STAT_COUNT } from '../gamedata/protocol.ts';
import {
  boardPotentials,
  breakSkills,
  type Champion,
  champions,
  gearId,
  gearSets,
  gearSlots,
  trajectories,
  type UnitClass,
  uniquePotentials,
} from '../gamedata/world.ts';
import type { Build, ChosenBreakSkill, GearPiece, StatLine } from './types.ts';

export interface Account {
  uid: bigint;
  name: string;
  guild: string | null;
  region: string | null;
  starLink: number;
  rating: number;
  breakSkill: ChosenBreakSkill | null;
  /** The Champions this player likes to pick, the dearest first. */
  favourites: number[];
  /** What the account adds to each of its Champions, by stat id. `LINES` in sheet.ts names the stats. */
  bonus: number[];
}

/** Nobody plays a Champion with two forms: the application has no stat sheets for them. */
export const playable = champions.filter((champion) => !champion.bloom);
const byId = new Map(champions.map((champion) => [champion.id, champion]));

const BEGINNINGS = [
  'Ash',
  'Bram',
  'Cael',
  'Dun',
  'Elder',
  'Frost',
  'Gale',
  'Hollow',
  'Ink',
  'Jade',
  'Kestrel',
  'Lantern',
  'Marsh',
  'North',
  'Oak',
  'Pale',
  'Quiet',
  'River',
];
const ENDINGS = [
  'wick',
  'mere',
  'song',
  'fall',
  'ward',
  'brook',
  'thorn',
  'light',
  'moor',
  'gate',
  'wren',
  'hart',
  'stone',
  'vale',
  'spark',
  'drift',
];
const GUILDS = [
  'Cinderfield',
  'Low Tide',
  'Nine Bells',
  'Lamplighters',
  null,
  'Orrery',
  'Salt and Iron',
  'Wayfarers',
];
const REGIONS = ['Global', 'Global', 'Asia', 'Japan', 'Korea', null];

/** How many opponents there are: one for each name, except the player's own. */
export const OPPONENTS = BEGINNINGS.length * ENDINGS.length - 1;

/** The player whose traffic is captured. */
export function selfAccount(): Account {
  return accountOf(0);
}

const SELF = { name: 'Fernhollow', guild: 'Cinderfield', region: 'Global', starLink: 352, rating: 3080 };

const anyone = (number: number, random: Rng) => ({
  name: BEGINNINGS[number % BEGINNINGS.length]! + ENDINGS[Math.floor(number / BEGINNINGS.length)]!,
  guild: random.pick(GUILDS),
  region: random.pick(REGIONS),
  starLink: random.int(180, 460),
  rating: random.int(2650, 3650),
});

/** The opponents are numbered from 1 to `OPPONENTS`. */
export function accountOf(number: number): Account {
  const random = new Rng(0x0a11ce + number * 7919);
  const isSelf = number === 0;
  const breakSkill = random.pick(breakSkills);
  return {
    uid:
      4_100_000_000_000_000_003n + BigInt(number) * 1_000_000_000_039n + BigInt(random.int(0, 999_999_999)),
    ...(isSelf ? SELF : anyone(number, random)),
    // One opponent in forty has no Break Skill yet.
    breakSkill:
      !isSelf && random.chance(0.025)
        ? null
        : { skillId: breakSkill.id, level: random.int(1, breakSkill.maxLevel) },
    favourites: favouritesOf(random),
    bonus: accountBonus(random),
  };
}

/** Everybody likes the strongest Champions more than the others, so that some are met again and again. */
function favouritesOf(random: Rng): number[] {
  return playable
    .map(({ id }, place) => ({ id, liking: random.next() * (1.6 - place / playable.length) }))
    .sort((a, b) => b.liking - a.liking)
    .slice(0, 10)
    .map(({ id }) => id);
}

function accountBonus(random: Rng): number[] {
  const bonus = new Array<number>(STAT_COUNT).fill(0);
  bonus[0] = random.int(6000, 14_000);
  bonus[2] = random.int(900, 2400);
  bonus[3] = random.int(300, 900);
  for (const rate of [12, 14, 15]) bonus[rate] = random.int(2, 8) * 100;
  return bonus;
}

/** How an account has built one of its Champions. */
export function buildOf(account: Account, templateId: number): Build {
  const random = new Rng(Number(account.uid % 0x7fffffffn) + templateId * 31);
  return makeBuild(account, byId.get(templateId)!, random);
}

/**
 * How a class is geared: the ids of the set with four pieces and of the set with two, and those of the three main stats
 * that can be chosen.
 */
interface Fashion {
  anchor: number;
  filler: number;
  shoes: number;
  necklace: number;
  ring: number;
}

/** For each class, the gear that most players choose, and the gear that the others choose. */
const FASHIONS: Record<UnitClass, [usual: Fashion, other: Fashion]> = {
  striker: [
    { anchor: 5, filler: 7, shoes: 14, necklace: 5, ring: 14 },
    { anchor: 8, filler: 7, shoes: 1, necklace: 4, ring: 14 },
  ],
  ranger: [
    { anchor: 8, filler: 7, shoes: 1, necklace: 5, ring: 14 },
    { anchor: 5, filler: 3, shoes: 14, necklace: 4, ring: 6 },
  ],
  caster: [
    { anchor: 5, filler: 3, shoes: 14, necklace: 4, ring: 6 },
    { anchor: 1, filler: 3, shoes: 1, necklace: 4, ring: 6 },
  ],
  assassin: [
    { anchor: 8, filler: 7, shoes: 1, necklace: 5, ring: 14 },
    { anchor: 1, filler: 7, shoes: 1, necklace: 5, ring: 14 },
  ],
  supporter: [
    { anchor: 1, filler: 4, shoes: 1, necklace: 12, ring: 7 },
    { anchor: 1, filler: 6, shoes: 1, necklace: 15, ring: 12 },
  ],
  defender: [
    { anchor: 1, filler: 2, shoes: 12, necklace: 15, ring: 12 },
    { anchor: 2, filler: 6, shoes: 15, necklace: 12, ring: 7 },
  ],
};

/** The highest raw value of a substat. */
const SUB_MAX = new Map([
  [0, 900],
  [1, 9],
  [2, 180],
  [3, 60],
  [4, 900],
  [5, 1600],
  [6, 1200],
  [7, 1200],
  [12, 1200],
  [14, 1200],
  [15, 1200],
]);
/** The raw value of a main stat. */
const MAIN = new Map([
  [0, 3200],
  [1, 32],
  [2, 620],
  [3, 240],
  [4, 3200],
  [5, 4800],
  [6, 4000],
  [7, 4000],
  [12, 4000],
  [14, 4000],
  [15, 4000],
]);

function makeBuild(account: Account, champion: Champion, random: Rng): Build {
  const fashion = FASHIONS[champion.class][random.chance(0.68) ? 0 : 1]!;
  const own = uniquePotentials.find(({ unitId }) => unitId === champion.id)!;
  const trajectory = random.chance(0.6)
    ? trajectories[champion.id % trajectories.length]!
    : random.pick(trajectories);
  const potentials = boardPotentials
    .filter(() => random.chance(0.8))
    .map(({ id, levels }) => ({ id, level: random.int(1, levels) }));
  // With a potential that no sheet can show, the application would have no sheet of the Champion at all.
  if (own.unsupported.length === 0) potentials.push({ id: own.id, level: 1 });
  potentials.push({ id: trajectory.id, level: 1 });
  return {
    templateId: champion.id,
    limitBreak: random.int(1, 3),
    sigil: random.int(2, 7),
    favor: random.int(12, 60),
    skillLevels: [
      0,
      random.int(4, 10),
      random.int(4, 10),
      random.int(3, 10),
      random.int(1, 4),
      0,
      0,
      0,
      0,
      0,
      0,
    ],
    journey: [
      random.int(400, 1250),
      random.int(400, 1250),
      random.int(300, 1250),
      random.int(5, 400),
      random.int(5, 400),
    ],
    potentials,
    gear: makeGear(fashion, random),
    account: account.bonus,
  };
}

function makeGear(fashion: Fashion, random: Rng): GearPiece[] {
  const mains = [2, 3, 0, fashion.shoes, fashion.necklace, fashion.ring];
  const inFillerSet = random.int(0, 1) === 0 ? [4, 5] : [1, 3];
  return gearSlots.map((slot, place) => {
    const setId = inFillerSet.includes(place) ? fashion.filler : fashion.anchor;
    const set = gearSets.find(({ id }) => id === setId)!;
    const main: StatLine = { statId: mains[place]!, raw: MAIN.get(mains[place]!)! };
    const subs = random
      .shuffle([...SUB_MAX.keys()].filter((statId) => statId !== main.statId))
      .slice(0, 4)
      .map((statId) => ({
        statId,
        raw: random.int(Math.ceil(SUB_MAX.get(statId)! / 4), SUB_MAX.get(statId)!),
      }));
    return {
      uid: 5_000_000_000_000_000_000n + BigInt(random.int(0, 0x7fffffff)) * 1_000_003n,
      templateId: gearId(set, slot, random.chance(0.85) ? 2 : 1),
      level: random.int(12, 15),
      main,
      subs,
    };
  });
}
