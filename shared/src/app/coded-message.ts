// A text for the player as a code, its parameters and its English words: what crosses from process to process.

export type CodedParam = string | number | CodedMessage;
export type CodedParams = Readonly<Record<string, CodedParam>>;

export interface CodedMessage {
  /** A namespace of the message catalogs, a dot and a key of that namespace. */
  readonly code: string;
  readonly params?: CodedParams;
  /** The English text. */
  readonly text: string;
}

/** Whether a value that came from elsewhere has the form of a coded message. */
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

/** Whether two messages say the same in English; a plain text and a coded message never do. */
export function sameCoded(a: string | CodedMessage, b: string | CodedMessage): boolean {
  if (typeof a === 'string' || typeof b === 'string') return a === b;
  return a.code === b.code && a.text === b.text;
}

const digitGroups = new Intl.NumberFormat('en-US', { maximumFractionDigits: 3 });

/** The number as English texts write it, its digits in groups of three. */
export function count(n: number): string {
  return digitGroups.format(n);
}
