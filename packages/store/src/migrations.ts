// The schema history of the ranked store. An entry never changes once it has landed:
// a database of any age runs the ones it lacks and comes out the same as a new one.

/** One step of a schema's history. */
export interface Migration {
  /**
   * A positive integer, higher than that of the entry before; the runner refuses a list that
   * breaks this. Databases record it as a primary key, and the runner decides by it alone what has
   * run. So an id in use must stay in the list, or databases that have it are refused as unknown.
   * A new entry needs an id above those already applied: if a database has 4 and the list gains 3,
   * the runner refuses to go on. In `MIGRATIONS` the tests also expect the ids to run from 1
   * without gaps.
   */
  id: number;
  /**
   * For readers of the list only. The runner stores the id and the time, and its errors name
   * migrations by id, so no decision depends on this text.
   */
  name: string;
  /**
   * One or more statements, run by a single `exec` in the transaction that all pending migrations
   * share. It must not begin or commit one itself: SQLite refuses a nested BEGIN, and a COMMIT
   * would make the earlier steps permanent. Foreign keys are off meanwhile, so a broken reference
   * shows only in the check at the end, which undoes the whole run. The tables may already hold
   * rows, so an added NOT NULL column needs a default, as `unnamed_enums` has.
   */
  sql: string;
}

/**
 * The order of statements within an entry matters. Migration 2 creates the indexes again because
 * they vanish with the dropped table, and its SELECT must follow the new table's column order.
 * Migration 15 fills the team columns before it drops the old ones they are computed from.
 * Migration 17 copies match ids between equal rows before it deletes the duplicates. It compares
 * nullable columns with IS, since NULL = NULL is not true in SQL. Migration 14 needs `String.raw`,
 * as an ordinary template would swallow the backslashes in its patterns.
 */
