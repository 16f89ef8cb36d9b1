// Small fights by hand for tests: units 1 to 4 are of team A, 6 to 9 of team B.
import type {
  BattleAction,
  BattleLogRecord,
  HitRecord,
  SkillAction,
  TeamName,
  TeamSnapshot,
  UnitState,
} from '@orvane/engine';

/**
 * The changes are spread last, so they replace whole fields: a list given here takes the place of
 * the default one and is not merged with it. By default the second skill id follows from the unit,
 * so unit 6 carries 0 and 601.
 */
export const stateOf = (unitId: number, changes: Partial<UnitState> = {}): UnitState => ({
  unitId,
  playState: 'NUPS_PLAY',
  hp: 1000,
  maxHp: 1000,
  speed: 100,
  barrier: 0,
  actionGauge: 500,
  gaugeRank: 1,
  toughness: 3,
  novaLevel: 0,
  skillIds: [0, unitId * 100 + 1],
  skillCooldowns: [],
  buffs: [],
  chances: null,
  lastUsedSlot: null,
  extraTurn: null,
  ...changes,
});

export const buff = (buffId: number, changes: Partial<UnitState['buffs'][number]> = {}) => ({
  buffId,
  sourceId: 0,
  casterUnitId: 1,
  turnsLeft: 1,
  appliedTurn: 1,
  barrier: 0,
  level: 1,
  stats: [],
  ...changes,
});

/**
 * The team's hit points stay 0 whatever the units hold; nothing is summed from them, so a test
 * that needs totals must pass them.
 */
export const snapshot = (
  team: TeamName,
  units: UnitState[],
  changes: Partial<TeamSnapshot> = {},
): TeamSnapshot => ({
  team,
  phase: null,
  teamHp: 0,
  teamMaxHp: 0,
  novaForce: 0,
  units,
  breakSkill: null,
  ...changes,
});

export const breakSkillBlock = (
  unitId: number,
  skillId: number,
): NonNullable<TeamSnapshot['breakSkill']> => ({
  templateId: 1,
  unitId,
  skillId,
  level: 2,
  cooldown: 0,
  points: 3,
  domainId: 0,
  domainTurns: 0,
  uses: 0,
});

/**
 * The defaults agree with each other: 1000 less 100 lost leaves 900. Nothing is recomputed, so a
 * test that changes the damage must also set the hit points lost and left if it needs them to fit.
 */
export const hitOn = (targetUnitId: number, changes: Partial<HitRecord> = {}): HitRecord => ({
  hitIndex: 0,
  attackerUnitId: 1,
  targetUnitId,
  outcome: 'NormalHit',
  damage: 100,
  hpLost: 100,
  absorbed: 0,
  prevented: 0,
  preventedBy: null,
  targetHpAfter: 900,
  targetMaxHp: 1000,
  targetDied: false,
  targetTeamHpAfter: null,
  damageRoll: 1,
  hitChance: null,
  critChance: null,
  shared: null,
  breakdown: null,
  ...changes,
});

/**
 * The id matters to tellSteps, which finds luck events by it and maps it to a step. When two
 * actions share an id, both get the same luck events and the map keeps the later step.
 */
const source = (actionId: number) => ({
  actionId: `${actionId}`,
  packetId: 608,
  frameSequence: `${actionId}`,
});

/**
 * Unit 6 acts under the id "106". Two skills of one unit share that id unless the changes give
 * another.
 */
export const skillBy = (actorUnitId: number, changes: Partial<SkillAction> = {}): SkillAction => ({
  ...source(100 + actorUnitId),
  kind: 'skill',
  actorUnitId,
  attackType: 'NormalAttack',
  skillSlot: 'NSI_SKILL_1_ATTACK',
  skillId: null,
  targetUnitId: null,
  guard: null,
  declared: null,
  breakSkill: false,
  hits: [],
  extraHits: [],
  heals: [],
  buffEvents: [],
  before: [],
  after: [],
  ...changes,
});

/**
 * With null as the turn, tellSteps counts on from the last one: 4 after 3, or 1 at the start.
 */
export const turnOf = (unitId: number, turn: number | null): BattleAction => ({
  ...source(200),
  kind: 'turn',
  turn,
  unitId,
  hits: [],
  heals: [],
  buffEvents: [],
  after: [],
});

/**
 * Only AteamWin and BteamWin name a winning side; another text leaves the step's winner null.
 */
export const resultOf = (winner: string, turns: number | null): BattleAction => ({
  ...source(300),
  kind: 'result',
  winner,
  turns,
});

export const otherOf = (type: string): BattleAction => ({
  ...source(400),
  kind: 'other',
  type,
  payloadSlot: null,
});

export const spawnOf = (...after: TeamSnapshot[]): BattleAction => ({
  ...source(1),
  kind: 'spawn',
  units: [],
  after,
});

/**
 * Without changes, only units 1, 2, 6 and 7 take part. The slot starts again at 0 for team B: unit
 * 2 gets 1, and unit 6 gets 5 % 5 = 0.
 */
export const fightOf = (
  actions: BattleAction[],
  changes: Partial<BattleLogRecord> = {},
): BattleLogRecord => ({
  mode: 'pvp',
  defConstant: 300,
  units: [1, 2, 6, 7].map((unitId) => ({
    unitId,
    team: unitId < 5 ? 'Ateam' : 'Bteam',
    slot: (unitId - 1) % 5,
    templateId: 1000 + unitId,
    maxHp: 1000,
    speed: 100,
    leader: null,
  })),
  breakSkills: [],
  actions,
  result: null,
  unexplainedHits: 0,
  sharedHits: 0,
  breakdownMismatches: 0,
  selections: [],
  retargets: 0,
  actionCounts: new Map(),
  isCut: false,
  undecodable: [],
  issues: [],
  issueTopics: new Map(),
  ...changes,
});
