// What is stored of each match's fight: how reading it went, and what every unit did.
import type { TeamName } from '@orvane/engine';
import type {
  FightOutcome,
  FightProjectionCounts,
  FightRefreshEntry,
  FightState,
  FightSummaryInput,
  FightUnitRow,
  FightUnitTotals,
  RecordedSlice,
  SelfOpening,
  TeamOpening,
} from '../../types.ts';
import type { StoreContext } from '../context.ts';
import type { SqlInteger, SqlValue } from '../driver.ts';
import { StoreError } from '../errors.ts';
import { resolveStoredEvidencePath } from '../evidence-paths.ts';
import { TEAMS } from '../hashes.ts';
import { idOf, idText, requireId } from '../ids.ts';
import { listLimit } from '../limits.ts';
import { fightRecorded } from './summed-weeks.ts';

const OUTCOMES: readonly FightOutcome[] = ['summarised', 'no-evidence', 'no-fight', 'unreadable'];

/** The columns of a unit's totals, in the order in which they are checked and written. */
interface UnitColumns {
  match_id: SqlInteger;
  side: TeamName;
  battle_unit_id: number;
  template_id: number | null;
  turns: number;
  skills: number;
  reactions: number;
  nova_bursts: number;
  damage: number;
  effective: number;
  overkill: number;
  dot_damage: number;
  hits: number;
  crits: number;
  grazes: number;
  biggest_hit: number | null;
  biggest_target: number | null;
  biggest_skill_id: number | null;
  biggest_turn: number | null;
  taken: number;
  absorbed: number;
  healing_given: number;
  healing_received: number;
  unknown_heals_given: number | null;
  unknown_heals_received: number | null;
  kills: number;
  debuffs_landed: number | null;
  debuffs_resisted: number | null;
  buffs_given: number | null;
  falls: number | null;
  fell_on_turn: number | null;
  down: 0 | 1;
  hp_start: number;
  hp_end: number;
  max_hp: number;
}

// ---- Recording a fight. ----

