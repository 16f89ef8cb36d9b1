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
  /** Whether the card is open at first. */
  defaultOpen: boolean;
  /** The match that the build is from. If set, the card offers to compare the build with another one. */
  compare?: { matchId: string };
  /** The side whose colour the name has; null when it is unknown which side was the player's. */
  tone?: SideName | null;
  onToggle?(open: boolean): void;
}

export function UnitCard({ unit, side, defaultOpen, compare, tone = side, onToggle }: UnitCardProps) {
  const [open, setOpen] = useState(defaultOpen);
  // Once opened, the content stays on the page, so that folds inside it stay open too.
  const [seen, setSeen] = useState(defaultOpen);
  function toggle(next: boolean) {
    if (next === open) return;
    setOpen(next);
    if (next) setSeen(true);
    onToggle?.(next);
  }
  // The browser would open the card before its content is drawn, and show an empty card for a moment.
  function press(event: MouseEvent) {
    event.preventDefault();
    toggle(!open);
  }
  return (
    <details
      className="unit-card"
      data-side={tone ?? undefined}
      open={open}
      // The browser's own search opens a card in which it finds something.
      onToggle={(event) => toggle(event.currentTarget.open)}
    >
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
            {compare !== undefined && (
              <div className="unit-card__compare">
                <CompareControl matchId={compare.matchId} side={side} unit={unit} />
              </div>
            )}
          </div>
        </div>
      )}
    </details>
  );
}
