// Why a match is held back: the text of each hold begins with its kind.

export const HOLD_KINDS = [
  'start-not-captured',
  'build-failure',
  'decode-failure',
  'unknown-burst',
  'shape-gate',
  'unknown-enum',
] as const;

export type HoldKind = (typeof HOLD_KINDS)[number];

/** Those that tell that the game may have changed: a start that the capture lost says nothing of it. */
export type DriftKind = Exclude<HoldKind, 'start-not-captured'>;

/** The kind that a hold's text begins with, or null. */
export function holdKind(text: string): HoldKind | null {
  return HOLD_KINDS.find((kind) => text.startsWith(`${kind}:`)) ?? null;
}
