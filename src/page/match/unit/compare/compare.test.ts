// Which rows of two builds differ, and which cannot be compared, as too little was captured.
import type { GearPieceView, SheetPotentialRow, StatLineView, UnitDetail } from '@orvane/shared';
import { renderToStaticMarkup } from 'react-dom/server';
import { describe, expect, it, test } from 'vitest';
import { sampleUnit } from '../../../../../test/page/sample-match.ts';
import { gearRows } from './gear.tsx';
import { comparisonRows } from './groups.tsx';
import { gearKey } from './placement.ts';
import type { CompareRow } from './rows.ts';
import { headline, sourceLabel, subjectLabel } from './words.ts';

/**
 * The order counts twice: gear() numbers its items by it, Weapon as 1 to Ring as 6, and the
 * expected lists below name the row states in it.
 */
const SLOTS = ['Weapon', 'Gloves', 'Armor', 'Shoes', 'Necklace', 'Ring'];
/**
 * Strips the markup, so the expectations hold only the words of a cell.
 */
const text = (node: CompareRow['left']) => renderToStaticMarkup(node).replaceAll(/<[^>]*>/g, '');
/**
 * Reduces the flags of a row to one word. An unknown slot is tested before the general unknown
 * flag, since a row can have both, as in the headline test below.
 */
const state = ({ differs, unknown, slotUnknown }: CompareRow) =>
  differs ? 'differs' : slotUnknown ? 'slot?' : unknown ? '?' : 'same';

/**
 * The value equals the raw value, and the stat has no name or icon.
 */
const line = (statId: number, valueRaw: number): StatLineView => ({
  statId,
  valueRaw,
  stat: null,
  value: valueRaw,
  icon: null,
});
/**
 * The stats are the same for every piece, so two pieces differ only in item, slot or level, and
 * the name follows from the item.
 */
const piece = (templateId: number, slot: string | null, level: number | null = 15): GearPieceView => ({
  ...sampleUnit().equipment[0]!,
  templateId,
  slot,
  level,
  name: `Item ${templateId}`,
  mainStat: line(2, 620),
  substats: [line(0, 10), line(4, 20)],
});
/** A full set of six pieces, where those of the places named are replaced. */
function gear(changes: Record<string, GearPieceView | null> = {}, more: GearPieceView[] = []) {
  // The test asks whether the slot is named at all, because null is a meaningful change: it
  // empties the place. Extra pieces go behind the worn ones.
  const worn = SLOTS.map((slot, at) => (slot in changes ? changes[slot]! : piece(at + 1, slot)));
  return { equipment: [...worn.filter((one) => one !== null), ...more] };
}

