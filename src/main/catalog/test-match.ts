// Stored matches for tests, played with units and gear of the built-in catalog. Every unit has a sheet unless told otherwise.
import type {
  GearLine,
  MatchDetail,
  SideDetail,
  StatLine,
  StoredUnitDetail,
  TeamName,
  UnitSummary,
} from '@orvane/store/types';

const line = (statId: number, stat: string, valueRaw: number): StatLine => ({
  statId,
  stat,
  value: valueRaw,
  valueRaw,
});

const GEAR: readonly [string, number, number][] = [
  ['Weapon', 410005962, 5],
  ['Gloves', 420005963, 5],
  ['Armor', 430005964, 5],
  ['Shoes', 440005965, 5],
  ['Necklace', 450002334, 2],
  ['Ring', 460002370, 2],
];

export const storedGear = (): GearLine[] =>
  GEAR.map(([slot, templateId, setId]) => ({
    slot,
    templateId,
    name: `recorded ${slot}`,
    level: 15,
    setId,
    mainStat: line(2, 'NST_ATK', 620),
    substats: [line(4, 'NST_RATE_CRITICAL', 900), line(1, 'NST_TURN_SPEED', 5)],
  }));

/** The account vector with flat HP, ATK and DEF. */
export const accountVector = (): number[] =>
  Array.from({ length: 93 }, (_, stat) => ({ 0: 7000, 2: 2000, 3: 800 })[stat] ?? 0);

export const storedUnit = (
  templateId: number,
  changes: Partial<StoredUnitDetail> = {},
): StoredUnitDetail => ({
  templateId,
  name: `recorded ${templateId}`,
  level: 200,
  limitBreak: 3,
  sigil: 7,
  fielded: true,
  bannedInDraft: false,
  levelObserved: true,
  resonance: 10,
  favor: 20,
  skillLevels: [0, 7, 8, 9, 4],
  journey: { strength: 900, vitality: 800, endurance: 700, focus: 600, protection: 500 },
  equipment: storedGear(),
  potentials: [{ potentialId: 20001, level: 3 }],
  isLeader: null,
  statVector: accountVector(),
  ...changes,
});

const storedSide = (team: TeamName, fielded: readonly number[], banned: number): SideDetail => {
  const units = fielded.map((templateId) => storedUnit(templateId));
  const removed: UnitSummary = { ...storedUnit(banned), fielded: false, bannedInDraft: true };
  return {
    pseudonym: team.toLowerCase(),
    displayName: team,
    guild: null,
    region: 'Global',
    roster: [...units, removed],
    preBanTemplateId: 1014,
    firstPick: team === 'Ateam',
    level: 352,
    team,
    starLinkLevel: 352,
    uid: '9207199254740993011',
    units,
    breakSkill: { skillId: 104, level: 3 },
  };
};

export const storedMatch = (changes: Partial<MatchDetail> = {}): MatchDetail => {
  const sides = {
    self: storedSide('Ateam', [1015, 1021, 1025, 1001], 1013),
    opponent: storedSide('Bteam', [1011, 1009, 1016, 1017], 1003),
  };
  return {
    matchId: '9107199254740993001',
    playedAt: '2026-11-18T20:30:12.196Z',
    status: 'complete',
    mode: 'NBT_PVP_RANK_SINGLE',
    map: 'NMT_PVP_ARENA_NEBULA',
    selfWon: true,
    surrendered: false,
    ratingDelta: null,
    ...sides,
    opponentRating: 3058,
    holds: [],
    conflict: false,
    importedAt: '2026-11-18T20:45:00.000Z',
    weekOf: '2026-11-15T19:00:00.000Z',
    battleEndReason: 'Normal',
    unnamedValues: { battleType: null, winner: null, battleEndReason: null },
    selfTeam: 'Ateam',
    sides,
    rotation: { weekOf: '2026-11-15T19:00:00.000Z', entries: [{ gameId: 1021, level: 2 }] },
    timing: { startedAt: '2026-11-18T20:30:12.196Z', battleStartedAt: null, endedAt: null, closedAt: null },
    capture: { endTransport: null, evidencePath: null, schemaVersion: 'live', warnings: [] },
    selfAttribution: 'verify',
    winnerTeam: 'Ateam',
    issues: [],
    giveUpAckSeen: false,
    ...changes,
  };
};
