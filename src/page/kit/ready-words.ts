// Makes what a first match needs while the player still looks at the list: the platform takes a moment for
// each kind of number and date that it words for the first time.
import { formatDuration, formatList, formatPercent, formatSigned, formatWhen } from './formatters.ts';

export function readyWords(): void {
  const now = new Date().toISOString();
  formatWhen(now);
  formatDuration(now, now);
  formatPercent(0.5, { decimals: 2, grouping: false });
  formatPercent(0.5, { decimals: 1 });
  formatSigned(1.5, { decimals: 1 });
  formatList(['a', 'b']);
}