export const MIGRATIONS: readonly Migration[] = [
  {
    id: 1,
    name: 'initial',
    sql: `
      CREATE TABLE rotation_weeks (
        week_of TEXT PRIMARY KEY,
        entries TEXT,
        observed_at TEXT,
        source TEXT
      );

      CREATE TABLE players (
        uid INTEGER PRIMARY KEY,
        pseudonym TEXT NOT NULL UNIQUE,
        display_name TEXT,
        guild TEXT,
        region TEXT,
        level INTEGER,
        first_seen TEXT NOT NULL,
        last_seen TEXT NOT NULL
      );

      CREATE TABLE matches (
        match_id INTEGER PRIMARY KEY,
        mode TEXT,
        map TEXT,
        season_key TEXT,
        client_build TEXT,
        schema_version TEXT NOT NULL,
        started_at TEXT,
        battle_started_at TEXT,
        ended_at TEXT,
        closed_at TEXT,
        queue_seconds REAL,
        battle_seconds REAL,
        self_team TEXT CHECK (self_team IN ('Ateam', 'Bteam')),
        winner_team TEXT CHECK (winner_team IN ('Ateam', 'Bteam')),
        self_won INTEGER CHECK (self_won IN (0, 1)),
        surrendered INTEGER NOT NULL DEFAULT 0 CHECK (surrendered IN (0, 1)),
        status TEXT NOT NULL CHECK (status IN ('complete', 'unfinished', 'held')),
        holds TEXT NOT NULL DEFAULT '[]',
        issues TEXT NOT NULL DEFAULT '[]',
        warnings TEXT NOT NULL DEFAULT '[]',
        content_hash TEXT,
        evidence_hash TEXT,
        conflict INTEGER NOT NULL DEFAULT 0 CHECK (conflict IN (0, 1)),
        week_of TEXT REFERENCES rotation_weeks(week_of),
        opponent_rating_candidate INTEGER,
        end_transport TEXT CHECK (end_transport IN ('battle-connection', 'separate-server-connection')),
        end_attribution TEXT CHECK (end_attribution IN ('match-id', 'transport-and-time')),
        battle_client_port INTEGER,
        battle_server_port INTEGER,
        battle_ip_version INTEGER CHECK (battle_ip_version IN (4, 6)),
        lobby_client_port INTEGER,
        lobby_server_port INTEGER,
        frames INTEGER NOT NULL DEFAULT 0,
        unknown_packet_ids INTEGER NOT NULL DEFAULT 0,
        evidence_path TEXT,
        imported_at TEXT NOT NULL,
        updated_at TEXT NOT NULL
      );
      CREATE INDEX matches_started_at ON matches(started_at DESC, match_id DESC);
      CREATE INDEX matches_week_of ON matches(week_of);

      CREATE TABLE match_players (
        match_id INTEGER NOT NULL REFERENCES matches(match_id) ON DELETE CASCADE,
        side TEXT NOT NULL CHECK (side IN ('Ateam', 'Bteam')),
        uid INTEGER REFERENCES players(uid),
        rating_before INTEGER,
        rating_after INTEGER,
        rating_delta INTEGER,
        rating_source TEXT CHECK (rating_source IN ('wire', 'history')),
        rating_candidate INTEGER,
        first_pick INTEGER CHECK (first_pick IN (0, 1)),
        pre_ban_template_id INTEGER,
        draft_ban_slot INTEGER,
        PRIMARY KEY (match_id, side)
      );
      CREATE INDEX match_players_uid ON match_players(uid);

      CREATE TABLE match_units (
        match_id INTEGER NOT NULL REFERENCES matches(match_id) ON DELETE CASCADE,
        side TEXT NOT NULL CHECK (side IN ('Ateam', 'Bteam')),
        slot INTEGER NOT NULL,
        template_id INTEGER,
        name TEXT,
        battle_unit_id INTEGER,
        is_leader INTEGER CHECK (is_leader IN (0, 1)),
        level INTEGER,
        limit_break INTEGER,
        sigil INTEGER,
        resonance INTEGER,
        favor INTEGER,
        skill_levels TEXT,
        journey TEXT,
        stat_vector TEXT,
        bloom_flag INTEGER CHECK (bloom_flag IN (0, 1)),
        fielded INTEGER NOT NULL DEFAULT 1 CHECK (fielded IN (0, 1)),
        banned_in_draft INTEGER NOT NULL DEFAULT 0 CHECK (banned_in_draft IN (0, 1)),
        roster_index INTEGER,
        PRIMARY KEY (match_id, side, slot)
      );

      CREATE TABLE match_equipment (
        match_id INTEGER NOT NULL,
        side TEXT NOT NULL,
        slot INTEGER NOT NULL,
        gear_slot INTEGER NOT NULL,
        template_id INTEGER,
        name TEXT,
        slot_name TEXT,
        level INTEGER,
        set_id INTEGER,
        main_stat_id INTEGER,
        main_stat TEXT,
        main_value REAL,
        main_value_raw INTEGER,
        substats TEXT NOT NULL DEFAULT '[]',
        PRIMARY KEY (match_id, side, slot, gear_slot),
        FOREIGN KEY (match_id, side, slot) REFERENCES match_units(match_id, side, slot) ON DELETE CASCADE
      );

      CREATE TABLE match_potentials (
        match_id INTEGER NOT NULL,
        side TEXT NOT NULL,
        slot INTEGER NOT NULL,
        ordinal INTEGER NOT NULL,
        potential_id INTEGER,
        level INTEGER,
        sale_index INTEGER,
        blessing_level INTEGER,
        PRIMARY KEY (match_id, side, slot, ordinal),
        FOREIGN KEY (match_id, side, slot) REFERENCES match_units(match_id, side, slot) ON DELETE CASCADE
      );

      CREATE TABLE draft_events (
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        match_id INTEGER NOT NULL REFERENCES matches(match_id) ON DELETE CASCADE,
        ordinal INTEGER NOT NULL,
        kind TEXT NOT NULL CHECK (
          kind IN ('snapshot', 'final-snapshot', 'pre-ban-request', 'draft-ban-request', 'acknowledgment')
        ),
        sequence INTEGER,
        stream_offset INTEGER,
        direction TEXT CHECK (direction IN ('client', 'server')),
        phase TEXT,
        active_team TEXT,
        snapshot TEXT
      );
      CREATE INDEX draft_events_match ON draft_events(match_id, ordinal);

      CREATE TABLE rotation_observations (
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        observed_at TEXT NOT NULL,
        week_of TEXT NOT NULL REFERENCES rotation_weeks(week_of),
        entries TEXT NOT NULL,
        source TEXT NOT NULL,
        match_id INTEGER,
        server_port INTEGER,
        temporal_relation TEXT
      );
      CREATE INDEX rotation_observations_week ON rotation_observations(week_of, observed_at);

      CREATE TABLE rating_observations (
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        observed_at TEXT,
        uid INTEGER,
        rating INTEGER NOT NULL,
        source_packet INTEGER,
        match_id INTEGER,
        sequence INTEGER
      );
      CREATE INDEX rating_observations_time ON rating_observations(observed_at, id);

      CREATE TABLE orphans (
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        kind TEXT NOT NULL,
        match_id INTEGER,
        reason TEXT NOT NULL,
        observed_at TEXT NOT NULL,
        content_hash TEXT,
        payload TEXT
      );
      CREATE INDEX orphans_match ON orphans(match_id, id);

      CREATE TABLE settings (
        key TEXT PRIMARY KEY,
        value TEXT NOT NULL
      );

      CREATE TABLE evidence_files (
        match_id INTEGER NOT NULL REFERENCES matches(match_id) ON DELETE CASCADE,
        path TEXT NOT NULL,
        bytes INTEGER NOT NULL,
        packets INTEGER NOT NULL,
        sha256 TEXT,
        recorded_at TEXT NOT NULL,
        PRIMARY KEY (match_id, path)
      );
    `,
  },
  {
    // A surrender that nobody had looked for was stored as "no". It becomes NULL, and SQLite can only drop a NOT NULL
    // by rebuilding the table.
    id: 2,
    name: 'phase2-surrender-history-share',
    sql: `
      CREATE TABLE matches_v2 (
        match_id INTEGER PRIMARY KEY,
        mode TEXT,
        map TEXT,
        season_key TEXT,
        client_build TEXT,
        schema_version TEXT NOT NULL,
        started_at TEXT,
        battle_started_at TEXT,
        ended_at TEXT,
        closed_at TEXT,
        queue_seconds REAL,
        battle_seconds REAL,
        self_team TEXT CHECK (self_team IN ('Ateam', 'Bteam')),
        winner_team TEXT CHECK (winner_team IN ('Ateam', 'Bteam')),
        self_won INTEGER CHECK (self_won IN (0, 1)),
        surrendered INTEGER CHECK (surrendered IN (0, 1)),
        battle_end_reason TEXT CHECK (battle_end_reason IN ('Normal', 'SessionRelease', 'GiveUpBattle')),
        give_up_ack_seen INTEGER CHECK (give_up_ack_seen IN (0, 1)),
        status TEXT NOT NULL CHECK (status IN ('complete', 'unfinished', 'held')),
        holds TEXT NOT NULL DEFAULT '[]',
        issues TEXT NOT NULL DEFAULT '[]',
        warnings TEXT NOT NULL DEFAULT '[]',
        content_hash TEXT,
        evidence_hash TEXT,
        conflict INTEGER NOT NULL DEFAULT 0 CHECK (conflict IN (0, 1)),
        week_of TEXT REFERENCES rotation_weeks(week_of),
        opponent_rating_candidate INTEGER,
        end_transport TEXT CHECK (end_transport IN ('battle-connection', 'separate-server-connection')),
        end_attribution TEXT CHECK (end_attribution IN ('match-id', 'transport-and-time')),
        battle_client_port INTEGER,
        battle_server_port INTEGER,
        battle_ip_version INTEGER CHECK (battle_ip_version IN (4, 6)),
        lobby_client_port INTEGER,
        lobby_server_port INTEGER,
        frames INTEGER NOT NULL DEFAULT 0,
        unknown_packet_ids INTEGER NOT NULL DEFAULT 0,
        evidence_path TEXT,
        imported_at TEXT NOT NULL,
        updated_at TEXT NOT NULL
      );
      INSERT INTO matches_v2
      SELECT
        match_id, mode, map, season_key, client_build, schema_version,
        started_at, battle_started_at, ended_at, closed_at, queue_seconds, battle_seconds,
        self_team, winner_team, self_won,
        CASE WHEN surrendered = 1 THEN 1 END,
        CASE WHEN surrendered = 1 THEN 'GiveUpBattle' END,
        NULL,
        status, holds, issues, warnings, content_hash, evidence_hash, conflict, week_of,
        opponent_rating_candidate, end_transport, end_attribution,
        battle_client_port, battle_server_port, battle_ip_version, lobby_client_port, lobby_server_port,
        frames, unknown_packet_ids, evidence_path, imported_at, updated_at
      FROM matches;
      DROP TABLE matches;
      ALTER TABLE matches_v2 RENAME TO matches;
      CREATE INDEX matches_started_at ON matches(started_at DESC, match_id DESC);
      CREATE INDEX matches_week_of ON matches(week_of);

      ALTER TABLE match_players ADD COLUMN star_link_level INTEGER;

      CREATE TABLE history_entries (
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        uid INTEGER,
        captured_at TEXT NOT NULL,
        match_id INTEGER,
        raw TEXT NOT NULL,
        source TEXT NOT NULL,
        captured_match_id INTEGER,
        entry_hash TEXT NOT NULL UNIQUE
      );
      CREATE INDEX history_entries_captured ON history_entries(captured_at DESC, id DESC);
      CREATE INDEX history_entries_match ON history_entries(match_id);

      CREATE TABLE share_log (
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        exported_at TEXT NOT NULL,
        destination TEXT,
        bundle_version INTEGER NOT NULL,
        schema_version INTEGER NOT NULL,
        contributions INTEGER NOT NULL,
        match_ids TEXT NOT NULL,
        bytes INTEGER,
        bundle_sha256 TEXT,
        public_key TEXT,
        app_version TEXT,
        note TEXT
      );
      CREATE INDEX share_log_exported ON share_log(exported_at DESC, id DESC);
    `,
  },
  {
    id: 3,
    name: 'fights',
    sql: `
      CREATE TABLE match_fight_state (
        match_id INTEGER PRIMARY KEY REFERENCES matches(match_id) ON DELETE CASCADE,
        state TEXT NOT NULL CHECK (state IN ('summarised', 'no-evidence', 'no-fight', 'unreadable')),
        turns INTEGER,
        unexplained_hits INTEGER,
        detail TEXT,
        summarised_at TEXT NOT NULL
      );

      CREATE TABLE match_fight_units (
        match_id INTEGER NOT NULL REFERENCES matches(match_id) ON DELETE CASCADE,
        side TEXT NOT NULL CHECK (side IN ('Ateam', 'Bteam')),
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
        healing_given INTEGER NOT NULL,
        healing_received INTEGER NOT NULL,
        kills INTEGER NOT NULL,
        debuffs_landed INTEGER,
        debuffs_resisted INTEGER,
        buffs_given INTEGER,
        fell_on_turn INTEGER,
        down INTEGER NOT NULL CHECK (down IN (0, 1)),
        hp_start INTEGER NOT NULL,
        hp_end INTEGER NOT NULL,
        max_hp INTEGER NOT NULL,
        PRIMARY KEY (match_id, side, battle_unit_id)
      );
      CREATE INDEX match_fight_units_template ON match_fight_units(template_id);
    `,
  },
  {
    id: 4,
    name: 'opponent-notes',
    sql: `
      CREATE TABLE opponent_notes (
        pseudonym TEXT PRIMARY KEY,
        note TEXT NOT NULL DEFAULT '',
        tags TEXT NOT NULL DEFAULT '[]',
        updated_at TEXT NOT NULL
      );
    `,
  },
  {
    id: 5,
    name: 'self-attribution',
    sql: `
      ALTER TABLE matches ADD COLUMN self_attribution TEXT CHECK (
        self_attribution IS NULL OR (self_team IS NOT NULL AND self_attribution IN ('verify', 'known-uid'))
      );
      UPDATE matches SET self_attribution = 'verify' WHERE self_team IS NOT NULL;
    `,
  },
  {
    id: 6,
    name: 'break-skills',
    sql: `
      ALTER TABLE match_players ADD COLUMN break_skill_id INTEGER CHECK (
        break_skill_id IS NULL OR break_skill_id >= 0
      );
      ALTER TABLE match_players ADD COLUMN break_skill_level INTEGER CHECK (
        (break_skill_id IS NULL AND break_skill_level IS NULL)
        OR (break_skill_id IS NOT NULL AND break_skill_level IS NOT NULL AND break_skill_level >= 0
          AND (break_skill_id > 0 OR break_skill_level = 0))
      );
      ALTER TABLE matches ADD COLUMN break_skill_backfill TEXT CHECK (
        break_skill_backfill IS NULL
        OR break_skill_backfill IN ('read', 'no-start', 'no-evidence', 'unreadable')
      );
    `,
  },
  {
    id: 7,
    name: 'fight-revision',
    sql: `
      ALTER TABLE match_fight_state ADD COLUMN revision INTEGER CHECK (revision IS NULL OR revision >= 1);
      ALTER TABLE match_fight_state ADD COLUMN checked_revision INTEGER CHECK (
        checked_revision IS NULL OR checked_revision >= 1
      );
      ALTER TABLE match_fight_state ADD COLUMN shared_hits INTEGER CHECK (
        shared_hits IS NULL OR shared_hits >= 0
      );
    `,
  },
  {
    id: 8,
    name: 'history-raw-index',
    sql: 'CREATE INDEX history_entries_raw ON history_entries(raw);',
  },
  {
    id: 9,
    name: 'fight-opening',
    sql: `
      ALTER TABLE match_fight_state ADD COLUMN opening_turn_one TEXT CHECK (
        opening_turn_one IS NULL OR opening_turn_one IN ('self', 'opponent')
      );
      ALTER TABLE match_fight_state ADD COLUMN opening_self_chance REAL CHECK (
        opening_self_chance IS NULL OR (opening_self_chance >= 0 AND opening_self_chance <= 1)
      );
      ALTER TABLE match_fight_state ADD COLUMN opening_flipped INTEGER CHECK (
        opening_flipped IS NULL OR opening_flipped IN (0, 1)
      );
    `,
  },
  {
    id: 10,
    name: 'match-frames',
    sql: `
      ALTER TABLE matches ADD COLUMN match_frames INTEGER CHECK (match_frames IS NULL OR match_frames >= 0);
    `,
  },
  {
    // A rotation list seen in the lobby describes the week better than one from the traffic of a match.
    id: 11,
    name: 'rotation-week-lobby',
    sql: `
      UPDATE rotation_weeks SET (entries, observed_at, source) = (
        SELECT seen.entries, seen.observed_at, seen.source
        FROM rotation_observations AS seen
        WHERE seen.week_of = rotation_weeks.week_of AND seen.source <> 'match-evidence'
        ORDER BY seen.observed_at, seen.id
        LIMIT 1
      )
      WHERE source = 'match-evidence' AND EXISTS (
        SELECT 1 FROM rotation_observations AS seen
        WHERE seen.week_of = rotation_weeks.week_of AND seen.source <> 'match-evidence'
      );
    `,
  },
  {
    id: 12,
    name: 'rating-observations-match',
    sql: `
      CREATE INDEX rating_observations_match ON rating_observations(match_id, observed_at, id);
    `,
  },
  {
    id: 13,
    name: 'sides-hash',
    sql: 'ALTER TABLE matches ADD COLUMN sides_hash TEXT;',
  },
  {
    // Paths become "evidence/" and the file's name. `rtrim` takes away all characters behind the last separator, which
    // leaves the folder.
    id: 14,
    name: 'evidence-relative-paths',
    sql: String.raw`
      UPDATE OR IGNORE matches
      SET evidence_path = 'evidence/' || substr(
        evidence_path, 1 + length(rtrim(evidence_path, replace(replace(evidence_path, '/', ''), '\', '')))
      )
      WHERE (evidence_path GLOB '[/\]*' OR evidence_path GLOB '[A-Za-z]:[/\]*')
        AND rtrim(evidence_path, replace(replace(evidence_path, '/', ''), '\', '')) GLOB '*[/\]evidence[/\]'
        AND evidence_path NOT GLOB '*[/\]';

      UPDATE OR IGNORE evidence_files
      SET path = 'evidence/' || substr(
        path, 1 + length(rtrim(path, replace(replace(path, '/', ''), '\', '')))
      )
      WHERE (path GLOB '[/\]*' OR path GLOB '[A-Za-z]:[/\]*')
        AND rtrim(path, replace(replace(path, '/', ''), '\', '')) GLOB '*[/\]evidence[/\]'
        AND path NOT GLOB '*[/\]';
    `,
  },
  {
    // The first turn was stored as the player's or the opponent's, which is wrong once the player turns out to be on
    // the other side. Now its team is stored.
    id: 15,
    name: 'fight-schema-opening-team',
    sql: `
      ALTER TABLE match_fight_state ADD COLUMN schema_version TEXT;
      UPDATE match_fight_state
      SET schema_version = (
        SELECT matches.schema_version FROM matches WHERE matches.match_id = match_fight_state.match_id
      )
      WHERE state <> 'no-evidence';

      ALTER TABLE match_fight_state ADD COLUMN opening_turn_one_team TEXT CHECK (
        opening_turn_one_team IS NULL OR opening_turn_one_team IN ('Ateam', 'Bteam')
      );
      ALTER TABLE match_fight_state ADD COLUMN opening_ateam_chance REAL CHECK (
        opening_ateam_chance IS NULL OR (opening_ateam_chance >= 0 AND opening_ateam_chance <= 1)
      );
      UPDATE match_fight_state
      SET
        opening_turn_one_team = CASE matches.self_team
          WHEN 'Ateam' THEN iif(opening_turn_one = 'self', 'Ateam', 'Bteam')
          WHEN 'Bteam' THEN iif(opening_turn_one = 'self', 'Bteam', 'Ateam')
        END,
        opening_ateam_chance = CASE matches.self_team
          WHEN 'Ateam' THEN opening_self_chance
          WHEN 'Bteam' THEN 1 - opening_self_chance
        END
      FROM matches
      WHERE matches.match_id = match_fight_state.match_id
        AND opening_turn_one IS NOT NULL
        AND opening_self_chance IS NOT NULL
        AND opening_flipped IS NOT NULL;
      UPDATE match_fight_state
      SET opening_turn_one_team = NULL, opening_ateam_chance = NULL, opening_flipped = NULL
      WHERE opening_turn_one_team IS NULL OR opening_ateam_chance IS NULL OR opening_flipped IS NULL;
      ALTER TABLE match_fight_state DROP COLUMN opening_turn_one;
      ALTER TABLE match_fight_state DROP COLUMN opening_self_chance;
    `,
  },
  {
    id: 16,
    name: 'enum-values',
    sql: `
      ALTER TABLE matches ADD COLUMN battle_type_value INTEGER;
      ALTER TABLE matches ADD COLUMN winner_value INTEGER;
      ALTER TABLE matches ADD COLUMN battle_end_reason_value INTEGER;
      ALTER TABLE matches ADD COLUMN unnamed_enums TEXT NOT NULL DEFAULT '[]';
      ALTER TABLE match_players ADD COLUMN team_value INTEGER;
    `,
  },
  {
    // A live capture and an import of the same traffic had each stored what the lobby showed. The first of equal rows
    // stays, and gets the match id that any of them had.
    id: 17,
    name: 'observation-dedupe',
    sql: `
      UPDATE rating_observations
      SET match_id = (
        SELECT twin.match_id FROM rating_observations AS twin
        WHERE twin.match_id IS NOT NULL
          AND twin.observed_at IS rating_observations.observed_at
          AND twin.uid IS rating_observations.uid
          AND twin.rating = rating_observations.rating
          AND twin.source_packet IS rating_observations.source_packet
          AND twin.sequence IS rating_observations.sequence
        ORDER BY twin.id
        LIMIT 1
      )
      WHERE match_id IS NULL;
      DELETE FROM rating_observations WHERE id NOT IN (
        SELECT min(id) FROM rating_observations
        GROUP BY observed_at, uid, rating, source_packet, sequence
      );

      UPDATE rotation_observations
      SET match_id = (
        SELECT twin.match_id FROM rotation_observations AS twin
        WHERE twin.match_id IS NOT NULL
          AND twin.source <> 'match-evidence'
          AND twin.week_of = rotation_observations.week_of
          AND twin.observed_at = rotation_observations.observed_at
          AND twin.entries = rotation_observations.entries
          AND twin.server_port IS rotation_observations.server_port
        ORDER BY twin.id
        LIMIT 1
      )
      WHERE match_id IS NULL AND source <> 'match-evidence';
      DELETE FROM rotation_observations WHERE source <> 'match-evidence' AND id NOT IN (
        SELECT min(id) FROM rotation_observations
        WHERE source <> 'match-evidence'
        GROUP BY observed_at, entries, server_port
      );

      DELETE FROM orphans WHERE kind NOT IN ('conflict', 'superseded') AND id NOT IN (
        SELECT min(id) FROM (
          SELECT
            id, kind, observed_at, match_id, reason, payload,
            json_extract(frame, '$.packet_id') AS packet_id,
            json_extract(frame, '$.sequence') AS sequence,
            json_extract(frame, '$.src') AS src,
            json_extract(frame, '$.sport') AS sport,
            json_extract(frame, '$.dst') AS dst,
            json_extract(frame, '$.dport') AS dport
          FROM (SELECT *, CASE WHEN json_valid(payload) THEN payload END AS frame FROM orphans)
          WHERE kind NOT IN ('conflict', 'superseded')
        )
        GROUP BY
          kind, observed_at, match_id, packet_id, sequence, src, sport, dst, dport,
          CASE WHEN packet_id IS NULL OR sequence IS NULL THEN reason END,
          CASE WHEN packet_id IS NULL OR sequence IS NULL THEN payload END
      );
    `,
  },
  {
    id: 18,
    name: 'pending-slices',
    sql: `
      CREATE TABLE pending_slices (
        id INTEGER PRIMARY KEY,
        kind TEXT NOT NULL CHECK (kind IN ('unidentified', 'not-stored')),
        path TEXT NOT NULL UNIQUE,
        match_id INTEGER,
        observed_at TEXT,
        source TEXT NOT NULL,
        holds TEXT NOT NULL DEFAULT '[]',
        error TEXT,
        recorded_at TEXT NOT NULL
      );
    `,
  },
  {
    id: 19,
    name: 'rating-observations-lobby',
    sql: `
      ALTER TABLE rating_observations ADD COLUMN lobby_client_port INTEGER CHECK (
        lobby_client_port IS NULL OR lobby_client_port BETWEEN 0 AND 65535
      );
      ALTER TABLE rating_observations ADD COLUMN lobby_server_port INTEGER CHECK (
        lobby_server_port IS NULL OR lobby_server_port BETWEEN 0 AND 65535
      );
    `,
  },
  {
    id: 20,
    name: 'shared-contributions',
    sql: `
      CREATE TABLE shared_contributions (
        match_id INTEGER PRIMARY KEY,
        digest TEXT NOT NULL CHECK (length(digest) = 64),
        share_id INTEGER REFERENCES share_log(id),
        shared_at TEXT NOT NULL
      );
    `,
  },
  {
    // Marks the ratings that were written with their match: they have no ports, and the match's start as their time.
    id: 21,
    name: 'rating-observations-copy',
    sql: `
      ALTER TABLE rating_observations ADD COLUMN ingest_copy INTEGER NOT NULL DEFAULT 0 CHECK (
        ingest_copy IN (0, 1)
      );
      UPDATE rating_observations
      SET ingest_copy = 1
      WHERE source_packet = 1673 AND lobby_client_port IS NULL AND lobby_server_port IS NULL AND EXISTS (
        SELECT 1 FROM matches
        LEFT JOIN match_players AS self
          ON self.match_id = matches.match_id AND self.side = matches.self_team
        WHERE matches.match_id = rating_observations.match_id
          AND matches.started_at IS rating_observations.observed_at
          AND self.uid IS rating_observations.uid
      );
    `,
  },
  {
    id: 22,
    name: 'fight-falls',
    sql: 'ALTER TABLE match_fight_units ADD COLUMN falls INTEGER CHECK (falls IS NULL OR falls >= 0);',
  },
  {
    id: 23,
    name: 'fight-unknown-heals',
    sql: `
      ALTER TABLE match_fight_units ADD COLUMN unknown_heals_given INTEGER CHECK (
        unknown_heals_given IS NULL OR unknown_heals_given >= 0
      );
      ALTER TABLE match_fight_units ADD COLUMN unknown_heals_received INTEGER CHECK (
        unknown_heals_received IS NULL OR unknown_heals_received >= 0
      );
    `,
  },
  {
    id: 24,
    name: 'uploaded-contributions',
    sql: `
      CREATE TABLE uploaded_contributions (
        match_id INTEGER PRIMARY KEY,
        digest TEXT NOT NULL CHECK (length(digest) = 64),
        bundle_sha256 TEXT NOT NULL CHECK (length(bundle_sha256) = 64),
        uploaded_at TEXT NOT NULL
      );
    `,
  },
];
