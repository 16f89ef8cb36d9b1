// Two builds of one Champion, row by row: what differs, what is the same, and what cannot be compared.
import type { PairedSkill, SheetPotentialRow, UnitDetail } from '@orvane/shared';
import type { ReactNode } from 'react';
import { formatInteger } from '../../../kit/formatters.ts';
import {
  SHEET_STAT_LABELS,
  sheetNumber,
  skillSlotLabel,
  skillSlotRank,
  skillSlotTerm,
} from '../../../kit/labels.ts';
import { rich, t } from '../../../kit/messages.tsx';
import { nodeList } from '../../../kit/node-list.tsx';
import { gameText, SHEET_STAT_TERM } from '../../../kit/terms.ts';
import { setGroups, setName } from '../gear-words.ts';
import { isOnBoard, levelText, potentialName } from '../potential-words.ts';
import { wireLevelsText } from '../SkillTiles.tsx';
import { gearRows } from './gear.tsx';
import { type CompareGroup, type CompareRow, DIFFERS, SAME, UNKNOWN, verdict } from './rows.ts';

/**
 * The subject fills the left column and the other build the right one in all five groups, so each
 * row builder has to take its two builds in this order.
 */
export function comparisonRows(subject: UnitDetail, other: UnitDetail): CompareGroup[] {
  return [
    { key: 'stats', title: t('unit.compare.group.stats'), rows: statRows(subject, other) },
    { key: 'sets', title: t('unit.compare.group.sets'), rows: [setsRow(subject, other)] },
    { key: 'gear', title: t('unit.compare.group.gear'), rows: gearRows(subject, other) },
    { key: 'potentials', title: t('unit.compare.group.potentials'), rows: potentialRows(subject, other) },
    { key: 'skills', title: t('unit.compare.group.skills'), rows: skillRows(subject, other) },
  ];
}

/**
 * The rows follow the subject's figures, in their order. A stat that only the other build lists
 * gets no row.
 */
function statRows({ sheet: { figures } }: UnitDetail, other: UnitDetail): CompareRow[] {
  const theirs = other.sheet.figures;
  if (figures === null || theirs === null) {
    // Without figures on one side there is nothing to compare stat by stat, so a single row stands
    // for the group. It says for each build whether its figures are missing, and counts as a
    // difference only if exactly one build lacks them.
    const held = (isHeld: boolean) => t(isHeld ? 'unit.compare.sheetHeld' : 'unit.compare.candidate');
    return [
      {
        key: 'figures',
        label: t('unit.compare.figures'),
        left: held(figures === null),
        right: held(theirs === null),
        ...verdict((figures === null) !== (theirs === null)),
      },
    ];
  }
  // The verdict compares the `ranked` numbers and not their texts, so two values count as
  // different even if they should be written alike. A stat that the other build lacks is unknown,
  // not different.
  return figures.map(({ stat, ranked, percent }): CompareRow => {
    const match = theirs.find((figure) => figure.stat === stat);
    return {
      key: stat,
      label: <span {...gameText(SHEET_STAT_TERM[stat])}>{SHEET_STAT_LABELS[stat]}</span>,
      left: sheetNumber(ranked, percent),
      right: match === undefined ? t('unit.compare.unknown') : sheetNumber(match.ranked, match.percent),
      ...(match === undefined ? UNKNOWN : verdict(ranked !== match.ranked)),
    };
  });
}

/**
 * The cells hold React elements, which are new objects on each call and so never equal. That is
 * why the verdict compares the keys.
 */
function setsRow(subject: UnitDetail, other: UnitDetail): CompareRow {
  const [left, right] = [setsCell(subject), setsCell(other)];
  return {
    key: 'sets',
    label: t('unit.compare.group.sets'),
    left: left.node,
    right: right.node,
    ...verdict(left.key !== right.key),
  };
}

