// What stands behind a unit's figures, to open one by one: gear, potentials and Journey.
import type { UnitDetail } from '@orvane/shared';
import { Fold } from '../../kit/Fold.tsx';
import { formatInteger } from '../../kit/formatters.ts';
import { t } from '../../kit/messages.tsx';
import { Equipment } from './Equipment.tsx';
import { shareText } from './gear-words.ts';
import { Journey } from './Journey.tsx';
import { Potentials } from './Potentials.tsx';
import { isOnBoard } from './potential-words.ts';

export function BuildFolds({ unit }: { unit: UnitDetail }) {
  return (
    <>
      <Fold title={t('unit.fold.equipment')} readout={gearCount(unit)}>
        <Equipment gear={unit.equipment} damage={unit.gearDamage} />
      </Fold>
      {/* Open at first, as the figures on the card leave out much of what potentials do in a fight. */}
      <Fold title={t('unit.fold.potentials')} readout={potentialCount(unit)} open>
        <Potentials unit={unit} />
      </Fold>
      <Fold title={t('unit.fold.journey')}>
        <Journey unit={unit} />
      </Fold>
    </>
  );
}

function gearCount({ equipment, gearDamage }: UnitDetail): string | undefined {
  if (equipment.length === 0) return undefined;
  const count = formatInteger(equipment.length);
  if (gearDamage.unit === null) return count;
  return t('unit.fold.equipmentReadout', { count, share: shareText(gearDamage.unit) });
}

function potentialCount({ sheet }: UnitDetail): string | undefined {
  if (sheet.potentialsState !== 'observed') return undefined;
  return formatInteger(sheet.potentials.filter(isOnBoard).length);
}
