// The figures of a fight that its readers, its view and the sample fights share.
import type { TeamName } from '../types.ts';

export const TEAMS: readonly [TeamName, TeamName] = ['Ateam', 'Bteam'];

/** K of the DEF ratio DEF / (DEF + K), in a ranked fight and in a boss fight. */
export const PVP_DEF_CONSTANT = 300;
export const PVE_DEF_CONSTANT = 3000;

/** A certain chance: chances are in units of 1/10000. */
export const CERTAIN = 10000;

/** The break points that a Break Skill needs, its cooldown after a use, and the turns its domain lasts. */
export const BREAK_SKILL_POINTS = 3;
export const BREAK_SKILL_COOLDOWN = 8;
export const DOMAIN_TURNS = 5;

/** The most spawned units for which an opening speed roll is read. */
export const OPENING_ROLL_MAX_UNITS = 12;
