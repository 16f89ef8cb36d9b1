// The two teams, and the figures that are needed to read a fight, to show it, and to invent one for the sample data.
import type { TeamName } from '../types.ts';

export const TEAMS: readonly [TeamName, TeamName] = ['Ateam', 'Bteam'];

export function otherTeam(team: TeamName): TeamName {
  return team === 'Ateam' ? 'Bteam' : 'Ateam';
}

/** K of the DEF ratio DEF / (DEF + K), in a ranked fight and in a boss fight. */
export const PVP_DEF_CONSTANT = 300;
export const PVE_DEF_CONSTANT = 3000;

/** A chance of 100%: chances are in units of 1/10000. */
export const CERTAIN = 10000;

/** The break points that a Break Skill needs, its cooldown after a use, and the turns its domain lasts. */
export const BREAK_SKILL_POINTS = 3;
export const BREAK_SKILL_COOLDOWN = 8;
export const DOMAIN_TURNS = 5;

/** An opening speed roll is only read for a fight with at most this many spawned units. */
export const OPENING_ROLL_MAX_UNITS = 12;
