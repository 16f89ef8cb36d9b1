// The rules behind the match screen's words: draft order, holds, gear sets, potentials and the rotation ban.
import { HOLD_KINDS } from '@orvane/engine';
import type {
  GearPieceView,
  HoldInfo,
  MatchDetailView,
  SheetPotentialRow,
  SheetRotation,
} from '@orvane/shared';
import { renderToStaticMarkup } from 'react-dom/server';
import { describe, expect, it, test } from 'vitest';
import { sampleMatch, sampleUnit } from '../../../test/page/sample-match.ts';
import { sideRef } from '../kit/labels.ts';
import { has } from '../kit/messages.tsx';
import { pickMarks, pickTip } from './draft/picks.ts';
import { heldNotice } from './hold-words.ts';
import { pieceReadout, readoutWhy, setGroups, setPieces, shareText } from './unit/gear-words.ts';
import { potentialStateText } from './unit/potential-words.ts';
import { skillWords, wireLevelsText } from './unit/SkillTiles.tsx';
import { appliesSentence, candidateSentence, noPenaltySentence } from './unit/sheet-words.ts';

/**
 * Checks the functions that turn match data into words, mostly against exact English texts, so a
 * changed message can fail here just like a changed rule. The sample match and unit supply
 * complete data, and the cases override the fields that their rule reads. Most functions return
 * plain values to compare directly; the sentence on an applied rotation ban is rendered to markup
 * first. This side reference is shared by the draft tests and leads to the wording with "your".
 */
const self = sideRef('self', 'Ateam');

describe('the draft', () => {
  const { roster } = sampleMatch().sides.self;
  // pickMarks gives null for a roster that is not five long, so the sample side must have five
  // units for these lists to exist.
  const numbers = (firstPick: boolean | null) => pickMarks({ roster, firstPick })?.map(({ draft }) => draft);

  // The first picker takes one unit, then the sides take two each in turn, and the last pick is
  // single: 1, then 2 and 3, 4 and 5, 6 and 7, 8 and 9, then 10. So the second unit of the first
  // picker is pick 4.
  it('numbers ten picks in the order in which both sides take turns', () => {
    expect(numbers(true)).toEqual([1, 4, 5, 8, 9]);
    expect(numbers(false)).toEqual([2, 3, 6, 7, 10]);
    expect(pickTip({ own: 2, draft: 4 }, self)).toEqual({
      label: 'pick 4 of the draft',
      tip: { title: 'Pick 4 of 10', meta: ['your 2nd unit'] },
    });
  });

  it('numbers no pick in the draft if the first picker is unknown, and none at all if a pick is missing', () => {
    // An unknown first picker still gives five marks, each with its number within the side; just
    // the draft number is null.
    expect(numbers(null)).toEqual([null, null, null, null, null]);
    expect(pickTip({ own: 3, draft: null }, sideRef('opponent', null)).label).toBe("Bteam's 3rd pick");
    // With the first unit gone, the second would move to index 0 and be numbered 1. That is why a
    // short roster gives no marks at all.
    expect(pickMarks({ roster: roster.slice(1), firstPick: true })).toBeNull();
  });
});

