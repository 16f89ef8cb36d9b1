// Instants as the store writes and reads them: ISO 8601 texts.

/** The current time in UTC, with milliseconds and "Z". */
export function utcNow(): string {
  return new Date().toISOString();
}

/** The time of a text that names its zone, in milliseconds since 1970; null for any other text. */
export function instant(text: unknown): number | null {
  if (typeof text !== 'string' || !ZONED.test(text)) return null;
  const milliseconds = Date.parse(text);
  return Number.isNaN(milliseconds) ? null : milliseconds;
}

/** `Date.parse` alone would also accept texts such as "in 5Z". */
const ZONED = /^\d{4}-\d\d-\d\d[Tt ]\d.*(?:[Zz]|[+-]\d\d:?\d\d)$/;
