/*
 * Checks what units, Break Skills and sides are called, and the step captions built from those
 * names. Each test makes a log with `fight`, passes it to `namesOf` and reads the answers. The
 * names are worked out when `namesOf` runs, so a log has to be complete before that call.
 */
import { type BreakSkillInfo, ENGLISH_STATE, type StepEvent, setActiveLocale } from '@orvane/shared';
import { renderToStaticMarkup } from 'react-dom/server';
import { expect, onTestFinished, test } from 'vitest';
import { namesOf, sideLabel } from './names.ts';
import { captionNode, captionOf, captionText } from './steps/captions.ts';
import { BOARD, BREAK_SKILL, fight, skillEvent, steps, teamBoard } from './test-log.ts';

test('whatever is not known is called by its number', () => {
  const names = namesOf(fight());
  // The fallbacks in turn: a name, the template number of a listed unit without a name, the battle
  // unit id of one that is not listed, and words for no id at all.
  expect([1, 7, 99, null].map(names.unitName)).toEqual([
    'Linden',
    'unit #1007',
    'battle unit 99',
    'unknown unit',
  ]);
  expect(names.buffName(3001)).toBe('buff #3001');
});

test('a Break Skill that acts is called by its name, also when only the fight tells of it', () => {
  const used = (info: BreakSkillInfo): StepEvent => ({
    kind: 'breakSkill',
    side: 'self',
    unitId: 5,
    skillId: 104,
    info,
    targets: [],
    heals: [],
    buffEvents: [],
  });
  // Unit 10 appears here just as a record on the opponent's board, without a name, so its name is
  // made from skill id 105.
  const block = { unitId: 10, skillId: 105, points: 0, cooldown: 0, uses: 0, domain: null };
  const board = { ...BOARD, opponent: teamBoard([], { breakSkill: block }) };
  const log = fight({
    steps: steps({ ...used(BREAK_SKILL), board }, used({ ...BREAK_SKILL, name: 'Later' })),
  });
  const names = namesOf(log);
  expect(names.breakSkill('self')?.name).toBe('Twilight Veil');
  expect([5, 10].map(names.unitName)).toEqual(['Twilight Veil', 'Break Skill #105']);
});

test('a side is you and the opponent, the boss, or in an unplaced match its team', () => {
  const sides = (facts: Parameters<typeof fight>[0]) => {
    const names = namesOf(fight(facts));
    return [sideLabel('self', names), sideLabel('opponent', names), names.sideClass('self')];
  };
  expect(sides({})).toEqual(['You', 'Opponent', 'self']);
  expect(sides({ foe: 'boss' })).toEqual(['You', 'Boss', 'self']);
  // Without `selfTeam` nobody can be called "You", and the side's colour class is undefined as
  // well.
  expect(sides({ selfTeam: null })).toEqual(['Ateam', 'Bteam', undefined]);
});

test.each([
  [skillEvent(), 'Turn 1: Linden, Special: Moonlit Stab on Dahlia'],
  [skillEvent({ attackType: 'CrossAttack' }), 'Turn 1: Linden Special: Moonlit Stab on Dahlia'],
  [
    skillEvent({ skillSlot: null, skillId: null, skillName: null, targetUnitId: null }),
    'Turn 1: Linden, skill: skill not identified',
  ],
  [
    skillEvent({
      guard: { pickedUnitId: 6, guardUnitId: 7, chance: 1800, guardRate: 1800, ignoreRate: null },
    }),
    'Turn 1: Linden, Special: Moonlit Stab on Dahlia — unit #1007’s Preemptive Guard took it (18%)',
  ],
  [
    { kind: 'nova', unitId: 1, level: 2 } as const,
    'Turn 1: Linden used Nova Burst (4 Nova Force, now at level 2)',
  ],
])('a step has a caption of plain words', (event, caption) => {
  const log = fight({ steps: steps(event) });
  expect(captionText(captionOf(log.steps[0]!, namesOf(log)))).toBe(caption);
});

test('a caption marks names in another language than the page, and is text when it has none', () => {
  const log = fight({ steps: steps(skillEvent()) });
  // A function, so that the caption is built anew after the language has changed.
  const caption = () => captionNode(captionOf(log.steps[0]!, namesOf(log)));
  expect(caption()).toBe('Turn 1: Linden, Special: Moonlit Stab on Dahlia');
  // The active locale is shared state. Registering the reset before the change restores English
  // even if an expectation fails, so later tests are not affected.
  onTestFinished(() => setActiveLocale(ENGLISH_STATE));
  setActiveLocale({ ...ENGLISH_STATE, data: 'ja' });
  // Just the language of the game's data changes: names get the `ja` mark, while the words around
  // them, "Special" included, stay unmarked.
  const name = (text: string) => `<span data-verbatim="" lang="ja">${text}</span>`;
  expect(renderToStaticMarkup(caption())).toBe(
    `Turn 1: ${name('Linden')}, Special: ${name('Moonlit Stab')} on ${name('Dahlia')}`,
  );
});
