// The two sides of a fight as messages speak of them: you, the opponent, the boss, or a team by its name.
import type { SideName, TeamName } from '@orvane/shared';
import { enumWord } from './enums.ts';

export const A_TEAM: TeamName = 'Ateam';
export const B_TEAM: TeamName = 'Bteam';

/** Whose something is, for the messages that speak of it. */
export interface SideRef {
  side: SideName;
  /** Whether the match knows which team was the player's. */
  placed: boolean;
  team: TeamName;
  /** Only where the player fought no other player. */
  foe?: 'boss';
}

/** The side whose colour stands for it; none when the match does not know the player's side. */
export function sideTone({ placed, side }: Pick<SideRef, 'placed' | 'side'>): SideName | undefined {
  return placed ? side : undefined;
}

/** The parameters by which a message chooses its words for a side. */
type SideSelect = Readonly<{ side: SideName | 'boss' | 'team'; team: string }>;

/** Where nobody knows the player's side, team A counts as theirs, as in the main process. */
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
