// What units do to each other: damage, healing and buffs. Each event is also noted in the form in which the server
// reports it.
import type { Board } from './board.ts';
import type { Value } from './encode.ts';
import { BUFF, carries, type Fighter, GAUGE_FULL, stateOf } from './fighter.ts';
import type { HitOutcome, PlayedHeal, PlayedHit } from './types.ts';

/** The part of the damage that a sworn teammate takes over when a skill hits a single target. */
export const SHARED_PART = 0.2;

/** What one action did: in the server's records, and in plain lists to compare with. */
export class Tale {
  readonly hitRecords: Value[] = [];
  readonly healRecords: Value[] = [];
  readonly hits: PlayedHit[] = [];
  readonly heals: PlayedHeal[] = [];
  readonly #board: Board;

  constructor(board: Board) {
    this.#board = board;
  }

  /** `context` is the server's calculation of the damage, or null when the server shows none. */
  hit(
    attacker: Fighter | null,
    target: Fighter,
    damage: number,
    context: Value,
    outcome: HitOutcome,
    sharer: Fighter | null = null,
  ): void {
    hurt(target, damage);
    const shared = sharer === null ? 0 : Math.trunc((damage * SHARED_PART) / (1 - SHARED_PART));
    if (sharer !== null) hurt(sharer, shared);
    if (attacker !== null) attacker.dealt += damage + shared;
    // When no unit attacks: a Break Skill's hit has no attacker in its record, while damage that an effect adds has one
    // with empty fields.
    const nobody = context === null ? {} : null;
    this.hitRecords.push({
      0: this.hitRecords.length + 1,
      2: attacker === null ? nobody : stateOf(attacker),
      3: stateOf(target),
      4: sharer && stateOf(sharer),
      5: context,
      6: damage,
      9: outcome,
      10: this.#board.hpOf(target.team),
      12: shared,
    });
    this.hits.push({ target: target.id, damage, hpAfter: target.hp, outcome });
  }

  heal(source: Fighter | null, target: Fighter, amount: number): void {
    const factor =
      (carries(target, BUFF.recoveryUp) ? 1.3 : 1) * (carries(target, BUFF.recoveryDown) ? 0.5 : 1);
    const full = Math.trunc(amount * factor);
    const gained = Math.min(target.maxHp - target.hp, full);
    target.hp += gained;
    if (source !== null) source.healed += gained;
    this.healRecords.push([this.healRecords.length + 1, source && stateOf(source), stateOf(target), full]);
    this.heals.push({ target: target.id, amount: full, hpAfter: target.hp });
  }
}

/** Barriers take the damage first. */
function hurt(target: Fighter, damage: number): void {
  let left = damage;
  for (const buff of target.buffs) {
    const absorbed = Math.min(buff.barrier, left);
    buff.barrier -= absorbed;
    left -= absorbed;
  }
  target.buffs = target.buffs.filter((buff) => buff.id !== BUFF.barrier || buff.barrier > 0);
  const lost = Math.min(target.hp, left);
  target.hp -= lost;
  target.taken += lost;
}

export function giveBuff(
  caster: Fighter,
  target: Fighter,
  id: number,
  turns: number,
  now: number,
  barrier = 0,
): void {
  target.buffs = target.buffs.filter((buff) => buff.id !== id);
  // A buff that a unit gives itself lasts one turn more, because the turn in which it was given is counted too.
  const lasts = turns + (caster === target ? 1 : 0);
  target.buffs.push({ id, caster: caster.id, turns: lasts, applied: now, barrier: Math.trunc(barrier) });
  tell(target, 'ADD', id, turns);
}

export function loseBuff(target: Fighter, id: number): void {
  target.buffs = target.buffs.filter((buff) => buff.id !== id);
  tell(target, 'DELETE', id, 0);
}

/** Moves a unit closer to its turn, or further away from it. */
export function pushGauge(target: Fighter, share: number): void {
  target.gauge = Math.min(GAUGE_FULL, Math.max(0, target.gauge + share * GAUGE_FULL));
  tell(target, 'ADD', share > 0 ? BUFF.gaugeUp : BUFF.gaugeDown, 0);
}

export function tell(
  target: Fighter,
  event: 'ADD' | 'DELETE' | 'RESIST' | 'EVADE',
  buffId: number,
  life: number,
): void {
  target.events.push([event, buffId, 1, life]);
}
