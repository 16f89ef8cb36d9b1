import type { Decoded } from '@orvane/capture';
import { expect, test } from 'vitest';
import { fieldTypeAt } from '../match/readers.ts';
import { schema as shipped } from '../test-frames.ts';
import { member, testObjects } from '../test-objects.ts';
import { share, spawnEntries } from './checks.ts';
import { enumMember, resolvePveModes } from './modes.ts';
import {
  readEndEntry,
  readEndFacts,
  readInfo,
  readLoad,
  readLoadFacts,
  readRecord,
  readSpawnRoster,
} from './readers.ts';
import type { EndEntry } from './types.ts';

const { schema, object, sparse } = testObjects();

test('an id is a long other than 0', () => {
  const uids = [5n, 0n, 5, null].map((uid) => readLoad(object(null, object(uid)), schema).uid);
  expect(uids).toEqual([5n, null, null, null]);
  expect(readLoad(null, schema)).toEqual({ uid: null, battleType: null });
});

test('a roster is that of the first spawn, without units that have no id', () => {
  const unit = (id: number | null) => sparse(14, { 1: 1001, 11: id, 12: true });
  const spawn = (...units: Decoded[]) =>
    object(1n, member(1, 'Spawn'), object(null, null, null, units, [unit(9)]));
  const other = object(1n, member(2, 'WaveStart'));
  const rosterOf = (...actions: Decoded[]) =>
    readSpawnRoster(object(actions), schema).map(({ battleUnitId }) => battleUnitId);
  expect(rosterOf(other, other, spawn(unit(1), unit(null), unit(2)), spawn(unit(3)))).toEqual([1, 2, 9]);
  expect(rosterOf(object(1n, member(1, 'Spawn')), spawn(unit(3)))).toEqual([]);
  expect(rosterOf(other)).toEqual([]);
});

test('the fields of a raid record are found by their types', () => {
  const record = object(1, 'text', 2, 3);
  expect(readRecord(record, schema)).toEqual({
    raidGroup: 1,
    gradeRaw: 2,
    score: 3,
    exStage: null,
    addedIntRaw: null,
    templates: [],
    gearUidCount: 0,
  });
  expect(readRecord(object(1, 2, 3, 4, 5, 6), schema)).toMatchObject({ exStage: 4, addedIntRaw: 5 });
  expect([readRecord({ $type: 'Unknown' }, schema), readRecord(7, schema)]).toEqual([null, null]);
  const filled: [Decoded, Decoded][] = [
    [[], object(null, [1])],
    [object(null, []), [1]],
    [7, object(0)],
  ];
  const counts = filled.map(([f7, f8]) => readInfo(sparse(9, { 7: f7, 8: f8 }), schema).unexpectedFields);
  expect(counts).toEqual([1, 1, 1]);
});

test('only the beginning of an endless list is read', () => {
  const many = (item: Decoded) => Array<Decoded>(65_535).fill(item);
  const end = readEndFacts(object(null, sparse(17, { 15: many(null), 16: many(object(1)) })), schema);
  expect([end.teamA.length, end.teamB.length]).toEqual([200, 200]);
  expect(
    readLoadFacts(object(null, sparse(7, { 6: sparse(7, { 5: many(7) }) })), schema).enemyAtStart,
  ).toHaveLength(200);
});

test('the HP share counts the spawned bosses, or all when none of them spawned', () => {
  const entry = (battleUnitId: number): EndEntry => ({ ...readEndEntry(null, schema), battleUnitId });
  const [one, two] = [entry(1), entry(2)];
  expect(spawnEntries([one, two], new Set([2]))).toEqual([two]);
  expect(spawnEntries([one, two], new Set([3]))).toEqual([one, two]);
  expect(spawnEntries([one, two], null)).toEqual([one, two]);
  expect([share(2500, 4000), share(0, 0)]).toEqual([6250, null]);
});

test('the modes are found by name, once for each protocol', () => {
  const modes = resolvePveModes(shipped);
  expect(modes).toMatchObject([
    { name: 'cosmo-gate', startRequest: 1480, startAck: 1481, infoAck: 1483, record: true },
    { name: 'cloister', startRequest: 1500, startAck: 1501, infoAck: null, deckTypeValue: null },
  ]);
  expect(resolvePveModes(shipped)).toBe(modes);
  expect(fieldTypeAt(shipped, 601, [1, 3])).toBe('int');
  expect(fieldTypeAt(shipped, 601, [1, 3, 0])).toBeNull();
  expect(() => enumMember(shipped, 601, [1, 3], 'NBT_PVE_RANKING_RAID')).toThrow(
    'schema live-2026-11-12: no enum member NBT_PVE_RANKING_RAID at packet 601 f1.f3',
  );
});
