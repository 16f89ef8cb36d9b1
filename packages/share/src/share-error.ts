// The failures of sharing: each lists what is behind it, and those that a player can meet have a code.

type ShareErrorCode =
  'key-not-ed25519' | 'key-unreadable' | 'key-being-created' | 'nothing-qualifies' | 'nothing-new';

/** Why a match is left out. */
export type SkipReason =
  | 'unfinished'
  | 'held'
  | 'conflict'
  | 'not-ranked'
  | 'no-play-time'
  | 'clock-skew'
  /** Older than a chosen date. Nothing can choose one yet. */
  | 'before-since'
  | 'unplaced'
  | 'not-found'
  | 'invalid';

export interface LeftOut {
  reason: SkipReason | 'unchanged';
  count: number;
}

interface ShareErrorFacts {
  /** Null for what only a fault in the program or its data can cause. */
  code?: ShareErrorCode | null;
  /** The values that the message names. */
  params?: Readonly<Record<string, string>>;
  skips?: readonly LeftOut[];
}

const DETAILS_TOLD = 5;

export class ShareError extends Error {
  override name = 'ShareError';
  /** All of them, also those that the message does not list. */
  readonly details: readonly string[];
  readonly code: ShareErrorCode | null;
  readonly params: Readonly<Record<string, string>>;
  readonly skips: readonly LeftOut[];

  constructor(
    headline: string,
    details: readonly string[] = [],
    { code = null, params = {}, skips = [], ...options }: ShareErrorFacts & ErrorOptions = {},
  ) {
    super(messageOf(headline, details), options);
    this.details = details;
    this.code = code;
    this.params = params;
    this.skips = skips;
  }
}

function messageOf(headline: string, details: readonly string[]): string {
  if (details.length === 0) return headline;
  const untold = details.length - DETAILS_TOLD;
  const rest = untold > 0 ? ` (+${grouped(untold)} more)` : '';
  return `${headline}: ${details.slice(0, DETAILS_TOLD).join('; ')}${rest}`;
}

/** The number as English texts write it, its digits in groups of three. */
export function grouped(count: number): string {
  return count.toLocaleString('en-US');
}
