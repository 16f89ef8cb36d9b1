/*
 * Checks how tags are tidied and how one opponent note lives in a store, from first writing to
 * deletion. The second test is one sequence on a single row, so its steps depend on their order:
 * refused writes must leave the note as it was, and the last write removes it. The clock given to
 * the store returns a fixed text, so whole records can be compared.
 */
import { expect, test } from 'vitest';
import { normalizeTags } from './notes.ts';
import { memoryStore } from './test-matches.ts';

test('the number and length of tags are checked after removing spaces and repeats', () => {
  expect(normalizeTags([' PvP ', 'pvp', 'ＰＶＰ', '', 'two   words\n'])).toEqual(['PvP', 'two words']);
  const eight = ['1', '2', '3', '4', '5', '6', '7', '8'];
  // The limit counts kept tags, not given ones: ' 8' trims to a repeat of '8' and '' is dropped,
  // so eight remain.
  expect(normalizeTags([...eight, ' 8', ''])).toEqual(eight);
  expect(() => normalizeTags([...eight, '9'])).toThrow('at most 8 tags');
  expect(normalizeTags(['x'.repeat(24)])).toHaveLength(1);
  expect(() => normalizeTags(['x'.repeat(25)])).toThrow('a tag must be at most 24 characters');
});

test('a note is kept by pseudonym until nothing is left of it', () => {
  const store = memoryStore({ now: () => 'now' });
  const pseudonym = store.pseudonym(5);
  const note = { pseudonym, note: 'first\nsecond', tags: ['rush'], updatedAt: 'now' };
  expect(store.setOpponentNote(pseudonym, { note: '\r\n first\r\nsecond\r', tags: ['rush '] })).toEqual(note);
  expect(store.getOpponentNote(pseudonym)).toEqual(note);
  expect(store.listOpponentNotes()).toEqual(new Map([[pseudonym, note]]));

  expect(() => store.setOpponentNote(pseudonym, { note: 'x'.repeat(2001), tags: [] })).toThrow(/2000/);
  expect(() => store.setOpponentNote(pseudonym.toUpperCase(), { note: 'x', tags: [] })).toThrow(
    /64 lowercase/,
  );
  expect(store.getOpponentNote(pseudonym.toUpperCase())).toBeNull();
  expect(store.getOpponentNote(pseudonym)).toEqual(note);

  // A tags column that is no JSON list reads as no tags, and the record is still returned.
  store.driver.exec("UPDATE opponent_notes SET tags = 'damaged'");
  expect(store.getOpponentNote(pseudonym)?.tags).toEqual([]);
  expect(store.setOpponentNote(pseudonym, { note: ' ', tags: [''] })).toBeNull();
  expect(store.getOpponentNote(pseudonym)).toBeNull();
});
