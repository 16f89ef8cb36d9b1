// Turns stored matches into what the page shows: puts names and pictures in, and a stat sheet for each fielded unit.
import type {
  BreakSkillSummary,
  GearPieceView,
  MatchDetailView,
  MatchSummaryView,
  PotentialRef,
  SideDetailView,
  SideView,
  StatLineView,
  UnitDetail,
  UnitSummaryView,
} from '@orvane/shared';
import { classifyHold, classifySessionWarning } from '@orvane/store';
import type {
  BreakSkill,
  GearLine,
  MatchDetail,
  MatchSummary,
  SideDetail,
  SideSummary,
  StatLine,
  StoredUnitDetail,
  UnitSummary,
} from '@orvane/store/types';
import { sideCoverage } from './coverage.ts';
import { buildGearDamage } from './gear-damage.ts';
import { playerTexts } from './player-text.ts';
import { pairSkills } from './skill-levels.ts';
import { buildUnitSheet, type UnitSheetContext } from './unit-sheet.ts';
import type { CatalogView } from './view-types.ts';

/** What is known of the player's own rating around a match. */
export interface RatingFacts {
  /** Going into the match. */
  selfRating: number | null;
  /** What the match changed; null unless it was decided and both ratings are known. */
  ratingDelta: number | null;
}

/** The page cannot show a match that lacks these values. Today the store and the sample data always give them. */
const NO_UNNAMED_VALUES = { battleType: null, winner: null, battleEndReason: null };

/**
 * Picks its fields one by one. decorateDetail passes a whole MatchDetail through here, and a
 * spread would carry stored fields along that the page is not meant to get.
 */
export function decorateSummary(
  match: MatchSummary,
  view: CatalogView,
  facts: RatingFacts,
  opponentTags: string[] = [],
): MatchSummaryView {
  return {
    matchId: match.matchId,
    playedAt: match.playedAt,
    status: match.status,
    mode: match.mode,
    map: match.map,
    selfWon: match.selfWon,
    surrendered: match.surrendered,
    battleEndReason: match.battleEndReason,
    unnamedValues: match.unnamedValues ?? NO_UNNAMED_VALUES,
    ratingDelta: facts.ratingDelta,
    selfRating: ownRating(match, facts),
    self: decorateSide(match.self, view),
    opponent: decorateSide(match.opponent, view, opponentTags),
    opponentRating: match.opponentRating,
    holds: match.holds,
    holdInfo: match.holds.map(classifyHold),
    conflict: match.conflict,
    weekOf: match.weekOf,
    selfTeam: match.selfTeam,
  };
}

/** In an unplaced match, no side is known to be the player's, so their rating belongs to neither. */
function ownRating({ selfTeam }: MatchSummary, { selfRating }: RatingFacts): number | null {
  // Only the rating is withheld. The change in rating is passed on as it is, so an unplaced match
  // can show +12 with no rating beside it.
  return selfTeam === null ? null : selfRating;
}

/**
 * Used for the row and, through decorateSideDetail, for the opened match, so both show a side
 * alike. The names of players and guilds go through playerTexts and are not copied raw.
 */
function decorateSide(side: SideSummary, view: CatalogView, tags: string[] = []): SideView {
  const { preBanTemplateId } = side;
  // Without tags from the caller a side gets an empty list, never undefined.
  return {
    pseudonym: side.pseudonym,
    tags,
    ...playerTexts(side),
    roster: side.roster.map((unit) => decorateUnitSummary(unit, view)),
    preBanTemplateId,
    preBan: preBanTemplateId === null ? null : view.unitRef(preBanTemplateId),
    firstPick: side.firstPick,
    starLinkLevel: side.starLinkLevel,
    team: side.team,
  };
}

/**
 * Serves the roster and the fielded units. For a unit that the catalog lacks, the recorded name
 * stands in, and title, class, element and portraits are null; level, sigil and draft state come
 * from the stored match in either case.
 */
function decorateUnitSummary(unit: UnitSummary, view: CatalogView): UnitSummaryView {
  const known = view.unit(unit.templateId);
  return {
    templateId: unit.templateId,
    name: known?.name ?? unit.name,
    title: known?.title ?? null,
    class: known?.class ?? null,
    element: known?.element ?? null,
    level: unit.level,
    levelObserved: unit.levelObserved,
    limitBreak: unit.limitBreak,
    sigil: unit.sigil,
    fielded: unit.fielded,
    bannedInDraft: unit.bannedInDraft,
    portrait: known?.portrait ?? null,
    portraitMedium: known?.portraitMedium ?? null,
    portraitLarge: known?.portraitLarge ?? null,
  };
}

// ---- One opened match. ----

