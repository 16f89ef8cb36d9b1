// A text that other players wrote, such as the name of a guild. It can have any length.
import { shortened } from './formatters.ts';
import { tipProps } from './tips.ts';

/** Shows the text unchanged. A very long text is cut, and its tip shows all of it. */
export function Verbatim({ children: text }: { children: string }) {
  const short = shortened(text);
  return (
    <span data-verbatim="" {...(short !== text && tipProps({ body: text }))}>
      {short}
    </span>
  );
}
