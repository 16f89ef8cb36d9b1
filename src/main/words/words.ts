// The words of the main process's own menu, dialogs and boxes, from the same catalogs as the page's.
import {
  APP_NAME,
  activeLocale,
  type CodedMessage,
  type CodedParams,
  type MessageKey,
  messages,
  PSEUDO_LOCALE,
  UI_LOCALE_STATUS,
} from '@orvane/shared';
import type { Unsaved } from '../contracts/unsaved.ts';
import type { Question, SaveWords } from '../shell/shell.ts';

/** Words a message; the key itself when the message cannot be had. */
type Say = (key: MessageKey, params?: CodedParams) => string;

/** In the interface language, with English for what it lacks. */
export const t: Say = (key, params) => messages.text(key, params)?.value ?? key;

/** In English, whatever the interface language. */
export const english: Say = (key, params) => messages.text(key, params, true)?.value ?? key;

/** A coded message in the interface language; a plain text as it is. */
export function formatCoded(message: string | CodedMessage): string {
  return messages.coded(message).value;
}

/** How system prompts are worded: a question that decides what is installed is never put in a draft translation. */
function promptLookup(): Say {
  const { ui } = activeLocale();
  return ui === PSEUDO_LOCALE || UI_LOCALE_STATUS[ui] === 'released' ? t : english;
}

/** The player agrees to these very values: where a translation alters one, the line is given in English. */
export function verbatimLine(say: Say, key: MessageKey, values: Readonly<Record<string, string>>): string {
  const line = say(key, values);
  return Object.values(values).every((value) => line.includes(value)) ? line : english(key, values);
}

export function startFailureBox(content: string | CodedMessage): { title: string; content: string } {
  return { title: t('dialog.startup.title'), content: formatCoded(content) };
}

/**
 * What is asked before matches or attempts are lost with the end of the application. The first button tries to store
 * them once more, and so does closing the question: nothing is lost by mistake.
 */
export function unsavedQuestion(unsaved: readonly Unsaved[]): Question {
  const [first = '', ...more] = unsaved.map(({ what, count, reason }) =>
    t(`dialog.unsaved.${what}`, { n: count, reason }),
  );
  return {
    title: APP_NAME,
    message: first,
    detail: [...more, t('dialog.unsaved.detail')].join('\n\n'),
    buttons: [t('common.tryAgain'), t('dialog.unsaved.close')],
    default: 0,
    cancel: 0,
  };
}

/** The window has no use for `allFiles`, as the browser words that choice itself; a dialog of the system would. */
export function importDialogText(): { title: string; captures: string; allFiles: string } {
  return {
    title: t('dialog.import.title'),
    captures: t('dialog.import.captures'),
    allFiles: t('dialog.import.allFiles'),
  };
}

export function saveDialogText(): { title: string; bundle: string; words: SaveWords } {
  const words = {
    name: t('dialog.save.name'),
    save: t('dialog.save.accept'),
    cancel: t('dialog.save.cancel'),
    characters: (characters: string) => t('dialog.save.characters', { characters }),
    exists: (name: string) => t('dialog.save.exists', { name }),
    replace: t('dialog.save.replace'),
  };
  return { title: t('dialog.save.title'), bundle: t('dialog.save.bundle'), words };
}

/** A step of an update that the player must agree to. */
export type UpdateQuestion =
  | { step: 'feed'; feedUrl: string; updaterDisabled: boolean }
  | { step: 'download' | 'install'; feedUrl: string; version: string };

interface UpdateQuestionText {
  title: string;
  message: string;
  detail: string;
  accept: string;
  cancel: string;
}

export function updateQuestionText(question: UpdateQuestion): UpdateQuestionText {
  const say = promptLookup();
  const url = question.feedUrl;
  const host = feedHost(url);
  const box = { title: say('dialog.update.title'), cancel: say('dialog.update.cancel') };
  switch (question.step) {
    case 'feed': {
      const form = question.updaterDisabled ? 'dialog.update.feedUnused' : 'dialog.update.feed';
      return {
        ...box,
        message: verbatimLine(say, `${form}.message`, { host }),
        detail: verbatimLine(say, `${form}.detail`, { url }),
        accept: say(`${form}.accept`),
      };
    }
    case 'download':
      return {
        ...box,
        message: verbatimLine(say, 'dialog.update.download.message', { version: question.version, host }),
        detail: verbatimLine(say, 'dialog.update.download.detail', { url }),
        accept: say('dialog.update.download.accept'),
      };
    case 'install':
      return {
        ...box,
        message: verbatimLine(say, 'dialog.update.install.message', { version: question.version }),
        detail: verbatimLine(say, 'dialog.update.install.detail', { url }),
        accept: say('dialog.update.install.accept'),
      };
  }
}

/** The host of a feed's address, with its port when it names one; the address itself when it is none. */
export function feedHost(feedUrl: string): string {
  return URL.parse(feedUrl)?.host ?? feedUrl;
}
