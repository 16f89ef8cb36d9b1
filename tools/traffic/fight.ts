// A small fight simulator: it plays a battle turn by turn and keeps both what the server would send about it and a
// plain account of what happened. The sample data has simpler fights of its own, which nothing ever sends.
import type { Rng } from '../../src/main/fixture/rng.ts';
import { cooldowns, damageOf, needOf, sizeOf } from '../gamedata/skills.ts';
import type { Effect, Skill, SkillSlot } from '../gamedata/world.ts';
import { Board, breakSkillOf, NOVA_COST, otherTeam } from './board.ts';
import { type Force, forceOf, rollOutcome, strike } from './damage.ts';
import { giveBuff, loseBuff, pushGauge, SHARED_PART, Tale, tell } from './effects.ts';
import type { Value } from './encode.ts';
import {
  alive,
  attackOf,
  BUFF,
  CERTAIN,
  canAct,
  carries,
  type Fighter,
  GAUGE_FULL,
  HURTING,
  paceOf,
  resistOf,
  type Slot,
  stateOf,
} from './fighter.ts';
import type { ChosenBreakSkill, HitOutcome, PlayedAction, PlayedFight, SkillUse, TeamName } from './types.ts';

interface FightSetup {
  mode: 'pvp' | 'pve';
  fighters: Fighter[];
  breakSkills: Record<TeamName, ChosenBreakSkill | null>;
  /** Team rosters as the opening names them. */
  rosters: Record<TeamName, Value[]>;
  /**
   * The ids of the fight's actions begin with the same bits as this id. Its lowest 20 bits are replaced by a running
   * number.
   */
  battleId: bigint;
  /** The fight stops unfinished after this turn. */
  stopAfter: number | null;
  /** The team that gives up when the fight stops. */
  resigns: TeamName | null;
  /** The fight ends when it would take more turns than this. */
  turnLimit: number | null;
  random: Rng;
}

export interface Fight {
  /** The opening, then one step for each time that a team acted, in order. */
  steps: FightStep[];
  /** Undecided for a fight that stopped early. */
  winner: TeamName | null;
  /** The number of turns as the result names it. If the turn limit ended the fight, this is one above the limit. */
  turns: number;
  turnsB: number;
  fighters: Fighter[];
  played: PlayedFight;
}

/** What the server sends together. */
export interface FightStep {
  team: TeamName | null;
  /** The command it answers: the picked unit (0 for none) and the skill's slot. */
  command: { target: number; slot: string } | null;
  actions: Value[];
  /** The use of a Nova Force, which the server reports in a packet of its own. */
  nova: Value | null;
  /** How many turns have begun when this step ends. */
  turn: number;
}

const SLOTS = ['NSI_NONE', 'NSI_SKILL_1_ATTACK', 'NSI_SKILL_2_SPECIAL', 'NSI_SKILL_3_HYPER'] as const;
const ORBITAL = 'NSI_SKILL_ORBITAL';
const SLOT_WORDS: Readonly<Record<Slot, SkillSlot>> = { 1: 'basic', 2: 'special', 3: 'hyper' };
const DEF_CONSTANT = { pvp: 300, pve: 3000 };
/** After this turn, the damage in a ranked fight grows from turn to turn, so that the fight ends. */
const PRESSURE_FROM = 24;
/** Champions that take over a part of the damage when a single teammate is hit. */
const SWORN = [1011, 1018];
/** This boss hurts itself with its heaviest blow. */
const RECKLESS = 110031;

export function playFight(setup: FightSetup): Fight {
  return new Battle(setup).play();
}

class Battle {
  readonly #setup: FightSetup;
  readonly #random: Rng;
  readonly #board: Board;
  #nextId: bigint;
  #turn = 0;
  #turnsB = 0;
  #winner: TeamName | null = null;
  readonly #steps: FightStep[] = [];
  /** Actions of the step under way. */
  #actions: Value[] = [];
  readonly #played: PlayedAction[] = [];

  constructor(setup: FightSetup) {
    this.#setup = setup;
    this.#random = setup.random;
    this.#board = new Board(setup.fighters, setup.breakSkills);
    this.#nextId = (setup.battleId >> 20n) << 20n;
  }

