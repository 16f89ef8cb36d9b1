// Turns a unit of a ranked match into the row that the fold counts, with names in place of the game's numbers.
import type { Journey, StatRef } from '@orvane/store/types';
import { JOURNEY_CAPTURE_KEYS } from './band-block.ts';
import type { BuildStat, BuildUnit, JourneyRowKey, SkillSlot, WireUnit } from './types.ts';

/** The skills by their position in a unit's list of skill levels. Position 0 is not used. */
const SKILL_SLOTS: readonly (readonly [number, SkillSlot])[] = [
  [1, 'attack'],
  [2, 'special'],
  [3, 'hyper'],
  [4, 'uniquePassive'],
];

/** What the game's stats are called on build cards, by stat id. */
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

export function toBuildUnit({ journey, ...unit }: WireUnit): BuildUnit {
  const skillLevels: BuildUnit['skillLevels'] = {};
  for (const [position, slot] of SKILL_SLOTS) {
    const level = unit.skillLevels[position];
    if (level != null) skillLevels[slot] = level;
  }
  return {
    gameId: unit.templateId,
    level: unit.level,
    stars: unit.limitBreak,
    sigil: unit.sigil,
    skillLevels,
    ...(journey && { journeyStats: journeyStatsOf(journey) }),
    potens: unit.potentials.map(({ id, level }) => ({ potenId: id, level })),
    equipment: unit.equipment.map(({ templateId, level, mainStat, substats }) => ({
      equipId: templateId,
      enhance: level,
      mainStat: mainStat && signed(mainStat),
      subStats: substats.map(signed),
    })),
  };
}

function journeyStatsOf(journey: Journey): Partial<Record<JourneyRowKey, number>> {
  const stats: Partial<Record<JourneyRowKey, number>> = {};
  for (const [rowKey, documentKey] of JOURNEY_CAPTURE_KEYS) {
    const points = journey[documentKey];
    if (points !== undefined) stats[rowKey] = points;
  }
  return stats;
}

/** Names the stat; the value stays as it is, sign and all. */
function signed({ statId, valueRaw }: StatRef): BuildStat {
  return { stat: statId === null ? null : statName(statId), value: valueRaw };
}

function statName(id: number): string {
  return NST_STAT_NAMES.get(id) ?? `nst${id}`;
}
