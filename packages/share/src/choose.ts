// Decides which stored matches can be shared, and why the others cannot. What was decided is kept until a match changes.
import { once } from 'node:events';
import { inSteps, type ShareableMatch } from '@orvane/store';
import type { BundleOptions, WrittenBundle } from './bundle.ts';
import { type Candidate, type Departure, type Skip, skipFor, skipOf } from './qualify.ts';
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

type Changed = Pick<ShareableMatch, 'matchId' | 'selfRating' | 'stamp'>;
type Look = { choice: Choice } | { changed: Changed[] };

/** So many changed matches are read before the others are looked for. */
const MATCHES_TO_JUDGE = 10_000;
const CLOCK_SKEW_LIMIT_MS = 12 * 60 * 60 * 1000;

export class ContributionChooser {
  readonly #source: ContributionSource;
  readonly #workshop: Workshop;
  /**
   * What came of each match, behind the stamp for which it holds. As texts, a hundred thousand of them cost the garbage
   * collector no time.
   */
  readonly #verdicts = new Map<string, string>();
  #judging: Promise<void> | null = null;

  /** `clientBuild` names the program in every contribution. */
  constructor(source: ContributionSource, clientBuild: string | null) {
    this.#source = source;
    this.#workshop = new Workshop(source, clientBuild);
  }

  async choose(options: ChoiceOptions): Promise<Choice> {
    const { signal } = options;
    for (;;) {
      const look = await inSteps(this.#lookThrough(options), signal);
      if ('choice' in look) return look.choice;
      await this.#judge(look.changed, signal);
    }
  }

  /** Writes the chosen matches into one bundle, as they are now. Null when none of them can be shared any more. */
  writeBundle(
    path: string,
    candidates: readonly Candidate[],
    options: BundleOptions,
  ): Promise<WrittenBundle | null> {
    return this.#workshop.writeBundle(path, candidates, options);
  }

  /** Gives the choice, or else the matches that have to be read whole before there is one. */
  *#lookThrough({ now, serverClock }: ChoiceOptions): Generator<void, Look> {
    const candidates: Candidate[] = [];
    const skipped: Skip[] = [];
    const changed: Changed[] = [];
    for (const page of this.#source.shareableMatches()) {
      for (const match of page) {
        const { matchId, selfRating, stamp } = match;
        const skip = skipOf(match, now);
        const outcome = skip ?? this.#known(matchId, stamp);
        if (outcome === null) changed.push({ matchId, selfRating, stamp });
        else if ('reason' in outcome) skipped.push(outcome);
        else addInOrder(candidates, withDepartures(outcome, match));
      }
      if (changed.length >= MATCHES_TO_JUDGE) return { changed };
      yield;
    }
    if (changed.length > 0) return { changed };
    candidates.reverse();
    yield;
    const outliers = serverClock ? serverClockOutliers(candidates) : new Set<Candidate>();
    for (const _ of outliers) skipped.push(skipFor('clock-skew'));
    if (outliers.size === 0) return { choice: { candidates, skipped } };
    return { choice: { candidates: candidates.filter((match) => !outliers.has(match)), skipped } };
  }

  #known(matchId: string, stamp: string): Candidate | Skip | null {
    const verdict = this.#verdicts.get(matchId);
    return verdict?.startsWith(`${stamp}\n`) ? JSON.parse(verdict.slice(stamp.length)) : null;
  }

  /** Reads what is new or has changed. Whoever comes meanwhile waits, and may find it done. */
  async #judge(matches: readonly Changed[], signal?: AbortSignal): Promise<void> {
    if (this.#judging !== null) {
      await Promise.race([this.#judging, ...(signal ? [once(signal, 'abort')] : [])]);
      return;
    }
    const { promise, resolve } = Promise.withResolvers<void>();
    this.#judging = promise;
    try {
      const keep = ({ matchId, stamp }: Changed, outcome: Candidate | Skip) =>
        this.#verdicts.set(matchId, `${stamp}\n${JSON.stringify(outcome)}`);
      await this.#workshop.judge(matches, keep, signal);
    } finally {
      this.#judging = null;
      resolve();
    }
  }
}

/** From the newest back. The matches come in that order already, but for those of the same minute. */
function addInOrder(candidates: Candidate[], candidate: Candidate): void {
  let place = candidates.length;
  while (place > 0 && compareContributions(candidates[place - 1]!, candidate) < 0) place--;
  if (place === candidates.length) candidates.push(candidate);
  else candidates.splice(place, 0, candidate);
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
