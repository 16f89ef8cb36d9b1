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
 * Orvane's game data tells the slot of a piece, but may lack a new item. A piece whose slot is unknown is compared with
 * the most likely piece of the other build. If several are possible, the row is marked as unknown and not as different.
 */
export function gearRows(subject: Pieces, other: Pieces): CompareRow[] {
  const right = placePieces(other.equipment);
  const ours = adoptSlots(placePieces(subject.equipment), right);
  const theirs = adoptSlots(right, ours);
  const pairs = pairLoose(ours.loose, theirs.loose);
  // If a piece has neither a slot nor a piece to compare it with, it may belong in any slot that seems empty.
  const isDrifting = pairs.some(
    ([a, b]) =>
      a?.templateId !== b?.templateId && [a, b].some((piece) => piece !== null && isSlotless(piece)),
  );
  return [
    ...SLOTS.map((slot): CompareRow => {
      const a = ours.placed.get(slot) ?? null;
      const b = theirs.placed.get(slot) ?? null;
      const isOpen = a === null && b === null && isDrifting;
      return {
        key: slot,
        label: <span {...gameText(GEAR_SLOT_TERM[slot])}>{term(GEAR_SLOT_TERM[slot])}</span>,
        left: a === null ? absentPiece(ours) : gearCell(a, b),
        right: b === null ? absentPiece(theirs) : gearCell(b, a),
        ...(isOpen ? SLOT_UNKNOWN : pieceVerdict(a, b)),
      };
    }),
    ...pairs.map((pair, at) => pairRow(pair, at, ours, theirs)),
  ];
}

const isVague = ({ loose }: Placement): boolean => loose.some(isSlotless);

/** Whether both builds have the same empty slots, and each just enough pieces without a slot to fill them. */
function isSettled(ours: Placement, theirs: Placement): boolean {
  const empty = ({ placed }: Placement) => SLOTS.filter((slot) => !placed.has(slot));
  const fills = (side: Placement) => side.loose.filter(isSlotless).length === empty(side).length;
  return empty(ours).join() === empty(theirs).join() && fills(ours) && fills(theirs);
}

function absentPiece(side: Placement): string {
  return t(isVague(side) ? 'unit.compare.noneKnown' : 'unit.compare.none');
}

function pairRow([a, b]: Pair, at: number, ours: Placement, theirs: Placement): CompareRow {
  const slot = (a && slotOf(a)) ?? (b && slotOf(b));
  const isAbsent = slot !== null && !isVague(a === null ? ours : theirs);
  const absent = t(isAbsent ? 'unit.compare.none' : 'unit.compare.unknown');
  const isOpen =
    a === null || b === null ? !isAbsent : a.templateId !== b.templateId && !isSettled(ours, theirs);
  return {
    key: `loose ${at}`,
    label:
      slot === null
        ? t('unit.compare.slotUnknown')
        : t('unit.compare.anotherPiece', { slot: termParam(GEAR_SLOT_TERM[slot]) }),
    left: a === null ? absent : gearCell(a, b),
    right: b === null ? absent : gearCell(b, a),
    ...(isOpen ? SLOT_UNKNOWN : pieceVerdict(a, b)),
  };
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
