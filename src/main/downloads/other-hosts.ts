// Asks other hosts for what they have. A host gets the request and nothing else.

export interface SmallFile {
  status: number;
  /** Null for any status but 200, and for a file that is longer than allowed: its rest was not read. */
  bytes: Uint8Array | null;
}

type RequestOptions = Pick<RequestInit, 'method' | 'body' | 'redirect' | 'signal'> & {
  headers?: Record<string, string>;
};

/**
 * Follows no redirect: the caller gets it as the answer or, with `redirect: 'error'`, as a failure. Fails when the host
 * cannot be reached.
 */
export async function request(address: string, options: RequestOptions = {}): Promise<Response> {
  const { url, headers } = signedIn(address);
  try {
    return await fetch(url, {
      redirect: 'manual',
      ...options,
      headers: { ...headers, ...options.headers },
    });
  } catch (error) {
    throw reasonOf(error);
  }
}

/**
 * Moves the user and password of an address into a header. `fetch` refuses an address that has them, and its error
 * would show the password.
 */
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

/**
 * Why `fetch` failed, which only the cause of its error tells. For a host with several addresses, that cause has a code
 * and no message.
 */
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
  return smallFile(await request(address, { signal }), maxBytes);
}

export async function smallFile(response: Response, maxBytes: number): Promise<SmallFile> {
  const { status, body } = response;
  if (status === 200) return { status, bytes: await wholeBody(response, maxBytes) };
  await body?.cancel();
  return { status, bytes: null };
}

/** Null for more than allowed: the rest is not read. */
export async function wholeBody({ body }: Response, maxBytes: number): Promise<Uint8Array | null> {
  const parts: Uint8Array[] = [];
  let length = 0;
  // Leaving the loop ends the download.
  for await (const part of body === null ? [] : received(body)) {
    length += part.length;
    if (length > maxBytes) return null;
    parts.push(part);
  }
  return Buffer.concat(parts);
}

/** What a host sends, piece by piece. Where the connection breaks off, `fetch` only says "terminated". */
export async function* received(body: AsyncIterable<Uint8Array>): AsyncGenerator<Uint8Array, void> {
  try {
    yield* body;
  } catch (error) {
    throw error instanceof TypeError ? new Error('the connection broke off', { cause: error }) : error;
  }
}
