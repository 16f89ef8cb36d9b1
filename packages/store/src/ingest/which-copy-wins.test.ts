/*
 * Checks which of two copies of a match is kept, by laying small changes over one stored and one
 * incoming baseline. The two baselines agree on the core and the placement and differ in their
 * evidence hash, so unchanged they make a duplicate, and any other decision comes from what a row
 * changes. Further tests cover the kind of placement upgrade, the range of match ids and the count
 * of verify requests.
 */
import type { MatchStatus, TeamName } from '@orvane/engine';
import { describe, expect, test } from 'vitest';
import {
  decide,
  type IncomingProvenance,
  type IngestDecision,
  type PriorFacts,
  provenanceUpgrade,
  requireMatchId,
  verifyFramesOf,
} from './which-copy-wins.ts';

/** A complete match, placed by a verify request, from a clean capture of 100 frames with a slice. */
const STORED: PriorFacts = {
  status: 'complete',
  contentHash: 'core',
  evidenceHash: 'evidence',
  selfTeam: 'Ateam',
  selfAttribution: 'verify',
  frames: 100,
  matchFrames: 90,
  hasSlice: true,
  sidesHash: 'sides',
  sawEnd: true,
  captureWarnings: false,
  sliceIncomplete: false,
};

/**
 * Joins the provenance with four values that `decide` takes as separate arguments, so that a row
 * of the table can change any of them in one object.
 */
interface Incoming extends IncomingProvenance {
  status: MatchStatus;
  /**
   * Null stands for a copy without a record, which is a duplicate even where the stored match is
   * unfinished.
   */
  contentHash: string | null;
  /**
   * Equal hashes make a copy with another core a duplicate. Two nulls do not count as equal: that
   * copy is a conflict.
   */
  evidenceHash: string | null;
  selfTeam: TeamName | null;
}

/** The same match, seen the same way from another capture. */
const INCOMING: Incoming = {
  status: 'complete',
  contentHash: 'core',
  evidenceHash: 'other evidence',
  selfTeam: 'Ateam',
  attribution: 'verify',
  frames: 100,
  matchFrames: 90,
  verifyFrames: 1,
  sliceIncomplete: false,
  captureWarnings: false,
  hasSlice: true,
  swappedContentHash: 'swapped core',
  visibilityHashes: null,
};

/**
 * Goes over the stored facts, where the field is `selfAttribution`; `UNPLACED_COPY` does the same
 * for the incoming copy, which calls it `attribution`.
 */
const UNPLACED_ROW = { selfTeam: null, selfAttribution: null } as const;
/**
 * The stored team stays Ateam, so only the certainty of the placement is lower than that of the
 * incoming copy.
 */
const KNOWN_UID = { selfAttribution: 'known-uid' } as const;
const UNPLACED_COPY = { selfTeam: null, attribution: null } as const;
/**
 * Differs from both the stored core and the swapped one, so against the unchanged stored match it
 * is a conflict by itself.
 */
const OTHER_CORE = { contentHash: 'other core' } as const;
/**
 * The lists hold the stored core and the stored sides hash. Two rows below change one hash at a
 * time and show that between two unplaced copies the sides decide: a stored core missing from the
 * list is still a duplicate, while sides missing from it are a conflict.
 */
const EXPLAINED = { visibilityHashes: { core: ['other core', 'core'], sides: ['sides'] } };
const UNEXPLAINED = { visibilityHashes: { core: ['other core'], sides: ['other sides'] } };

/**
 * Each row has its name, the changes to the stored match, the changes to the copy, and the
 * decision. Frames of the match itself are compared first: 89 against 90 is too few, while 50
 * against 100 in all does no harm. Where the stored match lacks that number, all frames count,
 * less the verify requests: 100 less 1 falls short of the stored 100, and 101 less 1 reaches it.
 */
