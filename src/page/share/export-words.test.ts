/*
 * Checks the sentences about evidence manifests and about the next export, word for word in
 * English. Each table pairs a few facts with the expected sentence, and the test fills in the rest
 * from defaults before calling the function. The comparison is exact, so a change to the message
 * texts, to the joining of sentences or to the order of the branches shows up here.
 */
import { coded, type ExportedFile, type ManifestOutcome, type SharePreview } from '@orvane/shared';
import { expect, test } from 'vitest';
import { evidenceSentence, exportSentence } from './export-words.ts';

/**
 * Shared by the cases, which spread it and override single counts, so a reason that a case does
 * not name stays at 0 and out of the sentence.
 */
const NONE = { noSlice: 0, missing: 0, changed: 0, unreadable: 0 };
/**
 * By default a complete manifest for ten matches. `facts` is spread last, so a case can replace
 * any field, even `path` with null.
 */
const manifest = (facts: Partial<ManifestOutcome>): ManifestOutcome => ({
  path: 'C:\\bundles\\evening.evidence.json',
  committed: 10,
  absent: NONE,
  ...facts,
});
const diskFull = coded('export.failure', { detail: 'the disk is full' });

// The counts in the second row add up: 8 committed, 1 without a capture and 1 with its file gone
// make 10. The two rows with a null path differ only in whether an error is given, and undefined
// evidence gives no sentence at all.
test.each<[ManifestOutcome | undefined, string | null]>([
  [manifest({}), 'Evidence manifest evening.evidence.json: fingerprints of the captures of all 10 matches.'],
  [
    manifest({ committed: 8, absent: { ...NONE, noSlice: 1, missing: 1 } }),
    'Evidence manifest evening.evidence.json: fingerprints of the captures of 8 of 10 matches; not of 1 with no capture kept, 1 whose capture file is gone.',
  ],
  [
    manifest({ path: null, error: diskFull }),
    'No evidence manifest was written beside it (the disk is full); the bundle itself is complete.',
  ],
  [
    manifest({ path: null }),
    'No evidence manifest was written beside it (no reason given); the bundle itself is complete.',
  ],
  [undefined, null],
])('a file of ten matches tells what became of its manifest: %#', (evidence, sentence) => {
  // The cast allows an object with only the two fields that `evidenceSentence` reads.
  expect(evidenceSentence({ contributions: 10, evidence } as ExportedFile)).toBe(sentence);
});

const FIVE = '5 matches qualify: every complete, conflict-free ranked match with a start time. ';

// The rows walk through the branches on `qualifying - newOrChanged`. With 5 qualifying and 2 new,
// 3 have already left; with 3 new, 2 have, and `unrecorded: 1` adds the sentence about the
// repeated match.
test.each<[Partial<SharePreview>, string]>([
  [
    { qualifying: 0, newOrChanged: 0, skipped: [{ reason: 'held', count: 3 }] },
    'No stored match qualifies for a bundle right now. Left out: 3 held.',
  ],
  [
    { newOrChanged: 0 },
    `${FIVE}All of them already left as they are now, so there is nothing new to export.`,
  ],
  [{ newOrChanged: 5 }, `${FIVE}An export sends all of them: none has been exported as it is now.`],
  [
    { newOrChanged: 2 },
    `${FIVE}An export sends the 2 matches that are new or changed since the last export; 3 already left as they are now.`,
  ],
  [
    { newOrChanged: 3, unrecorded: 1 },
    `${FIVE}An export sends 3 matches; 2 already left as they are now. Of these 3, 1 was in an earlier export, but Orvane kept no record of what it carried then, so it goes out again; the site replaces a match it already has.`,
  ],
])('an export says what it would send: %#', (facts, sentence) => {
  // `facts` comes last so that the first row can set `qualifying` to 0 and fill `skipped`. Rows
  // without `unrecorded` rely on its default of 0.
  const preview = { qualifying: 5, skipped: [], ...facts } as SharePreview;
  expect(exportSentence(preview)).toBe(sentence);
});