  play(): Fight {
    const { rosters, fighters, resigns } = this.#setup;
    const opening = [1, ...this.#board.shown('SPAWN'), rosters.Ateam, rosters.Bteam];
    this.#played.push({ kind: 'spawn', id: this.#action('Spawn', 2, opening) });
    this.#played.push({ kind: 'wave', id: this.#action('WaveStart', 11, [1, true]) });
    let actor = this.#begin();
    this.#endStep(null, null);
    while (actor !== null) {
      this.#useNova(actor);
      if (this.#useBreakSkill(actor.team)) break;
      const command = this.#act(actor);
      this.#closeTurn(actor);
      const next = this.#begin();
      this.#endStep(actor.team, command);
      actor = next;
    }
    if (this.#winner === null && resigns !== null) {
      this.#finish(otherTeam(resigns));
      this.#endStep(null, null);
    }
    const hpEnd = new Map(fighters.map(({ id, hp }) => [id, hp]));
    return {
      steps: this.#steps,
      winner: this.#winner,
      turns: this.#turn,
      turnsB: this.#turnsB,
      fighters,
      played: { turns: this.#turn, actions: this.#played, hpEnd },
    };
  }

  // The course of the fight

  /** Begins turns until a unit can act; null when the fight is over or stops here. */
  #begin(): Fighter | null {
    const { stopAfter, turnLimit } = this.#setup;
    while (!this.#decided() && (stopAfter === null || this.#turn < stopAfter)) {
      const actor = this.#turn === 0 ? this.#firstToAct() : this.#nextToAct();
      this.#turn += 1;
      if (turnLimit !== null && this.#turn > turnLimit) {
        this.#finish('Bteam');
        return null;
      }
      this.#startTurn(actor);
      if (alive(actor) && canAct(actor)) return actor;
      // If a unit dies at the start of its turn, nothing is counted down, not even for its team.
      if (alive(actor)) this.#closeTurn(actor);
    }
    return null;
  }

  /** Ends the fight when only one team is left. */
  #decided(): boolean {
    const fallen = (['Ateam', 'Bteam'] as const).find((team) => this.#board.of(team).length === 0);
    if (fallen !== undefined) this.#finish(otherTeam(fallen));
    return fallen !== undefined;
  }

  #finish(winner: TeamName): void {
    this.#winner = winner;
    const id = this.#action('BattleResult', 7, [[`${winner}Win`, 0, this.#turn]]);
    this.#played.push({ kind: 'result', id });
  }

  /**
   * Each unit moves ahead by its speed, changed a little by chance. The unit that gets furthest acts first, and the
   * others wait where they are.
   */
  #firstToAct(): Fighter {
    const fighters = this.#board.all();
    const reached = fighters.map((fighter) => paceOf(fighter) * this.#random.int(9750, 10_250));
    const best = Math.max(...reached);
    fighters.forEach((fighter, place) => {
      fighter.gauge = Math.floor((GAUGE_FULL * reached[place]!) / best);
    });
    return fighters[reached.indexOf(best)]!;
  }

  #nextToAct(): Fighter {
    const waiting = this.#board.all();
    const extra = waiting.find((fighter) => fighter.extraTurn === this.#turn + 1);
    if (extra !== undefined) return extra;
    const timeLeft = (fighter: Fighter) => Math.max(0, GAUGE_FULL - fighter.gauge) / paceOf(fighter);
    const next = waiting.reduce((first, fighter) => (timeLeft(fighter) < timeLeft(first) ? fighter : first));
    const time = timeLeft(next);
    for (const fighter of waiting) fighter.gauge += paceOf(fighter) * time;
    return next;
  }

  #startTurn(actor: Fighter): void {
    if (actor.team === 'Bteam') this.#turnsB += 1;
    actor.gauge = 0;
    this.#board.rankGauges(actor);
    if (carries(actor, BUFF.broken)) {
      loseBuff(actor, BUFF.broken);
      actor.toughness = actor.maxToughness;
    }
    const tale = new Tale(this.#board);
    if (carries(actor, BUFF.recoveryUp)) tale.heal(actor, actor, actor.maxHp * 0.05);
    for (const buff of actor.buffs.filter(({ id }) => HURTING.includes(id))) {
      const caster = this.#setup.fighters.find(({ id }) => id === buff.caster)!;
      const amount = attackOf(caster) * 0.2 * (0.95 + this.#random.next() * 0.1);
      this.#harm(tale, caster, actor, amount);
    }
    // An expired barrier is removed only now, because it still takes damage from the hits above.
    actor.buffs = actor.buffs.filter(({ turns }) => turns > 0);
    const { hitRecords, healRecords, hits, heals } = tale;
    const boards = this.#board.shown('TURN_START');
    const id = this.#action('SelectTurnUnit', 3, [
      actor.id,
      [1, 1, this.#turn],
      hitRecords,
      healRecords,
      ...boards,
    ]);
    this.#played.push({ kind: 'turn', id, turn: this.#turn, unitId: actor.id, hits, heals });
    if (actor.extraTurn === this.#turn) actor.extraTurn = 0;
    this.#clearBoard();
  }

  /** Ends a unit's turn: counts down its buffs, its cooldowns, and its team's Break Skill. */
  #closeTurn(actor: Fighter): void {
    for (const buff of actor.buffs) buff.turns -= 1;
    actor.buffs = actor.buffs.filter(({ id, turns }) => turns > 0 || id === BUFF.barrier);
    actor.cooldowns = [Math.max(0, actor.cooldowns[0] - 1), Math.max(0, actor.cooldowns[1] - 1)];
    this.#board.countDown(actor.team);
  }

  // What a unit does in its turn

  #useNova(actor: Fighter): void {
    if (this.#board.nova[actor.team] < NOVA_COST || !this.#random.chance(0.5)) return;
    this.#board.nova[actor.team] -= NOVA_COST;
    actor.nova += 1;
    this.#played.push({ kind: 'nova', id: null, unitId: actor.id, level: actor.nova });
    const nova = [actor.id, actor.nova, ...this.#board.shown('SKILL_START')];
    this.#steps.push({ team: actor.team, command: null, actions: [], nova, turn: this.#turn });
  }

  /** Uses the team's Break Skill if it is ready. Gives true when that ended the fight. */
  #useBreakSkill(team: TeamName): boolean {
    const orbital = this.#board.readyOrbital(team);
    if (orbital === null) return false;
    const before = this.#board.shown('SKILL_START');
    const tale = new Tale(this.#board);
    const allies = this.#board.of(team);
    if (breakSkillOf(orbital).target === 'allies') {
      for (const ally of allies) tale.heal(null, ally, ally.maxHp * 0.2);
    } else {
      const base = allies.reduce((sum, ally) => sum + attackOf(ally), 0) * (0.25 + orbital.level * 0.02);
      for (const foe of this.#board.foesOf(team)) {
        this.#strike(tale, null, foe, { base, scale: 1, others: 0 }, 'NormalHit', null);
      }
    }
    this.#board.spendOrbital(orbital);
    const { unitId: actor, skillId } = orbital;
    this.#tellSkill(
      { actor, attack: 'NormalAttack', slot: ORBITAL, skillId, target: null, guard: null },
      tale,
      before,
    );
    const over = this.#decided();
    this.#endStep(team, { target: 0, slot: ORBITAL });
    return over;
  }

  #act(actor: Fighter): { target: number; slot: string } {
    const [special, hyper] = actor.cooldowns;
    const slot = hyper === 0 && this.#turn > 4 ? 3 : special === 0 ? 2 : 1;
    const foes = this.#board.foesOf(actor.team);
    const weakest = foes.reduce((weak, foe) => (foe.hp < weak.hp ? foe : weak));
    const picked = this.#random.chance(0.5) ? this.#random.pick(foes) : weakest;
    const target = this.#useSkill(actor, slot, 'NormalAttack', picked);
    if (target !== null) this.#react(actor, target);
    return { target: target === null ? 0 : picked.id, slot: SLOTS[slot] };
  }

