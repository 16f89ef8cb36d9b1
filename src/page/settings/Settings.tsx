// The Settings screen. All changes are saved together, with one button.
import type {
  CaptureInterface,
  CatalogInfo,
  CatalogPackStatus,
  CodedMessage,
  Settings,
  UpdaterStatus,
} from '@orvane/shared';
import { type ReactNode, useReducer, useState } from 'react';
import { Button, Check, Field, Select } from '../kit/controls.tsx';
import { Loading } from '../kit/Ghost.tsx';
import { adapterText } from '../kit/labels.ts';
import { Notice, ScreenHeader, Section } from '../kit/layout.tsx';
import { englishNode, formatCoded, t } from '../kit/messages.tsx';
import { ipcError, orvane, useAsync, useIpcEvent } from '../kit/requests.ts';
import { refusedField, settingsForm, settingsFormDirty, settingsFormReducer, settingsPatch } from './form.ts';
import { GameDataSection } from './GameDataSection.tsx';
import { LanguageSection } from './LanguageSection.tsx';
import { RetentionSection } from './RetentionSection.tsx';
import { UpdatesSection } from './UpdatesSection.tsx';
import './Settings.css';

interface SettingsScreenProps {
  /** Called after a save. `say` returns the toast's text, as the texts of a new language may still be loading. */
  onSaved(say: () => string): void;
  /** Sections that save by themselves. They are drawn below, once the settings are loaded or have failed to load. */
  children?: ReactNode;
}

/**
 * Loads what the form needs and holds the statuses above it. `SettingsBody` is mounted only once
 * `data` is there, because its reducer reads the initial settings a single time. The pushed
 * statuses live here so that one arriving while the settings still load is kept for the body.
 */
export function SettingsScreen({ onSaved, children }: SettingsScreenProps) {
  const { data, error } = useAsync(async () => {
    // Both requests run side by side, and one failure rejects the pair: without the catalog there
    // is no form either, only the error notice and the children.
    const [settings, catalog] = await Promise.all([orvane().settings.get(), orvane().catalog.info()]);
    return { settings, catalog };
  }, 'settings');
  // Asked for here, at once: the sections that show them are drawn only when the settings are there.
  const adapters = useAsync(() => orvane().capture.interfaces(), 'settings-interfaces');
  // This request and the next are apart from the settings, so a failure of either leaves the form
  // usable. Its error goes down to the section that shows the status.
  const updater = useAsync(() => orvane().updater.status(), 'settings-updater');
  const pack = useAsync(() => orvane().catalogPack.status(), 'settings-catalog-pack');
  // A pushed status is newer than the answer to the first request.
  const [pushedUpdater, setPushedUpdater] = useState<UpdaterStatus | null>(null);
  // Null means that nothing was pushed yet. `pushedPack ?? pack.data` then falls back to the
  // answer, and after the first push the answer no longer counts, even if it arrives later.
  const [pushedPack, setPushedPack] = useState<CatalogPackStatus | null>(null);
  useIpcEvent('updater:status', setPushedUpdater);
  useIpcEvent('catalogPack:status', setPushedPack);
  return (
    <div className="screen-fixed settings">
      {data === null ? (
        <>
          <Header save={<Button disabled>{t('settings.save')}</Button>} />
          <div className="screen-fixed__list" tabIndex={-1}>
            {error === null ? (
              <Loading />
            ) : (
              <>
                <Notice tone="error">{t('settings.loadFailed', { error })}</Notice>
                {children}
              </>
            )}
          </div>
        </>
      ) : (
        <SettingsBody
          initial={data.settings}
          catalog={data.catalog}
          interfaces={adapters.data ?? []}
          updater={pushedUpdater ?? updater.data}
          updaterError={updater.error}
          catalogPack={pushedPack ?? pack.data}
          catalogPackError={pack.error}
          onSaved={onSaved}
        >
          {children}
        </SettingsBody>
      )}
    </div>
  );
}

/**
 * Shared by the loading state and the form, so that title, intro and Save stand in the same place
 * in both. The caller passes the button, as only the form can save.
 */
function Header({ save }: { save: ReactNode }) {
  return (
    <ScreenHeader title={t('common.screen.settings')} aside={save}>
      {t('settings.intro')}
    </ScreenHeader>
  );
}

interface SettingsBodyProps extends SettingsScreenProps {
  /**
   * Read on the first render only. A later change of this prop would not reach the draft.
   */
  initial: Settings;
  catalog: CatalogInfo;
  /**
   * Also empty while the list is not there yet, which is why `Adapter` has to cope with a chosen
   * id that it cannot find.
   */
  interfaces: readonly CaptureInterface[];
  updater: UpdaterStatus | null;
  updaterError: string | null;
  catalogPack: CatalogPackStatus | null;
  catalogPackError: string | null;
}

