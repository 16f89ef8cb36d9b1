// The history of the database's schema. One packet of an attempt is missing in the list of allowed packet ids: the
// acknowledgement of the load, which names the player.
import type { Migration } from '@orvane/store';

export const COSMO_MIGRATIONS: readonly Migration[] = [
  {
    id: 1,
    name: 'cosmo-initial',
    sql: `
      CREATE TABLE settings (
        key TEXT PRIMARY KEY,
        value TEXT NOT NULL
      );

      CREATE TABLE cosmo_attempts (
        battle_uid INTEGER PRIMARY KEY,
        mode TEXT NOT NULL,
        battle_type INTEGER,
        raid_group INTEGER,
        battle_id INTEGER,
        step INTEGER,
        ex_stage INTEGER,
        ex_echo INTEGER,
        turn_limit INTEGER,
        status TEXT NOT NULL CHECK (status IN ('complete', 'unfinished', 'end-only')),
        outcome TEXT NOT NULL
          CHECK (outcome IN ('cleared', 'turn-limit', 'wiped', 'gave-up', 'ended', 'unknown')),
        end_reason_raw INTEGER,
        gave_up INTEGER NOT NULL CHECK (gave_up IN (0, 1)),
        cleared INTEGER CHECK (cleared IN (0, 1)),
        winner_raw INTEGER,
        turns INTEGER,
        boss_turns INTEGER,
        retreat_turn INTEGER,
        damage_share_bp INTEGER,
        score INTEGER,
        start_ack_code INTEGER,
        requested_at TEXT,
        started_at TEXT,
        ended_at TEXT,
        account TEXT,
        enemy_templates TEXT,
        other_ids TEXT NOT NULL,
        checks TEXT NOT NULL,
        schema_version TEXT,
        derived_revision INTEGER NOT NULL,
        content_hash TEXT NOT NULL,
        frames_hash TEXT NOT NULL,
        frames INTEGER NOT NULL,
        undecodable_frames INTEGER NOT NULL,
        unknown_ids INTEGER NOT NULL,
        unnamed_enums INTEGER NOT NULL,
        truncated INTEGER NOT NULL CHECK (truncated IN (0, 1)),
        warnings TEXT NOT NULL,
        conflict INTEGER NOT NULL DEFAULT 0 CHECK (conflict IN (0, 1)),
        frames_pruned_at TEXT,
        imported_at TEXT NOT NULL,
        updated_at TEXT NOT NULL
      );
      CREATE INDEX cosmo_attempts_raid_group ON cosmo_attempts (raid_group, requested_at);

      CREATE TABLE cosmo_attempt_frames (
        battle_uid INTEGER NOT NULL REFERENCES cosmo_attempts (battle_uid) ON DELETE CASCADE,
        ordinal INTEGER NOT NULL,
        packet_id INTEGER NOT NULL CHECK (packet_id IN (
          600, 602, 603, 604, 607, 608, 609, 610, 611, 612, 616, 617, 630, 1480, 1481, 1482, 1483
        )),
        flow INTEGER NOT NULL,
        direction TEXT NOT NULL
          CHECK (direction IN ('client-to-server', 'server-to-client', 'unknown')),
        sequence INTEGER NOT NULL,
        arrival_ticks INTEGER NOT NULL,
        ts_resolution INTEGER NOT NULL,
        compressed INTEGER NOT NULL CHECK (compressed IN (0, 1)),
        body BLOB NOT NULL,
        PRIMARY KEY (battle_uid, ordinal)
      );

      CREATE TABLE cosmo_attempt_units (
        battle_uid INTEGER NOT NULL REFERENCES cosmo_attempts (battle_uid) ON DELETE CASCADE,
        ordinal INTEGER NOT NULL,
        side TEXT NOT NULL CHECK (side IN ('A', 'B')),
        slot INTEGER,
        battle_unit_id INTEGER,
        template_id INTEGER,
        level INTEGER,
        leader INTEGER CHECK (leader IN (0, 1)),
        boss INTEGER CHECK (boss IN (0, 1)),
        hp_end INTEGER,
        hp_max INTEGER,
        down INTEGER CHECK (down IN (0, 1)),
        dealt INTEGER,
        taken INTEGER,
        healed INTEGER,
        element INTEGER,
        PRIMARY KEY (battle_uid, ordinal)
      );

      CREATE TABLE cosmo_records (
        battle_uid INTEGER PRIMARY KEY REFERENCES cosmo_attempts (battle_uid) ON DELETE CASCADE,
        raid_group INTEGER,
        grade_raw INTEGER,
        score INTEGER,
        ex_stage INTEGER,
        added_int_raw INTEGER,
        templates TEXT NOT NULL,
        gear_uid_count INTEGER NOT NULL
      );

      CREATE TABLE cosmo_info (
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        mode TEXT NOT NULL,
        result_raw INTEGER,
        season_high INTEGER,
        total INTEGER,
        f2_raw INTEGER,
        f4_raw INTEGER,
        f5_raw INTEGER,
        unexpected_fields INTEGER NOT NULL,
        observed_at TEXT NOT NULL,
        after_battle_uid INTEGER,
        content_hash TEXT NOT NULL UNIQUE,
        imported_at TEXT NOT NULL
      );

      CREATE TABLE cosmo_info_records (
        info_id INTEGER NOT NULL REFERENCES cosmo_info (id) ON DELETE CASCADE,
        ordinal INTEGER NOT NULL,
        raid_group INTEGER,
        grade_raw INTEGER,
        score INTEGER,
        ex_stage INTEGER,
        added_int_raw INTEGER,
        templates TEXT NOT NULL,
        gear_uid_count INTEGER NOT NULL,
        PRIMARY KEY (info_id, ordinal)
      );
      CREATE INDEX cosmo_info_records_raid_group ON cosmo_info_records (raid_group);

      CREATE TABLE cosmo_orphans (
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        kind TEXT NOT NULL
          CHECK (kind IN ('refused', 'tag-mismatch', 'superseded', 'truncated', 'conflict')),
        mode TEXT NOT NULL,
        raid_group INTEGER,
        battle_uid INTEGER,
        code_raw INTEGER,
        count INTEGER,
        facts TEXT,
        observed_at TEXT,
        content_hash TEXT NOT NULL UNIQUE,
        imported_at TEXT NOT NULL
      );
      CREATE INDEX cosmo_orphans_raid_group ON cosmo_orphans (raid_group);
    `,
  },
  {
    id: 2,
    name: 'cosmo-fight-projection',
    sql: `
      CREATE TABLE cosmo_fights (
        battle_uid INTEGER PRIMARY KEY REFERENCES cosmo_attempts (battle_uid) ON DELETE CASCADE,
        state TEXT NOT NULL CHECK (state IN ('summarised', 'no-fight', 'partial')),
        partial TEXT CHECK (partial IN ('unfinished', 'truncated', 'undecodable', 'joined')),
        turns INTEGER,
        unexplained_hits INTEGER NOT NULL
      );

      CREATE TABLE cosmo_fight_units (
        battle_uid INTEGER NOT NULL REFERENCES cosmo_attempts (battle_uid) ON DELETE CASCADE,
        side TEXT NOT NULL CHECK (side IN ('A', 'B')),
        battle_unit_id INTEGER NOT NULL,
        template_id INTEGER,
        turns INTEGER NOT NULL,
        skills INTEGER NOT NULL,
        reactions INTEGER NOT NULL,
        nova_bursts INTEGER NOT NULL,
        damage INTEGER NOT NULL,
        effective INTEGER NOT NULL,
        overkill INTEGER NOT NULL,
        dot_damage INTEGER NOT NULL,
        hits INTEGER NOT NULL,
        crits INTEGER NOT NULL,
        grazes INTEGER NOT NULL,
        biggest_hit INTEGER,
        biggest_target INTEGER,
        biggest_skill_id INTEGER,
        biggest_turn INTEGER,
        taken INTEGER NOT NULL,
        absorbed INTEGER NOT NULL,
        received INTEGER NOT NULL,
        healing_given INTEGER NOT NULL,
        healing_received INTEGER NOT NULL,
        unknown_heals_given INTEGER NOT NULL,
        unknown_heals_received INTEGER NOT NULL,
        kills INTEGER NOT NULL,
        falls INTEGER NOT NULL,
        fell_on_turn INTEGER,
        down INTEGER NOT NULL CHECK (down IN (0, 1)),
        hp_start INTEGER NOT NULL,
        hp_end INTEGER NOT NULL,
        max_hp INTEGER NOT NULL,
        PRIMARY KEY (battle_uid, side, battle_unit_id)
      );
      CREATE INDEX cosmo_fight_units_template ON cosmo_fight_units (template_id);

      CREATE TABLE cosmo_fight_added (
        battle_uid INTEGER NOT NULL REFERENCES cosmo_attempts (battle_uid) ON DELETE CASCADE,
        ordinal INTEGER NOT NULL,
        side TEXT CHECK (side IN ('A', 'B')),
        buff_id INTEGER NOT NULL,
        damage INTEGER NOT NULL,
        effective INTEGER NOT NULL,
        overkill INTEGER NOT NULL,
        hits INTEGER NOT NULL,
        PRIMARY KEY (battle_uid, ordinal)
      );
    `,
  },
  {
    id: 3,
    name: 'cosmo-fight-gap',
    sql: `
      CREATE TABLE cosmo_fights_next (
        battle_uid INTEGER PRIMARY KEY REFERENCES cosmo_attempts (battle_uid) ON DELETE CASCADE,
        state TEXT NOT NULL CHECK (state IN ('summarised', 'no-fight', 'partial')),
        partial TEXT CHECK (partial IN ('unfinished', 'truncated', 'undecodable', 'gap', 'joined')),
        turns INTEGER,
        unexplained_hits INTEGER NOT NULL
      );
      INSERT INTO cosmo_fights_next (battle_uid, state, partial, turns, unexplained_hits)
        SELECT battle_uid, state, partial, turns, unexplained_hits FROM cosmo_fights;
      DROP TABLE cosmo_fights;
      ALTER TABLE cosmo_fights_next RENAME TO cosmo_fights;
    `,
  },
];
