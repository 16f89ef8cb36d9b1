// Brings one staged upload to the intake service, and sees to what becomes of it.
import { join } from 'node:path';
import { BUNDLE_VERSION, CONTRIBUTION_SCHEMA_VERSION, installationOf } from '@orvane/share';
import type { ShareRecordInput, Store } from '@orvane/store';
import { knownTrouble } from '../words/record-trouble.ts';
import type { ShareContext } from './context.ts';
import { keyFailure } from './failures.ts';
import { type IntakeAction, responseAction, saidOf, UNKNOWN_BUNDLE } from './intake-answers.ts';
import { type IntakeClient, MAX_FINDINGS_KEPT } from './intake-client.ts';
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

type PushOutcome =
  | { kind: 'sent'; matches: number }
  /** It is gone without an upload. Its matches may come again in another bundle, but for the refused ones. */
  | { kind: 'dropped'; refused: number }
  /** The intake got other bytes than were sent. */
  | { kind: 'garbled'; stop: UploadStop };

const STAGED_EXPIRY_MS = 7 * 24 * 60 * 60 * 1000;
const POSTS_PER_PUSH = 2;

/** Fails with an `UploadStop` when no other upload should be tried now, and otherwise only when the run was ended. */
export async function pushUpload(
  context: PushContext,
  staged: StagedEntry,
  signal: AbortSignal,
): Promise<PushOutcome> {
  const { staging, intake, share } = context;
  const { progress, upload, sha256, dir } = staged;
  if (progress.recorded || progress.refused) {
    await staging.retire(dir);
    return progress.recorded ? { kind: 'sent', matches: 0 } : { kind: 'dropped', refused: 0 };
  }
  const isExpired = share.now().getTime() - Date.parse(upload.preparedAt) > STAGED_EXPIRY_MS;
  if (isExpired && !progress.bundleAttempted) return expire(context, staged);
  const manifest = staging.manifest(staged);
  if (manifest === null) {
    listWhatMayHaveLeft(context, staged);
    return discard(context, staged, 'its evidence manifest is not the one staged');
  }
  for (let posts = 1; ; posts++) {
    const answer = await intake.postManifest(manifest.bytes, sha256, signal);
    let action = responseAction('manifest', answer, share.now());
    if (isExpired && (action.kind === 'bundle' || saidOf(answer) === UNKNOWN_BUNDLE)) {
      return expire(context, staged, action.kind === 'bundle' ? 'awaiting-bundle' : 'unknown-bundle');
    }
    if (action.kind === 'bundle') {
      const bundle = await staging.bundle(staged);
      if (bundle === null) return discard(context, staged, 'its bundle file is not the bytes staged');
      if (
        !staged.progress.bundleAttempted &&
        !(await staging.writeProgress(staged, { bundleAttempted: true }))
      ) {
        throw new UploadStop('error', stopMessage('progress-not-saved'));
      }
      action = responseAction('bundle', await intake.putBundle(bundle, sha256, signal), share.now());
    }
    if (action.kind !== 'repost') return act(context, staged, manifest, action);
    if (posts === POSTS_PER_PUSH) {
      return act(context, staged, manifest, { kind: 'retry', message: stopMessage('manifest-lost') });
    }
  }
}

async function act(
  context: PushContext,
  staged: StagedEntry,
  manifest: StagedManifest,
  action: Exclude<IntakeAction, { kind: 'repost' }>,
): Promise<PushOutcome> {
  const { staging, share } = context;
  const { upload, progress } = staged;
  const { file } = upload;
  switch (action.kind) {
    case 'record':
      await record(context, staged, manifest);
      if (action.asked > 0) share.log('warn', 'upload.captures-not-sent', { file, asked: action.asked });
      await staging.retire(staged.dir);
      return { kind: 'sent', matches: Object.keys(upload.digests).length };
    case 'refuse':
      listWhatMayHaveLeft(context, staged);
      return refuse(context, staged, manifest, action);
    case 'requeue':
      listWhatMayHaveLeft(context, staged);
      await discard(context, staged, `the intake refused the bundle's bytes (${action.error})`);
      return { kind: 'garbled', stop: new UploadStop('error', action.message) };
    case 'wait':
      throw new UploadStop('paused', waitMessage(action.ms), action.ms);
    case 'pause':
      await staging.writeProgress(staged, { lastError: action.message.text });
      throw new UploadStop('paused', action.message);
    case 'retry': {
      const { text } = action.message;
      await staging.writeProgress(staged, { attempts: progress.attempts + 1, lastError: text });
      share.log('warn', 'upload.stopped', { file, reason: text });
      throw new UploadStop('error', action.message);
    }
    case 'bundle':
      throw new UploadStop('error', stopMessage('protocol'));
  }
}

