// Tells the player's side of a fight from the other one.
import type { TeamName } from '@orvane/engine';
import type { SideName } from '@orvane/shared';

/** The side of a team; of no team: the opponent's. */
export type SideOf = (team: TeamName | null) => SideName;

/** Without a placed player, team A counts as theirs. */
export function sidesFor(selfTeam: TeamName | null): SideOf {
  const own = selfTeam ?? 'Ateam';
  return (team) => (team === own ? 'self' : 'opponent');
}

export function bySide<T>(of: (side: SideName) => T): Record<SideName, T> {
  return { self: of('self'), opponent: of('opponent') };
}
