import { createCatalog } from '@orvane/catalog';
import type { BattleAction, BattleLogRecord, TeamName } from '@orvane/engine';
import { describe, expect, it, test } from 'vitest';
import { createCatalogView, emptyCatalogView } from '../catalog/catalog-view.ts';
import { type BattleLogContext, buildBattleLogView } from './fight-view.ts';
import {
  breakSkillBlock,
  buff,
  fightOf,
  hitOn,
  otherOf,
  resultOf,
  skillBy,
  snapshot,
  spawnOf,
  stateOf,
  turnOf,
} from './test-fight.ts';

const view = createCatalogView(createCatalog('en'));
const show = (log: BattleLogRecord, context: Partial<BattleLogContext> = {}) =>
  buildBattleLogView(log, { matchId: '1', view, ...context });

describe('the steps of a fight', () => {
  const actions = [
    spawnOf(),
    otherOf('WaveStart'),
    turnOf(1, null),
    turnOf(6, 2),
    turnOf(2, null),
    otherOf('Taunt'),
    resultOf('BteamWin', 9),
    resultOf('AteamWin', 8),
  ];

  it('count on where a turn has no number, and hold one result', () => {
    const { steps, turns, selfTeam } = show(fightOf(actions));
    expect(steps.map(({ kind, turn }) => [kind, turn])).toEqual([
      ['start', null],
      ['turn', 1],
      ['turn', 2],
      ['turn', 3],
      ['other', 3],
      ['result', 3],
    ]);
    expect(steps.at(-1)).toMatchObject({ winner: 'opponent', winnerRaw: 'BteamWin', turns: 9 });
    expect([turns, selfTeam]).toEqual([3, null]);
    expect(show(fightOf(actions), { selfTeam: 'Bteam' }).steps.at(-1)).toMatchObject({ winner: 'self' });
  });

  it("end with an attempt's end in place of the result", () => {
    const pveEnd = { outcome: 'gave-up', giveUpTurn: 3, turns: 4 } as const;
    const { steps } = show(fightOf(actions, { mode: 'pve' }), { pveEnd });
    expect(steps.slice(4)).toMatchObject([{ kind: 'other' }, { kind: 'end', index: 5, turn: 3, ...pveEnd }]);
  });

  it('are all shown, also thousands with many effects on every unit', () => {
    const buffs = Array.from({ length: 8 }, (_, at) => buff(1501 + at));
    const team = (name: TeamName, ids: number[]) =>
      snapshot(
        name,
        ids.map((id) => stateOf(id, { buffs })),
      );
    const start = spawnOf(team('Ateam', [1, 2, 3, 4]), team('Bteam', [6, 7, 8, 9]));
    const { steps, issues } = show(fightOf([start, ...Array(4000).fill(turnOf(1, null))]));
    expect([steps.length, issues]).toEqual([4001, []]);
  });

  it('take for each side the last board that added damage shows of it', () => {
    const group = (team: TeamName, unitId: number, hp: number) => ({
      buffId: 1531,
      hits: [],
      after: [snapshot(team, [stateOf(unitId, { hp })])],
    });
    const groups = [group('Bteam', 6, 900), group('Bteam', 6, 700), group('Ateam', 1, 300)];
    const after = groups.flatMap((one) => one.after);
    const added: BattleAction = { ...otherOf(''), kind: 'addDamage', groups, after };
    const [step] = show(fightOf([added], { mode: 'pve' })).steps;
    expect(step?.board.opponent.units[0]).toMatchObject({ unitId: 6, hp: 700 });
    expect(step?.board.self.units[0]).toMatchObject({ unitId: 1, hp: 300 });
  });
});

