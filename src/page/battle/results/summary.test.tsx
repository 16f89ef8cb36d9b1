/*
 * Renders the fight summary and the luck table from a sample log and checks the words and bar
 * widths that come out; the lines about a unit's fate and healing are called directly. Each test
 * overrides just the figures it is about, so the rest of the expected text, such as 1,000 max HP,
 * comes from the fixtures. `namesOf` gets the same log that is rendered, as the rows look up their
 * units in it.
 */
import { expect, test } from 'vitest';
import { namesOf } from '../names.ts';
import { fight, fightRow, LUCK, skillEvent, steps } from '../test-log.ts';
import { markup, words } from '../test-words.ts';
import { Luck } from './luck.tsx';
import { FightSummary, fateLine, healedFact } from './summary.tsx';

test("the bars of both teams' damage have one scale, and unknown healing is not shown as 0", () => {
  const { summary } = fight();
  const log = fight({
    summary: {
      ...summary,
      units: [
        fightRow(1, { damage: 500, unknownHealsGiven: 2 }),
        fightRow(6, { damage: 1000, healingGiven: 500, unknownHealsGiven: 1, critRolls: 4, rolledCrits: 3 }),
        fightRow(99, { damage: 5 }),
      ],
      opponent: { ...summary.opponent, unknownHeals: 1 },
      breakSkills: {
        self: null,
        opponent: { uses: 0, damage: 0, effective: 0, hits: 0, kills: 0, healing: 0, unknownHeals: 0 },
      },
    },
  });
  const table = <FightSummary log={log} names={namesOf(log)} />;
  // Only two bars: unit 99 belongs to no side and gets no row, and a Break Skill without uses has
  // no damage cell. The top figure is 1,000, so 500 fills half.
  expect(markup(table).match(/--value:[\d.]+%/g)).toEqual(['--value:50%', '--value:100%']);
  expect(words(table)).toContain('Linden 500 0 unknown – 1 – –');
  expect(words(table)).toContain('Dahlia 1,000 0 at least 500 – 1 75% –');
  expect(words(table)).toContain('an unknown amount healed');
  expect(words(table)).toMatch(/Break Skill Break Skill not used$/);
});

test('a unit that fell is told apart from one that came back', () => {
  // The last two have falls but no turn of the fall, so the HP at the end decides between revived
  // and fallen.
  const fates = [
    {},
    { falls: 2, fellOnTurn: 9, hpEnd: 0 },
    { falls: 1, fellOnTurn: 3, hpEnd: 0 },
    { falls: 1, hpEnd: 10 },
    { falls: 1, hpEnd: 0 },
  ];
  expect(fates.map((facts) => fateLine(fightRow(1, facts)))).toEqual([
    'ended at 1,000 of 1,000 HP',
    'fell 2 times, the last on turn 9',
    'fell on turn 3',
    'fell once and was revived; ended at 10 of 1,000 HP',
    'fell once; ended at 0 of 1,000 HP',
  ]);
  expect(healedFact('got', 0, 0)).toBeNull();
});

test('the luck table names the units that guarded, and has a dash where nothing was rolled', () => {
  const guard = (guardUnitId: number) => ({
    stepIndex: 0,
    attackerUnitId: 1,
    pickedUnitId: 6,
    guardUnitId,
    chance: 1800,
  });
  const { summary } = fight();
  // Unit 6 guards twice and unit 7 once, to show that repeats are counted under one name.
  const opponent = { ...LUCK, guardsMade: [guard(6), guard(7), guard(6)] };
  const log = fight({
    steps: steps(skillEvent()),
    summary: { ...summary, luck: { self: LUCK, opponent } },
  });
  const table = <Luck log={log} names={namesOf(log)} />;
  expect(words(table)).toContain('You – none at risk – 0 landed · 0 resisted – –');
  expect(words(table)).toContain('3 made ( Dahlia ×2 , unit #1007 )');
  expect(markup(table)).toContain("Turn 1: Linden's Moonlit Stab on Dahlia, taken by Dahlia (18%)");
});