/** The gear sets of a build, and a key that is the same for two builds with the same sets. */
function setsCell({ equipment }: UnitDetail): { key: string; node: ReactNode } {
  // Sets with equal counts are sorted by their ids as texts. Any order would do that is the same for both builds.
  const worn = setGroups(equipment).sort(
    (a, b) => b.count - a.count || (String(a.set.id) < String(b.set.id) ? -1 : 1),
  );
  // A set without a name still gets a label from `setName`, but is not marked as a game text, as
  // those words are not from the game.
  const nodes = worn.map(({ set, count }) =>
    rich('unit.compare.set', {
      name: <span {...(set.name !== null && gameText())}>{setName(set)}</span>,
      count: formatInteger(count),
      pieces: set.pieces === null ? '?' : formatInteger(set.pieces),
    }),
  );
  // For example, four pieces of set 7 and two of set 12 give "7:4,12:2". With two pieces of each,
  // the key is "12:2,7:2", because "12" sorts before "7" as text. The number of pieces that a set
  // needs is not part of the key.
  return {
    key: worn.map(({ set, count }) => `${set.id}:${count}`).join(),
    node: worn.length === 0 ? t('unit.compare.noSet') : nodeList(nodes, 'plain'),
  };
}

/**
 * Only 'not-on-board' is certain enough for a verdict. With the other two, the build might have
 * the potential after all.
 */
type Absence = 'not-captured' | 'unknown' | 'not-on-board';

function absenceText(absence: Absence): string {
  if (absence === 'not-captured') return t('unit.compare.notCaptured');
  return t(absence === 'unknown' ? 'unit.compare.unknown' : 'unit.compare.notOnBoard');
}

/** The potentials of a build, and what it means if a potential is not among them. */
interface Board {
  /**
   * Holds only rows that pass `isOnBoard`: level 0 is left out, but a row whose level is null
   * stays.
   */
  rows: SheetPotentialRow[];
  absence: Absence;
}

/**
 * The check for a board that was not captured comes first, so it outweighs rows without an id. On
 * a captured board, one row without an id is enough for doubt, as it could be any potential that
 * seems to be missing.
 */
function boardOf({ sheet }: UnitDetail): Board {
  const rows = sheet.potentials.filter(isOnBoard);
  if (sheet.potentialsState === 'not-captured') return { rows, absence: 'not-captured' };
  const hasNameless = rows.some(({ potentialId }) => potentialId === null);
  return { rows, absence: hasNameless ? 'unknown' : 'not-on-board' };
}

function potentialRows(subject: UnitDetail, other: UnitDetail): CompareRow[] {
  const [ours, theirs] = [boardOf(subject), boardOf(other)];
  // A null id becomes an empty list, which `flatMap` drops. Ids 5 and null on one board and 5 and
  // 9 on the other give 5 and 9, so a potential on both boards gets one row.
  const ids = new Set([...ours.rows, ...theirs.rows].flatMap(({ potentialId }) => potentialId ?? []));
  const rows = [
    ...[...ids].sort((a, b) => a - b).map((id) => knownPotential(id, ours, theirs)),
    ...namelessRows(ours, theirs, 'left'),
    ...namelessRows(theirs, ours, 'right'),
  ];
  // Past this point neither board has a row, so neither has one without an id, and `absence` is
  // either 'not-captured' or 'not-on-board'. Two captured, empty boards are the same; if one was
  // not captured, the row is unknown.
  if (rows.length > 0) return rows;
  const none = ({ absence }: Board) =>
    absence === 'not-captured' ? absenceText(absence) : t('unit.compare.noneOnBoard');
  return [
    {
      key: 'none',
      label: t('unit.compare.group.potentials'),
      left: none(ours),
      right: none(theirs),
      ...([ours, theirs].some(({ absence }) => absence === 'not-captured') ? UNKNOWN : SAME),
    },
  ];
}

/**
 * The id comes from at least one of the boards, so at most one of them can lack it.
 */
