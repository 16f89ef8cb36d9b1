import { mkdirSync, readFileSync, renameSync, rmSync, truncateSync } from 'node:fs';
import { PID_BATTLE_START_NOT } from '@orvane/capture';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  openPipeline,
  packetBlocks,
  protocol,
  SAMPLE,
  type TestPipeline,
} from '../pipeline/test-pipeline.ts';
import { readFight } from './fight-reading.ts';
import { type FightContext, refreshFights, refreshMatchFight } from './stored-fights.ts';
import { outdatedSchemas } from './test-starts.ts';

let at: TestPipeline;
let matchIds: string[];
let context: FightContext;
const log = vi.fn();
beforeEach(async () => {
  at = openPipeline();
  matchIds = (await at.pipeline.runFile(SAMPLE)).matches.map(({ matchId }) => matchId);
  context = { store: at.store, schemas: protocol.schemas, buffPositive: () => null, log, revision: 3 };
  log.mockReset();
});
afterEach(() => at[Symbol.asyncDispose]());

const pathOf = (matchId: string) => at.store.committedSlice(matchId)!.path;
const logged = (event: string) =>
  log.mock.calls.filter(([, name]) => name === event).map(([, , fields]) => fields);

/** A capture without some of its packets. */
function without(slice: Buffer, isLost: (packet: number) => boolean): Buffer {
  const blocks = packetBlocks(slice);
  const pieces = [slice.subarray(0, blocks[0])];
  blocks.forEach((start, packet) => {
    if (!isLost(packet)) pieces.push(slice.subarray(start, start + slice.readUInt32LE(start + 4)));
  });
  return Buffer.concat(pieces);
}

test('a fight is summed up, or it is told what keeps it from being read', () => {
  const [matchId] = matchIds as [string];
  const slice = readFileSync(pathOf(matchId));
  const packets = packetBlocks(slice).length;
  const read = (bytes: Buffer, warnings: string[] = [], schemas = protocol.schemas) => {
    const { record, event } = readFight({ ...context, schemas }, matchId, bytes, warnings, null);
    return { state: record.state, detail: record.detail, ...event?.fields };
  };
  expect(read(slice)).toMatchObject({ state: 'summarised', units: 8, undecodable: 0, tcpGaps: 0 });
  expect(read(without(slice, () => true))).toEqual({
    state: 'no-fight',
    detail: 'The evidence slice holds no battle packets.',
  });
  expect(read(slice, [], outdatedSchemas(PID_BATTLE_START_NOT))).toMatchObject({
    state: 'unreadable',
    reason: 'undecodable',
    detail: expect.stringMatching(
      /^1 part of the battle packets in .* could not be read \(first: packet 604, sequence \d+: .+\)\.$/,
    ),
  });
  const gaps = { state: 'unreadable', reason: 'gaps', tcpGaps: 1 };
  expect(read(without(slice, (packet) => packet === packets >> 1))).toMatchObject({
    ...gaps,
    onBattleFlows: 1,
    detail:
      'The evidence slice has capture gaps (1 TCP gap warning, 0 framing warnings), so actions of the fight may be missing.',
  });
  // Without a single battle packet, the gap still leaves open whether there was a fight.
  expect(read(without(slice, (packet) => packet > 20 || packet === 2))).toMatchObject({
    ...gaps,
    onBattleFlows: 0,
  });
  const warning = 'evidence slice incomplete: 3 packet(s) no longer buffered';
  expect(read(slice, [warning])).toMatchObject({
    reason: 'incomplete',
    detail: `The evidence slice is not the whole match (${warning}), so actions of the fight may be missing.`,
  });
});

test('a summary gives way to another summary alone, unless it was of a part', () => {
  const [kept, unread] = matchIds as [string, string];
  const { store } = at;
  const outdated = { ...context, schemas: outdatedSchemas(PID_BATTLE_START_NOT), revision: 4 };
  expect(refreshMatchFight(context, kept)).toBe('summarised');
  expect(refreshMatchFight(outdated, kept)).toBe('kept');
  expect(store.fightState(kept)).toMatchObject({ state: 'summarised', revision: 3, checkedRevision: 4 });
  const change = { matchId: kept, reading: 'unreadable', schema: 'outdated' };
  expect(logged('fight.kept')).toMatchObject([change]);
  for (const lose of [truncateSync, rmSync]) {
    lose(pathOf(kept));
    expect(refreshMatchFight(context, kept)).toBe('kept');
  }
  store.driver.exec('UPDATE match_fight_state SET turns = NULL');
  expect(refreshMatchFight(context, kept)).toBe('kept');
  // Another copy of the match has replaced the unfinished one.
  store.driver.exec('UPDATE match_fight_state SET checked_revision = NULL');
  expect(refreshMatchFight(context, kept)).toBe('no-evidence');

  // Nothing stands in the way of the first answer, whatever it is, nor of the next one after that.
  expect(refreshMatchFight(outdated, unread)).toBe('unreadable');
  truncateSync(pathOf(unread), 100);
  expect(refreshMatchFight(context, unread)).toBe('unreadable');
  expect(store.fightState(unread)!.detail).toMatch(
    /^The evidence slice on disk is damaged \(it is 100 bytes, and \d+ were recorded when it was written\), so /,
  );
  rmSync(pathOf(unread));
  expect(refreshMatchFight(context, unread)).toBe('no-evidence');
  expect(refreshMatchFight(context, '1')).toBeNull();
});

test('every fight is read again after a new revision; what fails waits for the next start', async () => {
  const { store } = at;
  for (const matchId of matchIds) refreshMatchFight(context, matchId);
  const [gone, busy, refused] = matchIds as [string, string, string];
  rmSync(pathOf(gone));
  // A folder cannot be read as a file.
  const slice = pathOf(busy);
  renameSync(slice, `${slice}.moved`);
  mkdirSync(slice);
  const { recordFight } = store;
  const recording = vi.spyOn(store, 'recordFight').mockImplementation((input) => {
    if (input.matchId === refused) throw new Error('database is locked');
    recordFight.call(store, input);
  });
  const refresh = () => refreshFights({ ...context, revision: 4, pause: async () => {} });
  await refresh();
  expect(logged('fight.backfill.failed')).toMatchObject([{ matchId: refused, error: 'database is locked' }]);
  expect(logged('fight.backfill.done')).toEqual([{ matches: 5, kept: 1, deferred: 1, revision: 4 }]);
  expect(matchIds.map((matchId) => store.fightState(matchId)!.state)).toEqual(Array(5).fill('summarised'));

  recording.mockRestore();
  rmSync(slice, { recursive: true });
  renameSync(`${slice}.moved`, slice);
  await refresh();
  expect(logged('fight.backfill.done')[1]).toEqual({ matches: 2, kept: 0, deferred: 0, revision: 4 });
  log.mockClear();
  await refresh();
  expect(log).not.toHaveBeenCalled();
});

test('a fight with figures that the store refuses for good counts as unreadable', () => {
  const { store } = at;
  const [matchId] = matchIds as [string];
  const { recordFight } = store;
  vi.spyOn(store, 'recordFight').mockImplementation((input) => {
    recordFight.call(store, { ...input, ...(input.units ? { turns: -1 } : {}) });
  });
  expect(refreshMatchFight(context, matchId)).toBe('unreadable');
  expect(store.fightState(matchId)).toMatchObject({ detail: 'The fight could not be recorded.' });
});
