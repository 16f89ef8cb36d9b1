// What becomes of a second copy of an attempt.
import type { PveAttempt } from '@orvane/engine';
import { openDriver } from '@orvane/store';
import { expect, test } from 'vitest';
import { playAttempts, recordAttempts } from '../../../tools/traffic/attempts.ts';
import type { Played } from '../../../tools/traffic/types.ts';
import { schema } from '../../engine/src/test-frames.ts';
import { COSMO_REVISION } from './attempt-row.ts';
import { openTestStore } from './test-store.ts';

const played = playAttempts([{}]);
const [plan] = played.attempts;
const uid = String(plan!.battleUid);
/**
 * The instant at which the attempt is cut into two halves.
 */
const middle = (plan!.startedAt + plan!.endedAt!) / 2;
/**
 * A fixed clock, so that rows from two stores can be equal in their times too.
 */
const NOW = () => '2026-12-01T12:00:00.000Z';

const [whole] = recordAttempts(played).attempts as [PveAttempt];
/** The same attempt as another computer beside this one would have captured it. */
const seenTwice: PveAttempt = {
  ...whole,
  end: { ...whole.end!, arrivalTicks: whole.end!.arrivalTicks + 5n },
  frames: whole.frames.map((frame) => ({ ...frame, flowKey: '4<', arrivalTicks: frame.arrivalTicks + 5n })),
};

/**
 * Marks the frames outside the chosen time as not captured, and leaves the played traffic itself
 * unchanged for the other copies.
 */
function seenPart(isSeen: (at: number) => boolean): Played {
  return { ...played, frames: played.frames.map((frame) => ({ ...frame, captured: isSeen(frame.at) })) };
}

/**
 * The two conditions complement each other, so no frame is seen by both halves. The first half
 * lacks the end, and the second lacks the start.
 */
const [unfinished] = recordAttempts(seenPart((at) => at < middle)).attempts as [PveAttempt];
const [endOnly] = recordAttempts(seenPart((at) => at >= middle)).attempts as [PveAttempt];

/** A copy with only this many of the frames. */
function copy(frames: number, changes: Partial<PveAttempt> = {}): PveAttempt {
  // Copies that kept different frames differ in what they tell, too.
  return { ...whole, frames: whole.frames.slice(0, frames), otherIds: { 699: frames }, ...changes };
}

const gap: Partial<PveAttempt> = { warnings: ['capture-gap'] };

// Each row gives the stored copy, the second copy, the expected status and the number of frames
// kept. The rows on gaps, frame counts and undecodable frames follow the order in which copies are
// weighed: a gap outweighs more frames, and more frames outweigh worse decoding. So 10 frames
// without a gap stay when 12 with one arrive.
test.each<[string, PveAttempt, PveAttempt, string, number]>([
  ['the same', whole, whole, 'duplicate', whole.frames.length],
  ['the same frames, captured elsewhere', whole, seenTwice, 'duplicate', whole.frames.length],
  ['more frames', copy(10), copy(11), 'updated', 11],
  ['fewer frames, though all of them decode', copy(12, { undecodableFrames: 1 }), copy(9), 'duplicate', 12],
  ['a gap, though there are more frames', copy(10), copy(12, gap), 'duplicate', 10],
  ['no gap any more', copy(12, gap), copy(10), 'updated', 10],
  [
    'more that does not decode, though there are more frames',
    copy(10),
    copy(11, { undecodableFrames: 2 }),
    'updated',
    11,
  ],
  ['only the start of a whole attempt', whole, unfinished, 'duplicate', whole.frames.length],
  ['the whole of which there was the start', unfinished, whole, 'updated', whole.frames.length],
  ['the whole of which there was the end', endOnly, whole, 'updated', whole.frames.length],
])('a second copy with %s', (_, first, second, status, frames) => {
  using at = openTestStore();
  const { store } = at;
  expect(store.ingest(first)).toEqual({ status: 'imported', battleUid: uid });
  expect(store.ingest(second)).toEqual({ status, battleUid: uid });
  // The count in the attempt's row and the frames really stored have to agree, also after a
  // replacement.
  expect([store.attempt(uid)!.frames, store.frames(uid).length]).toEqual([frames, frames]);
  // Both copies are recognised from now on.
  expect([store.ingest(first).status, store.ingest(second).status]).toEqual(['duplicate', 'duplicate']);
  // A copy that is replaced leaves one orphan behind, and the repeated ingests above must not add
  // another.
  expect(store.health().orphans.superseded).toBe(status === 'updated' ? 1 : 0);
});

