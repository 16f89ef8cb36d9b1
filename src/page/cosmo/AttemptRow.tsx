// One attempt in a list: how it ended, at which boss, and how far it came.
import type { CosmoAttemptRow } from '@orvane/shared';
import { memo } from 'react';
import { Chip } from '../kit/Chip.tsx';
import { t } from '../kit/messages.tsx';
import { isSame } from '../kit/same.ts';
import { tipProps } from '../kit/tips.ts';
import { CosmoStatusBadge, OutcomeChip, PartyFaces, ScoreText } from './pieces.tsx';
import { type BossName, formatShare, outcomeLabel, stepAndEx } from './words.ts';
import './AttemptRow.css';

interface AttemptRowProps {
  row: CosmoAttemptRow;
  boss: BossName;
  /** The time of day, in words. */
  when: string;
  onOpen(battleUid: string): void;
}

/** Memoized, as there may be thousands of rows. */
export const AttemptRow = memo(({ row, boss, when, onOpen }: AttemptRowProps) => {
  const { battleUid, outcome, gaveUp, damageShareBp } = row;
  // A best attempt is the best at its EX stage. If the stage is unknown, nothing is said.
  const newBest = row.newBest && row.exStage !== null;
  const stepEx = stepAndEx(row.step, row.exStage);
  return (
    <li data-attempt="" data-outcome={outcome}>
      <button
        type="button"
        className="attempt-row open-row"
        // The row's tips open by keyboard only if one of them tells more than the names of the party.
        data-tips={newBest ? '' : undefined}
        aria-label={t('cosmo.row.aria', { outcome: outcomeLabel(outcome), boss: boss.text, stepEx, when })}
        onClick={() => onOpen(battleUid)}
      >
        <span className="mute small">{when}</span>
        <span className="attempt-row__boss strong" {...boss.marks}>
          {boss.text}
        </span>
        <span className="mute">{stepEx}</span>
        <span className="attempt-row__outcome">
          <OutcomeChip outcome={outcome} />
          <CosmoStatusBadge status={row.status} />
        </span>
        <span className="attempt-row__score">
          <span>
            {/* A given-up attempt shows no score. The outcome beside it says why. */}
            {gaveUp ? <span className="dim">{t('cosmo.cell.none')}</span> : <ScoreText row={row} />}
            {newBest && (
              <span {...tipProps({ title: t('cosmo.row.best'), body: t('cosmo.row.best.tip') })}>
                <Chip tone="victory">{t('cosmo.row.best')}</Chip>
              </span>
            )}
          </span>
          {damageShareBp !== null && !gaveUp && (
            <span className="small mute">{t('cosmo.row.share', { share: formatShare(damageShareBp) })}</span>
          )}
        </span>
        <span className="mute small">{turnsText(row)}</span>
        <PartyFaces party={row.party} />
      </button>
    </li>
  );
}, isSame);

/** The end of a fight tells both numbers, so the boss's turns are known wherever they are shown. */
function turnsText({ turns, bossTurns }: CosmoAttemptRow): string {
  return turns === null ? t('cosmo.turns.unknown') : t('cosmo.row.turns', { turns, boss: bossTurns ?? 0 });
}
