// Draws the attempts at bosses that the sample store of Cosmo Gate holds.
import type { EnumValue } from '@orvane/capture';
import type { CosmoStore } from '@orvane/cosmo';
import type { PveAttempt, PveChecks, PveEnd, PveEndUnit, PveInfo, RaidRecord } from '@orvane/engine';
import type { Rng } from '../fixture/rng.ts';
import { FIXTURE_UNITS } from '../fixture/tables.ts';

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const TICKS_PER_SECOND = 1_000_000;
const TURN_LIMIT = 30;
const FIRST_BATTLE_UID = 9100000000000000000n;
const MODE = 'cosmo-gate';

interface FixtureBoss {
  raidGroup: number;
  template: number | null;
  minion: number | null;
}

const KNOWN_BOSSES: readonly FixtureBoss[] = [
  { raidGroup: 10543, template: 110011, minion: null },
  { raidGroup: 10544, template: 110081, minion: 105011 },
  { raidGroup: 10545, template: 110031, minion: null },
];
/** No roster marks it and no raid table lists it, so it is shown by its id. */
const UNKNOWN_BOSS: FixtureBoss = { raidGroup: 90099, template: null, minion: null };

const BATTLE_TYPE: EnumValue = { value: 8, name: 'NBT_PVE_RANKING_RAID' };
const OK: EnumValue = { value: 0, name: 'NEC_OK' };
const GAVE_UP: EnumValue = { value: 3, name: 'GiveUpBattle' };
const ENDED: EnumValue = { value: 1, name: 'BattleEnd' };
const PLAYER_WON: EnumValue = { value: 1, name: 'AteamWin' };
const BOSS_WON: EnumValue = { value: 2, name: 'BteamWin' };

const NOT_CHECKED = { 'C8-turns': null, 'C8-hp': null, 'C8-share': null };
const ALL_TRUE: PveChecks = {
  C1: true,
  C2: true,
  C3: true,
  C4: true,
  C5: true,
  C6: true,
  C7: true,
  ...NOT_CHECKED,
};
/** Without an end only the start can be compared with itself. */
const WITHOUT_END: PveChecks = {
  C1: null,
  C2: true,
  C3: null,
  C4: null,
  C5: null,
  C6: null,
  C7: null,
  ...NOT_CHECKED,
};

type AttemptKind = 'give-up' | 'turn-limit' | 'cleared' | 'wiped' | 'ended';

export interface FixtureAttemptPlan {
  /** Milliseconds since 1970. */
  at: number;
  boss: FixtureBoss;
  step: number;
  exStage: number;
  kind: AttemptKind;
}

interface Party {
  templates: readonly number[];
  leaderSlot: number;
}

export function seedAttempts(store: CosmoStore, rng: Rng, now: number): void {
  const party: Party = {
    templates: rng
      .shuffle(FIXTURE_UNITS)
      .slice(0, 4)
      .map(({ templateId }) => templateId),
    leaderSlot: rng.int(0, 3),
  };
  const records = new Map<number, RaidRecord>();
  let uid = FIRST_BATTLE_UID;
  for (const plan of drawPlans(rng, now)) {
    const { raidGroup } = plan.boss;
    uid += BigInt(rng.int(1, 9999));
    const attempt = attemptOf(plan, `${uid}`, party, rng, records.get(raidGroup) ?? null);
    store.ingest(attempt);
    const record = attempt.end?.record;
    if (record) records.set(raidGroup, record);
  }

  const last = now - 30 * MINUTE;
  const next = (after: bigint, plan: FixtureAttemptPlan) => {
    uid += after;
    return attemptOf(plan, `${uid}`, party, rng, null);
  };
  const boss = KNOWN_BOSSES[0]!;
  store.ingest(endOnly(next(17n, { at: last - 20 * MINUTE, boss, step: 1, exStage: 0, kind: 'give-up' })));
  store.ingest(unfinished(next(23n, { at: last - 10 * MINUTE, boss, step: 2, exStage: 4, kind: 'give-up' })));
  store.ingest(next(29n, { at: last, boss: UNKNOWN_BOSS, step: 1, exStage: 2, kind: 'turn-limit' }));
  store.ingestInfo(infoOf(now - 25 * MINUTE, [...records.values()]));
}