  /** A teammate may follow up, and the target may strike back. */
  #react(actor: Fighter, target: Fighter): void {
    const partner = this.#board
      .of(actor.team)
      .find((ally) => ally !== actor && ally.dualAttack > 0 && canAct(ally));
    if (partner !== undefined && alive(target) && this.#rolls(partner.dualAttack)) {
      this.#useSkill(partner, 1, 'CrossAttack', target);
    }
    if (!alive(target) || !alive(actor) || !canAct(target)) return;
    if (this.#rolls(target.counterattack)) this.#useSkill(target, 1, 'RevengeAttack', actor);
    else if (target.champion?.class === 'assassin' && this.#rolls(1500))
      this.#useSkill(target, 1, 'ReactAttack', actor);
  }

  /** Uses a skill. If the skill aims at a single enemy, gives the unit that was hit. */
  #useSkill(actor: Fighter, slot: Slot, attack: SkillUse['attack'], picked: Fighter): Fighter | null {
    const skill = actor.skills[slot];
    const before = this.#board.shown('SKILL_START');
    actor.lastSlot = slot;
    if (slot === 2) actor.cooldowns[0] = cooldowns.special;
    if (slot === 3) actor.cooldowns[1] = cooldowns.hyper;
    const single = skill.aim === 'enemy_one';
    const guard = single && attack === 'NormalAttack' ? this.#guardOf(picked) : null;
    const focus = single ? (guard ?? picked) : null;
    const targets =
      focus !== null ? [focus] : skill.aim === 'enemy_all' ? this.#board.foesOf(actor.team) : [];
    const outcomes = new Map(targets.map((target) => [target, rollOutcome(actor, target, this.#random)]));

    const tale = new Tale(this.#board);
    const ownTale = new Tale(this.#board);
    this.#strikeAll(tale, actor, slot, skill, outcomes);
    for (const target of targets.filter(alive)) this.#wear(actor, target, slot === 3 ? 2 : 1);
    for (const effect of skill.effects) this.#apply(tale, effect, actor, outcomes);
    if (actor.templateId === RECKLESS && slot === 3) this.#harm(ownTale, actor, actor, actor.maxHp * 0.01);
    this.#board.gainNova(actor.team);
    if (slot === 3 && actor.champion !== null && alive(actor) && this.#rolls(1200)) {
      actor.extraTurn = this.#turn + 1;
    }

    const use: SkillUse = {
      actor: actor.id,
      attack,
      slot: SLOTS[slot],
      skillId: actor.skillIds[slot]!,
      target: focus?.id ?? null,
      guard: guard && { picked: picked.id, guard: guard.id },
    };
    this.#tellSkill(use, tale, before, ownTale);
    if (this.#setup.mode === 'pve' && slot === 3 && actor.team === 'Ateam')
      this.#addDamage(targets.filter(alive));
    return focus;
  }

  #strikeAll(tale: Tale, actor: Fighter, slot: Slot, skill: Skill, outcomes: Map<Fighter, HitOutcome>): void {
    const facts = damageOf(actor.champion ?? actor, skill, SLOT_WORDS[slot]);
    if (facts === null) return;
    const { factor, hitCount } = facts;
    for (let round = 0; round < hitCount; round += 1) {
      for (const [target, outcome] of outcomes) {
        if (!alive(target)) continue;
        const sharer = skill.aim === 'enemy_one' ? this.#swornTo(target) : null;
        const part = (sharer === null ? 1 : 1 - SHARED_PART) / hitCount / CERTAIN;
        const parts = { atk: factor.atk * part, def: factor.def * part, spd: factor.spd * part };
        this.#strike(tale, actor, target, forceOf(actor, parts), outcome, sharer);
      }
    }
  }

  /**
   * In a boss fight, the ultimate skill of a player's Champion adds damage to enemies that suffer from a lasting
   * effect, such as burning.
   */
  #addDamage(targets: Fighter[]): void {
    const effect = targets.flatMap(({ buffs }) => buffs).find(({ id }) => HURTING.includes(id));
    if (effect === undefined) return;
    const tale = new Tale(this.#board);
    for (const target of targets.filter((suffering) => carries(suffering, effect.id))) {
      this.#harm(tale, null, target, target.maxHp * 0.004 + this.#random.int(0, 99));
    }
    const group = [effect.id, tale.hitRecords, ...this.#board.shown('SKILL_END')];
    this.#played.push({
      kind: 'added',
      id: this.#action('AddDamage', 10, [[group]]),
      buffId: effect.id,
      hits: tale.hits,
    });
    this.#clearBoard();
  }

  #guardOf(picked: Fighter): Fighter | null {
    const able = (ally: Fighter) => ally !== picked && canAct(ally) && !carries(ally, BUFF.broken);
    return (
      this.#board.of(picked.team).find((ally) => ally.guard > 0 && able(ally) && this.#rolls(ally.guard)) ??
      null
    );
  }

  #swornTo(target: Fighter): Fighter | null {
    return (
      this.#board.of(target.team).find((ally) => ally !== target && SWORN.includes(ally.templateId)) ?? null
    );
  }

  // What a unit does to others

  #strike(
    tale: Tale,
    attacker: Fighter | null,
    target: Fighter,
    force: Force,
    outcome: HitOutcome,
    sharer: Fighter | null,
  ): void {
    const { mode } = this.#setup;
    const pressure = mode === 'pvp' ? Math.max(0, this.#turn - PRESSURE_FROM) * 0.1 : 0;
    const blow = strike(attacker, target, force, outcome, DEF_CONSTANT[mode], pressure, this.#random);
    tale.hit(attacker, target, blow.damage, blow.context, outcome, sharer);
  }

  /** Deals damage that no defence reduces, and for which the server shows no calculation. */
  #harm(tale: Tale, attacker: Fighter | null, target: Fighter, amount: number): void {
    const damage = Math.max(1, Math.trunc(amount));
    tale.hit(attacker, target, damage, null, 'NormalHit');
  }

  /** Each attack lowers the target's toughness. The team that brings it to 0 gains a point towards its Break Skill. */
  #wear(actor: Fighter, target: Fighter, amount: number): void {
    if (target.toughness === 0) return;
    target.toughness = Math.max(0, target.toughness - amount);
    if (target.toughness > 0) return;
    giveBuff(actor, target, BUFF.broken, 1, this.#turn);
    this.#board.gainBreakPoint(actor.team);
  }

  #apply(tale: Tale, effect: Effect, actor: Fighter, outcomes: Map<Fighter, HitOutcome>): void {
    const need = needOf(effect);
    const size = (sizeOf(effect) ?? 0) / 100;
    const team = this.#board.of(actor.team);
    const weakest = team.reduce((weak, ally) => (ally.hp / ally.maxHp < weak.hp / weak.maxHp ? ally : weak));
    const whom = need.side === 'enemy' ? [...outcomes.keys()].filter(alive) : effect.wide ? team : [weakest];
    for (const target of whom) {
      if (!this.#rolls((effect.chance ?? 100) * 100)) continue;
      if (need.side === 'enemy' && !this.#lands(actor, target, need.buff, outcomes.get(target)!)) continue;
      const barrier = effect.need === 'barrier' ? target.maxHp * size : 0;
      if (effect.need === 'heal') tale.heal(actor, target, target.maxHp * size);
      else if (effect.need === 'gaugeUp' || effect.need === 'gaugeDown') pushGauge(target, size);
      else if (need.buff !== null) giveBuff(actor, target, need.buff, effect.turns ?? 1, this.#turn, barrier);
    }
  }

  /** Whether a debuff takes hold. An attack that only grazes leaves none, and the target may resist it. */
  #lands(actor: Fighter, target: Fighter, buffId: number | null, outcome: HitOutcome): boolean {
    const resisted = this.#rolls(Math.max(1500, resistOf(target) - actor.effectHit));
    if (outcome !== 'Evade' && !resisted) return true;
    if (buffId !== null) tell(target, outcome === 'Evade' ? 'EVADE' : 'RESIST', buffId, 0);
    return false;
  }

  #rolls(chance: number): boolean {
    return this.#random.int(0, CERTAIN - 1) < chance;
  }

  // How the server reports the fight

  #tellSkill(
    use: SkillUse,
    tale: Tale,
    [startA, startB]: [Value, Value],
    ownTale = new Tale(this.#board),
  ): void {
    const { actor, attack, slot, target, guard } = use;
    const [endA, endB] = this.#board.shown('SKILL_END');
    const id = this.#action('DoSkill', 4, {
      0: actor,
      1: attack,
      2: slot,
      3: target ?? 0,
      4: guard && [guard.picked, guard.guard],
      5: tale.hitRecords,
      6: ownTale.hitRecords,
      7: tale.healRecords,
      8: [startA, endA],
      9: [startB, endB],
    });
    this.#played.push({ kind: 'skill', id, ...use, hits: tale.hits, heals: tale.heals });
    this.#clearBoard();
  }

  #action(type: string, position: number, payload: Value): bigint {
    const id = this.#nextId;
    this.#nextId += 1n;
    this.#actions.push({ 0: id, 1: type, [position]: payload });
    return id;
  }

  /**
   * Removes the fallen units from the board. In a boss fight, the server reports each fallen enemy with an action of
   * its own.
   */
  #clearBoard(): void {
    for (const fighter of this.#board.clear()) {
      if (this.#setup.mode !== 'pve' || fighter.team === 'Ateam') continue;
      this.#played.push({ kind: 'dead', id: this.#action('UnitDead', 6, [fighter.id, stateOf(fighter), 0]) });
    }
  }

  #endStep(team: TeamName | null, command: FightStep['command']): void {
    this.#steps.push({ team, command, actions: this.#actions, nova: null, turn: this.#turn });
    this.#actions = [];
  }
}
