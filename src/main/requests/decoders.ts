// What each channel takes. A request that differs in anything never reaches a handler.
import {
  type Channel,
  type CosmoSettingsPatch,
  type FrameRetention,
  LOCALES,
  MATCHES_LIST_LIMIT,
  OPPONENT_NOTE_BOUNDS,
  PLAY_REGIONS,
  RETENTION_BOUNDS,
  type RequestOf,
  type SettingsPatch,
} from '@orvane/shared';
import { containingWeek } from '@orvane/store';
import { ADAPTER_NAME } from '../settings/stored.ts';
import { flag, gameId, oneOf, orNull, partial, type Reader, record, refuse, text, whole } from './fields.ts';
import { evidenceRetention, updateFeedUrl } from './settings-fields.ts';

const POSITIVE_32_BITS = { min: 1, max: 2 ** 31 - 1 };

function none(value: unknown): undefined {
  if (value !== undefined) refuse('takes no payload');
}

function noneOr<T>(read: Reader<T>): Reader<T | undefined> {
  return (value, name) => (value === undefined ? undefined : read(value, name));
}

const pseudonym = text(/^[0-9a-f]{64}$/, '64 lower-case hexadecimal characters');

const { textLength, tags: tagCount, tagLength } = OPPONENT_NOTE_BOUNDS;

const noteText: Reader<string> = (value, name) =>
  typeof value === 'string' && value.length <= textLength
    ? value
    : refuse(`${name} must be a string of at most ${textLength} characters`);

const noteTags: Reader<string[]> = (value, name) => {
  const isTag = (tag: unknown) => typeof tag === 'string' && tag.length <= tagLength;
  if (Array.isArray(value) && value.length <= tagCount && value.every(isTag)) return value;
  return refuse(`${name} must be at most ${tagCount} strings of at most ${tagLength} characters`);
};

const weekStart: Reader<string> = (value, name) =>
  typeof value === 'string' && containingWeek(value) === value
    ? value
    : refuse(`${name} must be a week start, a Sunday at 19:00 UTC as "2026-09-27T19:00:00.000Z", or null`);

/** The game writes 0 for no battle. */
const battleUid: Reader<string> = (value, name) =>
  value === '0' ? refuse(`${name} must not be 0`) : gameId(value, name);

const frameRetention: Reader<FrameRetention> = (value, name) => {
  const kinds = {
    'keep-all': record({ kind: oneOf(['keep-all']) }),
    'keep-days': record({ kind: oneOf(['keep-days']), days: whole(RETENTION_BOUNDS['keep-days']) }),
    'keep-count': record({ kind: oneOf(['keep-count']), count: whole(RETENTION_BOUNDS['keep-count']) }),
  };
  const kind = (value as { kind?: unknown } | null)?.kind;
  return kinds[oneOf(['keep-all', 'keep-days', 'keep-count'])(kind, `${name}.kind`)](value, name);
};

const eraseRequest: Reader<RequestOf<'cosmo.erase'>> = (value, name) => {
  const { scope, ...details } = partial({
    scope: oneOf(['all', 'boss']),
    raidGroup: whole(POSITIVE_32_BITS),
    token: text(/^[0-9a-f]{32}$/, '32 lower-case hexadecimal characters'),
  })(value, name);
  if (scope === undefined) refuse('scope is missing');
  if (scope === 'boss' && details.raidGroup === undefined) refuse('raidGroup is missing');
  if (scope === 'all' && details.raidGroup !== undefined) refuse('unexpected field "raidGroup"');
  return { scope, ...details };
};

export const REQUEST_DECODERS: { readonly [C in Channel]: Reader<RequestOf<C>> } = {
  'app.info': none,
  'app.rendererReady': none,
  'locale.get': none,
  'matches.list': noneOr(partial({ limit: whole(MATCHES_LIST_LIMIT), before: gameId })),
  'matches.get': record({ matchId: gameId }),
  'matches.battleLog': record({ matchId: gameId }),
  'matches.ratingTimeline': none,
  'matches.compareBuild': record({
    matchId: gameId,
    side: oneOf(['self', 'opponent']),
    templateId: whole(POSITIVE_32_BITS),
  }),
  'opponents.list': none,
  'opponents.get': record({ pseudonym }),
  'opponents.setNote': record({ pseudonym, text: noteText, tags: noteTags }),
  'catalog.info': none,
  'stats.get': noneOr(partial({ weekOf: orNull(weekStart) })),
  'builds.get': none,
  'share.preview': none,
  'share.export': noneOr(partial({ everything: flag })),
  'share.log': none,
  'updater.status': none,
  'updater.check': none,
  'updater.download': none,
  'updater.install': none,
  'catalogPack.status': none,
  'catalogPack.check': none,
  'upload.status': none,
  'upload.now': none,
  'capture.status': none,
  'capture.interfaces': none,
  // Any adapter of the list, also one with letters in its name that the settings do not take.
  'capture.start': noneOr(
    partial({ interfaceId: text(/^[^\p{C}]{1,256}$/u, 'printable text of 1 to 256 characters') }),
  ),
  'capture.stop': none,
  'capture.preflight': none,
  'import.pcapng': none,
  'diagnostics.get': none,
  'diagnostics.copy': none,
  'settings.get': none,
  'settings.set': partial({
    evidenceRetention,
    launchCaptureOnStart: flag,
    interfaceOverride: orNull(text(ADAPTER_NAME, '1 to 256 printable characters without spaces, or null')),
    locale: oneOf(LOCALES),
    updateFeedUrl: orNull(updateFeedUrl),
    checkUpdatesOnLaunch: flag,
    checkCatalogOnLaunch: flag,
    shareMatches: flag,
    playRegion: orNull(oneOf(PLAY_REGIONS)),
    ageConfirmed: flag,
    uiDrafts: flag,
  } satisfies Record<keyof SettingsPatch, unknown>),
  'cosmo.bosses': none,
  'cosmo.attempts': noneOr(
    partial({
      raidGroup: whole(POSITIVE_32_BITS),
      exStage: whole({ min: 0, max: 1000 }),
      outcome: oneOf(['cleared', 'turn-limit', 'wiped', 'gave-up', 'ended', 'unknown']),
      limit: whole(MATCHES_LIST_LIMIT),
      before: battleUid,
    }),
  ),
  'cosmo.attempt': record({ battleUid }),
  'cosmo.battleLog': record({ battleUid }),
  'cosmo.health': none,
  'cosmo.settings.get': none,
  'cosmo.settings.set': partial({
    sectionEnabled: flag,
    recording: flag,
    secureDelete: flag,
    retention: frameRetention,
  } satisfies Record<keyof CosmoSettingsPatch, unknown>),
  'cosmo.erase': eraseRequest,
  'cosmo.renderError': record({ code: oneOf(['render']) }),
};