// ---- What is played, and when. ----

/** Six evenings, two at each boss. Oldest first. */
function drawPlans(rng: Rng, now: number): FixtureAttemptPlan[] {
  const plans: FixtureAttemptPlan[] = [];
  for (let sitting = 0; sitting < 6; sitting += 1) {
    const boss = KNOWN_BOSSES[sitting % 3]!;
    const step = 1 + (sitting % 3);
    let at = now - (36 * sitting + rng.int(1, 6)) * HOUR;
    for (let left = rng.int(12, 24); left > 0; left -= 1) {
      at -= rng.int(1, 6) * MINUTE;
      const exStage = Math.min(8, rng.int(0, 2) + 2 * step);
      plans.push({ at, boss, step, exStage, kind: kindAt(rng.next()) });
    }
  }
  return plans.sort((a, b) => a.at - b.at);
}

function kindAt(draw: number): AttemptKind {
  if (draw < 0.72) return 'give-up';
  if (draw < 0.84) return 'turn-limit';
  if (draw < 0.94) return 'cleared';
  return draw < 0.97 ? 'wiped' : 'ended';
}

// ---- One attempt. ----

/** `best` is the best record at the boss before it. */
function attemptOf(
  plan: FixtureAttemptPlan,
  battleUid: string,
  party: Party,
  rng: Rng,
  best: RaidRecord | null,
): PveAttempt {
  const { at, boss, step, exStage, kind } = plan;
  const { raidGroup } = boss;
  const gaveUp = kind === 'give-up';
  const cleared = kind === 'cleared';
  const battleId = raidGroup * 100 + step;
  const turns = gaveUp ? rng.int(1, 5) : kind === 'turn-limit' ? TURN_LIMIT + 1 : rng.int(8, 30);
  const shareBp = gaveUp ? rng.int(0, 900) : cleared ? 10_000 : rng.int(4000, 9800);
  const points = (step * 1_000_000 + exStage * 180_000) * (0.4 + shareBp / 16_000);
  const score = gaveUp ? 0 : Math.round(points) + rng.int(0, 9999);
  const endedAt = at + turns * (gaveUp ? 20_000 : 45_000);
  const units = [...partyAtEnd(rng, party, kind), ...bossesAtEnd(rng, plan, shareBp)];
  const record = gaveUp ? null : bestRecord(best, plan, score, party.templates);
  const teamBTurns = Math.max(0, turns - 1);
  const end: PveEnd = {
    arrivalTicks: ticks(endedAt),
    battleId,
    battleUid,
    turns,
    turnsEcho: turns,
    teamBTurns,
    cleared,
    shareBp,
    score,
    record,
    winner: cleared ? PLAYER_WON : BOSS_WON,
    battleType: BATTLE_TYPE,
    reason: gaveUp ? GAVE_UP : ENDED,
    units,
  };
  return {
    mode: MODE,
    status: 'complete',
    outcome: kind === 'give-up' ? 'gave-up' : kind,
    battleUid,
    battleId,
    raidGroup,
    step,
    schemaVersion: 'fixture',
    tsResolution: TICKS_PER_SECOND,
    start: {
      raidGroup,
      exStage,
      requestedTicks: ticks(at - 4000),
      result: OK,
      acknowledgedTicks: ticks(at - 3500),
    },
    battleType: BATTLE_TYPE,
    exEcho: exStage,
    turnLimit: TURN_LIMIT,
    startedTicks: ticks(at),
    enemyTemplates: {
      atStart: [boss.template, boss.minion].filter((template) => template !== null),
      joining: [],
    },
    selfUid: null,
    end,
    giveUp: gaveUp ? { arrivalTicks: ticks(endedAt - 500), turn: turns, teamBTurns, winner: BOSS_WON } : null,
    gaveUp,
    checks: ALL_TRUE,
    fight: { state: 'no-fight', partial: null, turns: null, unexplainedHits: 0, units: [], added: [] },
    frames: [],
    otherIds: {},
    overflow: 0,
    unknownIds: 0,
    undecodableFrames: 0,
    unnamedEnums: 0,
    warnings: [],
  };
}

