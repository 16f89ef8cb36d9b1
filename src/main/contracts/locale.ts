// Which languages the application speaks: from the system, the launch options and the settings.
import { languageOfTag } from '@orvane/base';
import {
  type InterfaceLocale,
  isLocale,
  isUiLocale,
  LOCALES,
  type Locale,
  type LocaleState,
  PSEUDO_LOCALE,
  type Settings,
  uiLocaleFor,
} from '@orvane/shared';
import type { CatalogView } from '../catalog/view-types.ts';

/** The languages that a development launch fixes. */
export interface LaunchLocale {
  data: Locale;
  ui: InterfaceLocale;
}

/** The data language for a language tag; null when the game data has none for it. */
export function matchLocale(tag: string): Locale | null {
  const language = languageOfTag(tag);
  return isLocale(language) ? language : null;
}

/** The data language for the player's preferred languages, the first choice first. */
export function localeFromSystem(tags: readonly string[]): Locale {
  return tags.map(matchLocale).find((locale) => locale !== null) ?? 'en';
}

/** The interface language before the settings can be read. */
export function preStoreUi(systemLanguages: readonly string[]): InterfaceLocale {
  return uiLocaleFor(localeFromSystem(systemLanguages), { drafts: false });
}

/** Null when the value names no locale. */
export function launchLocale(value: string): LaunchLocale | null {
  if (value === PSEUDO_LOCALE) return { data: 'en', ui: PSEUDO_LOCALE };
  const accented = `${PSEUDO_LOCALE}+`;
  if (value.startsWith(accented)) {
    const data = value.slice(accented.length);
    return isLocale(data) ? { data, ui: PSEUDO_LOCALE } : null;
  }
  if (!isLocale(value)) return null;
  return { data: value, ui: isUiLocale(value) ? value : 'en' };
}

/** Why a launch with this `--locale=` is refused; null when it is not. */
export function localeRefusal(value: string | null, packaged: boolean): string | null {
  if (value === null) return null;
  if (packaged)
    return '--locale is a development flag, and a packaged build does not take it; choose the Language in Settings.';
  if (launchLocale(value) !== null) return null;
  return (
    `--locale=${value} names no locale. Known are ${LOCALES.join(', ')}, and ${PSEUDO_LOCALE} or ` +
    `${PSEUDO_LOCALE}+ followed by one of them for accented English.`
  );
}

export function localeStateOf(
  { locale, uiDrafts: drafts }: Pick<Settings, 'locale' | 'uiDrafts'>,
  surroundings: {
    override: LaunchLocale | null;
    system: readonly string[];
    view: Pick<CatalogView, 'terms'>;
  },
): LocaleState {
  const { override, system, view } = surroundings;
  const data = override?.data ?? locale;
  const ui = uiLocaleFor(data, { override: override?.ui ?? null, drafts });
  return { data, ui, drafts, system, terms: view.terms(ui) };
}
