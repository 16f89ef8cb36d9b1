// What older rows lack is filled in from their slices; here rows are made older by emptying them.
import { mkdirSync, renameSync, rmSync } from 'node:fs';
import { PID_PVP_START_BATTLE_NOT } from '@orvane/capture';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openPipeline, protocol, SAMPLE, type TestPipeline } from '../pipeline/test-pipeline.ts';
import { countMatchFrames } from './count-match-frames.ts';
import { backfillBreakSkills } from './fill-break-skills.ts';
import type { PassContext } from './slice-pass.ts';
import { outdatedSchemas, passContext } from './test-starts.ts';

let at: TestPipeline;
let matchIds: string[];
let context: PassContext;
const log = vi.fn();
beforeEach(async () => {
  at = openPipeline();
  matchIds = (await at.pipeline.runFile(SAMPLE)).matches.map(({ matchId }) => matchId);
  context = passContext(at.store, log, vi.fn());
  log.mockClear();
});
afterEach(() => at[Symbol.asyncDispose]());

const rows = (sql: string) => at.store.driver.prepare(sql).all();
const pathOf = (matchId: string) => at.store.committedSlice(matchId)!.path;

/** What the pass told of itself at its end; null when it had nothing to do. */
async function reportOf(pass: (context: PassContext) => Promise<void>, schemas = protocol.schemas) {
  log.mockClear();
  await pass({ ...context, schemas });
  return log.mock.lastCall?.[2] ?? null;
}

test('Break Skills are read from the slices; one that cannot be read waits for the next start', async () => {
  const skills = 'SELECT match_id, side, break_skill_id, break_skill_level FROM match_players';
  const before = rows(skills);
  at.store.driver.exec('UPDATE match_players SET break_skill_id = NULL, break_skill_level = NULL');
  const [unreadable, gone] = [matchIds[0]!, matchIds[1]!].map(pathOf) as [string, string];
  for (const path of [unreadable, gone]) renameSync(path, `${path}.moved`);
  // A folder cannot be read as a file.
  mkdirSync(unreadable);
  const none = { missingEvidence: 0, readFailed: 0, failed: 0, skipped: 0 };
  expect(await reportOf(backfillBreakSkills)).toEqual({
    ...none,
    candidates: 5,
    read: 3,
    filled: 6,
    missingEvidence: 1,
    readFailed: 1,
  });
  rmSync(unreadable, { recursive: true });
  for (const path of [unreadable, gone]) renameSync(`${path}.moved`, path);
  expect(await reportOf(backfillBreakSkills)).toEqual({ ...none, candidates: 2, read: 2, filled: 4 });
  expect(rows(skills)).toEqual(before);
  expect(context.changed).toHaveBeenCalledTimes(5);
  expect(await reportOf(backfillBreakSkills)).toBeNull();
});

test('a start that does not decode is looked for again under another protocol', async () => {
  at.store.driver.exec('UPDATE match_players SET break_skill_id = NULL, break_skill_level = NULL');
  const outdated = outdatedSchemas(PID_PVP_START_BATTLE_NOT);
  expect(await reportOf(backfillBreakSkills, outdated)).toMatchObject({ failed: 5, skipped: 0 });
  expect(await reportOf(backfillBreakSkills, outdated)).toMatchObject({ failed: 0, skipped: 5 });
  expect(await reportOf(backfillBreakSkills)).toMatchObject({ read: 5, filled: 10 });
});

test('frames are counted where the slice gives the stored match again', async () => {
  const counts = 'SELECT match_id, match_frames FROM matches ORDER BY match_id';
  const before = rows(counts);
  at.store.driver.exec('UPDATE matches SET match_frames = NULL');
  const [other] = matchIds as [string];
  at.store.driver.prepare('UPDATE matches SET frames = frames + 1 WHERE match_id = ?').run(BigInt(other));
  expect(await reportOf(countMatchFrames)).toMatchObject({ candidates: 5, written: 4, differs: 1 });
  expect(await reportOf(countMatchFrames)).toMatchObject({ candidates: 1, written: 0, skipped: 1 });
  const unlessOther = (row: Record<string, unknown>) =>
    String(row.match_id) === other ? { ...row, match_frames: null } : row;
  expect(rows(counts)).toEqual(before.map(unlessOther));
});
