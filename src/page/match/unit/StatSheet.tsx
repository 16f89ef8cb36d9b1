// The eight combat figures of a unit as ranked play computes them, and as they are outside of it.
import type { SheetFigure, UnitSheet } from '@orvane/shared';
import { useState } from 'react';
import { useArt } from '../../kit/art.ts';
import { Switch } from '../../kit/controls.tsx';
import { SHEET_STAT_LABELS, sheetNumber } from '../../kit/labels.ts';
import { Icon } from '../../kit/layout.tsx';
import { codedNode, t } from '../../kit/messages.tsx';
import { gameText, SHEET_STAT_TERM, term } from '../../kit/terms.ts';
import { tipItem } from '../../kit/tips.ts';
import { HelpMark } from '../TipButton.tsx';
import { RotationBand } from './RotationBand.tsx';
import { SheetLedgers } from './SheetLedgers.tsx';
import { type PenaltyFigure, penaltyNumbers, sheetNote, statParam } from './sheet-words.ts';
import './StatSheet.css';

/**
 * The figures pass from here to Figure one by one. In the ranked view each shows its ranked value;
 * in the other view it shows its value in the game, or the unscaled one where that is missing. The
 * switch names the second view by whether the sheet has account flats.
 */
export function StatSheet({ sheet }: { sheet: UnitSheet }) {
  // This stands before the early return because React needs the same hooks in the same order at
  // every render.
  const [view, setView] = useState<'ranked' | 'ingame'>('ranked');
  const { figures, accountFlats, rotation, ledgers } = sheet;
  // A sheet without figures shows only its holds: the rotation band and the ledgers are left out
  // as well.
  if (figures === null) return <HeldSheet sheet={sheet} />;
  const isRanked = view === 'ranked';
  // Undefined in the second view or without a penalty, so no figure gets an adjusted number there.
  // Otherwise each figure looks up its penalty by stat, and those the ban does not touch find
  // none.
  const penalised = isRanked ? rotation.penalty?.figures : undefined;
  return (
    <section className="sheet">
      <div className="sheet__head">
        <h5>{t('unit.sheet.title')}</h5>
        <HelpMark tip={{ title: t('unit.sheet.note.title'), body: sheetNote(sheet) }} />
        <div data-stat-view="" className="sheet__view">
          <Switch
            label={t('unit.sheet.view.aria')}
            options={[
              { value: 'ranked', label: t('unit.sheet.ranked') },
              {
                value: 'ingame',
                label: t(accountFlats === null ? 'unit.sheet.fullStrength' : 'unit.sheet.inGame'),
              },
            ]}
            selected={view}
            onSelect={setView}
          />
        </div>
      </div>
      <dl className="sheet__figures" data-tips="" data-banned={rotation.applies || undefined}>
        {figures.map((figure) => (
          <Figure
            key={figure.stat}
            figure={figure}
            value={isRanked ? figure.ranked : (figure.inGame ?? figure.unscaled)}
            penalty={penalised?.find(({ stat }) => stat === figure.stat)}
          />
        ))}
      </dl>
      <RotationBand rotation={rotation} />
      {ledgers !== null && <SheetLedgers ledgers={ledgers} />}
    </section>
  );
}

/**
 * The value is already chosen for the current view, so Figure need not know which view is open. An
 * undefined penalty means that nothing is drawn beside the value.
 */
interface FigureProps {
  figure: SheetFigure;
  value: number;
  penalty: PenaltyFigure | undefined;
}

/**
 * The percent flag travels with the figure and goes to sheetNumber with the value, in either view.
 */
function Figure({ figure: { stat, percent }, value, penalty }: FigureProps) {
  const { stats } = useArt();
  return (
    <div className="sheet__figure">
      <dt>
        <Icon src={stats[stat]} />
        <span {...gameText(SHEET_STAT_TERM[stat])}>{SHEET_STAT_LABELS[stat]}</span>
      </dt>
      <dd>
        <span className="sheet__value">{sheetNumber(value, percent)}</span>
        {penalty !== undefined && <Penalised figure={penalty} />}
      </dd>
    </div>
  );
}

/** The figure under the rotation ban. */
function Penalised({ figure }: { figure: PenaltyFigure }) {
  // One call supplies both the adjusted number on the page and the numbers in the tip, so the two
  // cannot drift apart.
  const numbers = penaltyNumbers(figure);
  const tip = {
    title: term('SI_ROTATION_BAN'),
    meta: [t('unit.rotation.figure', { stat: statParam(figure.stat), ...numbers })],
  };
  return (
    <span className="small tone" data-tone="hold" {...tipItem(tip)}>
      {numbers.adjusted}
    </span>
  );
}

/** Drawn instead of figures that might be wrong: says why, and what would help. */
function HeldSheet({ sheet }: { sheet: UnitSheet }) {
  // The issue's text serves as the key, so it has to be unique among the holds of one sheet.
  return (
    <section className="sheet">
      <p className="tone" data-tone="hold">
        {t('unit.sheet.held')}
      </p>
      <ul className="sheet__holds">
        {sheet.holds.map(({ issue, release }) => (
          <li key={issue.text}>
            <p>{codedNode(issue)}</p>
            <p className="mute small">{codedNode(release)}</p>
          </li>
        ))}
      </ul>
    </section>
  );
}
