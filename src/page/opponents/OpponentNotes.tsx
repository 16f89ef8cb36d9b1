// The player's own note and tags on one opponent.
import { OPPONENT_NOTE_BOUNDS, type OpponentNote } from '@orvane/shared';
import { type KeyboardEvent, useEffect, useState } from 'react';
import { Button, Field, TextArea, TextInput } from '../kit/controls.tsx';
import { formatInteger, formatWhen, joinSentences } from '../kit/formatters.ts';
import { t } from '../kit/messages.tsx';
import { orvane } from '../kit/requests.ts';
import { useAction } from '../kit/use-action.ts';
import { splitTags } from './tags.ts';
import './OpponentNotes.css';

interface OpponentNotesProps {
  pseudonym: string;
  note: OpponentNote | null;
  onSaved(): void;
}

interface Typed {
  text: string;
  tags: string;
}

const { textLength, tags: tagCount, tagLength } = OPPONENT_NOTE_BOUNDS;

const storedForm = (note: OpponentNote | null): Typed => ({
  text: note?.text ?? '',
  tags: note?.tags.join(', ') ?? '',
});

export function OpponentNotes({ pseudonym, note: loaded, onSaved }: OpponentNotesProps) {
  /** The saved note. It is shown at once, while `onSaved` still loads the opponent again. */
  const [note, setNote] = useState(loaded);
  const stored = storedForm(note);
  /** The key in `localStorage` for text that is not saved yet, so that the player can leave the screen. */
  const unsaved = `note ${pseudonym}`;
  const [typed, setTyped] = useState<Typed>(
    () => JSON.parse(localStorage.getItem(unsaved) ?? 'null') ?? stored,
  );
  const { busy: saving, error, run } = useAction();

  const tags = splitTags(typed.tags);
  const dirty = typed.text !== stored.text || tags.join(', ') !== stored.tags;
  useEffect(() => {
    if (dirty) localStorage.setItem(unsaved, JSON.stringify(typed));
    else localStorage.removeItem(unsaved);
  }, [dirty, unsaved, typed]);
  const tooLong = typed.text.length > textLength;
  const badTags = tags.length > tagCount || tags.some((tag) => tag.length > tagLength);
  const maySave = !saving && !tooLong && !badTags;

  function save() {
    if (!maySave) return;
    run(async () => {
      const answer = await orvane().opponents.setNote(pseudonym, typed.text, tags);
      const saved = storedForm(answer);
      setNote(answer);
      // If the player went on typing during the save, that text stays.
      setTyped((now) => ({
        text: now.text === typed.text ? saved.text : now.text,
        tags: now.tags === typed.tags ? saved.tags : now.tags,
      }));
      onSaved();
    });
  }

  /** Ctrl+Enter also saves an unchanged note. The new date below the form shows that the keys worked. */
  function saveByKeys(event: KeyboardEvent) {
    if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey)) return;
    event.preventDefault();
    save();
  }

  return (
    <form
      className="opponent-notes"
      onKeyDown={saveByKeys}
      onSubmit={(event) => {
        event.preventDefault();
        save();
      }}
    >
      <Field label={t('opponents.note.label')}>
        {(control) => (
          <TextArea
            {...control}
            rows={4}
            value={typed.text}
            placeholder={t('opponents.note.placeholder')}
            aria-invalid={tooLong || undefined}
            onChange={({ target }) => setTyped((last) => ({ ...last, text: target.value }))}
          />
        )}
      </Field>
      <Field label={t('opponents.tags.label')}>
        {(control) => (
          <TextInput
            {...control}
            data-field="tags"
            value={typed.tags}
            placeholder={t('opponents.tags.placeholder')}
            aria-invalid={badTags || undefined}
            onChange={({ target }) => setTyped((last) => ({ ...last, tags: target.value }))}
          />
        )}
      </Field>
      <div className="opponent-notes__foot">
        <Button type="submit" disabled={!dirty || !maySave}>
          {t(saving ? 'common.saving' : 'opponents.note.save')}
        </Button>
        <p role="status" className="small dim">
          {statusLine(note, typed.text.length - textLength, badTags)}
        </p>
      </div>
      {error !== null && (
        <p role="alert" className="tone" data-tone="defeat">
          {t('opponents.note.saveFailed', { error })}
        </p>
      )}
    </form>
  );
}

function statusLine(note: OpponentNote | null, over: number, badTags: boolean): string {
  if (over > 0) return t('opponents.note.tooLong', { over, limit: formatInteger(textLength) });
  if (badTags) return t('opponents.tags.tooMany', { tags: tagCount, length: tagLength });
  const saved = note === null ? null : t('opponents.note.saved', { when: formatWhen(note.updatedAt) });
  return joinSentences([saved, t('opponents.note.local')]);
}
