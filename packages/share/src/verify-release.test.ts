/*
 * Signs a small feed with the test key and checks that verifyRelease accepts it, then alters the
 * signature file, the fetched bytes or the expectation and checks which faults are reported. The
 * release tests share one signature, made when the module loads, and spread it into new objects
 * instead of changing it. The last two tests treat parseLatestYml the same way: one sound feed,
 * then departures from it.
 */
import { expect, test } from 'vitest';
import { signRelease } from '../../../tools/release/sign.ts';
import { parseLatestYml } from './latest-release.ts';
import { TEST_KEYPAIR } from './test-key.ts';
import { type ReleaseExpectation, verifyRelease } from './verify-release.ts';

const bytes = Buffer.from('version: 1.4.0\n');
const wanted: ReleaseExpectation = {
  purpose: 'update-feed',
  file: 'latest.yml',
  trustedKeys: [TEST_KEYPAIR.publicKey],
};
const signed = signRelease({ purpose: 'update-feed', file: 'latest.yml', bytes }, TEST_KEYPAIR);

test('a file is trusted that a trusted key signed', () => {
  const reordered = Object.fromEntries(Object.entries(signed).reverse());
  for (const text of [JSON.stringify(signed), JSON.stringify(reordered, null, 4)]) {
    expect(verifyRelease(Buffer.from(text), bytes, wanted)).toMatchObject({ ok: true, signature: signed });
  }
  // The round trip above would still pass if signing and verifying changed together. This fixed
  // signature would not: it pins the exact bytes that are signed.
  const empty = signRelease(
    { purpose: 'update-feed', file: 'latest.yml', bytes: new Uint8Array() },
    TEST_KEYPAIR,
  );
  expect(empty.signature).toBe(
    'DLoQpOVMsIPIBWfqQs2XW0Xl9YWgCm3keccztxOFaqu/fRHNPJg9RG8PL4gZDe6AZOSlIIs1zbTQQNb9WsRMBg==',
  );
});

// Codes stand in the order of the checks. With 16 in place of the signed 15 bytes, the length no
// longer fits and the statement is not the one signed, so both digest and signature are reported.
// In the last row, plain objects inherit a constructor, so a lookup that counts inherited names
// would not see that this key is unexpected.
test.each<[string, object, Partial<ReleaseExpectation>, Uint8Array, string[]]>([
  ['another key', {}, { trustedKeys: [] }, bytes, ['key']],
  ['another file', {}, {}, Buffer.from('version: 1.5.0\n'), ['digest']],
  ['another purpose and name', {}, { purpose: 'catalog-pack', file: 'a.json' }, bytes, ['purpose', 'file']],
  ['a changed statement', { bytes: 16 }, {}, bytes, ['digest', 'signature']],
  ['one member too many', { comment: '' }, {}, bytes, ['shape']],
  ['members that are inherited at most', { constructor: 1, file: '../a' }, {}, bytes, ['shape', 'shape']],
])('%s is no release', (_, changes, expectation, fetched, codes) => {
  const text = JSON.stringify({ ...signed, ...changes });
  const result = verifyRelease(text, fetched, { ...wanted, ...expectation });
  expect(result).toMatchObject({ ok: false, codes });
  expect(result.errors).toHaveLength(codes.length);
});

test('the first finding says what is wrong', () => {
  const findings = (text: string | Uint8Array) => verifyRelease(text, bytes, wanted).errors;
  expect(findings(Uint8Array.of(0xff))[0]).toMatch(/^\$: not valid JSON \(/);
  expect(findings('[]')).toEqual(['$: must be an object']);
  expect(findings('{"comment":1}').slice(0, 2)).toEqual([
    '$: unexpected key "comment"',
    '$: missing "signatureVersion"',
  ]);
  const other = verifyRelease(JSON.stringify(signed), Buffer.from('x'), wanted).errors[0];
  expect(other).toBe(
    `the file is not the one signed (15 bytes, sha256 ${signed.sha256.slice(0, 12)}…; got 1 bytes, 2d711642b726…)`,
  );
});

const sha512 = `${'A'.repeat(86)}==`;
const feed = `version: 1.4.0
files:
  - url: Orvane-Setup-1.4.0.exe
    sha512: ${sha512}
    size: 80123456
path: Orvane-Setup-1.4.0.exe
sha512: ${sha512}
releaseDate: '2026-10-22T19:00:00.000Z'
`;

test('the update feed is read in its one form', () => {
  const release = {
    version: '1.4.0',
    file: 'Orvane-Setup-1.4.0.exe',
    sha512,
    size: 80123456,
    releaseDate: '2026-10-22T19:00:00.000Z',
  };
  expect(parseLatestYml(feed)).toEqual(release);
  expect(parseLatestYml(feed.replaceAll('\n', '\r\n'))).toEqual(release);
});

// The leading zero is put in everywhere, so version and file names still agree and only the zero
// is wrong; 1.4.1 is put in once, so they disagree. Date parsing alone would take hour 24 as the
// next midnight, so the parser has to be stricter than that.
test.each([
  ['no last line feed', (text: string) => text.slice(0, -1)],
  ['an empty last line', (text: string) => `${text}\n`],
  ['two spaces', (text: string) => text.replace('path: ', 'path:  ')],
  ['a version with a leading zero', (text: string) => text.replaceAll('1.4.0', '1.04.0')],
  ['another version', (text: string) => text.replace('version: 1.4.0', 'version: 1.4.1')],
  ['no size', (text: string) => text.replace('80123456', '0')],
  ['another path', (text: string) => text.replace('path: Orvane', 'path: orvane')],
  ['no milliseconds', (text: string) => text.replace('.000Z', 'Z')],
  ['hour 24', (text: string) => text.replace('T19', 'T24')],
])('a feed with %s is none', (_, change) => {
  expect(parseLatestYml(change(feed))).toBeNull();
});
