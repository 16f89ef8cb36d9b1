// Serves the page from a development server on this computer, which makes each file as it is asked for.
import type { Serve } from './shell.ts';

const THIS_COMPUTER = /^(localhost|127(\.\d+){3}|\[::1\])$/;

/** Null for an address that is not one of this computer. */
export function localServer(address: string): URL | null {
  const server = URL.parse(address);
  const isHttp = server?.protocol === 'http:' || server?.protocol === 'https:';
  return isHttp && THIS_COMPUTER.test(server.hostname) ? server : null;
}

/** Null for an address that is not one of this computer. */
export function serveAddress(address: string): Serve | null {
  const server = localServer(address);
  if (server === null) return null;
  return async (path) => {
    // The path is put behind the address as text: resolved against it, "//elsewhere/" would be another computer.
    const answer = await fetch(server.origin + path, { redirect: 'error' });
    const type = answer.headers.get('content-type')?.split(';')[0];
    return answer.ok && type ? { type, body: await answer.bytes() } : null;
  };
}
