// Fetches files from the hosts that a build downloads from. Such a host gets the request and nothing else.

interface SmallFile {
  status: number;
  /** Null for any status but 200, and for a file that is longer than allowed: its rest was not read. */
  bytes: Uint8Array | null;
}

/** Follows no redirect. Fails when the host cannot be reached. */
export async function request(address: string, signal: AbortSignal | null = null): Promise<Response> {
  const { url, headers } = signedIn(address);
  try {
    return await fetch(url, { redirect: 'manual', credentials: 'omit', headers, signal });
  } catch (error) {
    throw reasonOf(error);
  }
}

/** `fetch` takes the user of an address only as a header, and names the password when it refuses. */
function signedIn(address: string): { url: URL; headers: Record<string, string> } {
  const url = new URL(address);
  const user = [url.username, url.password].map(decodeURIComponent).join(':');
  url.username = '';
  url.password = '';
  return {
    url,
    headers: user === ':' ? {} : { authorization: `Basic ${Buffer.from(user).toString('base64')}` },
  };
}

/** `fetch` itself says no more than that it failed. */
function reasonOf(error: unknown): unknown {
  const cause = error instanceof TypeError ? error.cause : null;
  if (!(cause instanceof Error)) return error;
  return cause.message === '' && 'code' in cause ? new Error(String(cause.code), { cause }) : cause;
}

export async function fetchSmallFile(
  address: string,
  maxBytes: number,
  signal: AbortSignal | null = null,
): Promise<SmallFile> {
  return smallFile(await request(address, signal), maxBytes);
}

export async function smallFile({ status, body }: Response, maxBytes: number): Promise<SmallFile> {
  if (status !== 200 || body === null) {
    await body?.cancel();
    return { status, bytes: status === 200 ? new Uint8Array() : null };
  }
  const parts: Uint8Array[] = [];
  let length = 0;
  // Leaving the loop ends the download.
  for await (const part of received(body)) {
    length += part.length;
    if (length > maxBytes) return { status, bytes: null };
    parts.push(part);
  }
  return { status, bytes: Buffer.concat(parts) };
}

/** What a host sends, piece by piece. "terminated" is all that `fetch` says of an early end. */
export async function* received(body: AsyncIterable<Uint8Array>): AsyncGenerator<Uint8Array, void> {
  try {
    yield* body;
  } catch (error) {
    throw error instanceof TypeError ? new Error('the connection broke off', { cause: error }) : error;
  }
}
