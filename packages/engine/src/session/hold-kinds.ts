// The kinds of reasons for which a match is held back, as they begin a hold's text.

const HOLD_KINDS = [
  'start-not-captured',
  'build-failure',
  'decode-failure',
  'unknown-burst',
  'shape-gate',
  'unknown-enum',
] as const;

export type HoldKind = (typeof HOLD_KINDS)[number];

/** The kind that a hold's text begins with, or null. */
export function holdKind(text: string): HoldKind | null {
  return HOLD_KINDS.find((kind) => text.startsWith(`${kind}:`)) ?? null;
}
