// Writes the rows of one side of a match: its player, units, gear and potentials.
import type { BreakSkill } from '../../types.ts';
import type { StoreContext } from '../context.ts';
import type { SqliteDriver } from '../driver.ts';
import { pseudonym } from '../identity.ts';
import type { GearPlan, PotentialPlan, SidePlan, StatPlan, UnitPlan } from './plan.ts';

/** A unit's key. */
type UnitKey = readonly [matchId: bigint, side: string, slot: number];

export function writeSide(
  context: StoreContext,
  matchId: bigint,
  side: SidePlan,
  breakSkill: BreakSkill | null,
  teamValue: number | null,
  seenAt: string,
): void {
  const { driver } = context;
  if (side.uid !== null) upsertPlayer(context, side, side.uid, seenAt);
  driver
    .prepare(
      `INSERT INTO match_players
         (match_id, side, uid, rating_candidate, first_pick, pre_ban_template_id, draft_ban_slot,
          star_link_level, break_skill_id, break_skill_level, team_value)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    )
    .run(
      matchId,
      side.team,
      side.uid,
      side.ratingCandidate,
      flag(side.firstPick),
      side.preBan,
      side.draftBanSlot,
      side.starLinkLevel,
      breakSkill?.skillId ?? null,
      breakSkill?.level ?? null,
      teamValue,
    );
  for (const unit of side.units) {
    const key: UnitKey = [matchId, side.team, unit.slot];
    writeUnit(driver, key, unit);
    for (const piece of unit.equipment) writeGear(driver, key, piece);
    for (const potential of unit.potentials) writePotential(driver, key, potential);
  }
}

/** What is known of a player follows the latest match, whatever order matches are stored in. */
function upsertPlayer(
  { driver, identityKey }: StoreContext,
  side: SidePlan,
  uid: bigint,
  seenAt: string,
): void {
  const latest = (column: string) =>
    `${column} = CASE WHEN excluded.last_seen >= last_seen
       THEN coalesce(excluded.${column}, ${column}) ELSE coalesce(${column}, excluded.${column}) END`;
  driver
    .prepare(
      `INSERT INTO players (uid, pseudonym, display_name, guild, region, level, first_seen, last_seen)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?)
       ON CONFLICT (uid) DO UPDATE SET
         ${latest('display_name')},
         ${latest('guild')},
         ${latest('region')},
         ${latest('level')},
         first_seen = min(first_seen, excluded.first_seen),
         last_seen = max(last_seen, excluded.last_seen)`,
    )
    .run(
      uid,
      pseudonym(identityKey, uid),
      side.displayName,
      side.guild,
      side.region,
      side.playerLevel,
      seenAt,
      seenAt,
    );
}

function writeUnit(driver: SqliteDriver, key: UnitKey, unit: UnitPlan): void {
  driver
    .prepare(
      `INSERT INTO match_units
         (match_id, side, slot, template_id, name, battle_unit_id, is_leader, level, limit_break, sigil,
          resonance, favor, skill_levels, journey, stat_vector, bloom_flag, fielded, banned_in_draft,
          roster_index)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    )
    .run(
      ...key,
      unit.templateId,
      unit.name,
      unit.battleUnitId,
      flag(unit.isLeader),
      unit.level,
      unit.limitBreak,
      unit.sigil,
      unit.resonance,
      unit.favor,
      unit.skillLevels && JSON.stringify(unit.skillLevels),
      unit.journey && JSON.stringify(unit.journey),
      unit.statVector && JSON.stringify(unit.statVector),
      flag(unit.bloom),
      flag(unit.fielded),
      flag(!unit.fielded),
      unit.rosterIndex,
    );
}

function writeGear(driver: SqliteDriver, key: UnitKey, piece: GearPlan): void {
  driver
    .prepare(
      `INSERT INTO match_equipment
         (match_id, side, slot, gear_slot, template_id, name, slot_name, level, set_id,
          main_stat_id, main_stat, main_value, main_value_raw, substats)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    )
    .run(
      ...key,
      piece.gearSlot,
      piece.templateId,
      piece.name,
      piece.slotName,
      piece.level,
      piece.setId,
      piece.main?.statId ?? null,
      piece.main?.stat ?? null,
      piece.main?.value ?? null,
      piece.main?.valueRaw ?? null,
      JSON.stringify(piece.substats.map(substat)),
    );
}

function substat({ statId, stat, value, valueRaw }: StatPlan) {
  return { stat_id: statId, stat, value, value_raw: valueRaw };
}

function writePotential(driver: SqliteDriver, key: UnitKey, potential: PotentialPlan): void {
  driver
    .prepare(
      `INSERT INTO match_potentials
         (match_id, side, slot, ordinal, potential_id, level, sale_index, blessing_level)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
    )
    .run(
      ...key,
      potential.ordinal,
      potential.potentialId,
      potential.level,
      potential.saleIndex,
      potential.blessing,
    );
}

export function flag(value: boolean | null): 0 | 1 | null {
  return value === null ? null : value ? 1 : 0;
}
