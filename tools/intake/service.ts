// Stands in for the intake service: a real server that checks and stores what is uploaded, and fails when it is told to.
import { hash } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { type EvidenceManifest, validateBundle, validateEvidenceManifest } from '@orvane/share';

interface Reply {
  status: number;
  body?: unknown;
  headers?: Record<string, string>;
}

/** What the service can be told to do instead of its work. */
export type Fault =
  | Reply
  /** Closes the connection without an answer, before or after the work is done. */
  | 'drop'
  | 'drop-answer'
  | 'silence'
  /** Sends an answer that never ends: very much data, or a little and then nothing more. */
  | 'flood'
  | 'trickle';

export interface Intake {
  origin: string;
  /** Each request so far, as "POST manifest" or "PUT bundle". */
  requests: string[];
  /** The faults of the next requests, in their order. A request with null gets a normal answer. */
  faults: (Fault | null)[];
  /** How long the service waits before it does its work, and again before it answers. */
  delayMs: number;
  /** The ids of all matches in all stored bundles. */
  matchIds(): string[];
  close(): Promise<void>;
}

const MANIFEST = '/intake/v1/manifest';
const BUNDLE = /^\/intake\/v1\/bundle\/([0-9a-f]{64})$/;
const MAX_BYTES = 32 * 1024 * 1024;

/** Starts the service. It keeps everything in `folder`, where the next start finds it again. */
export async function startIntake(folder: string, port = 0): Promise<Intake> {
  mkdirSync(folder, { recursive: true });
  const requests: string[] = [];
  const faults: Intake['faults'] = [];
  const server = createServer(async (request, response) => {
    try {
      const isManifest = request.url === MANIFEST;
      requests.push(`${request.method} ${isManifest ? 'manifest' : 'bundle'}`);
      const fault = faults.shift() ?? null;
      if (fault === 'drop') return request.destroy();
      const body = await bodyOf(request);
      if (fault === 'silence') return;
      if (fault === 'flood') return flood(response);
      if (fault === 'trickle') return trickle(response);
      if (fault !== null && fault !== 'drop-answer') return answer(response, fault);
      if (intake.delayMs > 0) await setTimeout(intake.delayMs);
      const reply = isManifest ? takeManifest(folder, body) : takeBundle(folder, request, body);
      if (intake.delayMs > 0) await setTimeout(intake.delayMs);
      if (fault === 'drop-answer') response.destroy();
      else answer(response, reply);
    } catch {
      response.destroy();
    }
  });
  server.listen(port, '127.0.0.1');
  await once(server, 'listening');
  const intake: Intake = {
    origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    requests,
    faults,
    delayMs: 0,
    matchIds: () =>
      readdirSync(folder)
        .filter((name) => name.endsWith('.bundle.json'))
        .flatMap((name) => validateBundle(readFileSync(join(folder, name))).matchIds),
    async close() {
      server.closeAllConnections();
      server.close();
      await once(server, 'close');
    },
  };
  return intake;
}

async function bodyOf(request: IncomingMessage): Promise<Buffer> {
  const chunks: Buffer[] = [];
  let length = 0;
  for await (const chunk of request as AsyncIterable<Buffer>) {
    length += chunk.length;
    if (length > MAX_BYTES) throw new Error('too much');
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

function answer(response: ServerResponse, { status, body = {}, headers = {} }: Reply): void {
  response.writeHead(status, { 'content-type': 'application/json', ...headers }).end(JSON.stringify(body));
}

function flood(response: ServerResponse): void {
  response.writeHead(200);
  const more = () => {
    while (!response.destroyed && response.write(Buffer.alloc(65_536, ' ')));
  };
  response.on('drain', more);
  more();
}

/** Answers as old servers do, without a length: where the connection is closed, such an answer seems whole. */
function trickle(response: ServerResponse): void {
  response.removeHeader('transfer-encoding');
  response.writeHead(200).write('{');
}

const fileOf = (folder: string, sha256: string, kind: 'manifest' | 'bundle') =>
  join(folder, `${sha256}.${kind}.json`);

function takeManifest(folder: string, body: Buffer): Reply {
  const read = validateEvidenceManifest(body);
  if (!read.ok) {
    const isForged = read.errors[0]?.startsWith('$.signature: does not verify');
    const error = isForged ? 'bad-signature' : 'invalid-manifest';
    return { status: 422, body: { error, findings: read.errors } };
  }
  const { sha256: bundleSha256 } = read.manifest.bundle;
  writeFileSync(fileOf(folder, bundleSha256, 'manifest'), body);
  const isKnown = existsSync(fileOf(folder, bundleSha256, 'bundle'));
  return { status: 201, body: { bundleSha256, stage: isKnown ? 'challenged' : 'awaiting-bundle' } };
}

function takeBundle(folder: string, { url = '' }: IncomingMessage, body: Buffer): Reply {
  const bundleSha256 = BUNDLE.exec(url)?.[1] ?? '';
  const manifestFile = fileOf(folder, bundleSha256, 'manifest');
  if (!existsSync(manifestFile)) return { status: 404, body: { error: 'unknown-bundle' } };
  const { bundle } = JSON.parse(readFileSync(manifestFile, 'utf8')) as EvidenceManifest;
  if (body.length !== bundle.bytes) return { status: 422, body: { error: 'size-mismatch' } };
  if (hash('sha256', body) !== bundleSha256) return { status: 422, body: { error: 'hash-mismatch' } };
  const { ok, errors: findings } = validateBundle(body);
  if (!ok) return { status: 422, body: { error: 'invalid-bundle', findings } };
  writeFileSync(fileOf(folder, bundleSha256, 'bundle'), body);
  return { status: 201, body: { bundleSha256, stage: 'challenged', challenge: { asked: [] } } };
}
