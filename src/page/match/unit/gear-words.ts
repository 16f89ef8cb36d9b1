// What a unit wore, in words: the sets that its pieces complete, and what their substats are worth.
import type { GearDamage, GearPieceView, SetRef } from '@orvane/shared';
import { formatInteger, formatPercent } from '../../kit/formatters.ts';
import { NO_ID } from '../../kit/labels.ts';
import { formatCoded, t } from '../../kit/messages.tsx';
import { fillGameTemplate, GEAR_SLOT_TERM, GRADE_TERM, gameLabel, term } from '../../kit/terms.ts';
import type { TipContent } from '../../kit/tips.ts';

export function gearLabel({ name, templateId }: Pick<GearPieceView, 'name' | 'templateId'>): string {
  if (name !== null) return name;
  return templateId === NO_ID ? t('unit.gear.noId') : t('unit.gear.unnamed', { id: String(templateId) });
}

/** A set that the game data lacks has no name. */
interface WornSet extends Omit<SetRef, 'name'> {
  name: string | null;
}

export interface SetGroup {
  set: WornSet;
  count: number;
  activations: number;
  active: boolean;
}

function setOf({ set, setId }: GearPieceView): WornSet | null {
  if (set !== null) return set;
  return setId === null ? null : { id: setId, name: null, pieces: null, icon: null, desc: null };
}

/** The sets to which the pieces belong. Complete sets come first. */
export function setGroups(gear: readonly GearPieceView[]): SetGroup[] {
  const worn = gear.map(setOf).filter((set) => set !== null);
  const groups = [...Map.groupBy(worn, ({ id }) => id).values()].map((alike): SetGroup => {
    const set = alike[0]!;
    const count = alike.length;
    const activations = set.pieces !== null && set.pieces > 0 ? Math.floor(count / set.pieces) : 0;
    return { set, count, activations, active: activations > 0 };
  });
  return groups.sort((a, b) => Number(b.active) - Number(a.active) || b.count - a.count);
}

export function setName({ id, name }: Pick<WornSet, 'id' | 'name'>): string {
  return name ?? t('unit.set.unnamed', { id: String(id) });
}

export function setPieces({ set: { pieces }, count }: SetGroup): string {
  const worn = formatInteger(count);
  return pieces === null
    ? t('unit.set.piecesUnknown', { count: worn })
    : t('unit.set.pieces', { count: worn, total: pieces });
}

/** A share of damage, always with a plus or a minus. */
export function shareText(share: number): string {
  return formatPercent(share, { decimals: 1, grouping: false, sign: 'always' });
}

/** Tier, grade and slot of a piece, as far as they are known. */
export function gearTerms({ tier, grade, slot }: Pick<GearPieceView, 'tier' | 'grade' | 'slot'>): string[] {
  return [
    tier === null ? null : fillGameTemplate(term('SI_EQUIP_TIER_ICON'), [tier]),
    grade === null || grade === '' ? null : gameLabel(GRADE_TERM, grade),
    slot === null ? null : gameLabel(GEAR_SLOT_TERM, slot),
  ].filter((word) => word !== null);
}

export function gearLevel(level: number | null): string {
  return level === null ? t('unit.levelNotCaptured') : t('unit.gear.level', { level: formatInteger(level) });
}

/** Why the damage of a unit's gear could not be computed. */
export function readoutWhy(damage: GearDamage | undefined): string {
  if (damage === undefined) return t('unit.readout.none');
  return damage.unavailable === null ? t('unit.readout.failed') : formatCoded(damage.unavailable);
}

export function unknownReadoutTip(damage: GearDamage | undefined): TipContent {
  return { title: t('unit.readout.unknown'), body: readoutWhy(damage) };
}

interface Readout {
  text: string;
  tip: TipContent;
  dim: boolean;
}

/** What one piece's substats add to the damage. `value` is null for a piece without known substats. */
export function pieceReadout(value: number | null): Readout {
  if (value === null)
    return {
      text: t('unit.readout.piece.noLines'),
      tip: { title: t('unit.readout.piece.noLines.title'), body: t('unit.readout.piece.noLines.tip') },
      dim: true,
    };
  const share = shareText(value);
  const isNothing = value === 0;
  return {
    text: t('unit.readout.piece', { share }),
    tip: {
      title: t('unit.readout.piece.title'),
      meta: [share],
      body: t(isNothing ? 'unit.readout.piece.zero.tip' : 'unit.readout.piece.tip'),
    },
    dim: isNothing,
  };
}
