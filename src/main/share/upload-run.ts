// One run of uploads: first the bundles that wait from earlier, then what is new, a few bundles at a time.

import { bundlePartPaths, type IntakeLimits, type ShareableMatch, splitContributions } from '@orvane/share';
import { coded, type UploadStatus } from '@orvane/shared';
import { type PushContext, pushUpload } from './send-upload.ts';

export interface RunContext extends PushContext {
  limits: IntakeLimits;
  bundleBytes: number;
  tell(change: Partial<UploadStatus>): void;
}

/** What a run has come to, and in how many milliseconds the next one begins by itself. */
export type RunEnd = Pick<UploadStatus, 'state'> & Partial<UploadStatus> & { nextIn?: number };

export const RETRY_DELAY_MS = 15 * 60_000;
const BUNDLES_PER_RUN = 3;
const BATCH_MATCHES = 25;
const BATCH_AGE_MS = 24 * 60 * 60_000;

/** With `inBatches`, a few new matches wait for more. */
export async function uploadAll(
  context: RunContext,
  inBatches: boolean,
  signal: AbortSignal,
): Promise<RunEnd> {
  const { share, staging, limits, bundleBytes, tell } = context;
  staging.sweep();
  for (const staged of staging.list()) await pushUpload(context, staged, signal);

  const maxBytes = Math.min(bundleBytes, limits.maxBundleBytes);
  let maxContributions = limits.maxMatches;
  const name = bundleName(share.now());
  let bundles = 0;
  let sent = 0;
  for (;;) {
    // Chosen anew for each bundle: some of the matches may have been refused, or have changed.
    const queued = await queueOf(context, signal);
    tell({ queued: queued.length, progress: { matchesSent: sent, matchesQueued: queued.length } });
    if (queued.length === 0) return { state: 'up-to-date', progress: null };
    const batchIn = inBatches && bundles === 0 ? untilBatch(context, queued) : 0;
    if (batchIn > 0) {
      const message = coded('upload.waiting-for-batch', { n: BATCH_MATCHES });
      return { state: 'waiting-for-batch', progress: null, message, nextIn: batchIn };
    }
    if (bundles === BUNDLES_PER_RUN) return { state: 'idle', nextIn: RETRY_DELAY_MS };

    const [matches = [], ...later] = splitContributions(queued, { maxBytes, maxContributions });
    const file = bundlePartPaths(name, bundles + 1 + later.length)[bundles]!;
    const staged = await staging.stage(matches, file, signal);
    if (staged !== null && 'tooLarge' in staged) {
      // How large a manifest gets is known only once it is written.
      if (matches.length === 1) refuseTooLarge(context, matches[0]!, staged.tooLarge);
      else maxContributions = Math.ceil(matches.length / 2);
      continue;
    }
    bundles++;
    if (staged !== null) sent += await pushUpload(context, staged, signal);
  }
}

/** What was never uploaded in its present form, waits in no bundle and was not refused. */
async function queueOf(
  { share, staging, refusals }: RunContext,
  signal: AbortSignal,
): Promise<ShareableMatch[]> {
  const { chooser, now, serverClock } = share;
  const { shareable } = await chooser.choose({ now: now(), serverClock, signal });
  const staged = new Set(staging.list().flatMap(({ upload }) => Object.keys(upload.digests)));
  const refused = refusals.digests();
  return shareable.filter(
    ({ matchId, digest, uploaded }) =>
      uploaded !== 'unchanged' && !staged.has(matchId) && refused.get(matchId) !== digest,
  );
}

/** How long the matches wait for more: until the oldest is a day old. */
function untilBatch({ share }: RunContext, queued: readonly ShareableMatch[]): number {
  if (queued.length >= BATCH_MATCHES) return 0;
  const stored = queued.map(({ matchId }) => Date.parse(share.store.getMatch(matchId)!.importedAt));
  // A day at most, in case the clock was put back.
  return Math.min(Math.min(...stored) + BATCH_AGE_MS - share.now().getTime(), BATCH_AGE_MS);
}

function refuseTooLarge(
  { share, refusals }: RunContext,
  { matchId, digest }: ShareableMatch,
  bound: string,
): void {
  const at = share.now().toISOString();
  refusals.add({ digests: { [matchId]: digest }, error: 'too-large', findings: [bound], at });
  share.log('warn', 'upload.too-large', { matches: 1 });
}

/** Named in UTC: the intake is not told where the player lives. */
function bundleName(now: Date): string {
  const [day, time] = now.toISOString().replace(/[-:]/g, '').split('T') as [string, string];
  return `orvane-contributions-${day}-${time.slice(0, 4)}Z.json`;
}
