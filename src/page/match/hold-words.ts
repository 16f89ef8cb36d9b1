// Why a match is not counted, in words: one sentence for the match, one line for each of its holds.
import type { HoldInfo, MatchDetailView, TeamName } from '@orvane/shared';
import { issueLabel } from '../kit/labels.ts';
import { englishNode, has, rich, type TextNode, t } from '../kit/messages.tsx';

/**
 * The info on the hold at this index. `holds` and `holdInfo` have the same order: the texts are stored with the match,
 * and the main process works out their info for each answer.
 */
export function holdInfoAt({ holdInfo }: Pick<MatchDetailView, 'holdInfo'>, at: number): HoldInfo {
  return holdInfo[at] ?? { source: 'unknown' };
}

/** Whether the capture began too late to see the teams. */
function isLostStart(info: HoldInfo): boolean {
  return info.source === 'engine' && info.kind === 'start-not-captured';
}

export function holdText(hold: string, info: HoldInfo, selfTeam: TeamName | null): TextNode {
  if (info.source === 'quality') {
    const { side, code } = info;
    return issueLabel(side === null ? code : `${side}_${code}`, selfTeam);
  }
  const detail = englishNode(hold);
  if (info.source === 'unknown') return detail;
  const key = `hold.engine.${info.kind}`;
  return has(key) ? rich(key, { detail }) : detail;
}

/** What the holds of the match mean for it; null when it is complete and counted. */
export function heldNotice(detail: MatchDetailView): string | null {
  const { status, holds, issues, capture } = detail;
  if (status === 'complete') return holds.length === 0 ? null : t('match.notice.notCounted');
  // `holds` lists the issues of the match's data too. These never hold a match. The `source` of their info would not tell
  // them from a conflict.
  const otherHolds = holds.flatMap((hold, at) => (issues.includes(hold) ? [] : holdInfoAt(detail, at)));
  if (status === 'held' && otherHolds.length > 0 && otherHolds.every(isLostStart))
    return t('match.notice.startLost');
  if (capture.evidencePath === null) return t('match.notice.noSlice', { status });
  const isPartial = capture.warningInfo.some((info) => info?.code === 'evidence-slice-incomplete');
  return t(isPartial ? 'match.notice.partialSlice' : 'match.notice.readAgain', { status });
}
