// What others have written, as the names of players and guilds: it comes from the game's traffic, in any length.
import { shortened } from './formatters.ts';
import { tipProps } from './tips.ts';

/** The text as it was written. Of a very long one only the beginning stands there, and its tip says all. */
export function Verbatim({ children: text }: { children: string }) {
  const short = shortened(text);
  return (
    <span data-verbatim="" {...(short !== text && tipProps({ body: text }))}>
      {short}
    </span>
  );
}