test('units, skills and buffs that the fight mentions are described, as far as the catalog goes', () => {
  const forcing = [...Array(6000).keys()].find((id) => view.buffHasFlag(id, 'forceCritical'))!;
  const caster = stateOf(1, { skillIds: [101501], buffs: [buff(forcing)] });
  const skill = skillBy(1, { hits: [hitOn(9)], before: [snapshot('Ateam', [caster])] });
  const late = snapshot('Bteam', [stateOf(9, { toughness: 12, skillIds: [101501] })]);
  const log = fightOf([
    spawnOf(late),
    skill,
    spawnOf(snapshot('Ateam', [stateOf(1, { skillIds: [101501] })])),
  ]);
  const told = show(log, {
    templateOf: (unitId) => (unitId === 9 ? 1015 : null),
    skillLevelOf: () => 4,
  });
  expect(told.units.at(-1)).toEqual({
    unitId: 9,
    side: 'opponent',
    templateId: 1015,
    name: view.unitRef(1015).name,
    portrait: view.unitRef(1015).portrait,
    maxToughness: 12,
  });
  // The unit first seen with the skill is not on the fight's own list, so its level is not known.
  expect(told.skills).toMatchObject({ 101501: { level: null, desc: view.skill(101501)?.descAt(null) } });
  expect(told.steps[1]).toMatchObject({ targets: [{ forced: [{ kind: 'crit', buffId: forcing }] }] });
  expect(told.buffs).toMatchObject({ [forcing]: { name: view.buff(forcing)?.name } });

  const bare = show(log, { view: emptyCatalogView() });
  expect(bare.skills).toMatchObject({ 101501: { name: null, desc: null } });
  expect(bare.units[0]).toMatchObject({ name: null, portrait: null });
});

describe('the Break Skill of a side', () => {
  const [ownTeam, otherTeam] = [snapshot('Ateam', [stateOf(1)]), snapshot('Bteam', [stateOf(6)])];
  const withBlock = { ...ownTeam, breakSkill: breakSkillBlock(5, 102) };
  const known = { team: 'Ateam', unitId: 5, templateId: 1, skillId: 102, level: 2 } as const;
  const use = (unitId: number) => skillBy(unitId, { breakSkill: true });

  it.each<[string, BattleAction[], BattleLogRecord['breakSkills'], [string, string]]>([
    ['is known, or was never there', [spawnOf(withBlock, otherTeam)], [known], ['read', 'none']],
    ['is open when the start is missing', [turnOf(1, 1)], [], ['unread', 'unread']],
    [
      'is open when any board names one',
      [spawnOf(ownTeam, otherTeam), spawnOf(withBlock)],
      [],
      ['unread', 'none'],
    ],
    [
      'is open when someone unknown used one',
      [spawnOf(ownTeam, otherTeam), use(10)],
      [],
      ['unread', 'unread'],
    ],
  ])('%s', (_, actions, breakSkills, read) => {
    const { breakSkillsRead } = show(fightOf(actions, { breakSkills }));
    expect([breakSkillsRead.self, breakSkillsRead.opponent]).toEqual(read);
  });

  it('is shown where it was used, by the block of who used it', () => {
    const { steps } = show(fightOf([spawnOf(withBlock), use(5), use(10)]));
    expect(steps[1]).toMatchObject({
      kind: 'breakSkill',
      side: 'self',
      skillId: null,
      info: { skillId: 102, level: 2 },
    });
    expect(steps[2]).toMatchObject({ kind: 'breakSkill', side: 'opponent', info: null });
  });
});

describe('remarks on a boss fight', () => {
  const rejoined = 'on two connections';
  const secondList = 'a second list';
  const identities = 'damage that is off';
  const broken = (damage: number) =>
    hitOn(6, { damage, breakdown: { afterModifiers: 0, identitiesHold: false } as never });
  const issues = [identities, 'else', secondList, rejoined];
  const issueTopics = new Map([
    [identities, 'damage-identities'],
    [secondList, 'second-hit-list'],
    [rejoined, 'several-connections'],
  ] as const);
  const remarksOn = (damage: number, mode: 'pve' | 'pvp') => {
    const told = show(
      fightOf([skillBy(1, { hits: [broken(1), broken(damage)] })], { mode, issues, issueTopics }),
    );
    return [told.notes, told.issues.map(({ text }) => text)];
  };

  it('are notes where such fights are known for them', () => {
    expect(remarksOn(1, 'pve')).toEqual([['rejoined', 'secondHitList', 'minimumDamage'], ['else']]);
    expect(remarksOn(2, 'pve')).toEqual([
      ['rejoined', 'secondHitList'],
      [identities, 'else'],
    ]);
    expect(remarksOn(1, 'pvp')).toEqual([[], issues]);
  });
});
