/*
 * Checks the words that an import ends with, by running `importOutcome` on made-up results and
 * comparing the toast, the notice's title and its details. Small builders fill in what a case does
 * not care about, so each row of the table names only what makes it special. The expected texts
 * are whole English sentences, so a change to a message or its plural forms has to be made here
 * too.
 */
import { type CodedMessage, coded, type ImportResult, type IngestStatus } from '@orvane/shared';
import { expect, test } from 'vitest';
import { importOutcome } from './import-outcome.ts';

/**
 * The ids start at 1 in each call, so joined lists repeat them. That does no harm, as the outcome
 * counts by status and never looks at ids.
 */
const matches = (count: number, status: IngestStatus = 'imported'): ImportResult['matches'] =>
  Array.from({ length: count }, (_, at) => ({ matchId: String(at + 1), status }));
/**
 * Numbered, so that a case can tell which warnings were listed and in what order.
 */
const warnings = (count: number): CodedMessage[] =>
  Array.from({ length: count }, (_, at) => coded('import.engine', { detail: `warning ${at + 1}` }));
/**
 * The base is a finished import that found nothing. `fatal`, `cosmo` and `warningsCapped` stay
 * absent unless a case gives them, and an absent `cosmo` leads to other words than one with zeros.
 */
const result = (parts: Partial<ImportResult>): ImportResult => ({
  cancelled: false,
  path: '/captures/evening.pcapng',
  matches: [],
  warnings: [],
  ...parts,
});

/**
 * Given both as `fatal` and as a warning, to show that the reason in the title is not repeated in
 * the details.
 */
const unreadable = coded('import.unreadable', { error: 'permission denied' });
const cutShort = coded('import.cut-short');
/**
 * All 3 attempts count as kept, since none is taken off for `notKept` or `failed`.
 */
const cosmo = { read: 3, added: 2, notKept: 0, failed: 0 };

// Each row is name, result, toast, title, details. With 101 capped warnings the last is dropped as
// a mere pointer to the log, which leaves 100: 5 are listed and 95 counted. In the last row, 2
// read less 1 failed gives 1 kept attempt, and the failure becomes the one warning of the notice.
test.each<[string, Partial<ImportResult>, string | null, string | null, string[]]>([
  [
    'matches, old and new',
    { matches: [...matches(7, 'duplicate'), ...matches(1), ...matches(2, 'updated')] },
    '1 match imported, 2 matches updated, 7 matches already stored.',
    null,
    [],
  ],
  ['nothing new', { matches: matches(2, 'duplicate') }, '2 matches already stored.', null, []],
  ['nothing in the file', {}, 'No match found in that file.', null, []],
  [
    'an unreadable file, told once',
    { fatal: unreadable, warnings: [unreadable] },
    null,
    'Import failed: The file could not be read: permission denied',
    [],
  ],
  [
    'a file that was cut short',
    { matches: matches(2), fatal: cutShort, warnings: [cutShort] },
    null,
    'Only part of the file was read: The file ends partway through a packet; it was cut short or is still being written',
    ['Read before that point: 2 matches imported'],
  ],
  [
    'more warnings than are kept',
    { matches: matches(1), warnings: warnings(101), warningsCapped: true },
    '1 match imported.',
    'The import finished with more than 100 warnings:',
    [...warnings(5).map(({ text }) => text), 'and 95 more warnings; the rest are in the log'],
  ],
  [
    'boss attempts alone',
    { cosmo },
    'No ranked match in that file. 3 Cosmo Gate attempts read: 2 new or updated.',
    null,
    [],
  ],
  [
    'boss attempts beside a match',
    { matches: matches(1), cosmo: { read: 1, added: 0, notKept: 0, failed: 0 } },
    '1 match imported. 1 Cosmo Gate attempt read: nothing new.',
    null,
    [],
  ],
  [
    'boss attempts that are not kept',
    { cosmo: { read: 1, added: 0, notKept: 1, failed: 0 } },
    'No ranked match in that file. 1 Cosmo Gate attempt read but not kept: “Keep my Cosmo Gate attempts” is off in Settings.',
    null,
    [],
  ],
  [
    'boss attempts that could not be stored',
    { cosmo: { read: 2, added: 1, notKept: 0, failed: 1 } },
    '1 Cosmo Gate attempt read: 1 new or updated.',
    'No match was imported from that file, with 1 warning:',
    ['1 Cosmo Gate attempt could not be stored'],
  ],
])('%s', (_, parts, toast, title, details) => {
  const outcome = importOutcome(result(parts));
  expect(outcome.toast).toBe(toast);
  // Without a notice the chain gives undefined, which `toBe(null)` would refuse.
  expect(outcome.notice?.title ?? null).toBe(title);
  expect(outcome.notice?.details ?? []).toEqual(details);
});

// Stands outside the table because `result` always builds an import that was not cancelled.
test('a cancelled import says nothing', () => {
  const outcome = importOutcome({ cancelled: true, path: null, matches: [], warnings: [] });
  expect(outcome).toEqual({ toast: null, notice: null });
});