describe('gear', () => {
  const rows = (a: ReturnType<typeof gear>, b: ReturnType<typeof gear>) => gearRows(a, b).map(state);
  const same = SLOTS.map(() => 'same');

  it('is compared slot by slot', () => {
    expect(rows(gear(), gear())).toEqual(same);
    // The Weapon differs by level, 15 against 9, and the Gloves by item, 2 against 99. The Armor
    // is the same item 3, but one level is null, so it cannot be judged.
    expect(
      rows(
        gear(),
        gear({ Weapon: piece(1, 'Weapon', 9), Gloves: piece(99, 'Gloves'), Armor: piece(3, 'Armor', null) }),
      ),
    ).toEqual(['differs', 'differs', '?', 'same', 'same', 'same']);
    // The order of substats must not count: the same two lines in reverse give the same key.
    const [a, b] = [piece(1, 'Weapon'), piece(1, 'Weapon')];
    expect(gearKey({ ...a, substats: a.substats.toReversed() })).toBe(gearKey(b));
  });

  it('finds a piece without a slot where the other build wears the same item', () => {
    // Item 6 is what the other build wears as its Ring, so the piece without a slot is matched to
    // that row.
    expect(rows(gear({ Ring: piece(6, null) }), gear())).toEqual(same);
    // A slot name outside the known six is handled like a missing one.
    expect(rows(gear(), gear({ Ring: piece(6, 'Brooch') }))).toEqual(same);
  });

  it('leaves open what a piece without a slot leaves open', () => {
    // Empties the two named places and adds two pieces without a slot, with the given items.
    const two = (gone: [string, string], ids: [number, number]) =>
      gear({ [gone[0]]: null, [gone[1]]: null }, [piece(ids[0], null), piece(ids[1], null)]);
    // Both builds have the same two empty slots, so the pieces without a slot must belong there.
    expect(rows(two(['Shoes', 'Ring'], [70, 71]), two(['Shoes', 'Ring'], [80, 81]))).toEqual([
      ...['same', 'same', 'same', 'slot?', 'same', 'slot?'],
      ...['differs', 'differs'],
    ]);
    // The empty places no longer agree. Whichever loose piece fills the gap, it cannot be item 3
    // in Armor or item 4 in Shoes, so those rows differ for certain. The Ring and the two extra
    // rows stay open.
    expect(rows(two(['Shoes', 'Ring'], [70, 71]), two(['Armor', 'Ring'], [80, 81]))).toEqual([
      ...['same', 'same', 'differs', 'differs', 'same', 'slot?'],
      ...['slot?', 'slot?'],
    ]);
  });

  it('shows a second piece of a slot by itself', () => {
    // The six slots come first, so the seventh row is the second Ring. The other build has every
    // place filled and no loose piece, so it surely has no match for it.
    const [, , , , , , extra] = gearRows(gear({}, [piece(70, 'Ring')]), gear());
    expect([text(extra!.label), text(extra!.right), state(extra!)]).toEqual([
      'Ring, another piece',
      'none',
      'differs',
    ]);
    // Now the other build has no known Ring but does have a loose piece, 71, that might be one. So
    // the Ring row says "none known" instead of "none", and the second Ring cannot be settled.
    const [, , , , , ring, unsure] = gearRows(
      gear({}, [piece(70, 'Ring')]),
      gear({ Ring: null }, [piece(71, null)]),
    );
    expect([text(ring!.right), text(unsure!.right), state(unsure!)]).toEqual([
      'none known',
      'unknown',
      'slot?',
    ]);
  });
});

describe('potentials', () => {
  // The state says how far the rows can be relied on: an empty list can mean an empty board or one
  // that was not captured.
  const board = (
    rows: [id: number | null, level: number | null][],
    potentialsState: UnitDetail['sheet']['potentialsState'] = 'observed',
  ): UnitDetail => {
    const unit = sampleUnit();
    const potentials = rows.map(
      ([potentialId, level]) => ({ potentialId, level, name: null }) as SheetPotentialRow,
    );
    return { ...unit, sheet: { ...unit.sheet, potentials, potentialsState } };
  };
  // Joins each row into one string of label, left, right and state, so a case reads like a line of
  // the table.
  const rows = (a: UnitDetail, b: UnitDetail) =>
    comparisonRows(a, b)
      .find(({ key }) => key === 'potentials')!
      .rows.map((row) => [text(row.label), text(row.left), text(row.right), state(row)].join(' | '));

  // The first case shows that a potential at level 0 gets no row and that rows are ordered by id,
  // 5 before 9. An empty board that was observed proves an absence, so the row differs; one that
  // was not captured proves nothing. A row without an id might be #9, so both rows stay open.
  test.each([
    [
      board([
        [9, 2],
        [4, 0],
        [5, 1],
      ]),
      board([
        [9, 3],
        [5, 1],
      ]),
      ['#5 | Lv 1 | Lv 1 | same', '#9 | Lv 2 | Lv 3 | differs'],
    ],
    [board([[9, 2]]), board([], 'observed-empty'), ['#9 | Lv 2 | not on the board | differs']],
    [board([[9, 2]]), board([], 'not-captured'), ['#9 | Lv 2 | not captured | ?']],
    [
      board([[9, 2]]),
      board([[null, 2]]),
      ['#9 | Lv 2 | unknown | ?', 'id not recorded | unknown | Lv 2 | ?'],
    ],
    [board([]), board([], 'not-captured'), ['Potentials | none on the board | not captured | ?']],
  ])('%#', (a, b, expected) => {
    expect(rows(a, b)).toEqual(expected);
  });
});

