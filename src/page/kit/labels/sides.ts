// The two sides of a fight as messages speak of them: you, the opponent, the boss, or a team by its name.
import type { SideName, TeamName } from '@orvane/shared';
import { enumWord } from './enums.ts';

export const A_TEAM: TeamName = 'Ateam';
export const B_TEAM: TeamName = 'Bteam';

/** A side, with all that a message needs to name it. */
export interface SideRef {
  side: SideName;
  /** Whether it is known which team was the player's. */
  placed: boolean;
  team: TeamName;
  /** Only set for a fight against a boss. */
  foe?: 'boss';
}

/** The message parameters that choose the words for a side. */
type SideSelect = Readonly<{ side: SideName | 'boss' | 'team'; team: string }>;

/** If the player's team is unknown, `self` stands for team A, as in the main process. */
export function sideRef(
  side: SideName,
  selfTeam: TeamName | null,
  foe: 'opponent' | 'boss' = 'opponent',
): SideRef {
  const own = selfTeam ?? A_TEAM;
  const other = own === A_TEAM ? B_TEAM : A_TEAM;
  const ref: SideRef = { side, placed: selfTeam !== null, team: side === 'self' ? own : other };
  return foe === 'boss' ? { ...ref, foe } : ref;
}

export function sideSelect({ side, placed, team, foe }: SideRef): SideSelect {
  const facing = side === 'opponent' && foe === 'boss' ? 'boss' : side;
  return { side: placed ? facing : 'team', team: teamLabel(team) };
}

export function teamLabel(team: string): string {
  return enumWord('team', team) ?? team;
}
