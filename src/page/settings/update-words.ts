// What the updater and the game data are doing, in one paragraph each.
import type { CatalogPackStatus, UpdaterStatus } from '@orvane/shared';
import { formatPercentValue, formatWhen, joinSentences } from '../kit/formatters.ts';
import { updaterWord } from '../kit/labels.ts';
import { formatCoded, t } from '../kit/messages.tsx';

function checkedSentence(at: string | null): string | null {
  return at === null ? null : t('settings.checked', { when: formatWhen(at) });
}

export function updaterSentence(status: UpdaterStatus): string {
  const { state, reason, currentVersion, available, progress, error } = status;
  const version = available?.version ?? '?';
  const checked = checkedSentence(status.lastCheckedAt);
  switch (state) {
    case 'disabled':
      return reason === null ? updaterWord(state) : formatCoded(reason);
    case 'no-feed':
      return t('settings.updater.noFeed');
    case 'idle':
      return t('settings.updater.idle', { version: currentVersion });
    case 'checking':
      return t('settings.updater.checking');
    case 'up-to-date':
      return joinSentences([t('settings.updater.upToDate', { version: currentVersion }), checked]);
    case 'available':
      return joinSentences([
        t('settings.updater.available', { newVersion: version, version: currentVersion }),
        checked,
      ]);
    case 'downloading':
      // At the start of a download its size is unknown, and `total` is 0.
      return progress === null || progress.total === 0
        ? t('settings.updater.downloading', { version })
        : t('settings.updater.downloadingAt', {
            version,
            percent: formatPercentValue(Math.round(progress.percent)),
          });
    case 'downloaded':
      return t('settings.updater.downloaded', { version });
    case 'error':
      return joinSentences([
        error === null ? t('settings.updater.failed') : formatCoded(error),
        checked,
        t('settings.updater.keepsWorking'),
      ]);
    // For states that are added later.
    default:
      return updaterWord(state);
  }
}

/**
 * The parameters for the texts. `inUse` tells them whether a pack is in use and whether its build is known. Each text words
 * that itself, so that a language can fit it into the sentence.
 */
function inUseParams({ source, sequence, build }: CatalogPackStatus['inUse']) {
  const inUse = `${source === 'pack' ? 'pack' : 'carried'}${build === null ? '' : 'Build'}`;
  return { inUse, sequence: String(sequence), build: build ?? '' };
}

export function catalogPackSentence(status: CatalogPackStatus): string {
  const { state, installed } = status;
  const using = inUseParams(status.inUse);
  const message = status.message === null ? null : formatCoded(status.message);
  const checked = checkedSentence(status.lastCheckedAt);
  switch (state) {
    case 'unavailable':
      return message ?? t('settings.pack.unavailable');
    case 'idle':
      return t('settings.pack.idle', using);
    case 'checking':
      return t('settings.pack.checking', using);
    case 'up-to-date':
      // A message in this state says that no pack is published yet.
      return message === null
        ? joinSentences([t('settings.pack.newest', using), checked])
        : joinSentences([t('settings.pack.using', using), message, checked]);
    case 'installed':
      return joinSentences([
        installed === null
          ? t('settings.pack.using', using)
          : t('settings.pack.installed', {
              ...using,
              installed: installed.build === null ? 'none' : 'build',
              installedSequence: String(installed.sequence),
              installedBuild: installed.build ?? '',
            }),
        checked,
      ]);
    case 'waiting':
      return joinSentences([
        message ?? t('settings.pack.waiting'),
        t('settings.pack.keepsUsing', using),
        checked,
      ]);
    case 'error':
      return joinSentences([
        message ?? t('settings.pack.failed'),
        t('settings.pack.keepsUsing', using),
        checked,
      ]);
  }
}
