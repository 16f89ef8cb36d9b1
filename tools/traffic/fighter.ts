// One unit in a fight, and the forms in which the server shows it: its state, its team's board, its stats.
import { STAT_COUNT } from '../gamedata/protocol.ts';
import {
  type Champion,
  champions,
  type Element,
  needs,
  otherUnits,
  type Skill,
  skillIds,
} from '../gamedata/world.ts';
import type { Value } from './encode.ts';
import type { Sheet } from './sheet.ts';
import type { TeamName } from './types.ts';

/** Chances and shares are counted in ten-thousandths. */
export const CERTAIN = 10_000;
export const GAUGE_FULL = 10_000;

const LEADER_SPEED = 10;

type Status = Extract<(typeof needs)[number], { buff: number }>;
const statuses = needs.filter((need): need is Status => need.buff !== null);

/** The ids of buffs: one for each need that works through a buff, and one for a unit whose toughness is broken. */
export const BUFF = {
  ...(Object.fromEntries(statuses.map(({ key, buff }) => [key, buff])) as Record<Status['key'], number>),
  broken: 3001,
};

/** Buffs that keep a unit from acting, and those that hurt it when its turn begins. */
const HOLDING = [BUFF.stun, BUFF.sleep];
export const HURTING = [BUFF.freeze, BUFF.burn, BUFF.bleed, BUFF.poison];

/** Basic, special and hyper, as the game numbers them. */
export type Slot = 1 | 2 | 3;

interface Buff {
  id: number;
  caster: number;
  turns: number;
  applied: number;
  barrier: number;
}

export interface Fighter {
  id: number;
  team: TeamName;
  slot: number;
  templateId: number;
  kind: 'Champion' | 'Boss' | 'Monster';
  champion: Champion | null;
  element: Element;
  leader: boolean;
  level: number;
  /** By slot: nothing at 0, then basic, special, hyper and passive. */
  skillIds: readonly number[];
  skills: Readonly<Record<Slot, Skill>>;
  maxHp: number;
  atk: number;
  def: number;
  speed: number;
  crit: number;
  critDmg: number;
  effectHit: number;
  effectResist: number;
  /** A fraction, while the other rates are in ten-thousandths. */
  penetration: number;
  evasion: number;
  critResist: number;
  dualAttack: number;
  counterattack: number;
  guard: number;
  hp: number;
  gauge: number;
  /** The unit's place among those that wait for their turn, or 0 when it is this unit's turn. */
  gaugeRank: number;
  /** The turn that this unit takes out of order, or 0. */
  extraTurn: number;
  buffs: Buff[];
  /** Turns until special and hyper are ready. */
  cooldowns: [special: number, hyper: number];
  toughness: number;
  maxToughness: number;
  nova: number;
  lastSlot: number;
  /** What happened to the unit's buffs during the present action. */
  events: Value[];
  dealt: number;
  taken: number;
  healed: number;
}

export function championFighter(
  id: number,
  team: TeamName,
  slot: number,
  templateId: number,
  sheet: Sheet,
): Fighter {
  const champion = champions.find((candidate) => candidate.id === templateId)!;
  const { basic, special, hyper } = champion.skills;
  const tank = champion.class === 'defender';
  return {
    ...blank(id, team, slot, templateId, sheet.hp),
    kind: 'Champion',
    champion,
    element: champion.element,
    leader: slot === 0,
    level: 200,
    skillIds: [0, ...skillIds(templateId)],
    skills: { 1: basic, 2: special, 3: hyper },
    atk: sheet.atk,
    def: sheet.def,
    speed: sheet.spd + (slot === 0 ? LEADER_SPEED : 0),
    crit: Math.round(sheet.critRate * CERTAIN),
    critDmg: Math.round(sheet.critDmg * CERTAIN),
    effectHit: Math.round(sheet.effRate * CERTAIN),
    effectResist: Math.round(sheet.effResist * CERTAIN),
    penetration: champion.class === 'assassin' ? 0.2 : 0,
    evasion: champion.class === 'ranger' || champion.class === 'assassin' ? 1200 : 0,
    critResist: tank ? 1000 : 0,
    dualAttack: champion.class === 'striker' ? 2000 : 0,
    counterattack: tank ? 2500 : 0,
    guard: tank ? 3500 : 0,
    maxToughness: tank ? 5 : 3,
    toughness: tank ? 5 : 3,
  };
}

export function enemyFighter(id: number, slot: number, templateId: number, strength: number): Fighter {
  const unit = otherUnits.find((candidate) => candidate.id === templateId)!;
  const boss = unit.kind === 'boss';
  const [basic, special, hyper] = unit.skills as [Skill, Skill, Skill];
  return {
    ...blank(id, 'Bteam', slot, templateId, Math.round((boss ? 210_000 : 45_000) * strength)),
    kind: boss ? 'Boss' : 'Monster',
    element: unit.element,
    leader: boss,
    level: 200,
    skillIds: [0, ...skillIds(templateId).slice(0, 3), 0],
    skills: { 1: basic, 2: special, 3: hyper },
    atk: Math.round((boss ? 11_000 : 6000) * Math.sqrt(strength)),
    def: boss ? 1500 : 900,
    speed: unit.speed + (boss ? 60 : 20),
    crit: 1500,
    critDmg: 5000,
    effectHit: 4000,
    effectResist: 2000,
    maxToughness: boss ? 12 : 3,
    toughness: boss ? 12 : 3,
  };
}

