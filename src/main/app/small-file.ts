// Downloads a file into memory: without following a redirect, and never more than was expected.

export interface SmallFile {
  status: number;
  /** Null for any status but 200, and for a file that is longer than allowed: its rest was not read. */
  bytes: Uint8Array | null;
}

/** Fails when the host cannot be reached. */
export async function fetchSmallFile(
  address: string,
  maxBytes: number,
  signal: AbortSignal | null = null,
): Promise<SmallFile> {
  const { status, body } = await fetch(address, { redirect: 'manual', credentials: 'omit', signal });
  if (status !== 200 || body === null) {
    await body?.cancel();
    return { status, bytes: status === 200 ? new Uint8Array() : null };
  }
  const parts: Uint8Array[] = [];
  let length = 0;
  // Leaving the loop ends the download.
  for await (const part of body) {
    length += part.length;
    if (length > maxBytes) return { status, bytes: null };
    parts.push(part);
  }
  return { status, bytes: Buffer.concat(parts) };
}
