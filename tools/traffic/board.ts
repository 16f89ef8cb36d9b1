// The board of a fight: who still stands on it, what the teams have gathered, and how the server shows it.
import { breakSkills, domainLength } from '../gamedata/world.ts';
import type { Value } from './encode.ts';
import { alive, type Fighter, stateOf } from './fighter.ts';
import type { ChosenBreakSkill, TeamName } from './types.ts';

const NOVA_MAX = 12;
export const NOVA_COST = 4;

/** A team's Break Skill, which stands on the board as a unit of its own. */
interface Orbital extends ChosenBreakSkill {
  unitId: number;
  cooldown: number;
  points: number;
  domain: number;
  domainTurns: number;
  uses: number;
}

export class Board {
  /** All units of the fight. `#standing` lacks those that have fallen. */
  readonly #fighters: Fighter[];
  #standing: Fighter[];
  readonly orbitals: Record<TeamName, Orbital | null>;
  readonly nova: Record<TeamName, number> = { Ateam: 0, Bteam: 0 };

  constructor(fighters: Fighter[], skills: Record<TeamName, ChosenBreakSkill | null>) {
    this.#fighters = fighters;
    this.#standing = [...fighters];
    const orbital = (unitId: number, skill: ChosenBreakSkill | null): Orbital | null =>
      skill && { unitId, ...skill, cooldown: 0, points: 0, domain: 0, domainTurns: 0, uses: 0 };
    // A Break Skill has the id after those of its team's four units.
    this.orbitals = { Ateam: orbital(5, skills.Ateam), Bteam: orbital(10, skills.Bteam) };
  }

  all(): Fighter[] {
    return this.#standing.filter(alive);
  }

  of(team: TeamName): Fighter[] {
    return this.#standing.filter((fighter) => fighter.team === team && alive(fighter));
  }

  foesOf(team: TeamName): Fighter[] {
    return this.of(otherTeam(team));
  }

  hpOf(team: TeamName): number {
    return this.#standing.reduce((sum, fighter) => sum + (fighter.team === team ? fighter.hp : 0), 0);
  }

  /** Ranks the units that wait for their turn by how full their gauges are. */
  rankGauges(actor: Fighter): void {
    const waiting = this.all()
      .filter((fighter) => fighter !== actor)
      .sort((a, b) => b.gauge - a.gauge);
    for (const fighter of this.#standing) {
      fighter.gaugeRank = waiting.indexOf(fighter) + 1;
    }
  }

  gainNova(team: TeamName): void {
    this.nova[team] = Math.min(NOVA_MAX, this.nova[team] + 1);
  }

  gainBreakPoint(team: TeamName): void {
    const orbital = this.orbitals[team];
    if (orbital !== null) orbital.points = Math.min(breakSkillOf(orbital).breakPoints, orbital.points + 1);
  }

  /** The team's Break Skill if it can be used now, otherwise null. */
  readyOrbital(team: TeamName): Orbital | null {
    const orbital = this.orbitals[team];
    if (orbital === null || orbital.cooldown > 0) return null;
    return orbital.points === breakSkillOf(orbital).breakPoints ? orbital : null;
  }

  spendOrbital(orbital: Orbital): void {
    orbital.points = 0;
    orbital.cooldown = breakSkillOf(orbital).cooldown;
    orbital.domain = orbital.skillId;
    orbital.domainTurns = domainLength;
    orbital.uses += 1;
  }

  /**
   * Called at the end of each turn of a team. Counts down the turns until Break Skills are ready and until domains end.
   */
  countDown(team: TeamName): void {
    for (const [owner, orbital] of Object.entries(this.orbitals)) {
      if (orbital === null) continue;
      if (owner === team) orbital.cooldown = Math.max(0, orbital.cooldown - 1);
      orbital.domainTurns = Math.max(0, orbital.domainTurns - 1);
      if (orbital.domainTurns === 0) orbital.domain = 0;
    }
  }

  /**
   * Ends an action: clears the buff events, which have been reported, and removes the fallen units. Gives the removed
   * units.
   */
  clear(): Fighter[] {
    for (const fighter of this.#standing) fighter.events = [];
    const fallen = this.#standing.filter((fighter) => !alive(fighter));
    this.#standing = this.all();
    return fallen;
  }

  /** Both teams as the server shows them, team A first. */
  shown(phase: string): [Value, Value] {
    return [this.#snapshot('Ateam', phase), this.#snapshot('Bteam', phase)];
  }

  #snapshot(team: TeamName, phase: string): Value {
    const units = this.#standing.filter((fighter) => fighter.team === team).map(stateOf);
    const maxHp = this.#fighters.reduce(
      (sum, fighter) => sum + (fighter.team === team ? fighter.maxHp : 0),
      0,
    );
    const orbital = this.orbitals[team];
    return [
      phase,
      units,
      0,
      0,
      false,
      this.hpOf(team),
      maxHp,
      1,
      0,
      this.nova[team],
      NOVA_MAX,
      orbital === null ? [0, 0, team] : blockOf(orbital, team),
    ];
  }
}

export const otherTeam = (team: TeamName): TeamName => (team === 'Ateam' ? 'Bteam' : 'Ateam');

export const breakSkillOf = ({ skillId }: { skillId: number }) =>
  breakSkills.find(({ id }) => id === skillId)!;

function blockOf(orbital: Orbital, team: TeamName): Value {
  const { unitId, skillId, level, cooldown, points, domain, domainTurns, uses } = orbital;
  return [
    breakSkillOf(orbital).unitId,
    unitId,
    team,
    skillId,
    level,
    cooldown,
    points,
    domain,
    domainTurns,
    uses,
  ];
}
