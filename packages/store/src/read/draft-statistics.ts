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
import { countedTeams, hasWon, isSelf, teamsAskedFor } from './counted-teams.ts';
import { addName, unitNames } from './known-names.ts';
import { statsPopulation, weekOfScope } from './population.ts';
import { countResult, NO_RESULTS, withWinRates } from './win-records.ts';

// ---- Bans. ----

export function banStats(context: StoreContext, scope: StatsScope = {}): BanStats {
  const weekOf = weekOfScope(scope);
  const population = statsPopulation(context, { weekOf });
  const counted = countedTeams(context.driver);
  const asked = teamsAskedFor(counted, { side: 'both', weekOf });
  const { preBans } = counted;

  const preBanRows = new Map<number, BanStatsRow>();
  const draftBanRows = new Map<number, BanStatsRow>();
  const complete = { preBan: 0, draftBan: 0 };
  const isDrafted = (team: number) => counted.drafted[team] === 1 && preBans[team] !== undefined;
  /** Whether both drafts of a team's match were observed. */
  const bothDrafted = (team: number) => isDrafted(team) && isDrafted(team ^ 1);
  for (let self = 0; self < asked.length; self += 2) {
    if (asked[self] !== 1) continue;
    const own = preBans[self] ?? null;
    const other = preBans[self + 1] ?? null;
    if (own !== null && other !== null) {
      complete.preBan++;
      countBan(preBanRows, 'preBan', own, 'self');
      countBan(preBanRows, 'preBan', other, 'opponent');
    }
    if (bothDrafted(self)) complete.draftBan++;
  }
  for (const { team, templateId } of counted.bans) {
    // It was the other side that removed the unit from this team's draft.
    if (asked[team] === 1 && bothDrafted(team)) {
      countBan(draftBanRows, 'draftBan', templateId, isSelf(team) ? 'opponent' : 'self');
    }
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
  const row = (firstPick: FirstPickRow['firstPick']) => ({ firstPick, matches: 0, ...NO_RESULTS });
  const self = row('self');
  const opponent = row('opponent');
  const unknown = row('unknown');
  const openers = new Map<number, OpenerRow>();
  const names = new Map<number, string>();
  let openersObserved = 0;
  for (let team = 0; team < asked.length; team += 2) {
    if (asked[team] !== 1) continue;
    const won = hasWon(counted, team);
    const firstPick = counted.firstPicks[team] ?? null;
    const fitting = firstPick === null ? unknown : firstPick === 1 ? self : opponent;
    fitting.matches++;
    countResult(fitting, won);
    const opener = counted.openers[team >> 1];
    if (fitting !== opponent || !opener) continue;
    openersObserved++;
    const { templateId, name } = opener;
    addName(names, templateId, name);
    const openerRow = openers.getOrInsertComputed(templateId, () => ({
      templateId,
      name: null,
      matches: 0,
      ...NO_RESULTS,
    }));
    openerRow.matches++;
    countResult(openerRow, won);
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
      openersObserved,
    },
  };
}
