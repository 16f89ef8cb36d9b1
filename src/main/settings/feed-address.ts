// Which addresses may serve updates.
import { localServer } from '../shell/served-address.ts';

/** An https address, or plain http to this computer, with neither query nor fragment. */
export function isFeedAddress(address: string): boolean {
  if (/[?#\s]/.test(address)) return false;
  return URL.parse(address)?.protocol === 'https:' || localServer(address) !== null;
}
