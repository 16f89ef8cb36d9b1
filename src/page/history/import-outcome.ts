// The result of an import in words: a toast if all went well, else a notice.
import {
  type CosmoImportTally,
  type ImportCancelled,
  type ImportResult,
  type IngestStatus,
  sameCoded,
} from '@orvane/shared';
import { formatList, joinSentences } from '../kit/formatters.ts';
import { formatCoded, t } from '../kit/messages.tsx';

/** This many warnings are listed; the others are only counted. */
const LISTED_WARNINGS = 5;
const STATUSES: readonly IngestStatus[] = ['imported', 'updated', 'duplicate', 'conflict'];

export interface ImportNotice {
  tone: 'error' | 'warn';
  title: string;
  details: string[];
}

export interface ImportOutcome {
  toast: string | null;
  notice: ImportNotice | null;
}

export function importOutcome(result: ImportResult | ImportCancelled): ImportOutcome {
  if (result.cancelled) return { toast: null, notice: null };
  const { toast, notice } = rankedOutcome(result);
  return { toast: joinSentences([toast, ...cosmoSentences(result.cosmo)]) || null, notice };
}

function rankedOutcome(result: ImportResult): ImportOutcome {
  const { matches, fatal, warningsCapped: capped = false } = result;
  const warnings = warningsOf(result);
  const details = listed(warnings, capped);
  if (fatal !== undefined) {
    const reason = formatCoded(fatal);
    if (matches.length === 0)
      return {
        toast: null,
        notice: { tone: 'error', title: t('history.import.failed', { reason }), details },
      };
    const before = t('history.import.readBefore', { matches: matchesRead(matches) });
    const title = t('history.import.partial', { reason });
    return { toast: null, notice: { tone: 'warn', title, details: [before, ...details] } };
  }
  const imported =
    matches.length > 0 ? t('history.import.imported', { matches: matchesRead(matches) }) : null;
  if (warnings.length > 0) {
    const told = imported === null ? 'noneWarned' : 'finishedWarned';
    const title = t(`history.import.${told}${capped ? 'Capped' : ''}`, { n: warnings.length });
    return { toast: imported, notice: { tone: 'warn', title, details } };
  }
  const nothing = result.cosmo === undefined ? 'history.import.noneFound' : 'history.import.noRankedFound';
  return { toast: imported ?? t(nothing), notice: null };
}

/** The warnings to list. `fatal` is left out, as the title says it. */
function warningsOf({ warnings, fatal, warningsCapped, cosmo }: ImportResult): string[] {
  const others = warnings.filter((warning) => fatal === undefined || !sameCoded(warning, fatal));
  // When there were too many warnings, the last one only says that the log has more.
  const told = (warningsCapped ? others.slice(0, -1) : others).map(formatCoded);
  const failed = cosmo?.failed ?? 0;
  return failed > 0 ? [t('history.import.cosmoFailed', { n: failed }), ...told] : told;
}

/** The first warnings, and a line that counts the others. */
function listed(warnings: readonly string[], capped: boolean): string[] {
  const first = warnings.slice(0, LISTED_WARNINGS);
  const more = warnings.length - first.length;
  if (more === 0) return first;
  return [
    ...first,
    t(capped ? 'history.import.moreWarningsCapped' : 'history.import.moreWarnings', { n: more }),
  ];
}

/** How many matches were imported, updated, known already or in conflict. */
function matchesRead(matches: ImportResult['matches']): string {
  const counted = STATUSES.flatMap((status) => {
    const n = matches.filter((match) => match.status === status).length;
    return n === 0 ? [] : [t('history.import.statusCount', { status, n })];
  });
  return formatList(counted, 'plain');
}

function cosmoSentences(tally: CosmoImportTally | undefined): (string | null)[] {
  if (tally === undefined) return [];
  const { read, added, notKept, failed } = tally;
  const kept = read - notKept - failed;
  return [
    kept > 0 ? t('history.import.cosmo', { read: kept, added }) : null,
    notKept > 0 ? t('history.import.cosmoNotKept', { n: notKept }) : null,
  ];
}
