import { createCatalog } from '@orvane/catalog';
import { messages } from '@orvane/shared';
import { HOLD_CODES, type RotationLayer, UNSUPPORTED_CONTRIBUTION_PREFIX } from '@orvane/stats';
import { expect, test } from 'vitest';
import { createCatalogView, emptyCatalogView } from './catalog-view.ts';
import { buildGearDamage, damageFactsOf } from './gear-damage.ts';
import { rankedFiguresOf } from './ranked-figures.ts';
import { holdMessage, readoutReason, releaseMessage, rotationReason } from './sheet-text.ts';
import { accountVector, storedUnit } from './test-match.ts';
import { buildUnitSheet, type UnitSheetContext } from './unit-sheet.ts';

const view = createCatalogView(createCatalog('en'));
const mode = 'NBT_PVP_RANK_SINGLE';
const context = (changes: Partial<UnitSheetContext> = {}): UnitSheetContext => ({
  mode,
  conflict: false,
  rotationEntries: [{ gameId: 1001, level: 2 }],
  view,
  rating: 2000,
  ...changes,
});

test('a sheet shows its figures, and where they come from', () => {
  const sheet = buildUnitSheet(storedUnit(1001), context());
  expect(sheet).toMatchObject({ status: 'candidate', held: false, holds: [], completedSets: 2 });
  expect(sheet.figures?.map(({ stat }) => stat)).toEqual([
    'atk',
    'hp',
    'def',
    'spd',
    'crit_rate',
    'crit_dmg',
    'eff_rate',
    'eff_resist',
  ]);
  const [atk, , , spd] = sheet.figures!;
  expect([atk!.inGame, spd!.inGame]).toEqual([atk!.unscaled + 2000, spd!.unscaled]);
  const [total, account, inGame] = sheet.ledgers!.atk.slice(-3);
  expect(total).toMatchObject({ key: 'total', ranked: atk!.ranked });
  expect(account).toMatchObject({ key: 'account', label: 'Account contribution', unscaled: 2000, ranked: 0 });
  expect(inGame).toMatchObject({ key: 'ingame', unscaled: atk!.inGame, ranked: atk!.ranked, scale: null });
  expect(sheet.potentials).toMatchObject([
    { name: 'Keen Edge', effect: 'ATK +3%', effectLevel: 3, unmapped: null },
  ]);
  expect(sheet.rotation).toMatchObject({
    level: 2,
    tier: { label: 'Diamond II' },
    applies: true,
    reason: null,
  });
  expect(sheet.rotation.penalty?.figures[0]).toMatchObject({ stat: 'atk', baseline: atk!.ranked });
  expect(rankedFiguresOf(storedUnit(1001), mode, false)).toEqual(
    sheet.figures!.map(({ stat, ranked, percent }) => ({ stat, ranked, percent })),
  );
});

test('an account vector without flats leaves out what the game would show', () => {
  const vector = accountVector().with(2, -1);
  const { figures, ledgers, accountFlats } = buildUnitSheet(
    storedUnit(1001, { statVector: vector }),
    context(),
  );
  expect([figures, ledgers, accountFlats]).toEqual([null, null, null]);
});

test('a held sheet tells why, and what would release it', () => {
  const conflict = buildUnitSheet(storedUnit(1001), context({ conflict: true }));
  expect(conflict).toMatchObject({ status: 'candidate', held: true, figures: null, ledgers: null });
  expect(conflict.holds.map(({ issue, release }) => [issue.code, release.code])).toEqual([
    ['sheet.hold.conflict.issue', 'sheet.hold.conflict.release'],
  ]);
  expect(conflict.rotation.reason?.code).toBe('sheet.rotation.sheet-held');
  expect(rankedFiguresOf(storedUnit(1001), mode, true)).toBeNull();

  const unit = storedUnit(1001, {
    sigil: 8,
    potentials: [
      { potentialId: 20001, level: 6 },
      { potentialId: 5, level: 1 },
      { potentialId: null, level: 1 },
      { potentialId: 20001, level: null },
    ],
  });
  const sheet = buildUnitSheet(unit, context({ conflict: true }));
  expect(sheet.holds.map(({ issue }) => issue.code.split('.')[2])).toEqual([
    'conflict',
    'sigil-stage',
    'potential-unmapped',
    'duplicate-potential',
  ]);
  expect(sheet.potentials.map(({ state, unmapped }) => [state, unmapped])).toEqual([
    ['unmapped', 'level'],
    ['unmapped', 'id'],
    ['unmapped', 'id'],
    ['unknown', null],
  ]);
});

