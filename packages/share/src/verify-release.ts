// Tells whether a downloaded file is the one that a trusted release key vouches for.
import { isPlainObject, sha256Hex } from '@orvane/base';
import { canonicalBytes } from './canonical-json.ts';
import {
  fileFindings,
  fileNameFindings,
  memberFindings,
  publicKeyFindings,
  readJson,
  signatureFindings,
  versionFindings,
} from './findings.ts';
import { verifyBytes } from './keypair.ts';

const RELEASE_SIGNATURE_VERSION = 1;
export const RELEASE_PURPOSES = ['catalog-pack', 'update-feed'] as const;

export type ReleasePurpose = (typeof RELEASE_PURPOSES)[number];

export interface ReleaseSignature {
  signatureVersion: typeof RELEASE_SIGNATURE_VERSION;
  purpose: ReleasePurpose;
  file: string;
  sha256: string;
  bytes: number;
  /**
   * Only says which key to verify with. It earns no trust by standing here: verifyRelease looks it
   * up in trustedKeys.
   */
  publicKey: string;
  /** Of the canonical bytes of all other members. */
  signature: string;
}

type ReleaseFault = 'json' | 'shape' | 'purpose' | 'file' | 'key' | 'digest' | 'signature';

export type ReleaseVerification =
  | { ok: true; signature: ReleaseSignature; errors: []; codes: [] }
  /** One code for each finding. */
  | { ok: false; errors: string[]; codes: ReleaseFault[] };

export interface ReleaseExpectation {
  purpose: ReleasePurpose;
  /** The name under which the file was fetched. */
  file: string;
  trustedKeys: readonly string[];
}

/**
 * Has to name the same members as ReleaseSignature, which the compiler does not check: one left
 * out here would be reported as an unexpected key.
 */
const MEMBERS = ['signatureVersion', 'purpose', 'file', 'sha256', 'bytes', 'publicKey', 'signature'];

/** When `digest` is the only fault, the file may have been replaced during the download: it is worth another try. */
export function verifyRelease(
  signatureFile: string | Uint8Array,
  fileBytes: Uint8Array,
  { purpose, file, trustedKeys }: ReleaseExpectation,
): ReleaseVerification {
  const read = readJson(signatureFile);
  if ('fault' in read) return { ok: false, errors: [read.fault], codes: ['json'] };
  // The cast below rests on this check: later lines slice sha256 and hand publicKey and signature
  // to verifyBytes, so a misshapen value must not get past here.
  const misshapen = shapeFindings(read.value);
  if (misshapen.length > 0) return { ok: false, errors: misshapen, codes: misshapen.map(() => 'shape') };

  const signed = read.value as ReleaseSignature;
  // A signature cannot cover itself, so it is taken out. The shape check has already refused extra
  // members, so what remains is the statement that was signed.
  const { signature, ...statement } = signed;
  // Faults are gathered, not returned at the first, so that a caller can tell a lone digest fault
  // from one that comes with others.
  const faults: [ReleaseFault, string][] = [];
  if (signed.purpose !== purpose) {
    faults.push(['purpose', `$.purpose: signed for ${signed.purpose}, wanted for ${purpose}`]);
  }
  if (signed.file !== file) {
    const names = [signed.file, file].map((name) => JSON.stringify(name));
    faults.push(['file', `$.file: signed for ${names[0]}, fetched as ${names[1]}`]);
  }
  if (!trustedKeys.includes(signed.publicKey)) {
    faults.push(['key', '$.publicKey: not a trusted release key']);
  }
  const sha256 = sha256Hex(fileBytes);
  if (signed.sha256 !== sha256 || signed.bytes !== fileBytes.length) {
    const wanted = `${signed.bytes} bytes, sha256 ${signed.sha256.slice(0, 12)}…`;
    const got = `${fileBytes.length} bytes, ${sha256.slice(0, 12)}…`;
    faults.push(['digest', `the file is not the one signed (${wanted}; got ${got})`]);
  }
  // Verified under the key that the signature file names, so a good signature by an unknown key
  // gives only the key fault, and a changed statement gives the signature fault even when the key
  // is trusted. Canonical bytes make the order of members in the file irrelevant.
  if (!verifyBytes(signed.publicKey, canonicalBytes(statement), signature)) {
    faults.push(['signature', '$.signature: does not verify under $.publicKey']);
  }
  if (faults.length === 0) return { ok: true, signature: signed, errors: [], codes: [] };
  return { ok: false, errors: faults.map(([, error]) => error), codes: faults.map(([code]) => code) };
}

function shapeFindings(value: unknown): string[] {
  if (!isPlainObject(value)) return ['$: must be an object'];
  const isPurpose = RELEASE_PURPOSES.some((purpose) => purpose === value.purpose);
  // The callback for the file name cuts at both kinds of slash on every platform: '../a' gives
  // 'a', which differs from the whole name, so the path is refused.
  return [
    ...memberFindings('$', value, MEMBERS),
    ...versionFindings('$.signatureVersion', value.signatureVersion, RELEASE_SIGNATURE_VERSION),
    ...(isPurpose ? [] : [`$.purpose: must be one of ${RELEASE_PURPOSES.join(', ')}`]),
    ...fileNameFindings('$.file', value.file, (path) => path.split(/[/\\]/).at(-1)!),
    ...fileFindings('$', value),
    ...publicKeyFindings('$.publicKey', value.publicKey),
    ...signatureFindings('$.signature', value.signature),
  ];
}
