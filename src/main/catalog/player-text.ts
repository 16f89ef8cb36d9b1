// What players call themselves and their guilds: it comes from the network, and may hold anything.
import type { SideView } from '@orvane/shared';

/** U+2028 and U+2029 begin lines, and those after them change the direction of the text that follows. */
const CONTROL = /[\p{Cc}\u2028-\u202e\u2066-\u2069]/gu;
const PICTURES = 0x2400;
const DELETE = 0x7f;
const DELETE_PICTURE = '\u2421';

type PlayerTexts = Pick<SideView, 'displayName' | 'guild' | 'region'>;

export function playerTexts({ displayName, guild, region }: PlayerTexts): PlayerTexts {
  return {
    displayName: displayName && readable(displayName),
    guild: guild && readable(guild),
    region: region && readable(region),
  };
}

/** Control characters as signs that can be seen: they would clear a terminal, begin lines or turn words round. */
export function readable(text: string): string {
  return text.replace(CONTROL, signOf);
}

function signOf(control: string): string {
  const code = control.charCodeAt(0);
  if (code < 0x20) return String.fromCharCode(PICTURES + code);
  return code === DELETE ? DELETE_PICTURE : '\ufffd';
}
