// A key for tests, always the same one, so that they can expect an exact signature: its seed is the bytes 00 to 1f.
import { createPrivateKey } from 'node:crypto';
import { keypairOf } from './keypair.ts';

const PKCS8_PREFIX = Buffer.from('302e020100300506032b657004220420', 'hex');

export const TEST_KEYPAIR = keypairOf(
  createPrivateKey({
    key: Buffer.concat([PKCS8_PREFIX, Uint8Array.from({ length: 32 }, (_, index) => index)]),
    type: 'pkcs8',
    format: 'der',
  }),
  null,
);