test('a held sheet, missing skills and captured levels are compared as far as they go', () => {
  const unit = sampleUnit();
  const group = (a: UnitDetail, b: UnitDetail, wanted: string) =>
    comparisonRows(a, b)
      .find(({ key }) => key === wanted)!
      .rows.map((row) => [text(row.left), text(row.right), state(row)]);
  // Held on one side only: the sheet's standing differs even though the builds are otherwise
  // equal.
  const held = { ...unit, sheet: { ...unit.sheet, held: true, figures: null } };
  expect(group(held, unit, 'stats')).toEqual([['sheet held', 'candidate', 'differs']]);
  const bare = (skillLevels: (number | null)[]) => ({ ...unit, skills: [], skillLevels });
  // The first entries, 7 and 8, are dropped, and so is the 0. Both sides then read "5 / ?" and
  // count as the same, although one level is not known on either side.
  expect(group(bare([7, 5, 0, null]), bare([8, 5, null]), 'skills')).toEqual([['5 / ?', '5 / ?', 'same']]);
  expect(
    group(unit, bare([]), 'skills').every(([, right, how]) => right === 'no skill' && how === 'differs'),
  ).toBe(true);
});

test('the headline counts what differs and says what keeps the rest from being compared', () => {
  // Without changes a row counts as the same, so each case names only the flags it needs.
  const row = (changes: Partial<CompareRow>): CompareRow => ({
    key: '',
    label: '',
    left: '',
    right: '',
    differs: false,
    unknown: false,
    ...changes,
  });
  // The cases cover both number forms and both added reasons: an unknown slot brings in the gear
  // piece, and an unknown id brings in the potential.
  const say = (...rows: Partial<CompareRow>[]) => headline([{ key: '', title: '', rows: rows.map(row) }]);
  expect([
    say({}),
    say({ differs: true }, { unknown: true, slotUnknown: true }),
    say({ unknown: true, idUnknown: true }, { unknown: true }),
  ]).toEqual([
    'The two builds are the same in every row shown.',
    "1 row differs, marked. 1 row cannot be compared, since one build did not carry it or a gear piece's slot is unknown.",
    "No row shown differs. 2 rows cannot be compared, since one build did not carry them or a potential's id was not recorded.",
  ]);
});

test('each build is named by whose it is and where it comes from', () => {
  // The owner is the one whose build is being compared. Once placed is false, the labels can no
  // longer say "your" and name teams instead.
  const owner = { team: 'Ateam', displayName: null, placed: true } as const;
  const unplaced = { ...owner, placed: false };
  // The date is null, so a build from an earlier match is described as coming from an undated one.
  const source = {
    kind: 'same-match',
    matchId: '1',
    playedAt: null,
    side: 'opponent',
    displayName: null,
  } as const;
  // In the fourth case the owner is Ateam but not placed. The other build of the same match
  // belongs to the opposing team, hence Bteam.
  expect([
    sourceLabel({ ...source, side: 'self' }, owner),
    sourceLabel(source, owner),
    sourceLabel({ ...source, displayName: 'Linden' }, owner),
    sourceLabel({ ...source, side: 'self' }, unplaced),
    sourceLabel({ ...source, kind: 'own-earlier' }, owner),
    sourceLabel({ ...source, kind: 'opponent-earlier', displayName: 'Linden' }, owner),
  ]).toEqual([
    'Your build in this match',
    "The opponent's build in this match",
    "Linden's build in this match",
    "Bteam's build in this match",
    'Your build on an undated match',
    "Linden's build on an undated match",
  ]);
  const comparison = { subject: null, other: null, source: null, unavailable: null };
  const unit = sampleUnit({ name: 'Poppy' });
  // The side picks between "Your build" and the unit's name while the owner is placed. If not,
  // even the player's side is named by its team.
  expect([
    subjectLabel({ ...comparison, owner }, unit, 'self'),
    subjectLabel({ ...comparison, owner }, unit, 'opponent'),
    subjectLabel({ ...comparison, owner: unplaced }, unit, 'self'),
  ]).toEqual(['Your build', 'Poppy, this build', "Ateam's build, this match"]);
});