const CASES: [string, Partial<PriorFacts>, Partial<Incoming>, IngestDecision][] = [
  // Copies without a record have nothing to compare.
  ['no record, against a complete match', {}, { contentHash: null }, 'duplicate'],
  ['no record, against an unfinished one', { status: 'unfinished' }, { contentHash: null }, 'duplicate'],

  // The stored match is complete, but the player's side was never found. The copy knows it.
  ['placed at last', UNPLACED_ROW, OTHER_CORE, 'updated'],
  ['placed, with fewer frames', UNPLACED_ROW, { ...OTHER_CORE, matchFrames: 89 }, 'duplicate'],
  [
    'placed, with fewer frames in all but as many of its own',
    UNPLACED_ROW,
    { ...OTHER_CORE, frames: 50 },
    'updated',
  ],
  [
    'placed, compared by all frames where its own are not known',
    { ...UNPLACED_ROW, matchFrames: null },
    { ...OTHER_CORE, frames: 99 },
    'duplicate',
  ],
  ['placed, with a torn slice', UNPLACED_ROW, { ...OTHER_CORE, sliceIncomplete: true }, 'duplicate'],
  [
    'placed, with a torn slice where none was stored',
    { ...UNPLACED_ROW, hasSlice: false },
    { ...OTHER_CORE, sliceIncomplete: true },
    'updated',
  ],

  // The copy is surer which side is the player's.
  ['verified, where a known uid had placed', KNOWN_UID, {}, 'updated'],
  ['verified, without a slice', KNOWN_UID, { hasSlice: false }, 'duplicate'],
  ['verified, with a torn slice', KNOWN_UID, { sliceIncomplete: true }, 'duplicate'],
  ['verified, with fewer frames', KNOWN_UID, { matchFrames: 89 }, 'duplicate'],
  [
    'verified, with more frames only by the verify request',
    { ...KNOWN_UID, matchFrames: null },
    { frames: 100, verifyFrames: 1 },
    'duplicate',
  ],
  [
    'verified, with as many frames besides the verify request',
    { ...KNOWN_UID, matchFrames: null },
    { frames: 101, verifyFrames: 1 },
    'updated',
  ],
  ['verified on the other side', KNOWN_UID, { ...OTHER_CORE, swappedContentHash: 'core' }, 'updated'],
  ['verified, with another core', KNOWN_UID, OTHER_CORE, 'conflict'],
  ['the other side, as surely placed', {}, { ...OTHER_CORE, swappedContentHash: 'core' }, 'conflict'],
  ['found by a known uid, where it was verified', {}, { attribution: 'known-uid' }, 'duplicate'],

  // The copy shows the same match from a better capture.
  [
    'clean, where warnings were, with one more frame',
    { captureWarnings: true },
    { matchFrames: 91 },
    'updated',
  ],
  [
    'clean, where warnings were, with more frames of the lobby alone',
    { captureWarnings: true },
    { frames: 200 },
    'duplicate',
  ],
  ['whole, where the slice was torn', { sliceIncomplete: true }, {}, 'updated'],
  [
    'whole, where the slice was torn, with fewer frames',
    { sliceIncomplete: true },
    { matchFrames: 89 },
    'duplicate',
  ],
  ['as torn as the stored slice', { sliceIncomplete: true }, { sliceIncomplete: true }, 'duplicate'],
  ['whole but with warnings', { sliceIncomplete: true }, { captureWarnings: true }, 'duplicate'],

  // Copies that repeat or contradict a complete match.
  ['the same core', {}, {}, 'duplicate'],
  ['the same evidence, decoded otherwise', {}, { ...OTHER_CORE, evidenceHash: 'evidence' }, 'duplicate'],
  ['another core', {}, OTHER_CORE, 'conflict'],
  [
    'another core, with evidence unknown on both sides',
    { evidenceHash: null },
    { ...OTHER_CORE, evidenceHash: null },
    'conflict',
  ],
  ['unfinished, explained', {}, { ...OTHER_CORE, ...EXPLAINED, status: 'unfinished' }, 'duplicate'],
  ['unfinished, not explained', {}, { ...OTHER_CORE, ...UNEXPLAINED, status: 'unfinished' }, 'conflict'],
  ['unplaced, explained', {}, { ...OTHER_CORE, ...UNPLACED_COPY, ...EXPLAINED }, 'duplicate'],
  ['unplaced, not explained', {}, { ...OTHER_CORE, ...UNPLACED_COPY, ...UNEXPLAINED }, 'conflict'],
  ['complete and placed is never explained away', {}, { ...OTHER_CORE, ...EXPLAINED }, 'conflict'],
  [
    'unplaced, against an unplaced match with the same sides',
    { ...UNPLACED_ROW, contentHash: 'unplaced core' },
    { ...OTHER_CORE, ...UNPLACED_COPY, ...EXPLAINED },
    'duplicate',
  ],
  [
    'unplaced, against an unplaced match with other sides',
    { ...UNPLACED_ROW, contentHash: 'core' },
    { ...OTHER_CORE, ...UNPLACED_COPY, visibilityHashes: { core: ['core'], sides: ['other sides'] } },
    'conflict',
  ],

  // Copies of a match that was not complete.
  ['complete at last', { status: 'unfinished' }, OTHER_CORE, 'updated'],
  ['complete, where it was held, with the same core', { status: 'held' }, {}, 'updated'],
  [
    'held with a core, where there was none',
    { status: 'held', contentHash: null },
    { status: 'held' },
    'updated',
  ],
  ['unfinished again', { status: 'unfinished' }, { status: 'unfinished' }, 'duplicate'],
  [
    'held, where it was unfinished, explained',
    { status: 'unfinished' },
    { ...OTHER_CORE, ...EXPLAINED, status: 'held' },
    'duplicate',
  ],
  [
    'held, where it was unfinished, with another core',
    { status: 'unfinished' },
    { ...OTHER_CORE, ...UNEXPLAINED, status: 'held' },
    'conflict',
  ],
];

