// The language of the page: asked for before the first word is drawn, changed when the main process says so.
import { activeLocale, ENGLISH_STATE, type LocaleState } from '@orvane/shared';
import { documentLang, enterLocale } from './kit/messages.tsx';
import { errorLine } from './kit/requests.ts';

async function applyLocale(state: LocaleState): Promise<void> {
  if (await enterLocale(state)) document.documentElement.lang = documentLang(state.ui);
}

/**
 * Sets the page's language. Without a usable answer it is English, as nothing is drawn before the language is set. An
 * answer that lacks a part gets it from English: no screen can be drawn without the game's terms.
 */
export async function loadLocale(): Promise<void> {
  let entered: Promise<void> | null = null;
  globalThis.orvane?.on('app:locale', (pushed) => {
    entered = applyLocale(pushed);
  });
  try {
    const state = await globalThis.orvane?.locale.get();
    // If an event came before the answer, the event is newer.
    await (entered ?? applyLocale({ ...ENGLISH_STATE, ...state }));
  } catch (error) {
    console.error(`renderer: locale.get failed at startup: ${errorLine(error)}`);
    await applyLocale(ENGLISH_STATE);
  }
}

export function localeVersion(): number {
  return activeLocale().version;
}
