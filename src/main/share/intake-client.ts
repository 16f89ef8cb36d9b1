// Talks to the intake service, and to no other host: two requests, no redirects, and nothing that names this computer.
import { setTimeout } from 'node:timers/promises';
import { request, wholeBody } from '../downloads/other-hosts.ts';
import type { Log } from '../log/json-lines.ts';
import type { IntakeAnswer } from './intake-answers.ts';
import { parseRecord } from './staged-files.ts';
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
  body: Uint8Array;
  /** The bundle that the request is about. */
  sha256: string;
  timeout: number;
}

const MAX_ANSWER_BYTES = 1024 * 1024;
const TIMEOUTS = { manifest: 60_000, bundle: 600_000 };
const POSTS_PER_WINDOW = 3;
const WINDOW_MS = 60_000;
const ERROR_CODE = /^[a-z0-9-]{1,40}$/;
const MAX_FINDINGS_KEPT = 50;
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
    await this.#takeTurn(signal);
    const path = '/intake/v1/manifest';
    return this.#send({ path, method: 'POST', body, sha256, timeout: this.#timeouts.manifest }, signal);
  }

  putBundle(body: Uint8Array, sha256: string, signal: AbortSignal): Promise<IntakeAnswer> {
    const path = `/intake/v1/bundle/${sha256}`;
    return this.#send({ path, method: 'PUT', body, sha256, timeout: this.#timeouts.bundle }, signal);
  }

  async #takeTurn(signal: AbortSignal): Promise<void> {
    const now = this.#options.now().getTime();
    // A time in the future is from before the clock was put back.
    this.#posts = this.#posts.filter((post) => post <= now && post > now - WINDOW_MS);
    const third = this.#posts.at(-POSTS_PER_WINDOW);
    if (third !== undefined) {
      const ms = third + WINDOW_MS - now;
      this.#options.log('info', 'upload.post-spaced', { ms });
      await setTimeout(ms, undefined, { signal, ref: false });
    }
    this.#posts.push(this.#options.now().getTime());
  }

  /** Fails only when the run was ended, or sharing switched off. */
  async #send(
    { path, method, body, sha256, timeout }: IntakeRequest,
    signal: AbortSignal,
  ): Promise<IntakeAnswer> {
    signal.throwIfAborted();
    if (!this.#options.sharing()) throw new SharingOffError();
    const late = AbortSignal.timeout(timeout);
    try {
      const response = await request(this.#options.origin + path, {
        method,
        body: body as Uint8Array<ArrayBuffer>,
        redirect: 'error',
        headers: { 'content-type': 'application/json' },
        signal: AbortSignal.any([signal, late]),
      });
      return await readAnswer(response, sha256);
    } catch (error) {
      signal.throwIfAborted();
      const message = late.aborted
        ? stopMessage('timeout')
        : stopMessage('unreachable', { detail: scrubbedError(error) });
      return { kind: 'failed', message };
    }
  }
}

async function readAnswer(response: Response, sha256: string): Promise<IntakeAnswer> {
  const { status, headers } = response;
  const body = await wholeBody(response, MAX_ANSWER_BYTES);
  if (body === null) return { kind: 'failed', message: stopMessage('too-large') };
  // Anything but a JSON object counts as an empty one.
  const { bundleSha256, stage, challenge, error, findings } =
    parseRecord(new TextDecoder().decode(body)) ?? {};
  if (status === 200 || status === 201) {
    if (bundleSha256 !== sha256 || (stage !== 'awaiting-bundle' && stage !== 'challenged')) {
      return { kind: 'failed', message: stopMessage('other-bundle') };
    }
    const { asked } = (challenge ?? {}) as { asked?: unknown };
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
    retryAfter: headers.get('retry-after'),
  };
}