// Runs both orders through the same steps in a store of their own, and compares all that was read
// at the end.
test('the two halves of an attempt end as equal rows, whichever came first', () => {
  const ends = [
    [unfinished, endOnly],
    [endOnly, unfinished],
  ].map((halves) => {
    using at = openTestStore({ now: NOW });
    const { store } = at;
    // The second half merges because neither copy is complete. From then on the stored attempt is
    // complete, so either half alone is a duplicate.
    const statuses = [...halves, ...halves].map((half) => store.ingest(half).status);
    expect(statuses).toEqual(['imported', 'merged', 'duplicate', 'duplicate']);
    const joined = store.attempt(uid)!;
    // Revision 0 marks the joined attempt as not yet derived from its joined frames, which is why
    // the next step picks it up.
    expect(joined).toMatchObject({
      status: 'complete',
      outcome: plan!.outcome,
      score: plan!.score,
      warnings: ['stream-end', 'joined', 'merged-checks'],
      derivedRevision: 0,
      fight: { state: 'partial', partial: 'joined' },
    });
    expect(store.rederive({ schema: () => schema })).toMatchObject({ changed: 1, failed: 0, remaining: 0 });
    const derived = store.attempt(uid)!;
    // Deriving again settles the checks and drops the two warnings that came from the halves. The
    // content hash stays, and so does the partial fight, since the middle is still missing.
    expect(derived).toMatchObject({
      contentHash: joined.contentHash,
      warnings: ['joined'],
      fight: joined.fight,
      derivedRevision: COSMO_REVISION,
      checks: { C1: null, C2: true, C4: true, C5: true, C6: true, 'C8-hp': null },
    });
    expect(derived.units.filter(({ boss }) => boss)).toHaveLength(1);
    // Both figures are 0, so the attempt is not even looked at again once it has the current
    // revision.
    expect(store.rederive({ schema: () => schema })).toMatchObject({ changed: 0, unchanged: 0 });
    const frames = store.frames(uid);
    // The whole copy has more frames than the joined one. A joined attempt is replaced outright,
    // not just in its frames, so the warnings vanish and the fight is summarised.
    expect(store.ingest(whole).status).toBe('updated');
    expect(store.attempt(uid)).toMatchObject({ warnings: [], fight: { state: 'summarised' } });
    return { joined, derived, frames };
  });
  expect(ends[0]).toEqual(ends[1]);
});

// The start knows the limit of 30 and the end knows the 31 turns, so only the merged attempt can
// tell that 31 is past 30.
test('an end past the limit that only the start told is one by the turn limit', () => {
  using at = openTestStore();
  const { store } = at;
  store.ingest({ ...unfinished, turnLimit: 30 });
  store.ingest({ ...endOnly, outcome: 'ended', end: { ...endOnly.end!, turns: 31 } });
  expect(store.attempt(uid)).toMatchObject({ status: 'complete', outcome: 'turn-limit' });
});

test('the end that comes after the frames were dropped brings none back', () => {
  // The clock stands far enough after the attempt for a limit of one day to drop its frames.
  using at = openTestStore({ now: () => '2027-01-01T00:00:00.000Z' });
  const { store } = at;
  store.ingest(unfinished);
  expect(store.pruneFrames({ kind: 'keep-days', days: 1 })).toMatchObject({ attempts: 1 });
  expect(store.ingest(endOnly).status).toBe('merged');
  expect(store.frames(uid)).toEqual([]);
  // The count still includes the frame of the end, though no frame is stored: it tells how many
  // frames the attempt was derived from, not how many are left.
  expect(store.attempt(uid)).toMatchObject({
    frames: unfinished.frames.length + 1,
    framesPrunedAt: '2027-01-01T00:00:00.000Z',
  });
});

