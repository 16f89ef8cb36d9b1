// The player's own note and tags on an opponent, kept by pseudonym.
import type { OpponentNoteRecord } from '../types.ts';
import type { StoreContext } from './context.ts';
import { StoreError } from './errors.ts';
import { textList } from './json-columns.ts';

// The limits of `OPPONENT_NOTE_BOUNDS` in `shared/`, of which the store may only import types.
const NOTE_MAX_LENGTH = 2000;
const TAG_MAX_LENGTH = 24;
const TAGS_MAX = 8;
const PSEUDONYM = /^[0-9a-f]{64}$/;

export interface OpponentNoteInput {
  note: string;
  tags: readonly string[];
}

export function getOpponentNote({ driver }: StoreContext, pseudonym: string): OpponentNoteRecord | null {
  const row = driver.prepare<NoteRow>('SELECT * FROM opponent_notes WHERE pseudonym = ?').get(pseudonym);
  return row ? toNote(row) : null;
}

export function listOpponentNotes({ driver }: StoreContext): Map<string, OpponentNoteRecord> {
  const notes = driver.prepare<NoteRow>('SELECT * FROM opponent_notes').all().map(toNote);
  return new Map(notes.map((note) => [note.pseudonym, note]));
}

/**
 * Stores a note, or deletes it when neither text nor tags are left. Returns the stored note; null after deleting it.
 */
export function setOpponentNote(
  { driver, now }: StoreContext,
  pseudonym: string,
  input: OpponentNoteInput,
): OpponentNoteRecord | null {
  if (!PSEUDONYM.test(pseudonym)) throw new StoreError('pseudonym must be 64 lowercase hex characters');
  const note = input.note.replace(/\r\n?/g, '\n').trim();
  if (note.length > NOTE_MAX_LENGTH) {
    throw new StoreError(`a note must be at most ${NOTE_MAX_LENGTH} characters`);
  }
  const tags = normalizeTags(input.tags);
  if (note === '' && tags.length === 0) {
    driver.prepare('DELETE FROM opponent_notes WHERE pseudonym = ?').run(pseudonym);
    return null;
  }
  const updatedAt = now();
  driver
    .prepare(
      `INSERT INTO opponent_notes (pseudonym, note, tags, updated_at) VALUES (?, ?, ?, ?)
       ON CONFLICT (pseudonym) DO UPDATE
       SET note = excluded.note, tags = excluded.tags, updated_at = excluded.updated_at`,
    )
    .run(pseudonym, note, JSON.stringify(tags), updatedAt);
  return { pseudonym, note, tags, updatedAt };
}

/** The tags without superfluous spaces. If two tags count as one, the first spelling is kept. */
export function normalizeTags(tags: readonly string[]): string[] {
  const kept = new Map<string, string>();
  for (const spelled of tags) {
    const tag = spelled.trim().replace(/\s+/g, ' ');
    if (tag === '' || kept.has(tagKey(tag))) continue;
    if (tag.length > TAG_MAX_LENGTH) {
      throw new StoreError(`a tag must be at most ${TAG_MAX_LENGTH} characters`);
    }
    kept.set(tagKey(tag), tag);
    if (kept.size > TAGS_MAX) throw new StoreError(`at most ${TAGS_MAX} tags`);
  }
  return [...kept.values()];
}

/** Two tags with the same key count as one. */
export function tagKey(tag: string): string {
  return tag.normalize('NFKC').toLowerCase();
}

interface NoteRow {
  pseudonym: string;
  note: string;
  tags: string;
  updated_at: string;
}

function toNote({ pseudonym, note, tags, updated_at }: NoteRow): OpponentNoteRecord {
  return { pseudonym, note, tags: textList(tags), updatedAt: updated_at };
}
