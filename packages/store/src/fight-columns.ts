// The form in which the fight of a match is stored.
import type { TeamName } from '@orvane/engine';
import type { SqlInteger } from './driver.ts';
import { StoreError } from './errors.ts';

/** The columns of a unit's totals, in the order in which they are checked and written. */
export type UnitColumns = {
  match_id: SqlInteger;
  side: TeamName;
  battle_unit_id: number;
  template_id: number | null;
  turns: number;
  skills: number;
  reactions: number;
  nova_bursts: number;
  damage: number;
  effective: number;
  overkill: number;
  dot_damage: number;
  hits: number;
  crits: number;
  grazes: number;
  biggest_hit: number | null;
  biggest_target: number | null;
  biggest_skill_id: number | null;
  biggest_turn: number | null;
  taken: number;
  absorbed: number;
  healing_given: number;
  healing_received: number;
  unknown_heals_given: number | null;
  unknown_heals_received: number | null;
  kills: number;
  debuffs_landed: number | null;
  debuffs_resisted: number | null;
  buffs_given: number | null;
  falls: number | null;
  fell_on_turn: number | null;
  down: 0 | 1;
  hp_start: number;
  hp_end: number;
  max_hp: number;
};

export function checkRevision(revision: number): void {
  if (!Number.isSafeInteger(revision) || revision < 1) {
    throw new StoreError('revision must be a positive integer');
  }
}