function SettingsBody(props: SettingsBodyProps) {
  const { initial, catalog, interfaces, updater, updaterError, catalogPack, catalogPackError } = props;
  const { onSaved, children } = props;
  // `settingsForm` makes both `saved` and `draft` from `initial`, so the form starts with nothing
  // to save.
  const [form, dispatch] = useReducer(settingsFormReducer, initial, settingsForm);
  const [saving, setSaving] = useState(false);
  /** Why the save was refused. Kept as a coded message, as its code tells which field is wrong. */
  const [refusal, setRefusal] = useState<CodedMessage | string | null>(null);
  const { draft } = form;
  // `any` compares the contents, so typing a value back to what is stored disables Save again.
  const dirty = settingsFormDirty(form);
  // Null for a plain string or a code that belongs to no field. The refusal then shows only in the
  // notice at the top, otherwise beside its field as well.
  const refused = refusedField(refusal);
  const refusalText = refusal === null ? null : formatCoded(refusal);
  // The reducer merges one level deep. A nested value such as `evidenceRetention` must therefore
  // be passed whole, or its other parts would be lost.
  const edit = (part: Partial<Settings>) => dispatch({ type: 'edit', part });

  // Only the button is disabled during a save, so the player can go on editing. This call keeps
  // the `form` of the render it was clicked in, and `form.draft` below is thus still the draft
  // that was sent.
  async function save() {
    setSaving(true);
    // Takes away the earlier notice and field error, so that they do not stand beside a new
    // attempt.
    setRefusal(null);
    try {
      const settings = await orvane().settings.set(settingsPatch(form));
      // Passing `sent` lets the reducer keep what was edited meanwhile. If adapter 'a' was sent
      // and 'b' chosen before the answer, `draft` keeps 'b' while `saved` takes the stored
      // settings, and Save is enabled again if the two differ.
      dispatch({ type: 'saved', settings, sent: form.draft });
      onSaved(() => t('settings.saved'));
    } catch (cause) {
      // The draft is left as it is, so a refused save costs the player no typing.
      setRefusal(ipcError(cause));
    } finally {
      // Runs after success and failure alike. Without it a refused save would leave the button
      // disabled.
      setSaving(false);
    }
  }

  return (
    <>
      <Header
        save={
          <Button look="main" disabled={saving || !dirty.any} onClick={save}>
            {t(saving ? 'common.saving' : 'settings.save')}
          </Button>
        }
      />
      <div className="screen-fixed__notices">
        {refusalText !== null && (
          <Notice tone="error">{t('settings.saveFailed', { error: refusalText })}</Notice>
        )}
      </div>
      {/* Only this list scrolls, so that Save stays in sight. Unsaved changes are lost when the player leaves. */}
      <div className="screen-fixed__list" tabIndex={-1}>
        <LanguageSection settings={draft} catalog={catalog} onEdit={edit} />
        <Section look="beside" title={t('settings.data.title')}>
          <p>
            {t('settings.data.where')}
            <code className="settings__folder">{englishNode(draft.dataDir)}</code>
          </p>
          <p className="help">{t('settings.data.move')}</p>
        </Section>
        <RetentionSection
          policy={draft.evidenceRetention}
          refused={refused === 'feed' ? null : refused}
          refusal={refusalText}
          onEdit={(evidenceRetention) => edit({ evidenceRetention })}
        />
        <Section look="beside" title={t('common.screen.capture')}>
          <Check
            checked={draft.launchCaptureOnStart}
            help={t('settings.capture.onStart.help')}
            onChange={(launchCaptureOnStart) => edit({ launchCaptureOnStart })}
          >
            {t('settings.capture.onStart.label')}
          </Check>
          <Adapter
            interfaces={interfaces}
            chosen={draft.interfaceOverride}
            onChoose={(interfaceOverride) => edit({ interfaceOverride })}
          />
        </Section>
        <UpdatesSection
          updater={updater}
          statusError={updaterError}
          draftFeed={draft.updateFeedUrl}
          onFeed={(updateFeedUrl) => edit({ updateFeedUrl })}
          dirty={dirty.feed}
          refusal={refused === 'feed' ? refusalText : null}
          checkOnLaunch={draft.checkUpdatesOnLaunch}
          onCheckOnLaunch={(checkUpdatesOnLaunch) => edit({ checkUpdatesOnLaunch })}
        />
        <GameDataSection
          status={catalogPack}
          statusError={catalogPackError}
          checkOnLaunch={draft.checkCatalogOnLaunch}
          onCheckOnLaunch={(checkCatalogOnLaunch) => edit({ checkCatalogOnLaunch })}
        />
        {children}
      </div>
    </>
  );
}

interface AdapterProps {
  interfaces: readonly CaptureInterface[];
  /**
   * Null stands for the automatic choice.
   */
  chosen: string | null;
  onChoose(id: string | null): void;
}

/**
 * An option's value is a string, so null becomes '' for the select, and `target.value || null`
 * turns it back on a change.
 */
function Adapter({ interfaces, chosen, onChoose }: AdapterProps) {
  // A stored adapter can be absent from the list. With `chosen` at 'x' and no interfaces this is
  // false, and an extra option shows the bare id, as the select would otherwise have no option for
  // its value. Null counts as listed because the automatic choice has its own option.
  const isListed = chosen === null || interfaces.some(({ id }) => id === chosen);
  return (
    <Field label={t('common.adapter')}>
      {(control) => (
        <Select {...control} value={chosen ?? ''} onChange={({ target }) => onChoose(target.value || null)}>
          <option value="">{t('common.chooseAutomatically')}</option>
          {interfaces.map((adapter) => (
            <option key={adapter.id} value={adapter.id} data-verbatim="">
              {adapterText(adapter)}
            </option>
          ))}
          {!isListed && (
            <option value={chosen} data-verbatim="">
              {chosen}
            </option>
          )}
        </Select>
      )}
    </Field>
  );
}
