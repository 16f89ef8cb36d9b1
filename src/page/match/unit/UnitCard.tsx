// One fielded unit: who it is at a glance, and its whole build when the player opens it.
import type { SideName, UnitDetail } from '@orvane/shared';
import { type MouseEvent, useState } from 'react';
import { BuildFolds } from './BuildFolds.tsx';
import { CompareControl } from './compare/CompareControl.tsx';
import { StatSheet } from './StatSheet.tsx';
import { UnitFace } from './UnitFace.tsx';
import './UnitCard.css';

interface UnitCardProps {
  unit: UnitDetail;
  side: SideName;
  matchId: string;
  onToggle(open: boolean): void;
}

export function UnitCard({ unit, side, matchId, onToggle }: UnitCardProps) {
  const [open, setOpen] = useState(false);
  // What was opened once stays, with everything that the player has opened in it.
  const [seen, setSeen] = useState(false);
  function toggle(next: boolean) {
    if (next === open) return;
    setOpen(next);
    if (next) setSeen(true);
    onToggle(next);
  }
  // The browser opens a disclosure before the page hears of it: by itself it would show an empty card for a moment.
  function press(event: MouseEvent) {
    event.preventDefault();
    toggle(!open);
  }
  return (
    <details className="unit-card" open={open} onToggle={(event) => toggle(event.currentTarget.open)}>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: a summary is a control, also for the keyboard */}
      <summary className="opens" data-tips="" onClick={press}>
        <UnitFace unit={unit} />
      </summary>
      {seen && (
        <div className="unit-card__frame">
          <div className="unit-card__body">
            <StatSheet sheet={unit.sheet} />
            <div className="unit-card__folds">
              <BuildFolds unit={unit} />
            </div>
            <div className="unit-card__compare">
              <CompareControl matchId={matchId} side={side} unit={unit} />
            </div>
          </div>
        </div>
      )}
    </details>
  );
}
