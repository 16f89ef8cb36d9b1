// What the week's rotation ban takes from a unit, or why it takes nothing.
import type { SheetRotation } from '@orvane/shared';
import { SHEET_STAT_LABELS } from '../../kit/labels.ts';
import { codedNode } from '../../kit/messages.tsx';
import { gameText, SHEET_STAT_TERM } from '../../kit/terms.ts';
import { appliesSentence, noPenaltySentence, penaltyNumbers } from './sheet-words.ts';
import './RotationBand.css';

/**
 * A null penalty ends in one dim sentence. Otherwise the band gives the reason, one line per entry
 * of the penalty's figures, and then its note. StatSheet draws the band in both of its views, so
 * it stays visible while the figures outside ranked play are shown.
 */
export function RotationBand({ rotation }: { rotation: SheetRotation }) {
  const { penalty } = rotation;
  if (penalty === null) return <p className="dim small">{noPenaltySentence(rotation)}</p>;
  return (
    <div className="rotation-band small" data-tone="hold">
      <p>{appliesSentence(rotation, penalty)}</p>
      <ul>
        {penalty.figures.map((figure) => {
          // Penalised in StatSheet takes its numbers from the same helper, so both places agree on
          // a figure.
          const { baseline, adjusted } = penaltyNumbers(figure);
          return (
            <li key={figure.stat}>
              <span className="mute" {...gameText(SHEET_STAT_TERM[figure.stat])}>
                {SHEET_STAT_LABELS[figure.stat]}
              </span>{' '}
              {baseline} → {adjusted}
            </li>
          );
        })}
      </ul>
      <p className="dim">{codedNode(penalty.note)}</p>
    </div>
  );
}
