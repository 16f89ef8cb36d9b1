// The language of the game's names and of the application's own words.
import {
  type CatalogInfo,
  isUiLocale,
  LOCALES,
  type Locale,
  type Settings,
  UI_LOCALE_STATUS,
  type UiLocale,
  uiLocaleFor,
} from '@orvane/shared';
import { useEffect, useState } from 'react';
import { Check, Field, Select } from '../kit/controls.tsx';
import { Section } from '../kit/layout.tsx';
import { wholeDate } from '../kit/line-ends.ts';
import { catalogText, english, englishNode, englishUi, loadCatalog, t } from '../kit/messages.tsx';

const LOCALE_LABELS: Record<Locale, string> = {
  en: 'English',
  ko: '한국어',
  ja: '日本語',
  'zh-CN': '简体中文',
  'zh-TW': '繁體中文',
  th: 'ไทย',
  id: 'Bahasa Indonesia',
  vi: 'Tiếng Việt',
};

const PREVIEW_NOTICE = 'settings.language.preview.notice';

interface LanguageSectionProps {
  settings: Settings;
  catalog: CatalogInfo;
  onEdit(part: Partial<Settings>): void;
}

export function LanguageSection({ settings, catalog, onEdit }: LanguageSectionProps) {
  const { locale, uiDrafts } = settings;
  const { app, data } = languageGroups();
  const words = appWordsOf(locale, uiDrafts);
  const source = catalog.present
    ? t('settings.language.source', {
        app: words,
        build: catalog.build ?? '?',
        patch: wholeDate(catalog.patchDate ?? '?'),
      })
    : t('settings.language.noCatalog');
  return (
    <Section look="beside" title={t('settings.language.title')}>
      <Field label={t('settings.language.label', { app: words })} help={source}>
        {(control) => (
          <Select
            {...control}
            value={locale}
            onChange={({ target }) => onEdit({ locale: target.value as Locale })}
          >
            <optgroup label={t('settings.language.group.app')}>{app.map(localeOption)}</optgroup>
            {data.length > 0 && (
              <optgroup label={t('settings.language.group.data')}>{data.map(localeOption)}</optgroup>
            )}
          </Select>
        )}
      </Field>
      {hasPreview(locale) && (
        <>
          <Check
            checked={uiDrafts}
            help={t('settings.language.preview.help')}
            onChange={(on) => onEdit({ uiDrafts: on })}
          >
            {t('settings.language.preview.label')}
          </Check>
          <PreviewNotice locale={locale} />
        </>
      )}
    </Section>
  );
}

/** The languages of the game data. `app` are those with a finished translation of Orvane itself. */
function languageGroups(): { app: Locale[]; data: Locale[] } {
  const released = (locale: Locale) => isUiLocale(locale) && UI_LOCALE_STATUS[locale] === 'released';
  return { app: LOCALES.filter(released), data: LOCALES.filter((locale) => !released(locale)) };
}

function hasPreview(locale: Locale): locale is UiLocale {
  return isUiLocale(locale) && UI_LOCALE_STATUS[locale] === 'draft';
}

/** How Orvane's own texts would be with this language: in English, translated, or a draft translation. */
function appWordsOf(locale: Locale, drafts: boolean): 'english' | 'translated' | 'preview' {
  if (uiLocaleFor(locale, { drafts }) === 'en') return 'english';
  return hasPreview(locale) ? 'preview' : 'translated';
}

function localeOption(locale: Locale) {
  return (
    <option key={locale} value={locale} lang={locale} data-verbatim="">
      {LOCALE_LABELS[locale]}
    </option>
  );
}

/**
 * Says that the translation is a draft, in English and in the language itself. Only `t` gives the pseudo-locale its
 * accents.
 */
function PreviewNotice({ locale }: { locale: UiLocale }) {
  const own = useOwnWords(locale);
  return (
    <p className="help">
      {englishUi() ? t(PREVIEW_NOTICE) : englishNode(english(PREVIEW_NOTICE))}
      {own !== null && (
        <>
          <br />
          <span lang={locale} data-verbatim="">
            {own}
          </span>
        </>
      )}
    </p>
  );
}

function useOwnWords(locale: UiLocale): string | null {
  // Changes when the texts are loaded, so that the notice is drawn again with them.
  const [, setLoaded] = useState<UiLocale | null>(null);
  useEffect(() => {
    void loadCatalog(locale).then(() => setLoaded(locale));
  }, [locale]);
  return catalogText(locale, PREVIEW_NOTICE);
}
