// The gear of two builds, slot by slot.
import type { GearPieceView, StatLineView, UnitDetail } from '@orvane/shared';
import type { ReactElement } from 'react';
import { formatInteger } from '../../../kit/formatters.ts';
import { statLabel, statValue } from '../../../kit/labels.ts';
import { unbroken } from '../../../kit/line-ends.ts';
import { rich, type TextNode, t } from '../../../kit/messages.tsx';
import { nodeList } from '../../../kit/node-list.tsx';
import { GEAR_SLOT_TERM, gameTermOf, gameText, STAT_TERM, term, termParam } from '../../../kit/terms.ts';
import { gearLabel } from '../gear-words.ts';
import {
  adoptSlots,
  isSlotless,
  lineKey,
  type Pair,
  type Placement,
  pairLoose,
  pieceVerdict,
  placePieces,
  SLOTS,
  slotOf,
} from './placement.ts';
import { type CompareRow, UNKNOWN } from './rows.ts';

type Pieces = Pick<UnitDetail, 'equipment'>;

const SLOT_UNKNOWN = { ...UNKNOWN, slotUnknown: true };

/**
 * One row for each slot, then the pieces left over. The game data tells the slot of a piece, but may lack a new item. Say
 * that it lacks item 70, which one build wears:
 * - If the other build wears item 70 as its ring, the two are compared as rings.
 * - Otherwise item 70 gets a row of its own. As it may be in any slot that seems empty, a row that depends on its slot is
 *   marked as unknown and not as different.
 */
export function gearRows(subject: Pieces, other: Pieces): CompareRow[] {
  const right = placePieces(other.equipment);
  const ours = adoptSlots(placePieces(subject.equipment), right);
  const theirs = adoptSlots(right, ours);
  const pairs = pairLoose(ours.loose, theirs.loose);
  // An item that both builds wear is in the same slot of both, so it leaves no doubt about the empty ones.
  const mayFillEmptySlot = pairs.some(
    ([a, b]) => slotOfEither(a, b) === null && a?.templateId !== b?.templateId,
  );
  return [
    ...SLOTS.map((slot): CompareRow => {
      const a = ours.placed.get(slot) ?? null;
      const b = theirs.placed.get(slot) ?? null;
      const isUnknown = a === null && b === null && mayFillEmptySlot;
      return {
        key: slot,
        label: <span {...gameText(GEAR_SLOT_TERM[slot])}>{term(GEAR_SLOT_TERM[slot])}</span>,
        left: a === null ? emptySlot(ours) : gearCell(a, b),
        right: b === null ? emptySlot(theirs) : gearCell(b, a),
        ...(isUnknown ? SLOT_UNKNOWN : pieceVerdict(a, b)),
      };
    }),
    ...pairs.map((pair, at) => looseRow(pair, at, ours, theirs)),
  ];
}

const hasSlotless = ({ loose }: Placement): boolean => loose.some(isSlotless);

function emptySlot(side: Placement): string {
  return t(hasSlotless(side) ? 'unit.compare.noneKnown' : 'unit.compare.none');
}

const slotOfEither = (...[a, b]: Pair) => (a && slotOf(a)) ?? (b && slotOf(b));

function looseRow([a, b]: Pair, at: number, ours: Placement, theirs: Placement): CompareRow {
  const slot = slotOfEither(a, b);
  // If only one build has a piece here, a piece without a slot of the other build could be its counterpart.
  const isNone = slot !== null && !hasSlotless(a === null ? ours : theirs);
  const missing = t(isNone ? 'unit.compare.none' : 'unit.compare.unknown');
  const isKnown =
    a === null || b === null ? isNone : a.templateId === b.templateId || fillSameSlots(ours, theirs);
  return {
    key: `loose ${at}`,
    label:
      slot === null
        ? t('unit.compare.slotUnknown')
        : t('unit.compare.anotherPiece', { slot: termParam(GEAR_SLOT_TERM[slot]) }),
    left: a === null ? missing : gearCell(a, b),
    right: b === null ? missing : gearCell(b, a),
    ...(isKnown ? pieceVerdict(a, b) : SLOT_UNKNOWN),
  };
}

/**
 * Whether both builds have the same empty slots, and each just enough pieces without a slot to fill them. Then different
 * items are a difference, whichever of these slots they are in.
 */
function fillSameSlots(ours: Placement, theirs: Placement): boolean {
  return (
    SLOTS.every((slot) => ours.placed.has(slot) === theirs.placed.has(slot)) &&
    [ours, theirs].every(
      ({ placed, loose }) => placed.size + loose.filter(isSlotless).length === SLOTS.length,
    )
  );
}

/** A piece with its stats on one line. The stats that the other piece lacks are marked. */
function gearCell(piece: GearPieceView, other: GearPieceView | null): ReactElement {
  const { name, level, mainStat, substats } = piece;
  const theirs = new Set(
    other === null ? [] : [other.mainStat, ...other.substats].map((line) => line && lineKey(line)),
  );
  const lineIn = (line: StatLineView) => (
    <span data-differs={(other !== null && !theirs.has(lineKey(line))) || undefined}>{lineNode(line)}</span>
  );
  const values = {
    name: (
      <span className="comparison__piece" {...(name !== null && gameText())}>
        {gearLabel(piece)}
      </span>
    ),
    main: mainStat === null ? t('unit.gear.mainNotCaptured') : lineIn(mainStat),
    subs: <span className="comparison__subs">{nodeList(substats.map(lineIn), 'plain')}</span>,
  };
  const isPlain = substats.length === 0;
  if (level === null)
    return rich(isPlain ? 'unit.compare.gearNoLevel' : 'unit.compare.gearNoLevelSubs', values);
  const known = { ...values, level: formatInteger(level) };
  return rich(isPlain ? 'unit.compare.gear' : 'unit.compare.gearSubs', known);
}

/** A stat and its value, without a line break between them. */
function lineNode(line: StatLineView): TextNode {
  const termId = line.stat === null ? null : gameTermOf(STAT_TERM, line.stat);
  return (
    <>
      <span {...(termId !== null && gameText(termId))}>{unbroken(statLabel(line))}</span>
      {`\u00A0${statValue(line)}`}
    </>
  );
}