function ticks(ms: number): bigint {
  return BigInt(ms) * BigInt(TICKS_PER_SECOND / 1000);
}

function partyAtEnd(rng: Rng, { templates, leaderSlot }: Party, kind: AttemptKind): PveEndUnit[] {
  const gaveUp = kind === 'give-up';
  return templates.map((templateId, slot) => {
    const down = kind === 'wiped' || (!gaveUp && rng.chance(0.15));
    const hpMax = 40_000 + 3000 * slot;
    return {
      side: 'A',
      slot,
      battleUnitId: slot + 1,
      templateId,
      level: 60,
      hpEnd: down ? 0 : rng.int(hpMax / 4, hpMax),
      hpMax,
      down,
      dealt: gaveUp ? rng.int(0, 20_000) : rng.int(200_000, 900_000),
      taken: rng.int(5000, 60_000),
      healed: rng.int(0, 30_000),
      element: null,
      leader: slot === leaderSlot,
      boss: false,
    };
  });
}

function bossesAtEnd(rng: Rng, { boss, step, kind }: FixtureAttemptPlan, shareBp: number): PveEndUnit[] {
  const down = kind === 'cleared';
  const hpMax = 5_000_000 + 2_000_000 * step;
  const templates = boss.minion === null ? [boss.template] : [boss.template, boss.minion];
  return templates.map((templateId, slot) => ({
    side: 'B',
    slot,
    battleUnitId: 10 + slot,
    templateId,
    level: 80,
    hpEnd: down ? 0 : Math.round(hpMax * (1 - shareBp / 10_000)),
    hpMax,
    down,
    dealt: rng.int(10_000, 200_000),
    taken: 0,
    healed: 0,
    element: null,
    leader: false,
    boss: slot === 0 && templateId !== null,
  }));
}

/** An equal score does not replace the record. */
function bestRecord(
  best: RaidRecord | null,
  { boss, step, exStage }: FixtureAttemptPlan,
  score: number,
  templates: readonly number[],
): RaidRecord {
  if (best && (best.score ?? 0) >= score) return best;
  return {
    raidGroup: boss.raidGroup,
    gradeRaw: step,
    score,
    exStage,
    addedIntRaw: 0,
    templates: [...templates],
    gearUidCount: 0,
  };
}

// ---- Attempts that were not seen whole. ----

function endOnly(attempt: PveAttempt): PveAttempt {
  const end = attempt.end!;
  const units = end.units.map((unit) => ({ ...unit, leader: null, boss: null }));
  return {
    ...attempt,
    status: 'end-only',
    start: null,
    exEcho: null,
    turnLimit: null,
    startedTicks: null,
    enemyTemplates: null,
    end: { ...end, units },
  };
}

function unfinished(attempt: PveAttempt): PveAttempt {
  return {
    ...attempt,
    status: 'unfinished',
    outcome: 'unknown',
    end: null,
    giveUp: null,
    gaveUp: false,
    checks: WITHOUT_END,
    warnings: ['timeout'],
  };
}

// ---- The game's own account of the season. ----

function infoOf(at: number, records: RaidRecord[]): PveInfo {
  const total = records.reduce((sum, { score }) => sum + (score ?? 0), 0);
  return {
    mode: MODE,
    arrivalTicks: ticks(at),
    tsResolution: TICKS_PER_SECOND,
    result: OK,
    seasonHigh: total,
    total,
    f2Raw: null,
    f4Raw: null,
    f5Raw: null,
    records,
    unexpectedFields: 0,
    afterBattleUid: null,
  };
}
