// Brings one staged upload to the intake service, and sees to what becomes of it.
import { join } from 'node:path';
import { BUNDLE_VERSION, CONTRIBUTION_SCHEMA_VERSION, installationOf } from '@orvane/share';
import type { CodedMessage } from '@orvane/shared';
import type { ShareRecordInput, Store } from '@orvane/store';
import { knownTrouble } from '../words/record-trouble.ts';
import type { ShareContext } from './context.ts';
import { keyFailure } from './failures.ts';
import { type IntakeAction, responseAction, saidOf, UNKNOWN_BUNDLE } from './intake-answers.ts';
import type { IntakeClient } from './intake-client.ts';
import type { Refusals } from './refusals.ts';
import type { StagedEntry, StagedManifest, StagingArea } from './staging.ts';
import { UploadStop } from './upload-stop.ts';
import { scrubbedError, stopMessage, waitMessage } from './upload-texts.ts';

export interface PushContext {
  share: ShareContext<Store>;
  staging: StagingArea;
  refusals: Refusals;
  intake: IntakeClient;
  origin: string;
}

const STAGED_EXPIRY_MS = 7 * 24 * 60 * 60 * 1000;
const POSTS_PER_PUSH = 2;

/**
 * Sends one staged upload, and returns how many matches were uploaded. With 0 the bundle is gone, and its matches can
 * come again in another one, except those that were refused. Fails with an `UploadStop` when no other upload should be
 * tried now, and otherwise only when the run was ended.
 */
export async function pushUpload(
  context: PushContext,
  staged: StagedEntry,
  signal: AbortSignal,
): Promise<number> {
  const { staging, intake, share } = context;
  const { upload, sha256, dir } = staged;
  if (staged.progress.recorded || staged.progress.refused) {
    await staging.retire(dir);
    return 0;
  }
  const isExpired = share.now().getTime() - Date.parse(upload.preparedAt) > STAGED_EXPIRY_MS;
  if (isExpired && !staged.progress.bundleAttempted) return putAway(context, staged, 'upload.expired');
  const manifest = staging.manifest(staged);
  if (manifest === null) {
    return discard(context, staged, 'its evidence manifest is not the one staged');
  }
  for (let posts = 1; posts <= POSTS_PER_PUSH; posts++) {
    const answer = await intake.postManifest(manifest.bytes, sha256, signal);
    let action = responseAction('manifest', answer, share.now());
    // The intake never got the bundle, so the expired upload can go: it still waits for it, or it has given up a bundle
    // that was announced so long ago.
    if (isExpired && (action.kind === 'bundle' || saidOf(answer) === UNKNOWN_BUNDLE)) {
      const said = action.kind === 'bundle' ? 'awaiting-bundle' : 'unknown-bundle';
      return putAway(context, staged, 'upload.expired', { intake: said });
    }
    if (action.kind === 'bundle') {
      const bundle = staging.bundle(staged);
      if (bundle === null) return discard(context, staged, 'its bundle file is not the bytes staged');
      if (!staged.progress.bundleAttempted && !staging.writeProgress(staged, { bundleAttempted: true })) {
        throw new UploadStop('error', stopMessage('progress-not-saved'));
      }
      action = responseAction('bundle', await intake.putBundle(bundle, sha256, signal), share.now());
    }
    if (action.kind !== 'repost') return act(context, staged, manifest, action);
  }
  return act(context, staged, manifest, { kind: 'retry', message: stopMessage('manifest-lost') });
}

async function act(
  context: PushContext,
  staged: StagedEntry,
  manifest: StagedManifest,
  action: Exclude<IntakeAction, { kind: 'repost' }>,
): Promise<number> {
  const { staging, share } = context;
  const { file } = staged.upload;
  switch (action.kind) {
    case 'record':
      record(context, staged, manifest);
      if (action.asked > 0) share.log('warn', 'upload.captures-not-sent', { file, asked: action.asked });
      await staging.retire(staged.dir);
      return manifest.matchIds.length;
    case 'refuse':
      return refuse(context, staged, manifest, action);
    case 'requeue':
      return discard(context, staged, `the intake refused the bundle's bytes (${action.error})`);
    case 'wait':
      throw new UploadStop('paused', waitMessage(action.ms), action.ms);
    case 'pause':
      staging.writeProgress(staged, { lastError: action.message.text });
      throw new UploadStop('paused', action.message);
    case 'retry':
      share.log('warn', 'upload.stopped', { file, reason: action.message.text });
      throw failedAttempt(context, staged, action.message);
    case 'bundle':
      // Never comes here: only an answer to the manifest means this, and `pushUpload` has then sent the bundle.
      throw new UploadStop('error', stopMessage('protocol'));
  }
}

function failedAttempt({ staging }: PushContext, staged: StagedEntry, message: CodedMessage): UploadStop {
  staging.writeProgress(staged, { attempts: staged.progress.attempts + 1, lastError: message.text });
  return new UploadStop('error', message);
}

