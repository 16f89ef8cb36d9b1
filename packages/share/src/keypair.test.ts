import { execFileSync } from 'node:child_process';
import { generateKeyPairSync } from 'node:crypto';
import { mkdtempSync, readdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { expectPrivate, needs } from '../../../test/this-computer.ts';
import { canonicalBytes } from './canonical-json.ts';
import { generateShareKeypair, loadShareKeypair, signBytes, verifyBytes } from './keypair.ts';
import { TEST_KEYPAIR } from './test-key.ts';

const root = mkdtempSync(join(tmpdir(), 'orvane-key-'));
afterAll(() => rmSync(root, { recursive: true }));

test('the key is made once, for its owner alone, and another program reads it', () => {
  const dataDir = join(root, 'new', 'data');
  const { publicKey, path } = loadShareKeypair(dataDir);
  expect(loadShareKeypair(dataDir).publicKey).toBe(publicKey);
  expect(path).toBe(join(dataDir, 'share.key'));
  expectPrivate(path!);
  needs('openssl', ['version']);
  const der = execFileSync('openssl', ['pkey', '-in', path!, '-pubout', '-outform', 'DER']);
  expect(der.subarray(-32).toString('base64')).toBe(publicKey);
});

test('an empty key file is left to whoever makes it, and taken over when it is old', () => {
  const dataDir = join(root, 'empty');
  loadShareKeypair(dataDir);
  const path = join(dataDir, 'share.key');
  writeFileSync(path, '\n');
  expect(() => loadShareKeypair(dataDir)).toThrow(
    expect.objectContaining({ code: 'key-being-created', params: { path } }),
  );
  const minuteAgo = Date.now() / 1000 - 60;
  utimesSync(path, minuteAgo, minuteAgo);
  expect(loadShareKeypair(dataDir).publicKey).toHaveLength(44);
  expect(readFileSync(path, 'utf8')).toContain('PRIVATE KEY');
  expect(readdirSync(dataDir)).toEqual(['share.key']);
});

test('a file with another key, or with none, is named and kept', () => {
  const dataDir = join(root, 'other');
  loadShareKeypair(dataDir);
  const path = join(dataDir, 'share.key');
  const { privateKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
  for (const [text, code] of [
    [privateKey.export({ type: 'pkcs8', format: 'pem' }).toString(), 'key-not-ed25519'],
    ['no key at all', 'key-unreadable'],
  ] as const) {
    writeFileSync(path, text);
    expect(() => loadShareKeypair(dataDir)).toThrow(expect.objectContaining({ code }));
    expect(readFileSync(path, 'utf8')).toBe(text);
  }
});

test('a signature holds for its key and its bytes only', () => {
  expect(TEST_KEYPAIR.publicKey).toBe('A6EHv/POEL4dcN0Y50vAmWfk1jCbpQ1fHdyGZBJVMbg=');
  const bytes = canonicalBytes({ a: 1 });
  const signature = signBytes(TEST_KEYPAIR, bytes);
  const { publicKey } = TEST_KEYPAIR;
  expect(verifyBytes(publicKey, bytes, signature)).toBe(true);
  expect(verifyBytes(generateShareKeypair().publicKey, bytes, signature)).toBe(false);
  expect(verifyBytes(publicKey.slice(1), bytes, signature)).toBe(false);
  expect(verifyBytes(publicKey, canonicalBytes({ a: 2 }), signature)).toBe(false);
  expect(verifyBytes(publicKey, bytes, signature.replace(/^./, 'A'))).toBe(false);
  expect(verifyBytes(publicKey, bytes, 5)).toBe(false);
});
