// Whose builds are compared, and how much of them can be.
import type { BuildComparison, SideName, UnitDetail } from '@orvane/shared';
import { formatWhen, joinSentences, shortened } from '../../../kit/formatters.ts';
import { A_TEAM, B_TEAM, teamLabel, unitLabel } from '../../../kit/labels.ts';
import { t } from '../../../kit/messages.tsx';
import type { CompareGroup } from './rows.ts';

/**
 * Both types leave out null, so a caller has to rule out a missing owner or source before it calls
 * `sourceLabel`. `subjectLabel` takes the whole comparison and copes with a missing owner itself.
 */
type Owner = NonNullable<BuildComparison['owner']>;
type Source = NonNullable<BuildComparison['source']>;

export function subjectLabel({ owner }: BuildComparison, subject: UnitDetail, side: SideName): string {
  // Only an owner with `placed` false is named by player or team, and then `side` plays no part. A
  // missing owner gives undefined here, not false, and goes on to the wording by side.
  if (owner?.placed === false)
    return owner.displayName === null
      ? t('unit.compare.subject.team', { team: teamLabel(owner.team) })
      : t('unit.compare.subject.player', { name: shortened(owner.displayName) });
  return side === 'self'
    ? t('unit.compare.subject.self')
    : t('unit.compare.subject.unit', { unit: unitLabel(subject) });
}

export function sourceLabel({ kind, side, displayName, playedAt }: Source, { team, placed }: Owner): string {
  const name = displayName === null ? null : shortened(displayName);
  if (kind === 'same-match') {
    // The order matters: a placed owner on the own side gets this text even if a name is known.
    if (placed && side === 'self') return t('unit.compare.source.sameMatchSelf');
    if (name !== null) return t('unit.compare.source.sameMatchPlayer', { name });
    if (placed) return t('unit.compare.source.sameMatchOpponent');
    // Reached only without a name and with an owner that is not placed. The source is then called
    // by the team opposite the owner's: B_TEAM for an owner in A_TEAM.
    return t('unit.compare.source.sameMatchTeam', {
      team: teamLabel(team === A_TEAM ? B_TEAM : A_TEAM),
    });
  }
  const when = playedAt === null ? null : formatWhen(playedAt);
  if (kind === 'own-earlier')
    return when === null
      ? t('unit.compare.source.ownEarlierUndated')
      : t('unit.compare.source.ownEarlier', { when });
  if (name === null)
    return when === null
      ? t('unit.compare.source.opponentEarlierUndated')
      : t('unit.compare.source.opponentEarlier', { when });
  return when === null
    ? t('unit.compare.source.playerEarlierUndated', { name })
    : t('unit.compare.source.playerEarlier', { name, when });
}

/**
 * The flags choose only the wording. The number covers all unknown rows, including those that are
 * unknown for another reason.
 */
function cannotSentence(unknown: number, slotUnknown: boolean, idUnknown: boolean): string | null {
  if (unknown === 0) return null;
  const n = { n: unknown };
  if (slotUnknown) return t(idUnknown ? 'unit.compare.cannotSlotId' : 'unit.compare.cannotSlot', n);
  return t(idUnknown ? 'unit.compare.cannotId' : 'unit.compare.cannot', n);
}

/** The sentence above the table: how many rows differ. */
export function headline(groups: readonly CompareGroup[]): string {
  const rows = groups.flatMap((group) => group.rows);
  const differing = rows.filter(({ differs }) => differs).length;
  const cannot = cannotSentence(
    rows.filter(({ unknown }) => unknown).length,
    rows.some(({ slotUnknown }) => slotUnknown),
    rows.some(({ idUnknown }) => idUnknown),
  );
  // With 3 differing and 2 unknown rows, the first sentence gets 3 and the second 2. No row counts
  // twice, as no verdict is both. The builds are called the same only if both numbers are 0.
  if (differing > 0) return joinSentences([t('unit.compare.differ', { n: differing }), cannot]);
  return cannot === null ? t('unit.compare.same') : joinSentences([t('unit.compare.noneDiffer'), cannot]);
}
