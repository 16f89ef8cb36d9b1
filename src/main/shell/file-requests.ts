// Answers every request that the window makes, from memory or disk, and refuses all that is not the application's.
import { DevtoolsError } from './devtools-pipe.ts';
import type { PausedRequest } from './devtools-protocol.ts';
import type { Serve, ServedFile } from './shell.ts';
import { PAGE_ORIGIN, type Tab, WINDOW_ORIGIN } from './tab.ts';

const ASSET_SCHEME = 'orvane-asset://';

/** The page reaches its own files and the application's pictures, and nothing else. */
export const PAGE_POLICY = [
  "default-src 'none'",
  "script-src 'self'",
  "style-src 'self' 'unsafe-inline'",
  "font-src 'self'",
  "img-src 'self' data: orvane-asset:",
  "connect-src 'self'",
  "base-uri 'none'",
  "form-action 'none'",
].join('; ');

/**
 * Names each kind of file. A `default-src` would also hold for frames, and a click on a mail link would then reload the
 * page.
 */
const WINDOW_POLICY = [
  "script-src 'self'",
  "style-src 'unsafe-inline'",
  ...['connect', 'font', 'img', 'manifest', 'media', 'object', 'worker'].map((kind) => `${kind}-src 'none'`),
].join('; ');

interface Sources {
  window: Serve;
  page: Serve;
  assets: Serve;
}

interface Source {
  serve: Serve;
  path: string;
  policy: string;
}

export function answerFileRequests(
  tab: Tab,
  sources: Sources,
  onFailure: (url: string, error: unknown) => void,
): void {
  async function answer({ requestId, resourceType, request }: PausedRequest): Promise<void> {
    const source = sourceOf(request.url, sources);
    const file = source && request.method === 'GET' ? await source.serve(source.path) : null;
    if (source && file)
      await tab.call('Fetch.fulfillRequest', { requestId, ...responseOf(file, source.policy) });
    // An empty answer to a navigation leaves the document where it is; a failure would replace it.
    else if (resourceType === 'Document')
      await tab.call('Fetch.fulfillRequest', { requestId, responseCode: 204 });
    else await tab.call('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' });
  }

  tab.on('Fetch.requestPaused', (paused) => {
    answer(paused).catch((error: unknown) => {
      if (isGivenUp(error)) return;
      onFailure(paused.request.url, error);
      // A request that waits for ever would hold the page. It may also be gone already, with its document.
      const { requestId } = paused;
      tab.call('Fetch.failRequest', { requestId, errorReason: 'Failed' }).catch(() => undefined);
    });
  });
}

const GIVEN_UP = /Invalid InterceptionId|Session with given id not found|the browser has ended/;

/** Nobody wants the file any more: the document that asked for it has gone, or the whole window. */
function isGivenUp(error: unknown): boolean {
  return error instanceof DevtoolsError && GIVEN_UP.test(error.message);
}

function sourceOf(address: string, { window, page, assets }: Sources): Source | null {
  if (address.startsWith(ASSET_SCHEME))
    return { serve: assets, path: address.slice(ASSET_SCHEME.length), policy: PAGE_POLICY };
  const url = URL.parse(address);
  if (url?.origin === PAGE_ORIGIN)
    return { serve: page, path: url.pathname + url.search, policy: PAGE_POLICY };
  if (url?.origin === WINDOW_ORIGIN) return { serve: window, path: url.pathname, policy: WINDOW_POLICY };
  return null;
}

function responseOf({ type, body }: ServedFile, policy: string) {
  const headers = {
    'Content-Type': type.startsWith('text/') ? `${type}; charset=utf-8` : type,
    'Content-Security-Policy': policy,
    'X-Content-Type-Options': 'nosniff',
    'Cache-Control': 'no-store',
    // Keeps the page in the process of the window's document, where one session sees both.
    'Origin-Agent-Cluster': '?0',
  };
  return {
    responseCode: 200,
    responseHeaders: Object.entries(headers).map(([name, value]) => ({ name, value })),
    // `body` may be bytes as well. The cast is only for the types of `Buffer.from`.
    body: Buffer.from(body as string).toString('base64'),
  };
}
