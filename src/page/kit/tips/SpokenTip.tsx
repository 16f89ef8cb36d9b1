// The text of a tip for screen readers.
import { formatList } from '../formatters.ts';
import { type TipContent, tipText } from './content.ts';

/**
 * Put it right after the trigger: it is read out as the next words. The empty item stands for the trigger, so that the
 * language's own comma parts the two. The description from `tipItem` may only be read out on request.
 */
export function SpokenTip({ tip }: { tip: TipContent }) {
  const text = tipText(tip);
  return text !== '' && <span className="spoken">{formatList(['', text], 'plain')}</span>;
}
