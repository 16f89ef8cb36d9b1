// Hashes that show whether two copies are of the same match or contradict each other, even if one copy saw less.
import { TEAMS, type TeamName } from '@orvane/engine';
import { obj } from './document-values.ts';
import { normalize, recordSide } from './make-record.ts';
import { type Core, contentHash, coreOf } from './match-core.ts';
import { type StoredMatchRecord, type StoredSide, selfTeamOf } from './stored-record.ts';

interface Placement {
  self: StoredSide;
  opponent: StoredSide;
}

/**
 * Whether the incoming copy (`self`) and the stored one (`other`) saw the end of the battle; null when that is not
 * known.
 */
interface EndFacts {
  self: boolean | null;
  other: boolean | null;
}

/** The hashes that the stored copy may have if both copies show the same match and one of them missed something. */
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

/** The two sides with Ateam as `self`, whichever side is the collecting player's. */
function battlePlacement(document: unknown, identityKey: Uint8Array, record: StoredMatchRecord): Placement {
  const { sides, self, opponent } = obj(document);
  const { Ateam, Bteam } = obj(sides);
  // In a placed match, `self` and `opponent` are the same objects as the two sides, and their records exist already.
  const sideOf = (side: unknown) =>
    side === self ? record.self : side === opponent ? record.opponent : recordSide(side, identityKey);
  return { self: sideOf(Ateam), opponent: sideOf(Bteam) };
}

/** A hash of the match that does not depend on which side is the collecting player's. */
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
      // What the copy did see is taken as recorded, even if `self_won` contradicts the winner.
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

/** The winners that the other copy may have recorded. The one recorded here comes first. */
export function winnersSeen(winner: string | null, end: EndFacts): (string | null)[] {
  if (end.self === false) return [...new Set([winner, null, ...TEAMS])];
  if (end.other === false && winner !== null) return [winner, null];
  return [winner];
}
