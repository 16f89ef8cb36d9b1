/*
 * Renders the board's parts with small made-up fights and checks the resulting markup or plain
 * words. Most tests go through `row`, which draws one team from unit boards, while the gauge track
 * and the Break Skill badge are rendered directly. What a test puts into `facts` changes the log
 * itself, and the names, the step focus and the room for effects all follow from that log.
 */
import type { BattleLogView, UnitBoard } from '@orvane/shared';
import { expect, test } from 'vitest';
import { namesOf } from '../names.ts';
import { focusOf } from '../step-focus.ts';
import { BREAK_SKILL, fight, steps, teamBoard, unitBoard } from '../test-log.ts';
import { markup, words } from '../test-words.ts';
import { BreakSkillBadge } from './BreakSkillBadge.tsx';
import { GaugeTrack, TeamRow } from './board.tsx';

/** The opponent's row. */
function row(now: UnitBoard[], before: UnitBoard[] = [], facts: Partial<BattleLogView> = {}) {
  // The focus is taken from the first step, so a log given through `facts` needs at least one.
  // With `before` left empty, no unit has an earlier state to be compared with.
  const log = fight(facts);
  return (
    <TeamRow
      side="opponent"
      team={teamBoard(now)}
      before={new Map(before.map((unit) => [unit.unitId, unit]))}
      log={log}
      focus={focusOf(log.steps[0]!)}
      showHidden={false}
      names={namesOf(log)}
    />
  );
}

test('a plate tells what the step changed, and nothing at the first step', () => {
  const now = unitBoard(6, { hp: 400, barrier: 50, gauge: 10_600 });
  expect(words(row([now]))).toContain('Dahlia 400 / 1,000 gauge 106% barrier 50');
  // Health goes from 1000 to 400, hence −600, and the barrier from 80 to 50, hence −30.
  const changed = words(row([now], [unitBoard(6, { hp: 1000, barrier: 80 })]));
  expect(changed).toContain('Dahlia −600 400 / 1,000 gauge 106% barrier 50 barrier −30');
  const fallen = unitBoard(6, { hp: 0, alive: false, gauge: 0 });
  expect(words(row([fallen], [now]))).toMatch(/Dahlia −400 down barrier −50$/);
});

test('marks of nearly the same gauge are moved apart, towards the middle of the track', () => {
  // Returns the sideways shifts in the order of the sides, own mark first, whichever mark is
  // further along the track.
  const asides = (own: number, foe: number) => {
    const board = {
      self: teamBoard([unitBoard(1, { gauge: own })]),
      opponent: teamBoard([unitBoard(6, { gauge: foe })]),
    };
    const [step] = steps({ kind: 'start' });
    const track = <GaugeTrack step={{ ...step!, board }} focus={focusOf(step!)} names={namesOf(fight())} />;
    return [...markup(track).matchAll(/--aside:(-?\d+)px/g)].map(([, px]) => Number(px));
  };
  // Gauges of 300 and 180 are places 3 and 1.8, closer than 2.2. The mark nearer the end stays and
  // the other moves 10px inwards. Near the right end the direction turns round. The crowd at 49.9
  // and 50.1 counts as left, because its lowest place is below 50.
  expect(asides(300, 180)).toEqual([10, 0]);
  expect(asides(9700, 9580)).toEqual([0, -10]);
  expect(asides(5010, 4990)).toEqual([10, 0]);
  expect(asides(300, 900)).toEqual([0, 0]);
});

test('toughness is a row of points, or a bar with its count when there are many; broken toughness says so', () => {
  const tough = (maxToughness: number, toughness: number) => {
    // The maximum belongs to the log's unit list, the current value to the unit's board, so the
    // two are set separately.
    const units = fight().units.map((unit) => ({ ...unit, maxToughness }));
    return markup(row([unitBoard(6, { toughness })], [], { units }));
  };
  expect(tough(8, 3)).toContain(`>${'<i data-on="true"></i>'.repeat(3)}${'<i></i>'.repeat(5)}</span>`);
  expect(tough(9, 4)).toContain('4 / 9');
  expect(tough(3, -2)).toContain('Toughness broken');
  expect(tough(0, 0)).not.toContain('Toughness');
});

test("a Break Skill's tip calls a domain without a name by its number, and only describes one without either", () => {
  const tip = (id: number | null) => {
    const domain = { id, name: null, desc: 'Slows every foe.', turns: 3 };
    return markup(<BreakSkillBadge info={{ ...BREAK_SKILL, domain }} state={null} acting={false} />);
  };
  expect(tip(7)).toContain('Domain Deployment: Domain #7, for 3 turns. Slows every foe.');
  expect(tip(null)).toMatch(/Slows every foe\./);
  expect(tip(null)).not.toMatch(/null|Domain Deployment/);
});

test("a boss's team leaves out minions that fell before the step, but never the boss", () => {
  const down = { hp: 0, alive: false };
  const boss = unitBoard(6, { ...down, maxHp: 90_000 });
  // Unit 7 has fallen and unit 1 still stands. The boss is down too, and is recognised by its
  // 90,000 maximum health.
  const minions = [unitBoard(7, down), unitBoard(1)];
  const attempt = { foe: 'boss', steps: steps({ kind: 'start' }) } as const;
  const plates = (before: UnitBoard[]) =>
    markup(row([boss, ...minions], before, attempt)).match(/<article/g)?.length;
  // Unit 7 was already down before the step and loses its plate. One line further it was still
  // alive before, so it fell in this very step and stays, which makes three.
  expect(plates([boss, ...minions])).toBe(2);
  expect(plates([boss, unitBoard(7), unitBoard(1)])).toBe(3);
  expect(markup(row([boss], [], attempt))).not.toContain('Nova Force');
});

test('a forged fight with 160,000 units in its steps can still be drawn', () => {
  const [step] = fight().steps;
  const board = { self: teamBoard([]), opponent: teamBoard(Array(20).fill(unitBoard(6))) };
  // 8000 steps with 20 units each make 160,000 values for the room that effects need, too many to
  // spread into one `Math.max` call. The repeated entries are the same objects, so the log itself
  // stays small.
  const long = { steps: Array(8000).fill({ ...step, board }) };
  expect(words(row([unitBoard(6)], [], long))).toContain('Dahlia');
});
