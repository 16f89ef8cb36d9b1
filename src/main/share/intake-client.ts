// Talks to the intake service, and to no other host: two requests, no redirects, and nothing that names this computer.
import { once } from 'node:events';
import http, { type IncomingMessage } from 'node:http';
import https from 'node:https';
import type { Log } from '../log/json-lines.ts';
import type { IntakeAnswer } from './intake-answers.ts';
import { scrubbedError, stopMessage } from './upload-texts.ts';

export interface IntakeClientOptions {
  /** A scheme and a host, without a path. */
  origin: string;
  /** Asked right before each request. */
  sharing: () => boolean;
  log: Log;
  now: () => Date;
  timeouts?: { manifest: number; bundle: number } | undefined;
}

/** Sharing was switched off: nothing was sent. */
export class SharingOffError extends Error {
  override name = 'SharingOffError';
}

interface IntakeRequest {
  path: string;
  method: 'POST' | 'PUT';
  body: readonly Uint8Array[];
  /** The bundle that the request is about. */
  sha256: string;
  timeout: number;
}

const MAX_ANSWER_BYTES = 1024 * 1024;
const TIMEOUTS = { manifest: 60_000, bundle: 600_000 };
const POSTS_PER_WINDOW = 3;
const WINDOW_MS = 60_000;
const REDIRECTS = [301, 302, 303, 307, 308];
const ERROR_CODE = /^[a-z0-9-]{1,40}$/;
export const MAX_FINDINGS_KEPT = 50;
const FINDING_LENGTH = 300;

export class IntakeClient {
  readonly #options: IntakeClientOptions;
  readonly #timeouts: typeof TIMEOUTS;
  #posts: number[] = [];

  constructor(options: IntakeClientOptions) {
    this.#options = options;
    this.#timeouts = options.timeouts ?? TIMEOUTS;
  }

  /** Announces a bundle. The intake takes few announcements a minute, so this may have to wait. */
  async postManifest(body: Uint8Array, sha256: string, signal: AbortSignal): Promise<IntakeAnswer> {
    this.#requireSharing();
    await this.#takeTurn(signal);
    const path = '/intake/v1/manifest';
    return this.#send(
      { path, method: 'POST', body: [body], sha256, timeout: this.#timeouts.manifest },
      signal,
    );
  }

  putBundle(body: readonly Uint8Array[], sha256: string, signal: AbortSignal): Promise<IntakeAnswer> {
    const path = `/intake/v1/bundle/${sha256}`;
    return this.#send({ path, method: 'PUT', body, sha256, timeout: this.#timeouts.bundle }, signal);
  }

  async #takeTurn(signal: AbortSignal): Promise<void> {
    const now = this.#options.now().getTime();
    this.#posts = this.#posts.filter((post) => post <= now && post > now - WINDOW_MS);
    const third = this.#posts.at(-POSTS_PER_WINDOW);
    if (third !== undefined) {
      const ms = third + WINDOW_MS - now;
      this.#options.log('info', 'upload.post-spaced', { ms });
      await pause(ms, signal);
    }
    this.#posts.push(this.#options.now().getTime());
  }

  #requireSharing(): void {
    if (!this.#options.sharing()) throw new SharingOffError();
  }

  /** Fails only when the run was ended, or sharing switched off. */
  async #send(
    { path, method, body, sha256, timeout }: IntakeRequest,
    signal: AbortSignal,
  ): Promise<IntakeAnswer> {
    signal.throwIfAborted();
    this.#requireSharing();
    const late = AbortSignal.timeout(timeout);
    const ended = AbortSignal.any([signal, late]);
    const url = new URL(path, this.#options.origin);
    const length = body.reduce((sum, piece) => sum + piece.length, 0);
    const { request } = url.protocol === 'http:' ? http : https;
    const sent = request(url, {
      method,
      // A connection of its own, which ends with the request.
      agent: false,
      signal: ended,
      headers: { 'content-type': 'application/json', 'content-length': length },
    });
    // Once there is an answer, nobody else would hear that the connection broke.
    sent.on('error', () => {});
    // An answer that only changes the protocol ends the request without any other word.
    sent.on('close', () => sent.emit('error', new Error('it closed the connection without an answer')));
    try {
      const answered = once(sent, 'response') as Promise<[IncomingMessage]>;
      for (const piece of body) sent.write(piece);
      sent.end();
      const [response] = await answered;
      const answer = await readAnswer(response, sha256);
      // An answer that tells no length seems whole when its connection is ended.
      ended.throwIfAborted();
      return answer;
    } catch (error) {
      signal.throwIfAborted();
      const message = late.aborted
        ? stopMessage('timeout')
        : stopMessage('unreachable', { detail: scrubbedError(error) });
      return { kind: 'failed', message };
    } finally {
      sent.destroy();
    }
  }
}

async function readAnswer(response: IncomingMessage, sha256: string): Promise<IntakeAnswer> {
  const { statusCode: status = 0, headers } = response;
  if (REDIRECTS.includes(status)) throw new Error('it names another address');
  const body = await readBody(response);
  if (body === null) return { kind: 'failed', message: stopMessage('too-large') };
  const { bundleSha256, stage, challenge, error, findings } = recordIn(body);
  if (status === 200 || status === 201) {
    if (bundleSha256 !== sha256 || (stage !== 'awaiting-bundle' && stage !== 'challenged')) {
      return { kind: 'failed', message: stopMessage('other-bundle') };
    }
    const { asked = null } = (challenge ?? {}) as { asked?: unknown };
    return { kind: 'status', stage, asked: Array.isArray(asked) ? asked.length : 0 };
  }
  return {
    kind: 'error',
    status,
    error: typeof error === 'string' && ERROR_CODE.test(error) ? error : null,
    findings: (Array.isArray(findings) ? findings : [])
      .filter((finding) => typeof finding === 'string')
      .slice(0, MAX_FINDINGS_KEPT)
      .map((finding) => finding.slice(0, FINDING_LENGTH)),
    retryAfter: headers['retry-after'] ?? null,
  };
}

/** Null for more than any sound answer holds. */
async function readBody(response: IncomingMessage): Promise<Buffer | null> {
  const chunks: Buffer[] = [];
  let length = 0;
  for await (const chunk of response as AsyncIterable<Buffer>) {
    length += chunk.length;
    if (length > MAX_ANSWER_BYTES) return null;
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

/** Anything but a record of JSON counts as an empty one. */
function recordIn(body: Buffer): Record<string, unknown> {
  try {
    const value: unknown = JSON.parse(new TextDecoder().decode(body));
    return typeof value === 'object' && value !== null && !Array.isArray(value)
      ? (value as Record<string, unknown>)
      : {};
  } catch {
    return {};
  }
}

async function pause(ms: number, signal: AbortSignal): Promise<void> {
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  const timer = setTimeout(resolve, ms).unref();
  const stop = () => reject(signal.reason);
  signal.addEventListener('abort', stop, { once: true });
  try {
    signal.throwIfAborted();
    await promise;
  } finally {
    clearTimeout(timer);
    signal.removeEventListener('abort', stop);
  }
}
