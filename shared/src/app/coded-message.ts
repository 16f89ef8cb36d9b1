// A text for the player, as it is sent between processes: a code, its parameters and the English text.

export type CodedParam = string | number | CodedMessage;
export type CodedParams = Readonly<Record<string, CodedParam>>;

export interface CodedMessage {
  /** The message's key in the catalogs, such as "error.reason.locked". */
  readonly code: string;
  readonly params?: CodedParams;
  /** The English text. */
  readonly text: string;
}

/** Whether a value of any type is a coded message. */
export function isCoded(value: unknown): value is CodedMessage {
  if (!isRecord(value)) return false;
  const { code, text, params } = value;
  return typeof code === 'string' && typeof text === 'string' && (params === undefined || isRecord(params));
}

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** The English words of a message. */
export function textOf(message: string | CodedMessage): string {
  return typeof message === 'string' ? message : message.text;
}

/** Whether two messages have the same code and English text. A plain text never equals a coded message. */
export function sameCoded(a: string | CodedMessage, b: string | CodedMessage): boolean {
  if (typeof a === 'string' || typeof b === 'string') return a === b;
  return a.code === b.code && a.text === b.text;
}

const digitGroups = new Intl.NumberFormat('en-US', { maximumFractionDigits: 3 });

/** The number as English texts write it, its digits in groups of three. */
export function count(n: number): string {
  return digitGroups.format(n);
}
