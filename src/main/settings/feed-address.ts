// Which addresses may serve updates.

const THIS_COMPUTER = /^(localhost|127(\.\d+){3}|\[::1\])$/;

/** An https address, or plain http to this computer, with neither query nor fragment. */
export function isFeedAddress(address: string): boolean {
  const url = URL.parse(address);
  if (url === null || /[?#\s]/.test(address)) return false;
  return url.protocol === 'https:' || (url.protocol === 'http:' && THIS_COMPUTER.test(url.hostname));
}
