// A small fight with every field filled, for the tests of its views.
import type {
  BattleLogStep,
  BattleLogView,
  Board,
  BreakdownView,
  BreakSkillInfo,
  LuckSide,
  SideName,
  SideTotals,
  StepEvent,
  TargetFold,
  TeamBoard,
  UnitBoard,
  UnitFightRow,
} from '@orvane/shared';

/**
 * The facts are spread last and replace whole fields: a given `skills` or `buffs` list is used
 * instead of the default one, not added to it.
 */
export function unitBoard(unitId: number, facts: Partial<UnitBoard> = {}): UnitBoard {
  return {
    unitId,
    alive: true,
    hp: 1000,
    maxHp: 1000,
    barrier: 0,
    gauge: 5000,
    gaugeRank: 1,
    toughness: 3,
    novaLevel: 0,
    skills: [],
    buffs: [],
    chances: null,
    extraTurn: false,
    ...facts,
  };
}

/**
 * The team's HP is not summed from its units. A test with two units that looks at team HP has to
 * pass `hp` and `maxHp` itself.
 */
export function teamBoard(units: UnitBoard[], facts: Partial<TeamBoard> = {}): TeamBoard {
  return { hp: 1000, maxHp: 1000, novaForce: 0, breakSkill: null, units, ...facts };
}

/**
 * One object serves as the board of every step that brings none, so a test must not change it in
 * place.
 */
export const BOARD: Board = { self: teamBoard([unitBoard(1)]), opponent: teamBoard([unitBoard(6)]) };

/**
 * The damage figures agree by default: 100 damage, 100 HP lost, nothing absorbed or prevented.
 * None is derived, so a test that sets damage to 1000 with 100 overkill also has to set `hpLost`
 * to 900.
 */
export function target(unitId: number, facts: Partial<TargetFold> = {}): TargetFold {
  return {
    unitId,
    hits: 1,
    crits: 0,
    grazes: 0,
    immune: 0,
    damage: 100,
    hpLost: 100,
    absorbed: 0,
    prevented: 0,
    preventedBy: null,
    died: false,
    roll: 'normal',
    hitChance: 10_000,
    critChance: 2500,
    forced: [],
    shared: [],
    breakdowns: [],
    ...facts,
  };
}

type SkillEvent = Extract<StepEvent, { kind: 'skill' }>;

/**
 * Unit 1 uses a skill on unit 6, but no effect of it is filled in. The name is in the event
 * itself, as `fight` has an empty `skills` by default.
 */
export function skillEvent(facts: Partial<SkillEvent> = {}): SkillEvent {
  return {
    kind: 'skill',
    actorUnitId: 1,
    attackType: 'NormalAttack',
    skillSlot: 'NSI_SKILL_2_SPECIAL',
    skillId: 102,
    skillName: 'Moonlit Stab',
    skillIcon: null,
    targetUnitId: 6,
    guard: null,
    declared: null,
    targets: [],
    heals: [],
    buffEvents: [],
    ...facts,
  };
}

/**
 * As it stands this is a step with nothing to show. It takes no facts, so tests spread the result
 * and add targets or effects.
 */
export function turnEvent(unitId: number): Extract<StepEvent, { kind: 'turn' }> {
  return { kind: 'turn', unitId, extraTurn: false, targets: [], heals: [], buffEvents: [] };
}

export function steps(
  ...events: (StepEvent & Partial<Pick<BattleLogStep, 'turn' | 'board' | 'chance'>>)[]
): BattleLogStep[] {
  // The order of the spreads matters. Turn, board and chance come before the event, so an event
  // can bring its own. The index comes last, so it matches the place in the list. Two events, the
  // second with turn 2, give turn 1 at index 0 and turn 2 at index 1.
  return events.map((event, index) => ({ turn: 1, board: BOARD, chance: [], ...event, index }));
}

/**
 * Both sides of the summary in `fight` use this same object.
 */
const TOTALS: SideTotals = {
  damage: 0,
  effective: 0,
  taken: 0,
  healing: 0,
  unknownHeals: 0,
  kills: 0,
  unitsDown: 0,
};

/**
 * A side for which nothing was rolled. The means are null and not 0, as there is no mean of no
 * rolls.
 */
export const LUCK: LuckSide = {
  rolls: 0,
  critRolls: 0,
  crits: 0,
  meanCritChance: null,
  grazeRolls: 0,
  grazes: 0,
  meanHitChance: null,
  guardsAgainst: [],
  guardsMade: [],
  effectsLanded: 0,
  effectsResisted: 0,
  breakSkillEffectsLanded: 0,
  breakSkillEffectsResisted: 0,
  effectsUnknown: 0,
  effectsEvaded: 0,
  damageRolls: 0,
  meanDamageRoll: null,
  triggers: 0,
  dualAttacks: 0,
  counterattacks: 0,
  breakSkillUses: 0,
};

