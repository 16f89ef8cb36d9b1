// Prepares the formatters and messages that a match needs while the player still looks at the list of matches. Each
// takes a moment at its first use, so the first match would open slowly.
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
