// Lays a unit's build beside another stored build of the same Champion.
import type { BuildComparison, SideName, UnitDetail } from '@orvane/shared';
import { useState } from 'react';
import { Button } from '../../../kit/controls.tsx';
import { t } from '../../../kit/messages.tsx';
import { errorMessage, orvane } from '../../../kit/requests.ts';
import { tipProps } from '../../../kit/tips.ts';
import { BuildComparisonView } from './BuildComparisonView.tsx';

interface CompareControlProps {
  matchId: string;
  side: SideName;
  unit: UnitDetail;
}

type State =
  | { state: 'idle' | 'loading' }
  | { state: 'open'; comparison: BuildComparison }
  | { state: 'error'; message: string };

const BUTTON = {
  idle: 'unit.compare.open',
  error: 'unit.compare.open',
  loading: 'unit.compare.loading',
  open: 'unit.compare.close',
} as const;

export function CompareControl({ matchId, side, unit: { templateId } }: CompareControlProps) {
  const [shown, setShown] = useState<State>({ state: 'idle' });
  async function press() {
    if (shown.state === 'open') return setShown({ state: 'idle' });
    setShown({ state: 'loading' });
    try {
      const comparison = await orvane().matches.compareBuild({ matchId, side, templateId });
      setShown({ state: 'open', comparison });
    } catch (cause) {
      setShown({ state: 'error', message: errorMessage(cause) });
    }
  }
  const tip = { title: t('unit.compare.open.title'), body: t('unit.compare.open.tip') };
  return (
    <div className="compare">
      <div className="compare__control">
        <Button disabled={shown.state === 'loading'} onClick={press} {...tipProps(tip)}>
          {t(BUTTON[shown.state])}
        </Button>
        {shown.state === 'error' && (
          <span className="tone" data-tone="defeat" role="alert">
            {t('unit.compare.loadFailed', { message: shown.message })}
          </span>
        )}
      </div>
      {shown.state === 'open' && <BuildComparisonView comparison={shown.comparison} side={side} />}
    </div>
  );
}
