import { generateKeyPairSync } from 'node:crypto';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { readReleaseKey } from './sign.ts';

test('a release key of another type is refused without the advice to have a new one made', () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-release-key-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const file = join(folder, 'release.key');
  const { privateKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
  writeFileSync(file, privateKey.export({ type: 'pkcs8', format: 'pem' }));
  expect(() => readReleaseKey(file)).toThrow(`${file} is not an Ed25519 private key, and releases`);
});
