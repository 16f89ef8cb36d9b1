// What a closed unit card tells: name, level, limit break, sigil, traits and skills.
import type { UnitDetail } from '@orvane/shared';
import { formatInteger } from '../../kit/formatters.ts';
import { unitLabel } from '../../kit/labels.ts';
import { t } from '../../kit/messages.tsx';
import { gameText, term } from '../../kit/terms.ts';
import { Plate, unitNameProps } from '../../kit/units.tsx';
import { ElementClassMark, SigilBadge, StarRow, Trait } from './marks.tsx';
import { SkillTiles } from './SkillTiles.tsx';
import './UnitFace.css';

/**
 * Missing facts are mostly said in words instead of being left blank: a level that was not
 * observed has its own text, and the class counts as unknown only when both class and element are
 * null. The leader mark needs an explicit true, so a unit whose role is not known gets none.
 */
export function UnitFace({ unit }: { unit: UnitDetail }) {
  const { name, title, templateId, isLeader, bannedInDraft } = unit;
  // Takes the largest picture there is and falls back to the smaller ones. Plate receives only the
  // result, under the name portrait.
  const portrait = unit.portraitLarge ?? unit.portraitMedium ?? unit.portrait;
  return (
    <div className="unit-face">
      <Plate unit={{ templateId, name, portrait }} size={64}>
        <ElementClassMark element={unit.element} unitClass={unit.class} />
      </Plate>
      <div className="unit-face__words">
        <h4 className="unit-face__name" data-removed={bannedInDraft || undefined}>
          <span className="side" {...unitNameProps(unit)}>
            {unitLabel(unit)}
          </span>
          {title !== null && (
            <span className="dim" {...gameText()}>
              {title}
            </span>
          )}
          {isLeader === true && (
            <span className="unit-face__leader dim" {...gameText('SI_LEADER')}>
              {term('SI_LEADER')}
            </span>
          )}
        </h4>
        <div className="unit-face__facts small">
          {unit.levelObserved ? (
            <span>{t('unit.level', { level: formatInteger(unit.level) })}</span>
          ) : (
            <span className="mute">{t('unit.levelNotObserved')}</span>
          )}
          <StarRow value={unit.limitBreak} />
          <SigilBadge value={unit.sigil} />
          {unit.class === null && unit.element === null && (
            <span className="dim">{t('unit.classUnknown')}</span>
          )}
          <Trait kind="class" value={unit.class} />
          <Trait kind="element" value={unit.element} />
        </div>
        <div className="unit-face__foot small">
          <Standing unit={unit} />
          <SkillTiles unit={unit} />
        </div>
      </div>
    </div>
  );
}

/** Whether the unit fought or was banned, and its resonance and favor. */
function Standing({ unit: { bannedInDraft, fielded, resonance, favor } }: { unit: UnitDetail }) {
  // The ban is tested first, so a unit banned in the draft reads as removed whatever its fielded
  // flag says. The result completes the message key below, so a further state would need a message
  // under unit.state as well.
  const state = bannedInDraft ? 'removed' : fielded ? 'fielded' : 'notFielded';
  // Resonance and favor are tested against null and not for truth, so a value of 0 is shown as a
  // number and not as missing.
  return (
    <span className="dim dots">
      <span>{t(`unit.state.${state}`)}</span>
      <span>
        {resonance === null
          ? t('unit.resonanceNotCaptured')
          : t('unit.resonance', { value: formatInteger(resonance) })}
      </span>
      <span>
        {favor === null ? t('unit.favorNotCaptured') : t('unit.favor', { value: formatInteger(favor) })}
      </span>
    </span>
  );
}
