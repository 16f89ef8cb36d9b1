// Tells whether a value of parsed JSON is an object: neither null, nor a list, nor a single value such as a number.

export function isPlainObject(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}
