// What players call themselves and their guilds: it comes from the network, and may hold anything.
import type { SideView } from '@orvane/shared';

const CONTROL = /[\p{Cc}\u2028\u2029]/gu;
const PICTURES = 0x2400;
const DELETE = 0x7f;
const DELETE_PICTURE = '\u2421';

type PlayerTexts = Pick<SideView, 'displayName' | 'guild' | 'region'>;

/** Control characters as signs that can be seen: in a terminal they would clear the screen or begin lines of their own. */
export function playerTexts({ displayName, guild, region }: PlayerTexts): PlayerTexts {
  return { displayName: readable(displayName), guild: readable(guild), region: readable(region) };
}

function readable(text: string | null): string | null {
  return text?.replace(CONTROL, signOf) ?? null;
}

function signOf(control: string): string {
  const code = control.charCodeAt(0);
  if (code < 0x20) return String.fromCharCode(PICTURES + code);
  return code === DELETE ? DELETE_PICTURE : '\ufffd';
}