test('every hold is worded as the stat model words it', () => {
  // Another test in this process may have asked for words that nobody has.
  const failures = messages.failures();
  const releases = new Set<string>();
  for (const issue of Object.keys(HOLD_CODES)) {
    expect(holdMessage(issue)).toEqual({ code: `sheet.hold.${HOLD_CODES[issue]}.issue`, text: issue });
    releases.add(releaseMessage(issue).text);
  }
  expect(releases.size).toBe(24);
  const unsupported = `${UNSUPPORTED_CONTRIBUTION_PREFIX}luck.`;
  expect(holdMessage(unsupported)).toEqual({
    code: 'sheet.hold.unsupported-contribution.issue',
    params: { key: 'luck' },
    text: unsupported,
  });
  expect(releaseMessage(unsupported).text).toMatch(/^Blocked until this contribution key is mapped/);
  expect([holdMessage('New.').text, releaseMessage('New.').code]).toEqual(['New.', 'sheet.release.unknown']);
  expect(messages.failures()).toEqual(failures);
});

test('the rotation penalty tells why it does not apply', () => {
  const reasonOf = (changes: Partial<UnitSheetContext>) => {
    const { level, reason } = buildUnitSheet(storedUnit(1001), context(changes)).rotation;
    return [level, reason?.code.split('.')[2], reason?.params];
  };
  const stacks = (level: number | null) => [{ gameId: 1001, level }];
  expect(reasonOf({ rotationEntries: null })).toEqual([null, 'list-not-observed', undefined]);
  expect(reasonOf({ rotationEntries: [{ gameId: 1002, level: 3 }] })).toEqual([0, 'no-stacks', undefined]);
  expect(reasonOf({ rotationEntries: stacks(null) })).toEqual([0, 'no-stacks', undefined]);
  expect(reasonOf({ rating: null })).toEqual([2, 'no-rating', undefined]);
  expect(reasonOf({ rating: 700 })).toEqual([2, 'below-tier', { tier: 'gold' }]);
  expect(reasonOf({ rotationEntries: stacks(2.5) })).toEqual([
    2.5,
    'level-out-of-range',
    { level: '2.5', max: '4' },
  ]);
  const odd: RotationLayer = {
    level: 1,
    tier: null,
    applies: false,
    penalty: null,
    code: 'below-tier',
    reason: 'Odd.',
  };
  expect(rotationReason(odd)).toMatchObject({ code: 'sheet.unexpected', text: 'Odd.' });
});

test('gear is valued by the damage of the skills, or it tells why not', () => {
  const valued = buildGearDamage(storedUnit(1001), mode, view);
  expect(valued).toMatchObject({ unavailable: null, skills: 3 });
  expect(valued.unit).toBeGreaterThan(0);
  expect(damageFactsOf(storedUnit(1001), view).map(({ slot, level }) => [slot, level])).toEqual([
    ['basic', 7],
    ['special', 8],
    ['hyper', 9],
  ]);
  expect(damageFactsOf(storedUnit(1001, { skillLevels: [0, null] }), view)[0]?.level).toBeNull();

  const reasons = [
    buildGearDamage(storedUnit(1024), mode, view),
    buildGearDamage(storedUnit(1054), mode, view),
    buildGearDamage(storedUnit(1001), mode, emptyCatalogView()),
    buildGearDamage(storedUnit(1001, { equipment: [] }), mode, view),
    buildGearDamage(storedUnit(1001, { sigil: 8 }), mode, view),
  ].map(({ unavailable }) => unavailable?.code);
  expect(reasons).toEqual([
    'sheet.readout.no-damaging-skill',
    'sheet.readout.no-skill-facts',
    'sheet.readout.no-skill-facts',
    'sheet.readout.no-equipment',
    'sheet.readout.sheet-held',
  ]);
  const held = buildGearDamage(storedUnit(1001, { sigil: 8 }), mode, view).unavailable;
  expect(held?.text).toBe(
    'The sheet is held (Sigil stage is missing or unsupported.), so there is no baseline to value the substats against.',
  );
  const readout = { unit: null, pieces: [], hold: null, skills: 0, mode: 'ranked' as const };
  expect(readoutReason({ ...readout, unavailable: 'Odd.', unavailableCode: null })?.code).toBe(
    'sheet.unexpected',
  );
  expect(readoutReason({ ...readout, unavailable: 'Held.', unavailableCode: 'sheet-held' })?.code).toBe(
    'sheet.readout.sheet-held-silent',
  );
});