function knownPotential(id: number, ours: Board, theirs: Board): CompareRow {
  const find = ({ rows }: Board) => rows.find(({ potentialId }) => potentialId === id);
  const [left, right] = [find(ours), find(theirs)];
  const cell = (row: SheetPotentialRow | undefined, { absence }: Board) =>
    row === undefined ? absenceText(absence) : levelText(row.level);
  const lacking = [ours, theirs].filter((board) => find(board) === undefined);
  // `every` is true for an empty list, so a potential on both boards is always compared by level.
  // If one board surely lacks it, level 3 against undefined is a difference.
  const isComparable = lacking.every(({ absence }) => absence === 'not-on-board');
  const name = left?.name ?? right?.name ?? null;
  return {
    key: String(id),
    label: name === null ? `#${id}` : <span {...gameText()}>{name}</span>,
    left: cell(left, ours),
    right: cell(right, theirs),
    ...(isComparable ? verdict(left?.level !== right?.level) : UNKNOWN),
    idUnknown: lacking.some(({ absence }) => absence === 'unknown'),
  };
}

/** Rows for the potentials of one board whose ids are unknown. */
function namelessRows(own: Board, other: Board, side: 'left' | 'right'): CompareRow[] {
  // Any potential of the other board may be the same one.
  const absence = other.absence === 'not-on-board' && other.rows.length > 0 ? 'unknown' : other.absence;
  // The index counts only the rows without an id. With the side in front, as in "left 0", the key
  // can't clash with those of the other side or with the plain ids of `knownPotential`.
  return own.rows
    .filter(({ potentialId }) => potentialId === null)
    .map((row, at): CompareRow => {
      // It is a difference only if the other board was captured and is empty, as then nothing on
      // it could be the same potential.
      const [level, missing] = [levelText(row.level), absenceText(absence)];
      return {
        key: `${side} ${at}`,
        label: potentialName(row),
        left: side === 'left' ? level : missing,
        right: side === 'left' ? missing : level,
        ...(absence === 'not-on-board' ? DIFFERS : UNKNOWN),
        idUnknown: absence === 'unknown',
      };
    });
}

/** The skill levels by slot, or by skill id if the slot is unknown. */
function skillLevels(skills: readonly PairedSkill[]): Map<string, number | null> {
  // The "#" tells an id from a slot when `skillRows` reads the key again. If two skills share a
  // slot, the last one wins. A null level is kept, so it stays distinct from a skill that is not
  // there.
  return new Map(skills.map(({ slot, skillId, level }) => [slot ?? `#${skillId}`, level]));
}

function skillRows(subject: UnitDetail, other: UnitDetail): CompareRow[] {
  const [ours, theirs] = [skillLevels(subject.skills), skillLevels(other.skills)];
  const keys = [...new Set([...ours.keys(), ...theirs.keys()])];
  // With no paired skill in either build there are no keys, so one row compares `skillLevels` of
  // the two builds instead.
  if (keys.length === 0) return [wireLevelsRow(subject, other)];
  const level = (value: number | null | undefined) => {
    if (value === undefined) return t('unit.compare.noSkill');
    return value === null ? t('unit.levelNotCaptured') : t('unit.level', { level: formatInteger(value) });
  };
  // The sort is stable: keys of equal rank keep their order, with those of the subject first.
  return keys
    .toSorted((a, b) => skillSlotRank(a) - skillSlotRank(b))
    .map((key): CompareRow => {
      const slot = key.startsWith('#') ? null : key;
      const termId = skillSlotTerm(slot);
      const words = skillSlotLabel(slot);
      return {
        key,
        label: termId === null ? words : <span {...gameText(termId)}>{words}</span>,
        left: level(ours.get(key)),
        right: level(theirs.get(key)),
        ...verdict(ours.get(key) !== theirs.get(key)),
      };
    });
}

/**
 * The verdict compares the very texts that are shown, so the row is marked as different exactly
 * when its two cells read differently.
 */
function wireLevelsRow(subject: UnitDetail, other: UnitDetail): CompareRow {
  const text = ({ skillLevels }: UnitDetail) =>
    skillLevels.length === 0 ? t('unit.compare.notCaptured') : wireLevelsText(skillLevels);
  const [left, right] = [text(subject), text(other)];
  return { key: 'wire', label: t('unit.compare.wireLevels'), left, right, ...verdict(left !== right) };
}
