// The game's own boss records, as attempts and acknowledgements keep them.
import type { RaidRecord } from '@orvane/engine';

export interface RecordRow {
  raid_group: number | null;
  grade_raw: number | null;
  score: number | null;
  ex_stage: number | null;
  added_int_raw: number | null;
  templates: string;
  gear_uid_count: number;
}

export function recordOf(row: RecordRow): RaidRecord {
  return {
    raidGroup: row.raid_group,
    gradeRaw: row.grade_raw,
    score: row.score,
    exStage: row.ex_stage,
    addedIntRaw: row.added_int_raw,
    templates: JSON.parse(row.templates),
    gearUidCount: row.gear_uid_count,
  };
}
