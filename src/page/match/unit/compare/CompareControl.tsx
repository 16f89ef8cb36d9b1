// Compares a unit's build with another stored build of the same Champion.
import type { BuildComparison, SideName, UnitDetail } from '@orvane/shared';
import { useState } from 'react';
import { Button } from '../../../kit/controls.tsx';
import { t } from '../../../kit/messages.tsx';
import { orvane } from '../../../kit/requests.ts';
import { tipProps } from '../../../kit/tips.ts';
import { useAction } from '../../../kit/use-action.ts';
import { BuildComparisonView } from './BuildComparisonView.tsx';

interface CompareControlProps {
  matchId: string;
  side: SideName;
  unit: UnitDetail;
}

/**
 * The comparison is also the open state: null means closed. Closing discards the result, so
 * opening again sends a new request.
 */
export function CompareControl({ matchId, side, unit: { templateId } }: CompareControlProps) {
  const [comparison, setComparison] = useState<BuildComparison | null>(null);
  const { busy, error, run } = useAction();
  // The state is set only after the request has resolved. If it rejects, the comparison stays
  // null, the table stays closed and the button still offers to open it. The message beside the
  // button comes from the error that useAction returns.
  const open = () =>
    run(async () => setComparison(await orvane().matches.compareBuild({ matchId, side, templateId })));
  // This is a message key and not yet text. While a request runs, the loading key replaces it and
  // the button is disabled.
  const label = comparison === null ? 'unit.compare.open' : 'unit.compare.close';
  const tip = { title: t('unit.compare.open.title'), body: t('unit.compare.open.tip') };
  return (
    <div className="compare">
      <div className="compare__control">
        <Button
          disabled={busy}
          onClick={comparison === null ? open : () => setComparison(null)}
          {...tipProps(tip)}
        >
          {t(busy ? 'unit.compare.loading' : label)}
        </Button>
        {error !== null && (
          <span className="tone" data-tone="defeat" role="alert">
            {t('unit.compare.loadFailed', { message: error })}
          </span>
        )}
      </div>
      {comparison !== null && <BuildComparisonView comparison={comparison} side={side} />}
    </div>
  );
}