/** What every unit begins a fight with. */
function blank(id: number, team: TeamName, slot: number, templateId: number, hp: number) {
  return {
    id,
    team,
    slot,
    templateId,
    champion: null,
    maxHp: hp,
    penetration: 0,
    evasion: 0,
    critResist: 0,
    dualAttack: 0,
    counterattack: 0,
    guard: 0,
    hp,
    gauge: 0,
    gaugeRank: 0,
    extraTurn: 0,
    buffs: [],
    cooldowns: [0, 0],
    nova: 0,
    lastSlot: 0,
    events: [],
    dealt: 0,
    taken: 0,
    healed: 0,
  } satisfies Partial<Fighter>;
}

export const alive = (fighter: Fighter) => fighter.hp > 0;

export function carries(fighter: Fighter, ...ids: number[]): boolean {
  return fighter.buffs.some((buff) => ids.includes(buff.id));
}

export const canAct = (fighter: Fighter) => !carries(fighter, ...HOLDING);

const ifCarried = (fighter: Fighter, buff: keyof typeof BUFF, value: number) =>
  carries(fighter, BUFF[buff]) ? value : 0;

// The stats with all buffs and debuffs. Each buff always has its usual size, even if a skill states another.

export function paceOf(fighter: Fighter): number {
  return Math.round(
    fighter.speed * (1 + ifCarried(fighter, 'spdUp', 0.3) - ifCarried(fighter, 'spdDown', 0.3)),
  );
}

export function attackOf(fighter: Fighter): number {
  return Math.round(
    fighter.atk * (1 + ifCarried(fighter, 'atkUp', 0.3) - ifCarried(fighter, 'atkDown', 0.25)),
  );
}

export function defenceOf(fighter: Fighter): number {
  return Math.round(
    fighter.def * (1 + ifCarried(fighter, 'defUp', 0.4) - ifCarried(fighter, 'defDown', 0.4)),
  );
}

export function critOf(fighter: Fighter): number {
  return fighter.crit + ifCarried(fighter, 'critRateUp', 2000);
}

export function critDmgOf(fighter: Fighter): number {
  return fighter.critDmg + ifCarried(fighter, 'critDmgUp', 3000);
}

export function accuracyOf(fighter: Fighter): number {
  return CERTAIN - ifCarried(fighter, 'accDown', 3000);
}

export function resistOf(fighter: Fighter): number {
  return Math.max(
    0,
    fighter.effectResist +
      ifCarried(fighter, 'effectResUp', 3000) -
      ifCarried(fighter, 'effectResDown', 3000),
  );
}

/** The unit's stats in the game's order, by stat id. Stats that the fights here do not use are 0. */
function statVector(fighter: Fighter): number[] {
  const vector = new Array<number>(STAT_COUNT).fill(0);
  vector[0] = fighter.maxHp;
  vector[1] = paceOf(fighter);
  vector[2] = attackOf(fighter);
  vector[3] = defenceOf(fighter);
  vector[4] = critOf(fighter);
  vector[5] = critDmgOf(fighter);
  vector[6] = fighter.effectHit;
  vector[7] = resistOf(fighter);
  vector[8] = accuracyOf(fighter);
  vector[9] = fighter.evasion;
  vector[10] = fighter.critResist;
  // The lowest chance to resist an effect, as the game states it. The fights here use a lower one.
  vector[11] = 2000;
  vector[16] = fighter.dualAttack;
  vector[17] = fighter.counterattack;
  vector[18] = fighter.guard;
  return vector;
}

/** The unit's state as packets carry it. */
export function stateOf(fighter: Fighter): Value {
  return [
    fighter.hp > 0 ? 'NUPS_PLAY' : 'NUPS_DIE',
    fighter.id,
    fighter.slot,
    fighter.maxHp,
    fighter.hp,
    0,
    0,
    false,
    0,
    Math.floor(fighter.gauge),
    fighter.gaugeRank,
    fighter.lastSlot,
    [0, 0, fighter.cooldowns[0], fighter.cooldowns[1], 0],
    fighter.skillIds,
    fighter.buffs.map((buff) => [
      buff.id,
      buff.id * 1000 + 11,
      buff.caster,
      buff.turns,
      buff.applied,
      buff.barrier,
      1,
      1,
      [],
    ]),
    [...fighter.events],
    fighter.extraTurn > 0 ? [fighter.id, fighter.extraTurn] : [0, 0],
    [statVector(fighter)],
    fighter.toughness,
    fighter.nova,
  ];
}
