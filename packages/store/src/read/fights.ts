// What is stored of each match's fight: how reading it went, and what every unit did.
import type { TeamName } from '@orvane/engine';
import type {
  FightOutcome,
  FightProjectionCounts,
  FightState,
  FightUnitRow,
  SelfOpening,
  TeamOpening,
} from '../../types.ts';
import type { StoreContext } from '../context.ts';
import type { SqlInteger } from '../driver.ts';
import { checkRevision, type UnitColumns } from '../fight-columns.ts';
import { idOf, idText } from '../ids.ts';

// ---- Fights to read again. ----

/** The matches whose fight was never read, then those whose fight was last checked at an older revision. */
export function listFightsToRefresh({ driver }: StoreContext, revision: number): string[] {
  checkRevision(revision);
  return driver
    .prepare<{ match_id: SqlInteger }>(
      `SELECT match_id FROM matches LEFT JOIN match_fight_state USING (match_id)
       WHERE coalesce(checked_revision, 0) < ? ORDER BY state IS NOT NULL, started_at, match_id`,
    )
    .all(revision)
    .map(({ match_id }) => idText(match_id));
}

export function fightProjectionCounts({ driver }: StoreContext, revision: number): FightProjectionCounts {
  checkRevision(revision);
  // Grouping them by their state would sort all fights.
  const states = driver
    .prepare<FightProjectionCounts['states']>(
      `SELECT
         count(*) FILTER (WHERE state = 'summarised') AS summarised,
         count(*) FILTER (WHERE state = 'no-evidence') AS "no-evidence",
         count(*) FILTER (WHERE state = 'no-fight') AS "no-fight",
         count(*) FILTER (WHERE state = 'unreadable') AS unreadable,
         (SELECT count(*) FROM matches) - count(*) AS pending
       FROM match_fight_state`,
    )
    .get()!;
  const totals = driver
    .prepare<Omit<FightProjectionCounts, 'states'>>(
      `SELECT
         count(*) FILTER (WHERE coalesce(revision, 0) < ?1) AS belowRevision,
         count(*) FILTER (WHERE coalesce(revision, 0) < ?1 AND coalesce(checked_revision, 0) < ?1) AS unchecked,
         coalesce(sum(shared_hits) FILTER (WHERE state = 'summarised'), 0) AS sharedHits,
         count(*) FILTER (WHERE state = 'summarised' AND shared_hits > 0) AS sharedMatches
       FROM match_fight_state`,
    )
    .get(revision)!;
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
  const { self_team } = row;
  // The three columns are filled together.
  const opening = row.opening_turn_one_team && {
    turnOneTeam: row.opening_turn_one_team,
    ateamChance: row.opening_ateam_chance!,
    flipped: row.opening_flipped === 1,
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