describe('the notice of a match that does not count', () => {
  const lostStart: HoldInfo = { source: 'engine', kind: 'start-not-captured' };
  // This hold and `quality` have the same source. What separates them in the cases below is
  // whether the text of the hold also stands in `issues`.
  const conflict: HoldInfo = { source: 'quality', code: 'conflicting_imports', side: null };
  const quality: HoldInfo = { source: 'quality', code: 'result_unknown', side: null };
  const slice = { evidencePath: 'slice.pcapng', warningInfo: [] };
  // The null entry checks that the search for the warning code copes with a warning that has no
  // info.
  const partial = {
    ...slice,
    warningInfo: [null, { code: 'evidence-slice-incomplete', variant: 'evicted', packets: 3 }],
  };

  // Each row gives the status, changes to the match, changes to its capture, and a part of the
  // expected notice. In the row whose one hold is also an issue, no other hold is left; `every` is
  // true for an empty list, so without the length test in heldNotice that match would wrongly be
  // said to have lost its start. The last row shows that a missing evidence path is reported
  // before an incomplete slice.
  test.each<[string, Partial<MatchDetailView>, object, string | null]>([
    ['complete', {}, slice, null],
    ['complete', { holds: ['a'], holdInfo: [conflict] }, slice, 'This match is not counted'],
    ['held', { holds: ['a'], holdInfo: [lostStart] }, slice, 'the capture lost its battle start'],
    // The missed start stays the only reason beside an issue of the data, but not beside a conflict.
    [
      'held',
      { holds: ['a', 'b'], holdInfo: [lostStart, quality], issues: ['b'] },
      slice,
      'the capture lost its battle start',
    ],
    ['held', { holds: ['a', 'b'], holdInfo: [lostStart, conflict] }, slice, 'Once Orvane is updated'],
    ['held', { holds: ['b'], holdInfo: [quality], issues: ['b'] }, slice, 'Once Orvane is updated'],
    [
      'unfinished',
      { holds: ['a'], holdInfo: [lostStart] },
      partial,
      'its evidence slice is not the whole match',
    ],
    ['unfinished', {}, { ...partial, evidencePath: null }, 'no evidence slice kept'],
  ])('%s, %o', (status, changes, capture, words) => {
    // Clears what the sample might bring along, so that a row holds everything that decides its
    // result.
    const none = { holds: [], holdInfo: [], issues: [] };
    const match = sampleMatch({ ...none, status: status as 'held', ...changes });
    // The capture is merged on its own, as a spread of the match alone would replace the whole
    // object and drop its other fields.
    const notice = heldNotice({ ...match, capture: { ...match.capture, ...capture } });
    // No notice must be exactly null, whereas for a text a matching part is enough.
    expect(notice).toEqual(words === null ? null : expect.stringContaining(words));
  });
});

test('every kind of hold has its words', () => {
  // Comparing the kinds without a message to an empty list makes a failure name them. In the app
  // such a kind would show just its English detail.
  expect(HOLD_KINDS.filter((kind) => !has(`hold.engine.${kind}`))).toEqual([]);
});

describe('gear', () => {
  // With null for `pieces` the piece keeps its set id but has no set data, as for a set that
  // cannot be looked up.
  const piece = (setId: number, pieces: number | null): GearPieceView => ({
    ...sampleUnit().equipment[0]!,
    setId,
    set: pieces === null ? null : { id: setId, name: `Set ${setId}`, pieces, icon: null, desc: null },
  });

  it('names the completed sets first, and how often they apply', () => {
    // The sets are worn in the reverse of the expected order, so the test fails if setGroups
    // merely keeps the order it is given.
    const worn = [
      piece(9, null),
      piece(7, 4),
      piece(7, 4),
      piece(3, 2),
      piece(3, 2),
      piece(3, 2),
      piece(3, 2),
    ];
    const groups = setGroups(worn);
    // Four pieces of a two-piece set apply twice. Two of a four-piece set apply zero times, and so
    // does a set of unknown size.
    expect(groups.map(({ set, count, activations }) => [set.id, count, activations])).toEqual([
      [3, 4, 2],
      [7, 2, 0],
      [9, 1, 0],
    ]);
    expect(groups.map(setPieces)).toEqual(['4 of 2 pieces', '2 of 4 pieces', '1 of ? pieces']);
  });

  it('tells a substat that is worth nothing from one that could not be valued', () => {
    // A value of 0 is a result and keeps its percentage; null means there was nothing to value.
    expect([0.123, 0, null].map((value) => pieceReadout(value).text)).toEqual([
      '+12.3% damage',
      '+0.0% damage',
      'no substat lines',
    ]);
    expect(shareText(0.0451)).toBe('+4.5%');
    expect([
      readoutWhy(undefined),
      readoutWhy({ unit: null, pieces: [], unavailable: null, skills: 2 }),
    ]).toEqual(['No readout was computed for this record.', 'The readout could not be made.']);
  });
});

