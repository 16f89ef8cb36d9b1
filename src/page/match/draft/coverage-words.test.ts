// How surely a need was met, and what a provider's line says of it.
import type { CapabilityFacts, CoverageNeed, CoverageProvider, DraftCoverage } from '@orvane/shared';
import { expect, test } from 'vitest';
import { sideRef } from '../../kit/labels.ts';
import {
  coverageNote,
  coveredTip,
  isDependable,
  notCoveredTip,
  providerLine,
  removedLine,
} from './coverage-words.ts';

/**
 * The name is the key in capitals, so an expected text with STUN proves that the name was printed
 * and not the key. `changes` is spread last and overrides the defaults.
 */
const need = (key: string, group = 'control', changes: Partial<CoverageNeed> = {}): CoverageNeed => ({
  key,
  group,
  side: 'enemy',
  name: key.toUpperCase(),
  ...changes,
});
/**
 * Every fact is off or null, so a case states only what it is about. The first case below shows
 * that such a provider adds nothing after its name and slot.
 */
const PLAIN: CapabilityFacts = {
  wide: false,
  pick: null,
  only: null,
  chance: null,
  turns: null,
  cooldown: null,
  pct: null,
  count: null,
  all: false,
  conditional: false,
  onCrit: false,
  start: false,
  nova: false,
  stars: null,
  onlyStatus: null,
  via: null,
};
const unit = { templateId: 1013, name: 'Linden', portrait: null };
/**
 * Facts in `cap` are laid over `PLAIN` one by one. A `cap` inside `changes` would replace the
 * whole object instead. By default the provider is dependable and tied to no form.
 */
const by = (
  cap: Partial<CapabilityFacts> = {},
  changes: Partial<CoverageProvider> = {},
): CoverageProvider => ({
  unit,
  slot: 'basic',
  dependable: true,
  form: null,
  cap: { ...PLAIN, ...cap },
  ...changes,
});

test('a provider says whom it reaches, how much, and on what it depends', () => {
  // The cases also fix which fact wins. `wide` beats the random pick and gives "every enemy", and
  // `all` hides the count of 3. An unknown slot or pick is printed as it is, and a `via` without a
  // name falls back to its id.
  const cases: [CoverageProvider, CoverageNeed, string][] = [
    [by(), need('stun'), 'Linden (Basic)'],
    [by({}, { dependable: false, slot: 'odd' }), need('stun'), 'Linden (odd) — not dependable'],
    [
      by({ wide: true, pick: 'random', pct: -12.5, turns: 2, cooldown: 4, via: { id: 'x9', name: null } }),
      need('defDown'),
      'Linden (Basic): every enemy · −12.5% · 2 turns · CD 4 · via x9',
    ],
    [
      by({ pick: 'lowHp', all: true, count: 3, chance: 75, onCrit: true, stars: 2 }, { dependable: false }),
      need('dispel'),
      'Linden (Basic): lowest HP % · removes all · 75% chance · on crit · ★2 — not dependable',
    ],
    [
      by({ pick: 'unheard' }, { form: 'bloom' }),
      need('stun'),
      'Linden (Basic): unheard · after Stellar Blooming only',
    ],
  ];
  // The line holds non-breaking spaces. They are turned into plain ones, so that the expected
  // texts can be typed normally.
  for (const [provider, of, line] of cases)
    expect(providerLine(provider, of).replaceAll('\u00A0', ' ')).toBe(line);
});

test('one sure provider in every form is enough, one tied to a form is not', () => {
  const chance = by({ chance: 75 }, { dependable: false });
  const bloom = by({}, { form: 'bloom' });
  const entry = (...providers: CoverageProvider[]) => ({ need: need('stun'), by: providers });
  // The first entry passes because its second provider is dependable in every form. In the third,
  // `bloom` is dependable but tied to a form, and the 75% chance does not make up for that.
  expect([entry(chance, by()), entry(chance), entry(chance, bloom)].map(isDependable)).toEqual([
    true,
    false,
    false,
  ]);
  expect(coveredTip(entry(by())).body).toBeNull();
  expect(coveredTip(entry(bloom)).body).toMatch(/only with a caveat/);
});

/**
 * One need covered and three lacking. STUN and SLEEP share a group with BURN between them, so the
 * list must gather a group whose needs are not neighbours.
 */
const coverage: DraftCoverage = {
  available: true,
  counted: [unit, unit, unit, unit],
  unknown: [],
  covered: [{ need: need('heal', 'sustain'), by: [by()] }],
  formDependent: [],
  lacking: [need('stun'), need('burn', 'dot'), need('sleep')],
  removed: null,
};

test('what is missing is listed by group, in the order of the needs', () => {
  expect(notCoveredTip(coverage)).toMatchObject({
    title: 'Not covered: 3 needs',
    meta: ['Control: STUN, SLEEP', 'Damage over time: BURN'],
  });
  // A unit outside the table is named at the start of the body, as the list of missing needs may
  // be wrong because of it.
  expect(notCoveredTip({ ...coverage, unknown: [unit] }).body).toMatch(/^Linden is not in the table/);
  expect(notCoveredTip({ ...coverage, lacking: [] }).title).toBe('Every need covered');
  // The added need raises the total: 1 covered, 1 tied to a form and 3 lacking make 5. It does not
  // raise the covered count, which stays at 1.
  const note = coverageNote(
    { ...coverage, formDependent: [{ need: need('taunt'), by: [] }] },
    sideRef('self', 'Ateam'),
  );
  expect(note).toContain('your four cover 1 of 5 team needs, 1 of them dependably.');
  expect(note).toContain('1 more depends on a Stellar Blooming form');
});

test('the ban is judged by what the team still lacked', () => {
  // `as const` keeps `base` a literal type. As a plain string it would not fit the form that
  // `removedLine` takes.
  const lost = [
    { need: need('stun'), form: null },
    { need: need('burn'), form: 'base' as const },
  ];
  // The first two cases both have an empty `lost` list and differ only in `known`. An empty list
  // means that nothing was lost only when the unit is in the table.
  expect([
    removedLine({ unit, known: false, lost: [] }, 4),
    removedLine({ unit, known: true, lost: [] }, 4),
    removedLine({ unit, known: true, lost }, 4),
  ]).toEqual([
    'Removed in the draft: Linden (not in the table, coverage unknown)',
    'Removed in the draft: Linden; it would have added no need the four lack.',
    'Removed in the draft: Linden; the ban took STUN, BURN (before Stellar Blooming only).',
  ]);
});