// ---- The intake has the bundle. ----

function record(context: PushContext, staged: StagedEntry, { matchIds }: StagedManifest): void {
  const { share, staging } = context;
  const { upload, sha256 } = staged;
  const { file } = upload;
  try {
    share.store.recordUpload({
      bundleSha256: sha256,
      uploadedAt: share.now().toISOString(),
      digests: new Map(Object.entries(upload.digests)),
      share: shareRow(context, staged, matchIds),
    });
  } catch (error) {
    const words = scrubbedError(error);
    share.log('warn', 'upload.record-failed', { file, error: words });
    const detail = keyFailure(error) ?? knownTrouble(error) ?? words;
    throw failedAttempt(context, staged, stopMessage('not-recorded', { detail }));
  }
  staging.writeProgress(staged, { recorded: true, lastError: null });
  share.log('info', 'upload.recorded', { file, matches: matchIds.length });
}

function shareRow(
  { share, origin }: PushContext,
  { dir, upload }: StagedEntry,
  matchIds: string[],
): ShareRecordInput {
  // The bundle's file may be gone by now, though the intake has got it.
  const installation = installationOf(join(dir, upload.file));
  return {
    destination: origin,
    bundleVersion: BUNDLE_VERSION,
    schemaVersion: CONTRIBUTION_SCHEMA_VERSION,
    matchIds,
    bytes: upload.bytes,
    publicKey: installation?.publicKey ?? share.keypair().publicKey,
    appVersion: installation?.appVersion ?? share.appVersion,
  };
}

// ---- The bundle goes without an upload. ----

/** The bundle was sent, and the intake has not said that it keeps it. */
export function mayHaveLeft({ progress }: StagedEntry): boolean {
  return progress.bundleAttempted && !progress.recorded && !progress.refused;
}

/** Notes for the player that a bundle may have left; false when the store did not take the note. */
export function noteUnconfirmed(context: PushContext, staged: StagedEntry): boolean {
  const { share } = context;
  const { upload, sha256 } = staged;
  const { file } = upload;
  const matchIds = Object.keys(upload.digests);
  try {
    const at = share.now().toISOString();
    const row = shareRow(context, staged, matchIds);
    share.store.recordUnconfirmedUpload({ bundleSha256: sha256, at, share: row });
    share.log('warn', 'upload.unconfirmed', { file, matches: matchIds.length });
    return true;
  } catch (error) {
    share.log('warn', 'upload.unconfirmed-not-kept', { file, error: scrubbedError(error) });
    return false;
  }
}

/** To be called before a bundle is put away: the player can then see that it left this computer. */
function listWhatMayHaveLeft(context: PushContext, staged: StagedEntry): void {
  if (mayHaveLeft(staged) && !noteUnconfirmed(context, staged)) {
    throw new UploadStop('error', stopMessage('unconfirmed-not-listed'));
  }
}

async function discard(context: PushContext, staged: StagedEntry, reason: string): Promise<number> {
  listWhatMayHaveLeft(context, staged);
  return putAway(context, staged, 'upload.discarded', { reason });
}

async function putAway(
  { share, staging }: PushContext,
  { upload, dir }: StagedEntry,
  event: 'upload.expired' | 'upload.discarded',
  why: Record<string, string> = {},
): Promise<number> {
  const matches = Object.keys(upload.digests).length;
  share.log(event === 'upload.expired' ? 'info' : 'warn', event, { file: upload.file, matches, ...why });
  await staging.retire(dir);
  return 0;
}

/** Only the matches that the findings name stay out of later bundles, or all when they name none. */
async function refuse(
  context: PushContext,
  staged: StagedEntry,
  { matchIds }: StagedManifest,
  { error, findings }: Extract<IntakeAction, { kind: 'refuse' }>,
): Promise<number> {
  const { share, staging, refusals } = context;
  const { digests, file } = staged.upload;
  listWhatMayHaveLeft(context, staged);
  const named = namedMatches(findings, matchIds);
  const refused = named.length > 0 ? named : matchIds;
  refusals.add({
    digests: Object.fromEntries(refused.map((matchId) => [matchId, digests[matchId]!])),
    error,
    findings,
    at: share.now().toISOString(),
  });
  staging.writeProgress(staged, { refused: true, lastError: error });
  share.log('warn', 'upload.refused', { file, error, matches: matchIds.length, refused: refused.length });
  await staging.retire(staged.dir);
  return 0;
}

/** Findings name a match by its place, which is the same in the manifest and in the bundle. */
function namedMatches(findings: readonly string[], matchIds: readonly string[]): string[] {
  const places = findings.flatMap(
    (finding) => /^\$\.(?:matches|contributions)\[(\d{1,6})\]/.exec(finding)?.[1] ?? [],
  );
  return [...new Set(places)].flatMap((place) => matchIds[Number(place)] ?? []);
}
