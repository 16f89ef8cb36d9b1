// What is banned before and in the draft, and what the first pick is worth.
import type {
  BanCoverage,
  BanStats,
  BanStatsRow,
  FirstPickRow,
  FirstPickStats,
  OpenerRow,
  StatsScope,
} from '../../types.ts';
import type { StoreContext } from '../context.ts';
import { countedTeams, draftedTeams, hasWon, isSelf, teamsAskedFor } from './counted-teams.ts';
import { addName, unitNames } from './known-names.ts';
import { statsPopulation, weekOfScope } from './population.ts';
import { countResult, NO_RESULTS, withWinRates } from './win-records.ts';

// ---- Bans. ----

export function banStats(context: StoreContext, scope: StatsScope = {}): BanStats {
  const weekOf = weekOfScope(scope);
  const population = statsPopulation(context, { weekOf });
  const counted = countedTeams(context.driver);
  const asked = teamsAskedFor(counted, { side: 'both', weekOf });
  const inDraft = draftedTeams(counted);
  const preBans: (number | null)[] = Array(asked.length).fill(null);
  const drafted = new Uint8Array(asked.length);
  for (const players of counted.players) {
    players.team.forEach((team, player) => {
      preBans[team] = players.preBan[player]!;
      drafted[team] = inDraft[team]!;
    });
  }

  const preBanRows = new Map<number, BanStatsRow>();
  const draftBanRows = new Map<number, BanStatsRow>();
  const complete = { preBan: 0, draftBan: 0 };
  /** Whether both drafts of a team's match were observed. */
  const bothDrafted = (team: number) => drafted[team] === 1 && drafted[team ^ 1] === 1;
  for (let self = 0; self < asked.length; self += 2) {
    if (asked[self] !== 1) continue;
    const [own, other] = [preBans[self]!, preBans[self + 1]!];
    if (own !== null && other !== null) {
      complete.preBan++;
      countBan(preBanRows, 'preBan', own, 'self');
      countBan(preBanRows, 'preBan', other, 'opponent');
    }
    if (bothDrafted(self)) complete.draftBan++;
  }
  for (const units of counted.units) {
    units.team.forEach((team, unit) => {
      const templateId = units.templateId[unit]!;
      if (units.banned[unit] !== 1 || team === null || templateId === null) return;
      if (asked[team] !== 1 || !bothDrafted(team)) return;
      // It was the other side that removed the unit from this team's draft.
      countBan(draftBanRows, 'draftBan', templateId, isSelf(team) ? 'opponent' : 'self');
    });
  }

  const unitName = unitNames(context);
  const coverage = (matches: number): BanCoverage => ({
    complete: matches,
    unknownOrPartial: population.qualifying - matches,
  });
  return {
    rows: [preBanRows, draftBanRows].flatMap((rows) =>
      Array.from(rows.values(), (row) => ({ ...row, name: unitName(row.templateId) })).sort(
        (a, b) => b.total - a.total || a.templateId - b.templateId,
      ),
    ),
    denominators: {
      ...population,
      preBan: coverage(complete.preBan),
      draftBan: coverage(complete.draftBan),
    },
  };
}

function countBan(
  rows: Map<number, BanStatsRow>,
  phase: BanStatsRow['phase'],
  templateId: number,
  by: 'self' | 'opponent',
): void {
  const row = rows.getOrInsertComputed(templateId, () => ({
    phase,
    templateId,
    name: null,
    self: 0,
    opponent: 0,
    total: 0,
  }));
  row[by]++;
  row.total++;
}

// ---- The first pick. ----

export function firstPickStats(context: StoreContext, scope: StatsScope = {}): FirstPickStats {
  const weekOf = weekOfScope(scope);
  const population = statsPopulation(context, { weekOf });
  const counted = countedTeams(context.driver);
  const asked = teamsAskedFor(counted, { side: 'self', weekOf });
  const firstPicks: (0 | 1 | null)[] = Array(asked.length).fill(null);
  for (const players of counted.players) {
    players.team.forEach((team, player) => {
      firstPicks[team] = players.firstPick[player]!;
    });
  }

  const row = (firstPick: FirstPickRow['firstPick']) => ({ firstPick, matches: 0, ...NO_RESULTS });
  const self = row('self');
  const opponent = row('opponent');
  const unknown = row('unknown');
  for (let team = 0; team < asked.length; team += 2) {
    if (asked[team] !== 1) continue;
    const firstPick = firstPicks[team]!;
    const fitting = firstPick === null ? unknown : firstPick === 1 ? self : opponent;
    fitting.matches++;
    countResult(fitting, hasWon(counted, team));
  }

  const openers = new Map<number, OpenerRow>();
  const names = new Map<number, string>();
  const opened = new Set<number>();
  for (const units of counted.units) {
    units.team.forEach((team, unit) => {
      if (units.rosterIndex[unit] !== 0 || team === null || isSelf(team)) return;
      const templateId = units.templateId[unit]!;
      const own = team - 1;
      if (templateId === null || asked[own] !== 1 || firstPicks[own] !== 0 || opened.has(own)) return;
      opened.add(own);
      addName(names, templateId, units.name[unit]!);
      const opener = openers.getOrInsertComputed(templateId, () => ({
        templateId,
        name: null,
        matches: 0,
        ...NO_RESULTS,
      }));
      opener.matches++;
      countResult(opener, hasWon(counted, own));
    });
  }
  const known = unitNames(context);
  for (const opener of openers.values()) {
    opener.name = names.get(opener.templateId) ?? known(opener.templateId);
  }
  return {
    rows: withWinRates([self, opponent, unknown]),
    opponentOpeners: withWinRates(openers.values()).sort(
      (a, b) => b.matches - a.matches || a.templateId - b.templateId,
    ),
    denominators: {
      ...population,
      observed: self.matches + opponent.matches,
      unknown: unknown.matches,
      openersObserved: opened.size,
    },
  };
}