// ---- What becomes of it. ----

async function record(
  { share, staging, origin }: PushContext,
  staged: StagedEntry,
  manifest: StagedManifest,
): Promise<void> {
  const { upload, sha256, progress } = staged;
  const uploadedAt = share.now().toISOString();
  try {
    share.store.recordUpload({
      bundleSha256: sha256,
      uploadedAt,
      digests: new Map(Object.entries(upload.digests)),
      share: shareRow({ share, origin }, staged, manifest.matchIds),
    });
  } catch (error) {
    const detail = scrubbedError(error);
    share.log('warn', 'upload.record-failed', { file: upload.file, error: detail });
    const message = stopMessage('not-recorded', {
      detail: keyFailure(error) ?? knownTrouble(error) ?? detail,
    });
    await staging.writeProgress(staged, { attempts: progress.attempts + 1, lastError: message.text });
    throw new UploadStop('error', message);
  }
  await staging.writeProgress(staged, { recorded: true, lastError: null });
  share.log('info', 'upload.recorded', { file: upload.file, matches: manifest.matchIds.length });
}

type RowContext = Pick<PushContext, 'share' | 'origin'>;

function shareRow({ share, origin }: RowContext, staged: StagedEntry, matchIds: string[]): ShareRecordInput {
  const installation = installationOf(join(staged.dir, staged.upload.file));
  return {
    destination: origin,
    bundleVersion: BUNDLE_VERSION,
    schemaVersion: CONTRIBUTION_SCHEMA_VERSION,
    matchIds,
    bytes: staged.upload.bytes,
    bundleSha256: staged.sha256,
    publicKey: installation?.publicKey ?? share.keypair().publicKey,
    appVersion: installation?.appVersion ?? share.appVersion,
  };
}

/** The bundle was sent, and the intake has not said that it keeps it. */
export function mayHaveLeft({ progress }: StagedEntry): boolean {
  return progress.bundleAttempted && !progress.recorded && !progress.refused;
}

/** Tells the player that a bundle may have left; false when the log did not take it. */
export function noteUnconfirmed(context: RowContext, staged: StagedEntry): boolean {
  const { share } = context;
  const { upload, sha256 } = staged;
  const { file } = upload;
  const matchIds = Object.keys(upload.digests);
  try {
    share.store.recordUnconfirmedUpload({
      bundleSha256: sha256,
      at: share.now().toISOString(),
      share: shareRow(context, staged, matchIds),
    });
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

async function expire(
  { share, staging }: PushContext,
  { upload, dir }: StagedEntry,
  intake?: string,
): Promise<PushOutcome> {
  const matches = Object.keys(upload.digests).length;
  share.log('info', 'upload.expired', { file: upload.file, matches, ...(intake && { intake }) });
  await staging.retire(dir);
  return { kind: 'dropped', refused: 0 };
}

async function discard(
  { share, staging }: PushContext,
  { upload, dir }: StagedEntry,
  reason: string,
): Promise<PushOutcome> {
  const matches = Object.keys(upload.digests).length;
  share.log('warn', 'upload.discarded', { file: upload.file, matches, reason });
  await staging.retire(dir);
  return { kind: 'dropped', refused: 0 };
}

/** Only the matches that the findings name stay out of later bundles, or all when they name none. */
async function refuse(
  { share, staging, refusals }: PushContext,
  staged: StagedEntry,
  { matchIds }: StagedManifest,
  { error, findings }: Extract<IntakeAction, { kind: 'refuse' }>,
): Promise<PushOutcome> {
  const { digests, file } = staged.upload;
  const all = Object.keys(digests);
  const named = namedMatches(findings, matchIds).filter((matchId) => Object.hasOwn(digests, matchId));
  const refused = named.length > 0 ? named : all;
  refusals.add({
    digests: Object.fromEntries(refused.map((matchId) => [matchId, digests[matchId]!])),
    error,
    findings: findings.slice(0, MAX_FINDINGS_KEPT),
    at: share.now().toISOString(),
  });
  await staging.writeProgress(staged, { refused: true, lastError: error });
  share.log('warn', 'upload.refused', { file, error, matches: all.length, refused: refused.length });
  await staging.retire(staged.dir);
  return { kind: 'dropped', refused: refused.length };
}

/** Findings name a match by its place, which is the same in the manifest and in the bundle. */
function namedMatches(findings: readonly string[], matchIds: readonly string[]): string[] {
  const places = findings.flatMap(
    (finding) => /^\$\.(?:matches|contributions)\[(\d{1,6})\]/.exec(finding)?.[1] ?? [],
  );
  return [...new Set(places)].flatMap((place) => matchIds[Number(place)] ?? []);
}
