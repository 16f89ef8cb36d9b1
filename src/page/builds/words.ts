// What the build analyses counted and left out, and the names of stats and checks, in words.
import type { BuildsReport, MessageKey } from '@orvane/shared';
import {
  formatFixed,
  formatInteger,
  formatList,
  formatNumber,
  formatPercent,
  joinSentences,
} from '../kit/formatters.ts';
import { formatCoded, has, t } from '../kit/messages.tsx';
import { BUILD_STAT_TERM, gameLabel, gameTermOf, gameText } from '../kit/terms.ts';

type Champion = BuildsReport['champions'][number];
type Gates = BuildsReport['gates'];

/** The key of a code's words; null for one that is new in `packages/stats` and has none yet: it is shown as it is. */
function codeKey(group: 'dropped' | 'invariant' | 'niche', code: string): MessageKey | null {
  const key = `builds.${group}.${code}`;
  return has(key) ? key : null;
}

export function buildsSentence({ denominators, gates, catalog }: BuildsReport): string {
  const { counted, units, sides, sidesWithPlayer, rows, players, noPlayTime, unknownPotentials } =
    denominators;
  const unprofiled = sides - sidesWithPlayer;
  const folded = { units, sides, rows, players };
  const dropped = Object.entries(denominators.dropped)
    .filter(([, n]) => n > 0)
    .map(([why, n]) => {
      const key = codeKey('dropped', why);
      return key === null ? t('builds.droppedOther', { n, why }) : t(key, { n });
    });
  return joinSentences([
    t('builds.sentence.folded', { counted }),
    unprofiled > 0
      ? t('builds.sentence.rows.unprofiled', { ...folded, unprofiled })
      : t('builds.sentence.rows', folded),
    t('builds.sentence.gates', {
      thin: gates.thinMinN,
      ess: formatNumber(gates.fullCardEss),
      rating: String(gates.topMinRating),
    }),
    noPlayTime > 0 ? t('builds.sentence.noPlayTime', { n: noPlayTime }) : null,
    unknownPotentials > 0 ? t('builds.sentence.unknownPotentials', { n: unknownPotentials }) : null,
    dropped.length > 0 ? t('builds.sentence.dropped', { list: formatList(dropped, 'plain') }) : null,
    t('builds.sentence.setTable', { source: formatCoded(catalog.source) }),
  ]);
}

/** The warning for `invariants.fuse`: so many builds are impossible that the statistics cannot be trusted. */
export function fuseSentence({ invariants: { hard, total, byKind } }: BuildsReport): string {
  const kinds = Object.entries(byKind).map(([code, n]) => {
    const key = codeKey('invariant', code);
    return t('builds.fuse.kind', { n, kind: key === null ? code : t(key) });
  });
  return t('builds.fuse', { hard, total, kept: total - hard, kinds: formatList(kinds, 'plain') });
}

export function buildGateSentence({ status, players, ess }: Champion, gates: Gates): string {
  switch (status) {
    case 'below':
      return t('builds.gate.below', { players, thin: gates.thinMinN });
    case 'thin':
      return t('builds.gate.thin', {
        players,
        full: formatNumber(gates.fullCardEss),
        ess: formatFixed(ess, 1),
      });
    default:
      return t('builds.gate.full', { players });
  }
}

export function nicheText(niche: string): string {
  const key = codeKey('niche', niche);
  return key === null ? niche : t(key);
}

/** A main stat that was captured without its id. */
const NO_ID = 'nstnull';

export function buildStatLabel(stat: string): string {
  return stat === NO_ID ? t('builds.stat.noId') : gameLabel(BUILD_STAT_TERM, stat);
}

export function statMark(stat: string) {
  return stat === NO_ID ? {} : gameText(gameTermOf(BUILD_STAT_TERM, stat) ?? undefined);
}

/** How often something was counted, such as "×3". It stays on the line of the word before it. */
export function times(count: number): string {
  return `\u00a0×${formatInteger(count)}`;
}

export function tally(item: string, count: number): string {
  return item + times(count);
}

/** A share from 0 to 1. All shares on the build cards are written here, so that they look alike. */
export function pct(share: number): string {
  return formatPercent(share);
}
