// Why a match is held back: the text of each hold begins with its kind.

export const HOLD_KINDS = [
  'start-not-captured',
  'build-failure',
  'decode-failure',
  /** Many packets in a short time whose ids the protocol files lack. */
  'unknown-burst',
  /** The packets decode, but what they say does not have the form of a match. */
  'shape-gate',
  'unknown-enum',
] as const;

export type HoldKind = (typeof HOLD_KINDS)[number];

/** The kinds that hint at a changed game. 'start-not-captured' does not: there, the capture lost the battle's start. */
export type DriftKind = Exclude<HoldKind, 'start-not-captured'>;

/** The kind that a hold's text begins with, or null. */
export function holdKind(text: string): HoldKind | null {
  return HOLD_KINDS.find((kind) => text.startsWith(`${kind}:`)) ?? null;
}