/**
 * A unit that was not hurt: its HP at the start and at the end equal its max HP. A test for a
 * fallen unit has to set `falls`, `fellOnTurn` and `hpEnd` together, as none follows from the
 * others.
 */
export function fightRow(unitId: number, facts: Partial<UnitFightRow> = {}): UnitFightRow {
  return {
    unitId,
    turns: 1,
    skills: 1,
    reactions: 0,
    novaBursts: 0,
    damage: 0,
    effective: 0,
    overkill: 0,
    dotDamage: 0,
    hits: 0,
    crits: 0,
    grazes: 0,
    biggestHit: null,
    taken: 0,
    absorbed: 0,
    healingGiven: 0,
    healingReceived: 0,
    unknownHealsGiven: 0,
    unknownHealsReceived: 0,
    kills: 0,
    debuffsLanded: 0,
    debuffsResisted: 0,
    buffsGiven: 0,
    falls: 0,
    fellOnTurn: null,
    hpStart: 1000,
    hpEnd: 1000,
    maxHp: 1000,
    critRolls: 0,
    rolledCrits: 0,
    ...facts,
  };
}

/**
 * The default figures fit each other: 1000 × 1.85 = 1850, halved by the defence reduction of 0.5
 * to 925, then times a roll of 1. Facts change single fields and nothing is computed again: an
 * element of 0.05 leaves the damage at 925 and `identitiesHold` true.
 */
export function breakdown(facts: Partial<BreakdownView> = {}): BreakdownView {
  return {
    base: 1000,
    scale: 1.85,
    subtotal: 1850,
    subtotalOther: 0,
    targetDef: 300,
    defConstant: 300,
    defRatio: 0.5,
    defReduction: 0.5,
    penetration: 0,
    elementAdvantage: false,
    element: 0,
    genericUp: 0,
    counterSlot: false,
    targetElementUp: 0,
    critBonus: 0,
    upOther: 0,
    upSum: 0,
    genericDown: 0,
    grazeDown: 0,
    downOther: 0,
    downSum: 0,
    afterDef: 925,
    afterModifiers: 925,
    teamCorrection: 0,
    maxHpCap: 0,
    trueDamage: false,
    roll: 1,
    damage: 925,
    identitiesHold: true,
    ...facts,
  };
}

/**
 * Its unit 5 is not among the units of `fight`. The domain is null, so a test of domains has to
 * add one.
 */
export const BREAK_SKILL: BreakSkillInfo = {
  skillId: 104,
  unitId: 5,
  level: 10,
  maxLevel: 10,
  name: 'Twilight Veil',
  desc: null,
  icon: null,
  cooldown: 8,
  breakPoints: 3,
  domain: null,
};

/**
 * The template id follows from the unit id. Unit 7 gets 1007, which is why the tests see it as
 * "unit #1007" when it has no name.
 */
function unit(unitId: number, side: SideName, name: string | null) {
  return { unitId, side, templateId: 1000 + unitId, name, portrait: null, maxToughness: 3 };
}

/** Linden (1) and Poppy (2) against Dahlia (6) and a unit that the catalog does not know (7). */
export function fight(facts: Partial<BattleLogView> = {}): BattleLogView {
  // Catalog data such as `buffs` is empty, so a test that names an effect must bring it. The
  // default step sets its turn to null, which wins over the 1 from `steps`. Counts like `turns` do
  // not follow the steps passed in.
  return {
    matchId: '1',
    mode: 'pvp',
    foe: 'opponent',
    defConstant: 300,
    notes: [],
    selfTeam: 'Ateam',
    units: [
      unit(1, 'self', 'Linden'),
      unit(2, 'self', 'Poppy'),
      unit(6, 'opponent', 'Dahlia'),
      unit(7, 'opponent', null),
    ],
    summary: {
      units: [fightRow(1), fightRow(2), fightRow(6), fightRow(7)],
      self: TOTALS,
      opponent: TOTALS,
      breakSkills: { self: null, opponent: null },
      luck: { self: LUCK, opponent: LUCK },
      addedDamage: [],
    },
    opening: null,
    buffs: {},
    skills: {},
    breakSkills: { self: null, opponent: null },
    breakSkillsRead: { self: 'none', opponent: 'none' },
    steps: steps({ kind: 'start', turn: null }),
    turns: 1,
    unexplainedHits: 0,
    sharedHits: 0,
    breakdownMismatches: 0,
    retargets: 0,
    issues: [],
    ...facts,
  };
}
