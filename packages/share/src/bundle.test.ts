import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { matchAt } from '../../../test/matches-to-share.ts';
import { type BundleOptions, type ContributionBundle, writeBundle } from './bundle.ts';
import { canonicalBytes } from './canonical-json.ts';
import { contributionFromDetail, type RankedMatchContribution } from './contribution.ts';
import { measureContribution } from './digest.ts';
import {
  createEvidenceManifest,
  type EvidenceEntry,
  evidenceManifestPath,
  serializeEvidenceManifest,
  validateEvidenceManifest,
} from './evidence-manifest.ts';
import { signBytes } from './keypair.ts';
import { TEST_KEYPAIR } from './test-key.ts';
import { areSigned, followSchema } from './test-verifier.ts';
import { validateBundle } from './validate-bundle.ts';

const createdAt = '2026-11-19T08:00:00.000Z';
const options: BundleOptions = { keypair: TEST_KEYPAIR, appVersion: '0.1.0+abcdef0', createdAt };
const contributions = [0, 1, 2].map((hour) =>
  contributionFromDetail(matchAt(hour), { selfRating: 2417, clientBuild: 'schema é' }),
);
const folder = mkdtempSync(join(tmpdir(), 'orvane-bundle-'));
afterAll(() => rmSync(folder, { recursive: true }));
const path = join(folder, 'a.json');
const written = (await writeBundle(path, contributions, options))!;
const file = readFileSync(path);
const text = file.toString();
const bundle: ContributionBundle = JSON.parse(text);

/** A bundle that someone else signed. */
function signed(changes: object): string {
  const { signature: _, ...unsigned } = { ...bundle, ...changes };
  return JSON.stringify({ ...unsigned, signature: signBytes(TEST_KEYPAIR, canonicalBytes(unsigned)) });
}

test('other programs accept a bundle, and refuse it after one changed digit', () => {
  const forged = structuredClone(bundle);
  forged.contributions[1]!.players[0].rating = 2418;
  expect(areSigned([bundle, forged])).toEqual([true, false]);
  expect(followSchema('ContributionBundle', [bundle, { ...bundle, bundleVersion: 2 }])).toEqual([
    true,
    false,
  ]);
  expect(validateBundle(JSON.stringify(forged)).errors).toEqual([
    '$.signature: does not verify under installation.publicKey',
  ]);
});

test('a bundle is what its receiver expects, in whatever layout', () => {
  const matchIds = contributions.map(({ matchId }) => matchId);
  expect(text).toBe(`${JSON.stringify(bundle)}\n`);
  expect(Object.keys(bundle)).toEqual([
    'bundleVersion',
    'createdAt',
    'installation',
    'contributions',
    'signature',
  ]);
  const reordered = JSON.stringify(Object.fromEntries(Object.entries(bundle).reverse()), null, 2);
  for (const input of [file, `\uFEFF${text}`, reordered, signed({})]) {
    expect(validateBundle(input)).toMatchObject({ ok: true, matchIds });
  }
  expect([...written.digests]).toEqual(
    contributions.map((one) => [one.matchId, measureContribution(one).digest]),
  );
  const size = contributions.reduce((sum, one) => sum + measureContribution(one).bytes, 0);
  expect(size).toBe(Buffer.byteLength(JSON.stringify(bundle.contributions)) - 1);
});

test('the digest of a match outlives an update of the application', () => {
  const [match] = contributions;
  const digestOf = (one: RankedMatchContribution) => measureContribution(one).digest;
  expect(digestOf({ ...match!, clientBuild: 'another' })).toBe(digestOf(match!));
  expect(digestOf({ ...match!, firstPick: null })).not.toBe(digestOf(match!));
});

test('no bundle is made that its receiver would refuse', async () => {
  expect(await writeBundle(path, [], options)).toBeNull();
  await expect(writeBundle(path, contributions, { ...options, appVersion: 'v'.repeat(65) })).rejects.toThrow(
    'Refusing to write an invalid bundle: $.installation.appVersion: must be at most 64 characters',
  );
});

test.each<[string, string | Uint8Array, string[]]>([
  ['no text', Uint8Array.of(0xff), ['$: not valid UTF-8']],
  ['33 levels', '['.repeat(33) + ']'.repeat(33), ['$: nested more than 32 levels deep']],
  ['32 levels', '['.repeat(32) + ']'.repeat(32), ['$: must be object, got array']],
  ['another version', signed({ bundleVersion: 2 }), ['$.bundleVersion: must equal 1']],
  ['no real time', signed({ createdAt: '2026-02-30T00:00:00Z' }), ['$.createdAt: is not a valid instant']],
  [
    'a match three times',
    signed({ contributions: Array(3).fill(contributions[0]) }),
    [`$.contributions: match ${contributions[0]!.matchId} appears more than once`],
  ],
])('a bundle with %s is refused', (_, input, errors) => {
  expect(validateBundle(input)).toMatchObject({ ok: false, errors });
});

// ---- The list of evidence beside it. ----

const slice = { sha256: 'a'.repeat(64), bytes: 5 };
const matches: EvidenceEntry[] = [
  { matchId: '7', slice, absent: null },
  { matchId: '8', slice: null, absent: 'no-slice' },
  { matchId: '9', slice: null, absent: 'changed' },
];
const wanted = { keypair: TEST_KEYPAIR, createdAt, bundle: written, matches };

test('the list of evidence holds as long as nothing in it changes', () => {
  const manifest = createEvidenceManifest(wanted);
  const listed = serializeEvidenceManifest(manifest);
  expect(listed).toContain('\n      "slice": null,\n');
  expect(validateEvidenceManifest(Buffer.from(listed))).toEqual({ ok: true, manifest, errors: [] });
  expect(validateEvidenceManifest(JSON.stringify(manifest)).ok).toBe(true);
  const swapped = { ...manifest, matches: manifest.matches.toReversed() };
  expect(areSigned([manifest, swapped])).toEqual([true, false]);
  expect(validateEvidenceManifest(JSON.stringify(swapped)).errors).toEqual([
    '$.signature: does not verify under $.publicKey',
  ]);
});

test.each<[EvidenceEntry, string]>([
  [{ matchId: '7', slice, absent: 'missing' }, '$.matches[0].absent: must be null beside a slice'],
  [
    { matchId: '7', slice: null, absent: null },
    '$.matches[0].absent: a match without a slice must say why (no-slice, missing, changed, unreadable)',
  ],
  [{ matchId: '007', slice, absent: null }, '$.matches[0].matchId: must be a decimal id'],
  [{ matchId: '8', slice, absent: null }, '$.matches[1].matchId: 8 appears more than once'],
])('an unsound entry is not signed', (entry, finding) => {
  const entries = [entry, matches[1]!];
  expect(() => createEvidenceManifest({ ...wanted, matches: entries })).toThrow(
    `Refusing to sign an invalid evidence manifest: ${finding}`,
  );
});

test('the list stands beside its bundle', () => {
  expect(['a/b.JSON', 'a/b.bundle'].map(evidenceManifestPath)).toEqual([
    'a/b.evidence.json',
    'a/b.bundle.evidence.json',
  ]);
});