test('a copy that contradicts is told of, once', () => {
  using at = openTestStore();
  const { store } = at;
  store.ingest(whole);
  // Both copies know a score and the scores differ, which makes a conflict before the number of
  // frames is even compared.
  const other = { ...copy(40), end: { ...whole.end!, score: 7 } };
  // The same contradicting copy is reported each time, but it is kept as an orphan only once.
  for (const _ of ['first', 'again']) expect(store.ingest(other).status).toBe('conflict');
  expect(store.attempt(uid)).toMatchObject({
    conflict: true,
    score: plan!.score,
    frames: whole.frames.length,
  });
  expect(store.health()).toMatchObject({ conflicts: 1, orphans: { conflict: 1 } });
  const driver = openDriver(store.databasePath);
  const { facts } = driver.prepare<{ facts: string }>('SELECT facts FROM cosmo_orphans').get()!;
  driver.close();
  // The uid is text within the JSON, where a number of that size could lose digits.
  expect(JSON.parse(facts)).toMatchObject({ battle_uid: uid, score: 7, frames: 40 });
});

test('an attempt is stored whole or not at all', () => {
  using at = openTestStore();
  const { store } = at;
  const [first, ...rest] = whole.frames;
  // The changed packet id breaks a CHECK of the database. Frames are inserted by their ordinals,
  // so moving this one to the end of the list makes no difference to that.
  expect(() => store.ingest({ ...whole, frames: [...rest, { ...first!, packetId: 601 }] })).toThrow('CHECK');
  // Zero, one more than the largest signed 64-bit integer, text that is not a number, and a
  // negative number.
  for (const battleUid of ['0', '9223372036854775808', '12a', '-4']) {
    expect(() => store.ingest({ ...whole, battleUid })).toThrow(
      `not an exact 64-bit battle uid: ${battleUid}`,
    );
    expect(() => store.attempt(battleUid)).toThrow('not an exact 64-bit battle uid');
  }
  // Nothing may be left of the failed ingests, neither an attempt's row nor single frames.
  expect(store.health()).toMatchObject({ attempts: 0, frames: 0 });

  store.ingest({ ...whole, overflow: 5 });
  // The second time is a duplicate, so the truncated orphan must not be doubled.
  store.ingest({ ...whole, overflow: 5 });
  expect(store.attempt(BigInt(uid))).toEqual(store.attempt(uid));
  expect(store.health()).toMatchObject({ attempts: 1, truncated: 1, orphans: { truncated: 1 } });
});

test('the player’s standing is kept once, however many captures saw it', () => {
  using at = openTestStore();
  const { store } = at;
  const { infos, orphans } = recordAttempts(playAttempts([{}, { finish: 'refused' }]));
  // Starts without a link to an attempt, so that a later twin can supply it.
  const info = { ...infos.find(({ records }) => records.length > 0)!, afterBattleUid: null };
  // The resolution is in ticks per second, so dividing it by 1000 gives ticks per millisecond. At
  // 1,000,000, a shift of 2000 ms is 2,000,000 ticks.
  const later = (milliseconds: number) =>
    info.arrivalTicks + BigInt(milliseconds * (info.tsResolution / 1000));
  expect(store.ingestInfo(info)).toBe('imported');
  expect(store.ingestInfo(info)).toBe('duplicate');
  expect(store.ingestInfo({ ...info, arrivalTicks: later(2000), afterBattleUid: uid })).toBe('duplicate');
  // Still a twin at exactly 2000 ms before, but its uid comes too late: the one from the line
  // above stays.
  expect(store.ingestInfo({ ...info, arrivalTicks: later(-2000), afterBattleUid: '9' })).toBe('duplicate');
  expect(store.infos()).toMatchObject([{ afterBattleUid: uid, records: info.records }]);
  // One millisecond past the limit makes an entry of its own.
  expect(store.ingestInfo({ ...info, arrivalTicks: later(2001) })).toBe('imported');
  const records = info.records.map((record) => ({ ...record, score: 1 }));
  // Close in time and equal in its figures, but with other records, so it is no twin.
  expect(store.ingestInfo({ ...info, arrivalTicks: later(10), records })).toBe('imported');

  const [refused] = orphans;
  expect([store.ingestOrphan(refused!), store.ingestOrphan(refused!)]).toEqual(['imported', 'duplicate']);
  // An orphan that differs only in its code counts as another one, which makes two refused in the
  // end.
  expect(store.ingestOrphan({ ...refused!, code: null })).toBe('imported');
  expect(store.health()).toMatchObject({ infos: 3, orphans: { refused: 2 } });
});