export function decorateDetail(
  detail: MatchDetail,
  view: CatalogView,
  facts: RatingFacts,
  opponentTags: string[] = [],
): MatchDetailView {
  const { mode, conflict, rotation, capture } = detail;
  // What both sides share for their stat sheets. The two contexts built from it differ only in the
  // rating, which the rotation part of a sheet needs.
  const context = { mode, conflict, rotationEntries: rotation.entries, view };
  const self = { ...context, rating: ownRating(detail, facts) };
  // Taken as stored even when the match is unplaced, unlike the player's own.
  const opponent = { ...context, rating: detail.opponentRating };
  // The summary comes first and keeps its own short sides under self and opponent; the full ones
  // are added under sides. The tags have to be passed to both calls, or row and opened match would
  // disagree.
  return {
    ...decorateSummary(detail, view, facts, opponentTags),
    sides: {
      self: decorateSideDetail(detail.sides.self, self),
      opponent: decorateSideDetail(detail.sides.opponent, opponent, opponentTags),
    },
    rotation: {
      weekOf: rotation.weekOf,
      entries:
        rotation.entries?.map(({ gameId, level }) => {
          // The id of a rotation entry is looked up like a template id: 1021 at level 2 becomes
          // Poppy. Entries that are null stay null, which the page can tell from an empty list.
          const { name, portrait } = view.unitRef(gameId);
          return { gameId, level, name, portrait };
        }) ?? null,
    },
    timing: detail.timing,
    capture: {
      ...capture,
      warningInfo: capture.warnings.map(classifySessionWarning),
    },
    selfAttribution: detail.selfAttribution,
    winnerTeam: detail.winnerTeam,
    issues: detail.issues,
    giveUpAckSeen: detail.giveUpAckSeen,
  };
}

function decorateSideDetail(
  side: SideDetail,
  context: UnitSheetContext,
  tags: string[] = [],
): SideDetailView {
  const { view } = context;
  // A missing Break Skill stays null. The coverage is spread in so that a side without units has
  // no such key.
  return {
    ...decorateSide(side, view, tags),
    units: side.units.map((unit) => decorateUnitDetail(unit, context)),
    breakSkill: side.breakSkill && decorateBreakSkill(side.breakSkill, view),
    ...sideCoverage(side, view),
  };
}

function decorateUnitDetail(unit: StoredUnitDetail, context: UnitSheetContext): UnitDetail {
  const { mode, view } = context;
  // The sheet and the gear damage are worked out from the stored unit, not from the decorated one.
  // A unit that the catalog lacks is paired with an empty skill list, but still goes through both
  // builders.
  return {
    ...decorateUnitSummary(unit, view),
    resonance: unit.resonance,
    favor: unit.favor,
    skillLevels: unit.skillLevels,
    journey: unit.journey,
    equipment: unit.equipment.map((piece) => decorateGear(piece, view)),
    potentials: unit.potentials.map((potential) => decoratePotential(potential, view)),
    isLeader: unit.isLeader,
    statVector: unit.statVector,
    skills: pairSkills(view.unit(unit.templateId)?.skills ?? [], unit.skillLevels, view),
    sheet: buildUnitSheet(unit, context),
    gearDamage: buildGearDamage(unit, mode, view),
  };
}

function decorateGear(piece: GearLine, view: CatalogView): GearPieceView {
  const known = view.gear(piece.templateId);
  // Makes a new line for the page, so the stored one does not gain an icon.
  const withIcon = (line: StatLine): StatLineView => ({ ...line, icon: view.statIcon(line.stat) });
  // The recorded set id is looked up only when the catalog has no set for the piece. The name
  // falls back to the recorded one; icon, grade and tier have no recorded value to fall back on
  // and become null.
  return {
    slot: piece.slot,
    templateId: piece.templateId,
    name: known?.name ?? piece.name,
    level: piece.level,
    setId: piece.setId,
    set: known?.set ?? view.set(piece.setId),
    icon: known?.icon ?? null,
    grade: known?.grade ?? null,
    tier: known?.tier ?? null,
    mainStat: piece.mainStat && withIcon(piece.mainStat),
    substats: piece.substats.map(withIcon),
  };
}

function decoratePotential(
  { potentialId, level }: StoredUnitDetail['potentials'][number],
  view: CatalogView,
): PotentialRef {
  const known = view.potential(potentialId);
  // There is no recorded name to use here, so a potential that the catalog lacks shows only its id
  // and level.
  return { potentialId, level, name: known?.name ?? null, type: known?.type ?? null };
}

function decorateBreakSkill({ skillId, level }: BreakSkill, view: CatalogView): BreakSkillSummary {
  // 0 stands for no Break Skill.
  const known = skillId === 0 ? null : view.breakSkill(skillId);
  const domain = known?.domain;
  // An id that the catalog lacks gives the same nulls as 0, but the id and level are kept, so the
  // two can still be told apart. Of the domain only name, text and turns are passed on.
  return {
    skillId,
    level,
    name: known?.name ?? null,
    icon: known?.icon ?? null,
    desc: known?.desc ?? null,
    cooldown: known?.cooldown ?? null,
    breakPoints: known?.breakPoints ?? null,
    maxLevel: known?.maxLevel ?? null,
    domain: domain ? { name: domain.name, desc: domain.desc, turns: domain.turns } : null,
  };
}
