// The language state that a process words its texts in, and the listeners that follow it.
import type { InterfaceLocale, Locale } from './locales.ts';

/** Game-term id to text, in the data language, in the interface language and in English. */
export interface GameTerms {
  readonly data: Readonly<Record<string, string>>;
  readonly ui: Readonly<Record<string, string>>;
  readonly en: Readonly<Record<string, string>>;
}

export interface LocaleState {
  readonly data: Locale;
  readonly ui: InterfaceLocale;
  /** Whether draft translations are shown. */
  readonly drafts: boolean;
  /** The system's preferred language tags. */
  readonly system: readonly string[];
  readonly terms: GameTerms;
}

/** The languages and game terms in use. `drafts` is left out: it only matters for the choice of `ui`. */
export interface ActiveLocale extends Omit<LocaleState, 'drafts'> {
  /** Grows with every call of `setActiveLocale`, even when the languages stay the same. */
  readonly version: number;
}

// The language state is frozen, so that it can only change through `setActiveLocale`, which tells the listeners.
const NO_SYSTEM: readonly string[] = Object.freeze([]);
export const NO_TERMS: GameTerms = Object.freeze({
  data: Object.freeze({}),
  ui: Object.freeze({}),
  en: Object.freeze({}),
});
export const ENGLISH_STATE: LocaleState = Object.freeze({
  data: 'en',
  ui: 'en',
  drafts: false,
  system: NO_SYSTEM,
  terms: NO_TERMS,
});

let active = frozen(ENGLISH_STATE, 0);
const listeners = new Set<() => void>();

export function activeLocale(): ActiveLocale {
  return active;
}

export function setActiveLocale(state: Omit<LocaleState, 'drafts'>): void {
  active = frozen(state, active.version + 1);
  for (const listener of listeners) listener();
}

function frozen({ ui, data, system, terms }: Omit<LocaleState, 'drafts'>, version: number): ActiveLocale {
  return Object.freeze({ ui, data, system: Object.freeze([...system]), terms, version });
}

/** Calls the listener after every change, until the returned function is called. */
export function subscribeActiveLocale(listener: () => void): () => void {
  listeners.add(listener);
  return () => {
    listeners.delete(listener);
  };
}
