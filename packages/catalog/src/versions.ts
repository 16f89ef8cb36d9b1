// Compares version texts of three numbers; a suffix for a pre-release or a build does not count.

const VERSION = /^(?:0|[1-9][0-9]{0,8})(?:\.(?:0|[1-9][0-9]{0,8})){2}$/;

export function isVersionText(value: unknown): value is string {
  return typeof value === 'string' && VERSION.test(value);
}

/** -1 when `a` is the older version, 1 when it is the newer; null when one of them is no version. */
export function compareAppVersions(a: string, b: string): -1 | 0 | 1 | null {
  const [left, right] = [numbersOf(a), numbersOf(b)];
  if (!left || !right) return null;
  const decisive = left.findIndex((part, index) => part !== right[index]);
  if (decisive < 0) return 0;
  return left[decisive]! < right[decisive]! ? -1 : 1;
}

function numbersOf(version: string): number[] | null {
  const [text = ''] = version.split(/[-+]/, 1);
  return isVersionText(text) ? text.split('.').map(Number) : null;
}
