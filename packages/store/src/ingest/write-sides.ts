// Writes the rows of one side of a match: its player, units, gear and potentials. Nothing reads some of the columns
// yet.
import type { StoreContext } from '../context.ts';
import type { SqliteDriver } from '../driver.ts';
import { pseudonym } from '../identity.ts';
import { insertRow } from '../insert-row.ts';
import type { GearPlan, PotentialPlan, SidePlan, StatPlan, UnitPlan } from './plan-sides.ts';

/** The columns of a unit's key. */
interface UnitKey {
  match_id: bigint;
  side: string;
  slot: number;
}

export function writeSide(context: StoreContext, matchId: bigint, side: SidePlan, seenAt: string): void {
  const { driver } = context;
  // A side without a uid gets no `players` row, but its `match_players` row and its units are
  // still written, with a null uid.
  if (side.uid !== null) upsertPlayer(context, side, side.uid, seenAt);
  insertRow(driver, 'match_players', {
    match_id: matchId,
    side: side.team,
    uid: side.uid,
    rating_candidate: side.ratingCandidate,
    first_pick: flag(side.firstPick),
    pre_ban_template_id: side.preBan,
    draft_ban_slot: side.draftBanSlot,
    star_link_level: side.starLinkLevel,
    break_skill_id: side.breakSkill?.skillId ?? null,
    break_skill_level: side.breakSkill?.level ?? null,
    team_value: side.teamValue,
  });
  for (const unit of side.units) {
    const key: UnitKey = { match_id: matchId, side: side.team, slot: unit.slot };
    writeUnit(driver, key, unit);
    for (const piece of unit.equipment) writeGear(driver, key, piece);
    for (const potential of unit.potentials) writePotential(driver, key, potential);
  }
}

/** A player's name, guild, region and level come from the latest match, even if older matches are stored after it. */
function upsertPlayer(
  { driver, identityKey }: StoreContext,
  side: SidePlan,
  uid: bigint,
  seenAt: string,
): void {
  // `excluded` is the incoming row, and the bare names are the stored one as it was before this
  // update. Say the stored level is 50, seen on day 10. A match from day 8 with level 48 leaves 50
  // in place, but would fill in a null. One from day 12 with level 52 replaces it, while a null
  // level from day 12 keeps 50. On equal times the incoming value wins.
  const latest = (column: string) =>
    `${column} = CASE WHEN excluded.last_seen >= last_seen
       THEN coalesce(excluded.${column}, ${column}) ELSE coalesce(${column}, excluded.${column}) END`;
  // The pseudonym is set only when the player is first inserted; the update leaves it alone. The
  // comparisons of `last_seen` and `first_seen` need times that sort in time order.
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

/**
 * Lists that are null stay SQL nulls instead of becoming the JSON text "null", while an empty list
 * is stored as "[]". `banned_in_draft` has no source of its own: it is the opposite of `fielded`.
 */
function writeUnit(driver: SqliteDriver, key: UnitKey, unit: UnitPlan): void {
  insertRow(driver, 'match_units', {
    ...key,
    template_id: unit.templateId,
    name: unit.name,
    battle_unit_id: unit.battleUnitId,
    is_leader: flag(unit.isLeader),
    level: unit.level,
    limit_break: unit.limitBreak,
    sigil: unit.sigil,
    resonance: unit.resonance,
    favor: unit.favor,
    skill_levels: unit.skillLevels && JSON.stringify(unit.skillLevels),
    journey: unit.journey && JSON.stringify(unit.journey),
    stat_vector: unit.statVector && JSON.stringify(unit.statVector),
    bloom_flag: flag(unit.bloom),
    fielded: flag(unit.fielded),
    banned_in_draft: flag(!unit.fielded),
    roster_index: unit.rosterIndex,
  });
}

/**
 * A piece without a main stat gets null in all four `main_` columns. Substats are always a JSON
 * array, empty when there are none.
 */
function writeGear(driver: SqliteDriver, key: UnitKey, piece: GearPlan): void {
  insertRow(driver, 'match_equipment', {
    ...key,
    gear_slot: piece.gearSlot,
    template_id: piece.templateId,
    name: piece.name,
    slot_name: piece.slotName,
    level: piece.level,
    set_id: piece.setId,
    main_stat_id: piece.main?.statId ?? null,
    main_stat: piece.main?.stat ?? null,
    main_value: piece.main?.value ?? null,
    main_value_raw: piece.main?.valueRaw ?? null,
    substats: JSON.stringify(piece.substats.map(substat)),
  });
}

/**
 * Fixes the key names inside the stored JSON, so that they follow the column style and do not
 * change when a field of the plan is renamed.
 */
function substat({ statId, stat, value, valueRaw }: StatPlan) {
  return { stat_id: statId, stat, value, value_raw: valueRaw };
}

function writePotential(driver: SqliteDriver, key: UnitKey, potential: PotentialPlan): void {
  insertRow(driver, 'match_potentials', {
    ...key,
    ordinal: potential.ordinal,
    potential_id: potential.potentialId,
    level: potential.level,
    sale_index: potential.saleIndex,
    blessing_level: potential.blessing,
  });
}

/**
 * Null stays null, so an unknown value is not mistaken for a no. An undefined value would come out
 * as 0, so callers turn it into null first.
 */
export function flag(value: boolean | null): 0 | 1 | null {
  return value === null ? null : value ? 1 : 0;
}
