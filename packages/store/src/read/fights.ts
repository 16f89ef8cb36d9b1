// What is stored of each match's fight: how reading it went, and what every unit did.
import type { TeamName } from '@orvane/engine';
import type {
  FightProjectionCounts,
  FightState,
  FightUnitRow,
  SelfOpening,
  TeamOpening,
} from '../../types.ts';
import type { StoreContext } from '../context.ts';
import type { SqlInteger } from '../driver.ts';
import { idOf } from '../ids.ts';
import { checkRevision } from '../record-fight.ts';

// ---- Fights to read again. ----

/** The matches whose fight was never read, then those whose fight was last checked at an older revision. */
export function listFightsToRefresh({ driver }: StoreContext, revision: number): string[] {
  checkRevision(revision);
  return driver
    .prepare<{ matchId: string }>(
      `SELECT CAST(match_id AS TEXT) AS matchId FROM matches LEFT JOIN match_fight_state USING (match_id)
       WHERE coalesce(checked_revision, 0) < ? ORDER BY state IS NOT NULL, started_at, match_id`,
    )
    .all(revision)
    .map(({ matchId }) => matchId);
}

export function fightProjectionCounts({ driver }: StoreContext, revision: number): FightProjectionCounts {
  checkRevision(revision);
  // With `GROUP BY state`, SQLite would sort all fights.
  const { belowRevision, unchecked, sharedHits, sharedMatches, ...states } = driver
    .prepare<FightProjectionCounts['states'] & Omit<FightProjectionCounts, 'states'>>(
      `SELECT
         count(*) FILTER (WHERE state = 'summarised') AS summarised,
         count(*) FILTER (WHERE state = 'no-evidence') AS "no-evidence",
         count(*) FILTER (WHERE state = 'no-fight') AS "no-fight",
         count(*) FILTER (WHERE state = 'unreadable') AS unreadable,
         (SELECT count(*) FROM matches) - count(*) AS pending,
         count(*) FILTER (WHERE coalesce(revision, 0) < ?1) AS belowRevision,
         count(*) FILTER (WHERE coalesce(revision, 0) < ?1 AND coalesce(checked_revision, 0) < ?1) AS unchecked,
         coalesce(sum(shared_hits) FILTER (WHERE state = 'summarised'), 0) AS sharedHits,
         count(*) FILTER (WHERE state = 'summarised' AND shared_hits > 0) AS sharedMatches
       FROM match_fight_state`,
    )
    .get(revision)!;
  return { states, belowRevision, unchecked, sharedHits, sharedMatches };
}

// ---- The fight of one match. ----

export function fightState({ driver }: StoreContext, matchId: string | SqlInteger): FightState | null {
  const row = driver
    .prepare<
      Omit<FightState, 'opening'> & {
        selfTeam: TeamName | null;
        turnOneTeam: TeamName | null;
        ateamChance: number;
        flipped: 0 | 1;
      }
    >(
      `SELECT CAST(match_id AS TEXT) AS matchId, state, turns, unexplained_hits AS unexplainedHits,
         shared_hits AS sharedHits, detail, match_fight_state.schema_version AS schemaVersion, revision,
         checked_revision AS checkedRevision, summarised_at AS summarisedAt, self_team AS selfTeam,
         opening_turn_one_team AS turnOneTeam, opening_ateam_chance AS ateamChance, opening_flipped AS flipped
       FROM match_fight_state JOIN matches USING (match_id) WHERE match_id = ?`,
    )
    .get(idOf(matchId));
  if (!row) return null;
  const { selfTeam, turnOneTeam, ateamChance, flipped, ...state } = row;
  // If one of the three columns of an opening is filled, all are.
  const opening = turnOneTeam && { turnOneTeam, ateamChance, flipped: flipped === 1 };
  return { ...state, opening: opening && selfTeam && openingForSelf(opening, selfTeam) };
}

export function openingForSelf(opening: TeamOpening, selfTeam: TeamName): SelfOpening {
  const { turnOneTeam, ateamChance, flipped } = opening;
  return {
    turnOne: turnOneTeam === selfTeam ? 'self' : 'opponent',
    selfChance: selfTeam === 'Ateam' ? ateamChance : 1 - ateamChance,
    flipped,
  };
}

/** What each unit did in the fight of one match. Only tests read this so far. */
export function fightUnits({ driver }: StoreContext, matchId: string | SqlInteger): FightUnitRow[] {
  return driver
    .prepare<
      Omit<FightUnitRow, 'biggestHit' | 'down'> & {
        damageOfHit: number | null;
        targetUnitId: number;
        skillId: number | null;
        turn: number | null;
        down: 0 | 1;
      }
    >(
      `SELECT CAST(match_id AS TEXT) AS matchId, side, battle_unit_id AS battleUnitId, template_id AS templateId,
         turns, skills, reactions, nova_bursts AS novaBursts, damage, effective, overkill,
         dot_damage AS dotDamage, hits, crits, grazes, biggest_hit AS damageOfHit, biggest_target AS targetUnitId,
         biggest_skill_id AS skillId, biggest_turn AS turn, taken, absorbed, healing_given AS healingGiven,
         healing_received AS healingReceived, unknown_heals_given AS unknownHealsGiven,
         unknown_heals_received AS unknownHealsReceived, kills, debuffs_landed AS debuffsLanded,
         debuffs_resisted AS debuffsResisted, buffs_given AS buffsGiven, falls, fell_on_turn AS fellOnTurn, down,
         hp_start AS hpStart, hp_end AS hpEnd, max_hp AS maxHp
       FROM match_fight_units WHERE match_id = ? ORDER BY rowid`,
    )
    .all(idOf(matchId))
    .map(({ damageOfHit, targetUnitId, skillId, turn, ...unit }) => ({
      ...unit,
      biggestHit: damageOfHit === null ? null : { damage: damageOfHit, targetUnitId, skillId, turn },
      down: unit.down === 1,
    }));
}
