// Makes what a first match needs while the player still looks at the list: the platform takes a moment for
// each kind of number and date that it words for the first time, and so does each message.
import { formatDuration, formatList, formatPercent, formatSigned, formatWhen } from './formatters.ts';
import { readyMessages } from './messages.tsx';

/** The messages of a match and its fight. */
const NAMESPACES = ['match', 'unit', 'format', 'enum', 'coverage', 'battle', 'board', 'opening'];

export function readyWords(): void {
  requestIdleCallback(readyFormats);
  for (const namespace of NAMESPACES) requestIdleCallback(() => readyMessages(namespace));
}

function readyFormats(): void {
  const now = new Date().toISOString();
  formatWhen(now);
  formatDuration(now, now);
  formatPercent(0.5, { decimals: 2, grouping: false });
  formatPercent(0.5, { decimals: 1 });
  formatSigned(1.5, { decimals: 1 });
  formatList(['a', 'b']);
}
