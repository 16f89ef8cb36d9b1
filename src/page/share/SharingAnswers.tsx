// The two answers that decide whether sharing is offered, and the words with which it is asked for.
import {
  asksAge,
  PLAY_REGIONS,
  type PlayRegion,
  SHARE_CONSENT,
  SHARING_MIN_AGE,
  type SharingAnswers,
} from '@orvane/shared';
import { Check, Field, Select } from '../kit/controls.tsx';
import { t } from '../kit/messages.tsx';

/**
 * `answers` is null while no settings are known, for example after they failed to load. `onChange`
 * receives only the field that was edited, so the caller must merge it into the stored answers.
 */
interface SharingAnswersFieldsProps {
  answers: SharingAnswers | null;
  disabled: boolean;
  onChange(answer: Partial<SharingAnswers>): void;
}

/**
 * Keeps no state of its own: an edit shows only once the parent passes new `answers`, which
 * `UploadSection` does after the settings are saved.
 */
export function SharingAnswersFields({ answers, disabled, onChange }: SharingAnswersFieldsProps) {
  // A select holds only strings, so an unset region is the empty option, and `target.value ||
  // null` turns it back into null on the way out. The age box appears only for regions where
  // `asksAge` says so, and never before the answers are known.
  return (
    <>
      <Field label={t('share.region.label')}>
        {(control) => (
          <Select
            {...control}
            value={answers?.playRegion ?? ''}
            disabled={disabled}
            onChange={({ target }) => onChange({ playRegion: (target.value || null) as PlayRegion | null })}
          >
            <option value="">{t('share.region.unset')}</option>
            {PLAY_REGIONS.map((region) => (
              <option key={region} value={region}>
                {t(`share.region.option.${region}`)}
              </option>
            ))}
          </Select>
        )}
      </Field>
      {answers !== null && asksAge(answers.playRegion) && (
        <Check
          checked={answers.ageConfirmed}
          disabled={disabled}
          onChange={(ageConfirmed) => onChange({ ageConfirmed })}
        >
          {t('share.age.label', { age: SHARING_MIN_AGE })}
        </Check>
      )}
      <p className="help">{t('share.region.help', { age: SHARING_MIN_AGE })}</p>
    </>
  );
}

/**
 * The first item of each pair becomes the `lang` attribute and the React key. `as const` keeps the
 * pairs as tuples, so that destructuring gives each part its own type.
 */
const CONSENT_LANGUAGES = [
  ['en', SHARE_CONSENT.en],
  ['zh-Hant', SHARE_CONSENT.zhTW],
] as const;

/** The text that players agree to for uploads, as in the main process's question: always in English and Chinese. */
export function ShareConsent() {
  // The words come straight from `SHARE_CONSENT` and not through `t`, so the language of the page
  // does not change them. Each paragraph is its own key and must be unique within its language.
  return (
    <div className="share-consent small mute" data-verbatim="">
      {CONSENT_LANGUAGES.map(([lang, { message, paragraphs }]) => (
        <div key={lang} lang={lang}>
          <p>
            <strong>{message}</strong>
          </p>
          {paragraphs.map((paragraph) => (
            <p key={paragraph}>{paragraph}</p>
          ))}
        </div>
      ))}
    </div>
  );
}
