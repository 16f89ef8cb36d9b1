// The main process's message texts, in the active interface language.
import { activeLocale } from '../app/active-locale.ts';
import type { CodedMessage, CodedParams } from '../app/coded-message.ts';
import { MESSAGES } from './catalogs.ts';
import { createMessageCore } from './core.ts';
import type { MessageKey } from './english.ts';

export const messages = createMessageCore<MessageKey>({
  catalogs: MESSAGES,
  locale: () => activeLocale().ui,
});

/** Makes a coded message. Its English text comes from the English catalog. */
export function coded(code: MessageKey, params?: CodedParams): CodedMessage {
  const text = messages.text(code, params, true)?.value ?? code;
  return params === undefined ? { code, text } : { code, params, text };
}
