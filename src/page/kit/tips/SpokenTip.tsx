// What a tip says beyond the visible text, for those who hear the page.
import { formatList } from '../formatters.ts';
import { type TipContent, tipText } from './content.ts';

/**
 * Stands right after its trigger and is read on from there, as the next item of a list. The description that `tipItem`
 * gives may wait until it is asked for.
 */
export function SpokenTip({ tip }: { tip: TipContent }) {
  const text = tipText(tip);
  return text !== '' && <span className="spoken">{formatList(['', text], 'plain')}</span>;
}