describe('a copy of a stored match that is', () => {
  test.each(CASES)('%s', (_name, stored, changes, decision) => {
    // The later spread wins, so a row's changes replace the baseline values. What remains after
    // the four values are taken out is the provenance.
    const { status, contentHash, evidenceHash, selfTeam, ...provenance } = { ...INCOMING, ...changes };
    const prior = { ...STORED, ...stored };
    // Both hashes have the same type, so the compiler would not notice if they changed places
    // here.
    expect(decide(prior, status, contentHash, evidenceHash, selfTeam, provenance)).toBe(decision);
  });
});

test('an upgrade of the placement tells whether the sides change places', () => {
  const prior = { ...STORED, ...KNOWN_UID };
  // The copy's core with the sides exchanged equals the stored core: the same match, seen from the
  // other side.
  const swapped = { ...INCOMING, swappedContentHash: 'core' };
  expect(provenanceUpgrade(prior, 'complete', 'core', INCOMING)).toBe('same-core');
  expect(provenanceUpgrade(prior, 'complete', 'other core', swapped)).toBe('perspective-swap');
  // The stored match was itself placed by a verify request, so there is nothing to upgrade.
  expect(provenanceUpgrade(STORED, 'complete', 'core', INCOMING)).toBeNull();
});

test('a match id is a decimal text that the database can keep', () => {
  // Leading zeros are accepted and dropped.
  expect(requireMatchId({ matchId: '0042' })).toBe(42n);
  expect(requireMatchId({ matchId: '9223372036854775807' })).toBe(2n ** 63n - 1n);
  expect(() => requireMatchId({ matchId: null })).toThrow(/is null/);
  expect(() => requireMatchId({ matchId: '12a' })).toThrow('must be a decimal string, got "12a"');
  // Zero would fit the column but is refused as well; the other value is 2 to the power of 63, one
  // more than the largest id accepted above.
  for (const matchId of ['0', '9223372036854775808']) {
    expect(() => requireMatchId({ matchId })).toThrow(/outside SQLite's signed 64-bit/);
  }
});

test('verify requests are counted only in a document that counts packets', () => {
  // Wraps the counts in the smallest document that can hold them. They may be a Map or a plain
  // object, and a bigint count comes back as a number.
  const counted = (packet_counts: unknown) => verifyFramesOf({ capture: { packet_counts } });
  expect(counted(new Map([['1687', 2]]))).toBe(2);
  expect(counted({ '1687': 2n })).toBe(2);
  // Counts without the key mean that no verify request was seen, which is zero. Null means that
  // the number is not known, as with a null count or no counts at all.
  expect(counted(new Map())).toBe(0);
  expect(counted({ '1687': null })).toBeNull();
  expect(counted(undefined)).toBeNull();
  expect(verifyFramesOf(null)).toBeNull();
});
