// Decides which stored matches can be shared, and why the others cannot. What was decided is kept until a match changes.
import { once } from 'node:events';
import { inSteps, type ShareableMatch } from '@orvane/store';
import type { BundleOptions, WrittenBundle } from './bundle.ts';
import { type Candidate, type Departure, reasonAgainst, type Skip } from './qualify.ts';
import { type MatchSource, Workshop } from './workshop.ts';

/** The stored matches, as a store gives them. */
export interface ContributionSource extends MatchSource {
  /** All of them from the newest back, some at a time. */
  shareableMatches(): Generator<ShareableMatch[], void>;
}

export interface Choice {
  /** In the order in which they stand in a bundle. */
  candidates: Candidate[];
  skipped: Skip[];
}

export interface ChoiceOptions {
  now: Date;
  /** Passes over matches whose time is far from the game server's. */
  serverClock: boolean;
  signal?: AbortSignal | undefined;
}

/** What is kept of a match: it holds as long as the match has this stamp. */
interface Verdict {
  stamp: string;
  outcome: Candidate | Skip;
}

const CLOCK_SKEW_LIMIT_MS = 12 * 60 * 60 * 1000;

export class ContributionChooser {
  readonly #source: ContributionSource;
  readonly #workshop: Workshop;
  readonly #verdicts = new Map<string, Verdict>();
  #judging: Promise<void> | null = null;

  /** `clientBuild` names the program in every contribution. */
  constructor(source: ContributionSource, clientBuild: string | null) {
    this.#source = source;
    this.#workshop = new Workshop(source, clientBuild);
  }

  async choose({ now, serverClock, signal }: ChoiceOptions): Promise<Choice> {
    const skipped: Skip[] = [];
    const matches = await inSteps(this.#lookThrough(now, skipped), signal);
    await this.#judge(matches, signal);
    return inSteps(this.#answer(matches, skipped, serverClock), signal);
  }

  /** Writes the chosen matches into one bundle, as they are now. Null when none of them can be shared any more. */
  writeBundle(
    path: string,
    candidates: readonly Candidate[],
    options: BundleOptions,
  ): Promise<WrittenBundle | null> {
    return this.#workshop.writeBundle(path, candidates, options);
  }

  /** The matches that have to be read whole. */
  *#lookThrough(now: Date, skipped: Skip[]): Generator<void, ShareableMatch[]> {
    const matches: ShareableMatch[] = [];
    for (const page of this.#source.shareableMatches()) {
      for (const match of page) {
        const reason = reasonAgainst(match, now);
        if (reason === null) matches.push(match);
        else skipped.push({ matchId: match.matchId, reason });
      }
      yield;
    }
    return matches;
  }

  /** Reads what is new or has changed. Whoever comes meanwhile waits, and finds it done. */
  async #judge(matches: readonly ShareableMatch[], signal?: AbortSignal): Promise<void> {
    while (this.#judging !== null) {
      await Promise.race([this.#judging, ...(signal ? [once(signal, 'abort')] : [])]);
      signal?.throwIfAborted();
    }
    const stale = matches.filter(({ matchId, stamp }) => this.#verdicts.get(matchId)?.stamp !== stamp);
    if (stale.length === 0) return;
    const { promise, resolve } = Promise.withResolvers<void>();
    this.#judging = promise;
    try {
      const keep = ({ matchId, stamp }: ShareableMatch, outcome: Candidate | Skip) =>
        this.#verdicts.set(matchId, { stamp, outcome });
      await this.#workshop.judge(stale, keep, signal);
    } finally {
      this.#judging = null;
      resolve();
    }
  }

  *#answer(
    matches: readonly ShareableMatch[],
    skipped: Skip[],
    serverClock: boolean,
  ): Generator<void, Choice> {
    const candidates: Candidate[] = [];
    for (const match of matches) {
      const { matchId } = match;
      const { outcome = { matchId, reason: 'not-found' } as const } = this.#verdicts.get(matchId) ?? {};
      if ('reason' in outcome) skipped.push(outcome);
      else candidates.push(withDepartures(outcome, match));
      if (candidates.length % 1000 === 0) yield;
    }
    const outliers = serverClock ? serverClockOutliers(candidates) : new Set<Candidate>();
    for (const { matchId } of outliers) skipped.push({ matchId, reason: 'clock-skew' });
    yield;
    const chosen = outliers.size === 0 ? candidates : candidates.filter((match) => !outliers.has(match));
    // They came newest first: turned round, they are all but sorted.
    return { candidates: chosen.reverse().sort(compareContributions), skipped };
  }
}

function withDepartures(candidate: Candidate, match: ShareableMatch): Candidate {
  const departure = (last: string | null): Departure => {
    if (last === null) return 'never';
    return last === candidate.digest ? 'unchanged' : 'changed';
  };
  candidate.exported = departure(match.exportedDigest);
  candidate.uploaded = departure(match.uploadedDigest);
  return candidate;
}

/** Those whose clock was far off, as long as most others agree. */
export function serverClockOutliers<Match extends { clockOffset: number }>(
  matches: readonly Match[],
): Set<Match> {
  const offsets = Float64Array.from(matches, ({ clockOffset }) => clockOffset).sort();
  const usual = offsets[Math.floor((offsets.length - 1) / 2)] ?? 0;
  const outliers = matches.filter(({ clockOffset }) => Math.abs(clockOffset - usual) > CLOCK_SKEW_LIMIT_MS);
  return new Set(outliers.length * 2 < matches.length ? outliers : []);
}

type Placed = Pick<Candidate, 'playedAt' | 'matchId'>;

/** By the minute, then by the number of the match. */
export function compareContributions(a: Placed, b: Placed): number {
  if (a.playedAt !== b.playedAt) return a.playedAt < b.playedAt ? -1 : 1;
  return compareIds(a.matchId, b.matchId);
}

/** Decimal texts by their value. */
export function compareIds(a: string, b: string): number {
  if (a.length !== b.length) return a.length - b.length;
  return a < b ? -1 : a > b ? 1 : 0;
}
