// A unit or a Break Skill by its name in a fight: with its picture and its side's colour, or within a sentence.
import type { UnitInfo } from '@orvane/shared';
import { Icon } from '../kit/layout.tsx';
import type { TextNode } from '../kit/messages.tsx';
import { gameText } from '../kit/terms.ts';
import { Portrait } from '../kit/units.tsx';
import { type BattleNames, catalogNamed } from './names.ts';
import './Who.css';

/** A unit whose template the fight does not tell goes by its number in the fight. */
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

/** A name that stands alone, or in a sentence without a word that goes by its sound: all others take `inlineName`. */
export function unitNameNode(unitId: number | null, names: BattleNames): TextNode {
  const name = names.unitName(unitId);
  return catalogNamed(unitId, names) ? <span {...gameText()}>{name}</span> : name;
}

/**
 * A name inside a sentence: an element only where its language has to be marked. The Korean particle behind a name goes
 * by its last sound, which an element does not tell.
 */
export function inlineName(name: string, game: boolean, term?: string): TextNode {
  const marks = gameText(term);
  return game && 'lang' in marks ? <span {...marks}>{name}</span> : name;
}
