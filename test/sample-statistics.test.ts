// The statistics of the sample history are those that the store gives once the same matches are stored, also where a
// capture missed something.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createCatalog } from '@orvane/catalog';
import {
  type DecodedMatch,
  type GearRecord,
  otherTeam,
  type SessionMatch,
  type SideRecord,
  type StatRecord,
  type UnitRecord,
} from '@orvane/engine';
import { Store } from '@orvane/store';
import type { MatchDetail, SideDetail, StatLine, StoredUnitDetail } from '@orvane/store/types';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { sessionMatch } from '../packages/store/src/test-matches.ts';
import { BuildReports } from '../src/main/answers/builds.ts';
import { createCatalogView } from '../src/main/catalog/catalog-view.ts';
import { FIXTURE_SET_CATALOG } from '../src/main/fixture/fixture-data-source.ts';
import { generateFixtureHistory } from '../src/main/fixture/history.ts';
import { fightSumsOf } from '../src/main/fixture/match-fight.ts';
import { hashOf } from '../src/main/fixture/players.ts';
import { FixtureStats } from '../src/main/fixture/stats.ts';
import { buildGearId } from '../src/main/fixture/unit-builds.ts';
import { buildBuildsReport } from '../src/main/reports/builds.ts';
import { buildStatsReport } from '../src/main/reports/statistics.ts';

const VIEW = createCatalogView(createCatalog('en'));
const history = generateFixtureHistory({
  seed: 20260913,
  count: 200,
  now: new Date('2026-09-30T12:00:00.000Z'),
  dataDir: '/data',
});
const matches = history.matches.map(missingSomething);
const RATING = 2400;
const fights = new Map(matches.map((match) => [match.matchId, fightSumsOf(match, VIEW)]));
const sample = new FixtureStats({
  matches: () => matches,
  fightsOf: ({ matchId }) => fights.get(matchId)?.units ?? null,
  openingOf: ({ matchId }) => fights.get(matchId)?.opening ?? null,
  selfRatingOf: () => RATING,
});

/** Sample matches have no uid, and the store knows players by nothing else. */
const uidOf = ({ pseudonym }: SideDetail) => BigInt(hashOf(pseudonym));

const dataDir = mkdtempSync(join(tmpdir(), 'orvane-sample-statistics-'));
let store: Store;

beforeAll(() => {
  store = Store.open({ dataDir });
  for (const match of matches) {
    const { matchId, selfTeam } = match;
    expect(store.ingest(sessionOf(match)).status).toBe('imported');
    const fight = fights.get(matchId);
    if (!fight || selfTeam === null) continue;
    const { units, opening } = fight;
    store.recordFight({
      matchId,
      state: 'summarised',
      units,
      opening: opening && {
        turnOneTeam: opening.turnOne === 'self' ? selfTeam : otherTeam(selfTeam),
        ateamChance: selfTeam === 'Ateam' ? opening.selfChance : 1 - opening.selfChance,
        flipped: opening.flipped,
      },
    });
  }
});

afterAll(() => {
  store.close();
  rmSync(dataDir, { recursive: true });
});

/** The store sums fractions up week by week, so their last digits can differ. */
function rounded(report: unknown): unknown {
  return JSON.parse(
    JSON.stringify(report, (_, part) => (typeof part === 'number' ? Number(part.toFixed(9)) : part)),
  );
}

it.each([null, ...sample.statsWeeks().weeks.map(({ weekOf }) => weekOf)])(
  'the statistics are the same in week %s',
  (weekOf) => {
    const ours = buildStatsReport(sample, VIEW, { weekOf });
    expect(ours.units.self.rows.length).toBeGreaterThan(0);
    expect(rounded(ours)).toEqual(rounded(buildStatsReport(store, VIEW, { weekOf })));
  },
);

it('the build cards are the same', async () => {
  const reports = new BuildReports({ store, view: () => VIEW }, null);
  const { catalog: _, ...theirs } = await reports.get();
  const { catalog: __, ...ours } = buildBuildsReport(sample, VIEW, FIXTURE_SET_CATALOG);
  expect(ours.champions.some(({ card }) => card !== null)).toBe(true);
  expect(rounded(ours)).toEqual(rounded(theirs));
});

// ---- A sample match as a capture would give it. ----

/** Now and then the first pick, a ban or a whole draft is unknown, and of the first week the rotation list. */
function missingSomething(match: MatchDetail, index: number): MatchDetail {
  const { self, opponent } = match.sides;
  const fought = opponent.roster.filter(({ fielded }) => fielded);
  const sides = [
    { self: { ...self, firstPick: null }, opponent: { ...opponent, firstPick: null } },
    { self, opponent: { ...opponent, preBanTemplateId: null } },
    { self, opponent: { ...opponent, roster: fought } },
  ][index % 10];
  const isFirstWeek = match.weekOf === history.matches.at(-1)!.weekOf;
  return {
    ...match,
    sides: sides ?? match.sides,
    rotation: isFirstWeek ? { ...match.rotation, entries: null } : match.rotation,
  };
}

