// Hashes of what makes a match: they tell a repeat from a real conflict, also when a copy saw less of the match.
import type { TeamName } from '@orvane/engine';
import { obj } from './document-values.ts';
import { normalize, recordSide } from './make-record.ts';
import { type Core, contentHash, coreOf } from './match-core.ts';
import { type StoredMatchRecord, type StoredSide, selfTeamOf, TEAMS } from './stored-record.ts';

interface Placement {
  self: StoredSide;
  opponent: StoredSide;
}

/** Whether the incoming copy saw the battle end, and whether the stored one did; null when that is not known. */
interface EndFacts {
  self: boolean | null;
  other: boolean | null;
}

/** The hashes of every core that a copy could have had if it had seen what it missed. */
export interface VisibilityHashes {
  core: string[];
  sides: string[];
}

/** The content hash of the same match as its other player would have recorded it. */
export function swappedContentHash(record: StoredMatchRecord): string {
  const core = coreOf(record);
  return contentHash({
    ...core,
    self_won: core.self_won === null ? null : !core.self_won,
    self: core.opponent,
    opponent: core.self,
  });
}

/** The battle's two sides as Ateam's player sees them, whichever side is the collecting player's. */
function battlePlacement(document: unknown, identityKey: Uint8Array, record: StoredMatchRecord): Placement {
  const { sides, self, opponent } = obj(document);
  const { Ateam, Bteam } = obj(sides);
  // A placed match names the same two sides twice.
  const sideOf = (side: unknown) =>
    side === self ? record.self : side === opponent ? record.opponent : recordSide(side, identityKey);
  return { self: sideOf(Ateam), opponent: sideOf(Bteam) };
}

/** The hash of the match as nobody's own: the same wherever the collecting player was placed. */
export function sidesHash(
  document: unknown,
  identityKey: Uint8Array,
  record: StoredMatchRecord = normalize(document, identityKey),
): string {
  return contentHash(sidesCore(document, identityKey, record));
}

function sidesCore(document: unknown, identityKey: Uint8Array, record: StoredMatchRecord): Core {
  return coreOf({ ...record, ...battlePlacement(document, identityKey, record), self_won: null });
}

export function visibilityHashes(
  document: unknown,
  identityKey: Uint8Array,
  end: EndFacts,
  record: StoredMatchRecord = normalize(document, identityKey),
): VisibilityHashes {
  const seenTeam = selfTeamOf(record);
  const recorded = coreOf(record);
  const sides = sidesCore(document, identityKey, record);
  const placements = seenTeam
    ? [{ team: seenTeam, self: recorded.self, opponent: recorded.opponent }]
    : [
        { team: TEAMS[0], self: sides.self, opponent: sides.opponent },
        { team: TEAMS[1], self: sides.opponent, opponent: sides.self },
      ];
  const winners = winnersSeen(record.winner_team, end);
  const core = new Set<string>();
  for (const { team, self, opponent } of placements) {
    for (const winner of winners) {
      // What the copy did see counts as it was told, also where it contradicts itself.
      const asRecorded = team === seenTeam && winner === record.winner_team;
      const selfWon = asRecorded ? record.self_won : wonBy(team, winner);
      core.add(contentHash({ ...recorded, self_won: selfWon, winner_team: winner, self, opponent }));
    }
  }
  return {
    core: [...core],
    sides: winners.map((winner) => contentHash({ ...sides, winner_team: winner })),
  };
}

function wonBy(team: TeamName, winner: string | null): boolean | null {
  return winner === 'Ateam' || winner === 'Bteam' ? team === winner : null;
}

/** The results that the other copy may have recorded, the one recorded here first. */
export function winnersSeen(winner: string | null, end: EndFacts): (string | null)[] {
  if (end.self === false) return [...new Set([winner, null, ...TEAMS])];
  if (end.other === false && winner !== null) return [winner, null];
  return [winner];
}