test('a potential says what the catalog lacks of it', () => {
  // Non-breaking spaces become plain ones here, so the expected texts can be typed and read
  // normally.
  const row = (changes: Partial<SheetPotentialRow>) =>
    potentialStateText(
      { ...sampleUnit().sheet.potentials[0]!, potentialId: 21, level: 5, ...changes },
      '3fa94c21aa',
    ).replaceAll('\u00A0', ' ');
  // An unmapped row names the part that is missing: the id or the level. An active row without a
  // level also holds the sheet, but an inactive one does not.
  expect([
    row({ state: 'unmapped', potentialId: null }),
    row({ state: 'unmapped', unmapped: 'id' }),
    row({ state: 'unmapped', unmapped: 'level' }),
    row({ state: 'active', level: null }),
    row({ state: 'inactive', level: 0 }),
    row({ state: 'active' }),
  ]).toEqual([
    'Potential id not recorded · not in catalog 3fa94c… · holds the sheet',
    'Potential #21 · not in catalog 3fa94c… · holds the sheet',
    'Level 5 · not in catalog 3fa94c… · holds the sheet',
    'Level unknown · holds the sheet',
    'Level 0 · inactive board row',
    'Level 5',
  ]);
});

test('skill levels come from the captured list only where it has a place for them', () => {
  // The shown levels stand at indexes 1, 2 and 4, and null among them becomes a question mark. The
  // 4 at index 0 of the second list yields no text.
  expect([wireLevelsText([0, 5, null, 0, 3]), wireLevelsText([4, 0, 0])]).toEqual(['5 / ? / 3', '']);
  const skill = { skillId: 7, name: null, icon: null, slot: 'basic', level: null };
  expect(skillWords(skill)).toEqual({
    label: 'Basic skill #7, level not captured',
    tip: { title: 'Basic: skill #7', meta: ['level not captured'] },
  });
  // The same missing level is worded differently for a passive skill.
  expect(skillWords({ ...skill, slot: 'passive' }).tip.meta?.[0]).toBe('level unknown');
});

describe('a stat sheet', () => {
  const { sheet } = sampleUnit();
  const tier = { key: 'platinum-3', label: 'Platinum III', scoreMin: 1000, rotationBan: true };

  it('says what its figures are made from', () => {
    const facts = { revision: '3fa94c21aa', completedSets: 2, combatPotentials: 1 };
    const accountRates = { atk: 1234, hp: 500, def: 0 };
    // Account rates are in hundredths of a percent: 1234 reads 12.34% and 500 reads 5%. A rate of
    // 0 is still listed.
    expect(candidateSentence({ ...sheet, ...facts, accountRates })).toBe(
      'Candidate sheet, stat catalog 3fa94c21; account rates ATK 12.34%, HP 5%, DEF 0%; 2 complete sets; 1 combat potential not in the figures.',
    );
    // Missing rates and a count of 0 combat potentials drop their clauses, but 0 sets are stated.
    expect(
      candidateSentence({ ...sheet, ...facts, completedSets: 0, combatPotentials: 0, accountRates: null }),
    ).toBe('Candidate sheet, stat catalog 3fa94c21; no complete set.');
  });

  it('says what the rotation ban takes, or why it takes nothing', () => {
    const rotation: SheetRotation = { ...sheet.rotation, level: 3, tier, rating: 1200, penalty: null };
    const penalty = { level: 3, stackRate: 0.1, totalRate: 0.3, figures: [], note: { code: 'a', text: '' } };
    // The sentence contains elements, so it is rendered and its tags are removed; the test then
    // covers the words and not the markup.
    const applies = (changes: Partial<SheetRotation>) =>
      renderToStaticMarkup(appliesSentence({ ...rotation, ...changes }, penalty)).replaceAll(/<[^>]*>/g, '');
    expect([applies({}), applies({ tier: null, rating: null })]).toEqual([
      'Rotation ban, 3 stacks at −30%: applies in Platinum III (rating 1200).',
      'Rotation ban, 3 stacks at −30%: applies in this tier.',
    ]);
    expect(noPenaltySentence({ ...rotation, reason: null })).toBe(
      'Rotation ban: no penalty (3 stacks on the list, Platinum III)',
    );
    // At level 0 the bracket goes away entirely, even though the tier is still known.
    expect(noPenaltySentence({ ...rotation, level: 0, reason: null })).toBe('Rotation ban: no penalty');
  });
});
