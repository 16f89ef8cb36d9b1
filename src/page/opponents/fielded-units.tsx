// The units that an opponent fielded most, as tiles and as running text.
import type { OpponentSummary } from '@orvane/shared';
import { Fragment } from 'react';
import { listSeparators } from '../kit/formatters.ts';
import { unitLabel } from '../kit/labels.ts';
import { rich, t } from '../kit/messages.tsx';
import { gameText } from '../kit/terms.ts';
import { tipProps } from '../kit/tips.ts';
import { Plate } from '../kit/units.tsx';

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
  const separators = listSeparators(units.length, 'plain');
  return units.map((unit, at) => {
    const name = unit.name === null ? unitLabel(unit) : <span {...gameText()}>{unit.name}</span>;
    return (
      <Fragment key={unit.templateId}>
        {rich('opponents.fielded.unit', { unit: name, n: unit.count })}
        {separators[at]}
      </Fragment>
    );
  });
}
