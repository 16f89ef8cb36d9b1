/*
 * Checks the words, tones and effect groups that a battle step is drawn with. Most cases go
 * through `body`, which puts one event into a small fight, takes the step made from it and draws
 * it with hidden effects off. The table compares the whole visible text, so it also fixes the
 * order of the facts on a line. The last two tests look at what plain text cannot show: the tone
 * attribute in the markup, and the groups that `visibleEvents` returns.
 */
import type { BuffEventFold, BuffInfo, StepEvent } from '@orvane/shared';
import { expect, test } from 'vitest';
import { namesOf } from '../names.ts';
import { breakdown, fight, skillEvent, steps, target, turnEvent } from '../test-log.ts';
import { markup, words } from '../test-words.ts';
import { visibleEvents } from './events.ts';
import { StepBody } from './steps.tsx';

/**
 * The facts come last, so they win over the defaults. `BUFFS` uses this for a plain effect, one
 * without an end and a hidden one.
 */
const buff = (buffId: number, facts: Partial<BuffInfo>): BuffInfo => ({
  buffId,
  name: `Buff ${buffId}`,
  desc: null,
  icon: null,
  positive: false,
  shown: true,
  infinite: false,
  undispellable: false,
  ...facts,
});
const BUFFS = {
  1: buff(1, {}),
  2: buff(2, { infinite: true, positive: true }),
  3: buff(3, { shown: false }),
};

/**
 * A case can replace any part of the fight through `facts`, such as `selfTeam`. The first step is
 * the one drawn, so `steps` in `facts` must not be empty.
 */
function body(event: StepEvent, facts: Parameters<typeof fight>[0] = {}) {
  const log = fight({ buffs: BUFFS, steps: steps(event), ...facts });
  return <StepBody step={log.steps[0]!} names={namesOf(log)} showHidden={false} />;
}

/**
 * These words come from the defaults of `skillEvent` and the unit names in `fight`. A change to
 * either breaks every skill case in the table.
 */
const HEAD = 'Special : Moonlit Stab on Dahlia';
const heal = { unitId: 1, sourceUnitId: 1, amount: 200, hpGained: 120 };
const added = (facts: Partial<BuffEventFold>): BuffEventFold => ({
  unitId: 6,
  phase: 'end',
  event: 'ADD',
  buffId: 1,
  level: 0,
  life: 2,
  count: 1,
  ...facts,
});

// In the first case the total is 1000 on Dahlia plus 300 shared, so 1,300. Her HP falls by 1000 −
// 100 overkill = 900. The share has a null `unitId` and is told as an unknown unit.
test.each<[string, StepEvent, string]>([
  [
    'a shared hit counts in the whole, and a forced crit has a star',
    skillEvent({
      targets: [
        target(6, {
          hits: 3,
          roll: 'crit',
          damage: 1000,
          hpLost: 900,
          prevented: 100,
          preventedBy: 'overkill',
          died: true,
          forced: [{ kind: 'crit', buffId: 1, unitId: 1 }],
          breakdowns: [breakdown({ element: 0.05 })],
          shared: [
            {
              unitId: null,
              amount: 300,
              hpLost: 300,
              absorbed: 0,
              prevented: 0,
              preventedBy: null,
              died: false,
              hits: 1,
            },
          ],
        }),
      ],
    }),
    `${HEAD} 1,300 damage Dahlia −900 HP = crit* 3 hits, 100 overkill +5 % defeated unknown unit −300 HP 300 shared`,
  ],
  [
    'hits that came out differently are counted',
    skillEvent({ targets: [target(6, { hits: 3, crits: 1, grazes: 1, roll: 'mixed', hpLost: 0 })] }),
    `${HEAD} 100 damage Dahlia −0 HP 3 hits, 1 crit, 1 grazed`,
  ],
  [
    'a heal tells what it gave, or that this is not known',
    skillEvent({ heals: [heal, { ...heal, hpGained: 0 }, { ...heal, hpGained: null }] }),
    `${HEAD} Linden +120 HP 200 healed, the rest was over max HP Linden +0 HP 200 healed, all of it over max HP Linden 200 healed HP gained unknown: its HP before the heal was not seen`,
  ],
  [
    'an effect that lasts the fight has no turns',
    skillEvent({ buffEvents: [added({}), added({ buffId: 2, unitId: 7 }), added({ event: 'RESIST' })] }),
    `${HEAD} Applied Buff 1 2t on Dahlia Applied Buff 2 on unit #1007 Resisted Buff 1 on Dahlia`,
  ],
  [
    'damage over time has no total',
    { ...turnEvent(6), targets: [target(6)] },
    'As the turn starts Dahlia −100 HP 1 hit',
  ],
  ['a turn that starts with nothing to tell has no body', turnEvent(6), ''],
  [
    'a result without a winner is told as it came',
    { kind: 'result', winner: null, winnerRaw: 'Timeout', turns: 20 },
    'Timeout after 20 turns',
  ],
  [
    'a boss attempt tells how it ended',
    { kind: 'end', outcome: 'gave-up', giveUpTurn: 7, turns: 7 },
    'You gave up on turn 7',
  ],
  ['an unread action says so', { kind: 'other', type: 'Warp' }, 'Warp: an action Orvane does not read yet.'],
])('%s', (_, event, shown) => {
  expect(words(body(event))).toBe(shown);
});

test('a result has no colour if it is unknown which side was the player', () => {
  // With `turns` null the wording is the one without a turn count.
  const result: StepEvent = { kind: 'result', winner: 'self', winnerRaw: 'AteamWin', turns: null };
  expect(markup(body(result))).toMatch(/data-tone="victory".*You won/);
  // Without `selfTeam` nobody can say who "you" is, so the words name the team. The tone is
  // undefined, and React then leaves the attribute out.
  const unplaced = markup(body(result, { selfTeam: null }));
  expect(unplaced).toContain('Ateam won');
  expect(unplaced).not.toContain('data-tone');
});

test('hidden effects are left out, but for one that is over at once', () => {
  const names = namesOf(fight({ buffs: BUFFS }));
  // Effect 99 is not in `BUFFS`. It has to stay visible, since nothing says that it is hidden.
  const events = [added({ buffId: 3, life: 0 }), added({ buffId: 3, life: 2 }), added({ buffId: 99 })];
  const keys = (showHidden: boolean) => visibleEvents(events, names, showHidden).map(({ key }) => key);
  // The third part of a key follows the life: 0 for the hidden effect that is over at once, 2 for
  // the unknown one. The hidden effect with life 2 is gone.
  expect(keys(false)).toEqual(['ADD:3:0:0', 'ADD:99:2:0']);
  expect(keys(true)).toHaveLength(3);
  const both = visibleEvents(
    [added({ phase: 'start' }), added({ unitId: 7 }), added({ level: 1 })],
    names,
    false,
  );
  // The first two events differ in phase and unit but not in effect, life or level, so they share
  // one group of two units. Level 1 makes a second group.
  expect(both.map(({ units }) => units.length)).toEqual([2, 1]);
});
