// Keeps a name in a right-to-left script, such as Arabic, from reversing the order of the words and numbers beside it.

const RIGHT_TO_LEFT = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc]/;
const ISOLATE = '\u2068';
const END = '\u2069';

export function isolated(value: string): string {
  return RIGHT_TO_LEFT.test(value) ? ISOLATE + value + END : value;
}
