// Tells a kept text that was damaged since from a whole one, also when it still can be read.
import { crc32 } from 'node:zlib';

export function withChecksum(text: string): string {
  return `${crc32(text)} ${text}`;
}

/** The text as it was kept; null when it is damaged. */
export function wholeText(kept: string): string | null {
  const end = kept.indexOf(' ');
  const text = kept.slice(end + 1);
  return kept.slice(0, end) === `${crc32(text)}` ? text : null;
}
