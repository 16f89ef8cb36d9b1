// Game terms: words from the game data, in the language that the player has chosen for the game's names.
import { activeLocale, lookUp, PSEUDO_LOCALE, pseudoTerm, TERM_OVERRIDES } from '@orvane/shared';
import { englishUi } from './messages.tsx';

export * from './term-ids.ts';

interface FoundTerm {
  text: string;
  fromCatalog: boolean;
}

/**
 * In English, Orvane's own word is preferred to the game's. In other languages it is the game's word, or an English one
 * if the game data lacks it.
 */
function findTerm(id: string, wantEnglish: boolean, catalog: Readonly<Record<string, string>>): FoundTerm {
  const preferred = lookUp(TERM_OVERRIDES, id);
  if (wantEnglish && preferred !== null) return { text: preferred, fromCatalog: false };
  const text = lookUp(catalog, id);
  if (text !== null) return { text, fromCatalog: true };
  return { text: preferred ?? lookUp(activeLocale().terms.en, id) ?? id, fromCatalog: false };
}

function dataTerm(id: string): FoundTerm {
  const { data, terms } = activeLocale();
  return findTerm(id, data === 'en', terms.data);
}

/** A game term that stands alone, such as a label or a column head: in the data language. */
export function term(id: string): string {
  return shown(dataTerm(id).text);
}

type Terms = Readonly<Record<string, string>>;

/** The id of the game term for a code. `gameText` needs it to mark the element that shows the term. */
export function gameTermOf(terms: Terms, code: string): string | null {
  return lookUp(terms, code);
}

/** The game's word for a code, or the code itself where the game has none. */
export function gameLabel(terms: Terms, code: string): string {
  const id = gameTermOf(terms, code);
  return id === null ? code : term(id);
}

/** A game term inside a sentence of the interface: in the interface language. */
export function termParam(id: string): string {
  return shown(findTerm(id, englishUi(), activeLocale().terms.ui).text);
}

function shown(text: string): string {
  return activeLocale().ui === PSEUDO_LOCALE ? pseudoTerm(text) : text;
}

/** Fills the placeholders of a game text: "T{0}" with 3 is "T3". A placeholder without a value stays. */
export function fillGameTemplate(
  template: string,
  values: readonly (string | number | null | undefined)[],
): string {
  return template.replace(/\{(\d+)\}/g, (hole, index) => String(values[Number(index)] ?? hole));
}

/** The attributes of an element that shows a game term, or without an id a name from the game data. */
export function gameText(id?: string): Readonly<Record<string, string>> {
  const { ui, data } = activeLocale();
  const lang = id === undefined || dataTerm(id).fromCatalog ? data : 'en';
  const documentLanguage = englishUi() ? 'en' : ui;
  return { 'data-verbatim': '', ...(lang !== documentLanguage && { lang }) };
}
