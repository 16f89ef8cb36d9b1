// Turns a stored build into the row that the fold counts, with names in place of the game's numbers.
import type { StatRef, StoredUnitBuild } from '@orvane/store/types';
import type { BuildStat, BuildUnit, SkillSlot } from './types.ts';

/** By position in a unit's skill levels; nothing reads position 0. */
const SKILL_SLOTS: readonly (readonly [number, SkillSlot])[] = [
  [1, 'attack'],
  [2, 'special'],
  [3, 'hyper'],
  [4, 'uniquePassive'],
];

const NST_STAT_NAMES: ReadonlyMap<number, string> = new Map([
  [0, 'hp'],
  [1, 'spd'],
  [2, 'atk'],
  [3, 'def'],
  [4, 'critRate'],
  [5, 'critDmg'],
  [6, 'effHit'],
  [7, 'effResist'],
  [12, 'nvRateHp'],
  [13, 'nvRateSpd'],
  [14, 'nvRateAtk'],
  [15, 'nvRateDef'],
]);

/** The player of a build. When nobody is named, whoever wears the same gear and known potentials is taken for one. */
export function playerOf({ player, equipment, potentials }: StoredUnitBuild): string {
  return player ?? JSON.stringify([equipment, potentials.filter(({ id }) => id !== null)]);
}

export function toBuildUnit(build: StoredUnitBuild): BuildUnit {
  const skillLevels: BuildUnit['skillLevels'] = {};
  for (const [position, slot] of SKILL_SLOTS) {
    const level = build.skillLevels[position];
    if (level != null) skillLevels[slot] = level;
  }
  return {
    gameId: build.templateId,
    level: build.level,
    stars: build.limitBreak,
    sigil: build.sigil,
    skillLevels,
    journey: build.journey,
    potens: build.potentials.flatMap(({ id, level }) => (id === null ? [] : { potenId: id, level })),
    equipment: build.equipment.map(({ templateId, level, mainStat, substats }) => ({
      equipId: templateId,
      enhance: level,
      mainStat: mainStat && signed(mainStat),
      subStats: substats.map(signed),
    })),
  };
}

function signed({ statId, valueRaw }: StatRef): BuildStat {
  return { stat: statId === null ? null : statName(statId), value: valueRaw };
}

function statName(id: number): string {
  return NST_STAT_NAMES.get(id) ?? `nst${id}`;
}