function sessionOf(match: MatchDetail): SessionMatch {
  const { matchId, playedAt, status, mode, selfTeam, selfAttribution, winnerTeam, sides, rotation } = match;
  const [a, b] = sides.self.team === 'Ateam' ? [sides.self, sides.opponent] : [sides.opponent, sides.self];
  const playerOf = (side: SideDetail) => ({
    uid: uidOf(side),
    name: side.displayName!,
    roster: side.roster.map(({ templateId }) => templateId),
  });
  const session = sessionMatch({
    matchId,
    startedAt: playedAt!,
    status: status!,
    mode,
    selfTeam,
    selfAttribution: selfAttribution ?? 'verify',
    winner: winnerTeam,
    players: { Ateam: playerOf(a), Bteam: playerOf(b) },
    firstPicker: a.firstPick ? 'Ateam' : 'Bteam',
    rating: RATING,
    rotation: (rotation.entries ?? []).map(({ gameId, level }) => ({ game_id: gameId, level })),
  });
  const decoded = session.decoded!;
  const { opponentRating, holds } = match;
  const sidesRead = { Ateam: sideRecord(decoded, a), Bteam: sideRecord(decoded, b) };
  return {
    ...session,
    timing: { ...match.timing, startedAt: playedAt! },
    holds: status === 'held' ? holds : [],
    decoded: {
      ...decoded,
      match: { ...decoded.match, map: match.map },
      self: selfTeam && sidesRead[selfTeam],
      opponent: selfTeam && sidesRead[otherTeam(selfTeam)],
      sides: sidesRead,
      opponent_rating_candidate:
        opponentRating === null ? null : { value: opponentRating, source: '', verified: false },
      rotation_evidence: {
        ...decoded.rotation_evidence,
        observations: rotation.entries === null ? [] : decoded.rotation_evidence.observations,
      },
      draft_evidence: {
        ...decoded.draft_evidence,
        snapshots: a.firstPick === null ? [] : decoded.draft_evidence.snapshots,
        final_snapshot: {
          phase: 'Finish',
          active_team: null,
          participants: [a, b].map(({ team, preBanTemplateId, roster, units }) => ({
            team,
            f2: preBanTemplateId === null ? [] : [preBanTemplateId],
            f5: 0,
            f6: 0,
            f3: (roster.length > units.length ? roster : []).map(({ templateId, limitBreak, sigil }) => {
              return { f0: templateId, f1: 200, f2: limitBreak, f3: sigil, f4: 0, f5: [] };
            }),
            f4: [],
          })),
        },
      },
    },
  };
}

function sideRecord({ sides }: DecodedMatch, { team, units }: SideDetail): SideRecord {
  const side = sides[team] as SideRecord;
  const [model] = side.units as UnitRecord[];
  return { ...side, units: units.map((unit) => unitRecord(model!, unit)) };
}

function unitRecord(model: UnitRecord, unit: StoredUnitDetail): UnitRecord {
  const [modelPiece] = model.equipment as GearRecord[];
  return {
    ...model,
    template_id: unit.templateId,
    name: unit.name,
    display_name: unit.name,
    progression: {
      level: unit.level,
      limit_break: unit.limitBreak,
      stellar_sigil_stage: unit.sigil,
      resonance_stage: unit.resonance,
      affection_level: unit.favor,
    },
    derived_stat_vector: { ...model.derived_stat_vector!, raw: unit.statVector! },
    skill_levels: unit.skillLevels,
    stellar_archive_journey_stats: { ...model.stellar_archive_journey_stats!, ...unit.journey },
    potentials_raw: unit.potentials.map(({ potentialId, level }) => ({
      f0: potentialId,
      f1: level,
      f2: 0,
      f3: 0,
    })),
    equipment: unit.equipment.map((piece) => ({
      ...modelPiece!,
      template_id: buildGearId(piece),
      name: piece.name,
      slot: piece.slot,
      level: piece.level,
      set: { id: piece.setId, name: '', pieces_required: 4 },
      main_stat: statRecord(piece.mainStat!),
      substats: piece.substats.map(statRecord),
    })),
  };
}

function statRecord({ statId, stat, value, valueRaw }: StatLine): StatRecord {
  return { stat_id: statId, stat, name: stat, value, unit: null, value_raw: valueRaw };
}
