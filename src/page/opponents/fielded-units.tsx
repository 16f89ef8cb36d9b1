// The units that an opponent fielded most, as tiles and as running text.

import type { OpponentSummary } from '@orvane/shared';
import { unitLabel } from '../kit/labels.ts';
import { rich, t } from '../kit/messages.tsx';
import { nodeList } from '../kit/node-list.tsx';
import { tipProps } from '../kit/tips.ts';
import { Plate, unitNameProps } from '../kit/units.tsx';

type FieldedUnits = OpponentSummary['mostFielded'];

export function FieldedStrip({ units }: { units: FieldedUnits }) {
  if (units.length === 0) return <p className="dim">{t('opponents.fielded.none')}</p>;
  return (
    <ul className="fielded" data-side="opponent" aria-label={t('opponents.fielded.aria')}>
      {units.map((unit) => {
        const times = t('opponents.fielded.times', { n: unit.count });
        return (
          <li key={unit.templateId} {...tipProps({ title: unitLabel(unit), meta: [times] })}>
            <Plate unit={unit} size={36} />
            <span className="spoken">{`${unitLabel(unit)} ${times}`}</span>
            <span className="small mute" aria-hidden="true">
              {t('opponents.fielded.count', { n: unit.count })}
            </span>
          </li>
        );
      })}
    </ul>
  );
}

export function fieldedUnits(units: FieldedUnits) {
  if (units.length === 0) return t('opponents.fielded.none');
  const nodes = units.map((unit) => (
    <span key={unit.templateId} className="fielded-unit">
      {rich('opponents.fielded.unit', {
        unit: <span {...unitNameProps(unit)}>{unitLabel(unit)}</span>,
        n: unit.count,
      })}
    </span>
  ));
  return nodeList(nodes, 'plain');
}
