// A unit or a Break Skill by its name in a fight: with its picture and its side's colour, or within a sentence.
import type { UnitInfo } from '@orvane/shared';
import { Icon } from '../kit/layout.tsx';
import type { TextNode } from '../kit/messages.tsx';
import { gameText } from '../kit/terms.ts';
import { Portrait } from '../kit/units.tsx';
import { type BattleNames, catalogNamed } from './names.ts';
import './Who.css';

/** If the unit's template is unknown, its number in the fight stands for the picture. */
export function UnitPortrait({ unit }: { unit: UnitInfo }) {
  return <Portrait src={unit.portrait} name={unit.name} templateId={unit.templateId ?? unit.unitId} />;
}

interface WhoProps {
  unitId: number | null;
  names: BattleNames;
}

export function Who({ unitId, names }: WhoProps) {
  const unit = names.unit(unitId);
  const actor = names.breakSkillActor(unitId);
  const side = actor?.side ?? unit?.side;
  const name = names.unitName(unitId);
  if (side === undefined) return <span className="who">{name}</span>;
  return (
    <span className="who" data-side={names.sideClass(side)}>
      {unit === null ? (
        <Icon className="who__icon" src={actor?.icon ?? null} />
      ) : (
        <span className="plate">
          <UnitPortrait unit={unit} />
        </span>
      )}
      <span className="who__name" {...(catalogNamed(unitId, names) && gameText())}>
        {name}
      </span>
    </span>
  );
}

/** A unit's name as an element. Inside a sentence that may have a Korean particle after the name, use `inlineName`. */
export function unitNameNode(unitId: number | null, names: BattleNames): TextNode {
  const name = names.unitName(unitId);
  return catalogNamed(unitId, names) ? <span {...gameText()}>{name}</span> : name;
}

/**
 * A name inside a sentence. It stays plain text unless its language has to be marked, as a Korean particle is chosen by
 * the last sound of the text before it, and an element hides that.
 */
export function inlineName(name: string, game: boolean, term?: string): TextNode {
  const marks = gameText(term);
  return game && 'lang' in marks ? <span {...marks}>{name}</span> : name;
}
