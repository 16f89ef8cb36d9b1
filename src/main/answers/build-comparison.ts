// Finds the build that a unit is best compared with: its twin in the same match, else the newest other one.
import {
  type BuildComparison,
  type CodedMessage,
  type CompareBuildRequest,
  coded,
  type MatchDetailView,
  type SideName,
  type UnitDetail,
} from '@orvane/shared';

export interface StoredBuilds {
  detail(matchId: string): MatchDetailView | null;
  /** The newest other match in which that side fielded the unit. */
  latest(templateId: number, side: SideName, excludeMatchId: string): { matchId: string } | null;
}

type Source = NonNullable<BuildComparison['source']>;

const EARLIER: readonly [SideName, Source['kind']][] = [
  ['self', 'own-earlier'],
  ['opponent', 'opponent-earlier'],
];

export function compareBuild(
  { detail, latest }: StoredBuilds,
  { matchId, side, templateId }: CompareBuildRequest,
): BuildComparison {
  const match = detail(matchId);
  if (match === null) return nothing(coded('compare.unavailable.noMatch', { matchId }));
  const { team, displayName } = match.sides[side];
  const placed = match.selfTeam !== null;
  const subject = fielded(match, side, templateId);
  if (subject === null) {
    const words = { side: placed ? side : 'team', team: coded(`enum.team.${team}`), unit: `${templateId}` };
    return nothing(coded('compare.unavailable.notFielded', words));
  }
  const found = { subject, owner: { team, displayName, placed } };

  const otherSide = side === 'self' ? 'opponent' : 'self';
  const twin = fielded(match, otherSide, templateId);
  if (twin)
    return { ...found, other: twin, source: sourceOf('same-match', match, otherSide), unavailable: null };
  for (const [from, kind] of EARLIER) {
    const newest = latest(templateId, from, matchId);
    const earlier = newest && detail(newest.matchId);
    const other = earlier && fielded(earlier, from, templateId);
    if (other) return { ...found, other, source: sourceOf(kind, earlier, from), unavailable: null };
  }
  return { ...nothing(coded('compare.unavailable.noOther')), ...found };
}

function nothing(unavailable: CodedMessage): BuildComparison {
  return { subject: null, other: null, source: null, unavailable };
}

function fielded(match: MatchDetailView, side: SideName, templateId: number): UnitDetail | null {
  return match.sides[side].units.find((unit) => unit.templateId === templateId) ?? null;
}

function sourceOf(kind: Source['kind'], match: MatchDetailView, side: SideName): Source {
  const { matchId, playedAt, sides } = match;
  return { kind, matchId, playedAt, side, displayName: sides[side].displayName };
}
