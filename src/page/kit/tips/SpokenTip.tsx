// What a tip says beyond the visible text, for those who hear the page.
import { listSeparators } from '../formatters.ts';
import { type TipContent, tipText } from './content.ts';

/** Stands right after its trigger and is read as a continuation of the text before it. */
export function SpokenTip({ tip }: { tip: TipContent }) {
  const text = tipText(tip);
  return text === '' ? null : (
    <span className="spoken">
      {listSeparators(2, 'plain')[0]}
      {text}
    </span>
  );
}