/** Replaces what was stored of the match's fight. */
export function recordFight(context: StoreContext, input: FightSummaryInput): void {
  const { driver, now } = context;
  const { state, detail = null, schemaVersion = null } = input;
  const matchId = requireId(input.matchId);
  if (!OUTCOMES.includes(state)) throw new StoreError(`unknown fight state ${state}`);
  if (state === 'summarised' && !input.units) throw new StoreError('a summarised fight needs its units');
  const units = state === 'summarised' ? input.units! : [];
  const revision = (input.revision ?? null) === null ? null : checkedRevision(input.revision!);
  const sharedHits = countOrNull(input.sharedHits ?? null, 'sharedHits');
  const opening = state === 'summarised' && input.opening ? checkedOpening(input.opening) : null;
  const summarisedAt = now();

  driver.transaction(() => {
    if (!driver.prepare('SELECT 1 FROM matches WHERE match_id = ?').get(matchId)) {
      throw new StoreError(`no match ${input.matchId} to record a fight for`);
    }
    driver.prepare('DELETE FROM match_fight_units WHERE match_id = ?').run(matchId);
    driver
      .prepare(
        `INSERT OR REPLACE INTO match_fight_state
           (match_id, state, turns, unexplained_hits, shared_hits, detail, summarised_at, revision,
            checked_revision, opening_turn_one_team, opening_ateam_chance, opening_flipped, schema_version)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      )
      .run(
        matchId,
        state,
        countOrNull(input.turns ?? null, 'turns'),
        countOrNull(input.unexplainedHits ?? null, 'unexplainedHits'),
        sharedHits,
        detail,
        summarisedAt,
        revision,
        revision,
        opening?.turnOneTeam ?? null,
        opening?.ateamChance ?? null,
        opening && (opening.flipped ? 1 : 0),
        schemaVersion,
      );
    for (const unit of units) {
      const columns = unitColumns(matchId, unit);
      const names = Object.keys(columns);
      driver
        .prepare(
          `INSERT INTO match_fight_units (${names.join(', ')}) VALUES (${names.map(() => '?').join(', ')})`,
        )
        .run(...(Object.values(columns) as SqlValue[]));
    }
  });
  fightRecorded(context, matchId);
}

function unitColumns(matchId: bigint, unit: FightUnitTotals): UnitColumns {
  if (!TEAMS.includes(unit.side)) throw new StoreError(`unknown side ${unit.side}`);
  const { biggestHit } = unit;
  const required = (name: keyof FightUnitTotals) => count(unit[name], name);
  const optional = (name: keyof FightUnitTotals) => countOrNull(unit[name], name);
  return {
    match_id: matchId,
    side: unit.side,
    battle_unit_id: required('battleUnitId'),
    template_id: unit.templateId,
    turns: required('turns'),
    skills: required('skills'),
    reactions: required('reactions'),
    nova_bursts: required('novaBursts'),
    damage: required('damage'),
    effective: required('effective'),
    overkill: required('overkill'),
    dot_damage: required('dotDamage'),
    hits: required('hits'),
    crits: required('crits'),
    grazes: required('grazes'),
    biggest_hit: biggestHit && count(biggestHit.damage, 'biggestHit.damage'),
    biggest_target: biggestHit?.targetUnitId ?? null,
    biggest_skill_id: biggestHit?.skillId ?? null,
    biggest_turn: biggestHit?.turn ?? null,
    taken: required('taken'),
    absorbed: required('absorbed'),
    healing_given: required('healingGiven'),
    healing_received: required('healingReceived'),
    unknown_heals_given: optional('unknownHealsGiven'),
    unknown_heals_received: optional('unknownHealsReceived'),
    kills: required('kills'),
    debuffs_landed: optional('debuffsLanded'),
    debuffs_resisted: optional('debuffsResisted'),
    buffs_given: optional('buffsGiven'),
    falls: optional('falls'),
    fell_on_turn: unit.fellOnTurn,
    down: unit.down ? 1 : 0,
    hp_start: required('hpStart'),
    hp_end: required('hpEnd'),
    max_hp: required('maxHp'),
  };
}

function checkedRevision(revision: number): number {
  if (Number.isSafeInteger(revision) && revision >= 1) return revision;
  throw new StoreError('revision must be a positive integer');
}

function checkedOpening(opening: TeamOpening): TeamOpening {
  const { turnOneTeam, ateamChance } = opening;
  if (!TEAMS.includes(turnOneTeam)) throw new StoreError(`unknown opening team ${turnOneTeam}`);
  if (ateamChance >= 0 && ateamChance <= 1) return opening;
  throw new StoreError('opening.ateamChance must be between 0 and 1');
}

function count(value: unknown, field: string): number {
  if (Number.isSafeInteger(value) && (value as number) >= 0) return value as number;
  throw new StoreError(`${field} must be a non-negative integer`);
}

function countOrNull(value: unknown, field: string): number | null {
  return value === null ? null : count(value, field);
}

// ---- Fights to read again. ----

/** Matches whose fight was never read, then those whose fight was last checked at an older revision. */
export function listFightsToRefresh(
  { driver, dataDir }: StoreContext,
  revision: number,
  limit = 100,
): FightRefreshEntry[] {
  const current = checkedRevision(revision);
  const atMost = listLimit(limit);
  // Two queries: each follows the index by start and ends at the limit, where one would sort every match.
  const select = (condition: string, ...params: SqlValue[]) =>
    driver
      .prepare<{
        match_id: SqlInteger;
        evidence_path: string | null;
        state: FightOutcome | null;
        revision: number | null;
        checked_revision: number | null;
      }>(
        `SELECT match_id, evidence_path, state, revision, checked_revision
         FROM matches LEFT JOIN match_fight_state USING (match_id)
         WHERE ${condition} ORDER BY started_at, match_id LIMIT ?`,
      )
      .all(...params);
  const rows = select('state IS NULL', atMost);
  if (rows.length < atMost) {
    rows.push(
      ...select('state IS NOT NULL AND coalesce(checked_revision, 0) < ?', current, atMost - rows.length),
    );
  }
  return rows.map((row) => ({
    matchId: idText(row.match_id),
    evidencePath: row.evidence_path && resolveStoredEvidencePath(dataDir, row.evidence_path),
    state: row.state,
    revision: row.revision,
    checkedRevision: row.checked_revision,
  }));
}

/** Notes that the stored fight is good at a revision; false when no fight is stored. */
export function markFightChecked(
  { driver }: StoreContext,
  matchId: string | SqlInteger,
  revision: number,
): boolean {
  const id = requireId(matchId);
  const { changes } = driver
    .prepare('UPDATE match_fight_state SET checked_revision = ? WHERE match_id = ?')
    .run(checkedRevision(revision), id);
  return changes > 0;
}

export function fightProjectionCounts({ driver }: StoreContext, revision: number): FightProjectionCounts {
  const current = checkedRevision(revision);
  const states: FightProjectionCounts['states'] = {
    summarised: 0,
    'no-evidence': 0,
    'no-fight': 0,
    unreadable: 0,
    pending: 0,
  };
  const rows = driver
    .prepare<{ state: FightOutcome | null; count: number }>(
      `SELECT state, count(*) AS count FROM matches LEFT JOIN match_fight_state USING (match_id) GROUP BY state`,
    )
    .all();
  for (const row of rows) states[row.state ?? 'pending'] = row.count;
  const totals = driver
    .prepare<Omit<FightProjectionCounts, 'states'>>(
      `SELECT
         count(*) FILTER (WHERE coalesce(revision, 0) < ?1) AS belowRevision,
         count(*) FILTER (WHERE coalesce(revision, 0) < ?1 AND coalesce(checked_revision, 0) < ?1) AS unchecked,
         coalesce(sum(shared_hits) FILTER (WHERE state = 'summarised'), 0) AS sharedHits,
         count(*) FILTER (WHERE state = 'summarised' AND shared_hits > 0) AS sharedMatches
       FROM match_fight_state`,
    )
    .get(current)!;
  return { states, ...totals };
}

// ---- The fight of one match. ----

export function fightState({ driver }: StoreContext, matchId: string | SqlInteger): FightState | null {
  const row = driver
    .prepare<{
      match_id: SqlInteger;
      self_team: TeamName | null;
      state: FightOutcome;
      turns: number | null;
      unexplained_hits: number | null;
      shared_hits: number | null;
      detail: string | null;
      schema_version: string | null;
      revision: number | null;
      checked_revision: number | null;
      summarised_at: string;
      opening_turn_one_team: TeamName | null;
      opening_ateam_chance: number | null;
      opening_flipped: number | null;
    }>(
      `SELECT match_fight_state.*, self_team FROM match_fight_state JOIN matches USING (match_id)
       WHERE match_id = ?`,
    )
    .get(idOf(matchId));
  if (!row) return null;
  const { self_team, opening_turn_one_team, opening_ateam_chance, opening_flipped } = row;
  const opening: TeamOpening | null =
    opening_turn_one_team === null || opening_ateam_chance === null || opening_flipped === null
      ? null
      : {
          turnOneTeam: opening_turn_one_team,
          ateamChance: opening_ateam_chance,
          flipped: opening_flipped === 1,
        };
  return {
    matchId: idText(row.match_id),
    state: row.state,
    turns: row.turns,
    unexplainedHits: row.unexplained_hits,
    sharedHits: row.shared_hits,
    opening: opening && self_team && openingForSelf(opening, self_team),
    detail: row.detail,
    schemaVersion: row.schema_version,
    revision: row.revision,
    checkedRevision: row.checked_revision,
    summarisedAt: row.summarised_at,
  };
}

export function openingForSelf(opening: TeamOpening, selfTeam: TeamName): SelfOpening {
  const { turnOneTeam, ateamChance, flipped } = opening;
  return {
    turnOne: turnOneTeam === selfTeam ? 'self' : 'opponent',
    selfChance: selfTeam === 'Ateam' ? ateamChance : 1 - ateamChance,
    flipped,
  };
}

/** What was recorded of the slice that the match names now. */
export function recordedSlice({ driver }: StoreContext, matchId: string | SqlInteger): RecordedSlice | null {
  const slice = driver
    .prepare<RecordedSlice>(
      `SELECT bytes, sha256 FROM matches
       JOIN evidence_files ON evidence_files.match_id = matches.match_id AND path = evidence_path
       WHERE matches.match_id = ?`,
    )
    .get(idOf(matchId));
  return slice ? { ...slice } : null;
}

export function fightUnits({ driver }: StoreContext, matchId: string | SqlInteger): FightUnitRow[] {
  return driver
    .prepare<UnitColumns>('SELECT * FROM match_fight_units WHERE match_id = ? ORDER BY rowid')
    .all(idOf(matchId))
    .map((row) => ({
      matchId: idText(row.match_id),
      side: row.side,
      battleUnitId: row.battle_unit_id,
      templateId: row.template_id,
      turns: row.turns,
      skills: row.skills,
      reactions: row.reactions,
      novaBursts: row.nova_bursts,
      damage: row.damage,
      effective: row.effective,
      overkill: row.overkill,
      dotDamage: row.dot_damage,
      hits: row.hits,
      crits: row.crits,
      grazes: row.grazes,
      biggestHit:
        row.biggest_hit === null
          ? null
          : {
              damage: row.biggest_hit,
              targetUnitId: row.biggest_target!,
              skillId: row.biggest_skill_id,
              turn: row.biggest_turn,
            },
      taken: row.taken,
      absorbed: row.absorbed,
      healingGiven: row.healing_given,
      healingReceived: row.healing_received,
      unknownHealsGiven: row.unknown_heals_given,
      unknownHealsReceived: row.unknown_heals_received,
      kills: row.kills,
      debuffsLanded: row.debuffs_landed,
      debuffsResisted: row.debuffs_resisted,
      buffsGiven: row.buffs_given,
      falls: row.falls,
      fellOnTurn: row.fell_on_turn,
      down: row.down === 1,
      hpStart: row.hp_start,
      hpEnd: row.hp_end,
      maxHp: row.max_hp,
    }));
}
