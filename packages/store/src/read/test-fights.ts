// What a unit did in a fight, for tests.
import type { FightUnitTotals } from '../../types.ts';

/**
 * A test names only the fields it is about. They are spread last and win over the defaults, and a
 * given biggestHit replaces the whole object.
 */
export function fightUnit(changes: Partial<FightUnitTotals> = {}): FightUnitTotals {
  // The defaults agree with each other, as in 800 + 100 = 900 damage; changing one does not adapt
  // the others.
  return {
    side: 'Ateam',
    battleUnitId: 1,
    templateId: 1101,
    turns: 4,
    skills: 3,
    reactions: 1,
    novaBursts: 1,
    damage: 900,
    effective: 800,
    overkill: 100,
    dotDamage: 50,
    hits: 10,
    crits: 4,
    grazes: 1,
    biggestHit: { damage: 300, targetUnitId: 5, skillId: 110_101, turn: 2 },
    taken: 400,
    absorbed: 20,
    healingGiven: 60,
    healingReceived: 30,
    unknownHealsGiven: 0,
    unknownHealsReceived: 0,
    kills: 2,
    debuffsLanded: 3,
    debuffsResisted: 0,
    buffsGiven: null,
    falls: 1,
    fellOnTurn: 4,
    down: true,
    hpStart: 1000,
    hpEnd: 0,
    maxHp: 1000,
    ...changes,
  };
}
