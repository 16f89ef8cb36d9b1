// Why a sheet shows no figures, and what would release it. A sentence is looked up by its exact wording.
import type { RankedSheet } from './types.ts';

/**
 * One entry per fixed hold, keyed by its code. The order of the keys matters: HOLD_CODES takes it
 * over as the order in which a sheet raises its holds, with conflict at the end, so a new hold
 * belongs at the place of its check. Each issue must differ from the others, since it is also the
 * key for looking up the code; of two equal sentences only the later code would be found. The keys
 * form the IssueCode type, so adding or renaming an entry changes that type as well.
 */
const HOLDS = {
  'not-ranked': {
    issue: 'This is not a ranked match.',
    release:
      'Nothing releases this. The ranked model only applies to NBT_PVP_RANK_SINGLE and NBT_PVP_RANK_DUAL.',
  },
  'catalog-version': {
    issue: 'Unsupported stat catalog version.',
    release: 'Re-sync the bundled stat catalog; this build reads catalog version 1 only.',
  },
  'character-missing': {
    issue: 'Character stat data is unavailable.',
    release:
      'This template ID is absent from the bundled catalog revision. A catalog refresh with a provenance entry is required.',
  },
  bloom: {
    issue: 'This Champion can Bloom; the captured form flag needs verification.',
    release:
      'Blocked until raw field 24’s form semantics are confirmed in-game. The flag being true is not on its own verification.',
  },
  'level-resonance': {
    issue: 'Unexpected ranked level or resonance; check the packet mapping.',
    release:
      'Ranked normalizes every unit to level 200 and resonance stage 10. A different pair means the packet mapping needs review before any figure is shown.',
  },
  'star-level': {
    issue: 'Star level is missing or outside the passive table.',
    release:
      'Held until the star level falls inside this Champion’s passive-star table in the bundled stat catalog. Importing the same capture again changes nothing (it is a duplicate), so a star level the capture did not carry holds that match for good; later matches that carry one show a sheet. A level past the table needs an app update whose catalog extends it, and recorded matches then show the sheet.',
  },
  'sigil-stage': {
    issue: 'Sigil stage is missing or unsupported.',
    release:
      'Held until the stellar sigil stage is one this build models, 0 to 7. Importing the same capture again changes nothing (it is a duplicate), so a stage the capture did not carry holds that match for good; later matches that carry one show a sheet. A higher stage needs an app update that models it, and recorded matches then show the sheet.',
  },
  'favor-level': {
    issue: 'Favor level is missing or unsupported.',
    release:
      'Held until the favor level is one the bundled stat catalog carries, from 1 up; favor is never defaulted to its maximum. Importing the same capture again changes nothing (it is a duplicate), so a favor level the capture did not carry holds that match for good; later matches that carry one show a sheet. A level above the catalog’s highest needs an app update whose catalog carries it, and recorded matches then show the sheet.',
  },
  'journey-range': {
    issue: 'Journey stats are missing or outside the supported range.',
    release:
      'Held until all five Stellar Archive values (strength, vitality, endurance, focus, protection) are recorded within 0 to 1500. Importing the same capture again changes nothing (it is a duplicate), so a value the capture did not carry holds that match for good; later matches that carry all five show a sheet. A value above 1500 needs an app update that supports it, and recorded matches then show the sheet.',
  },
  'journey-class': {
    issue: 'Journey class conversion is unavailable.',
    release:
      'The catalog class is outside the six Journey conversions. A catalog refresh with a provenance entry is required.',
  },
  'evidence-missing': {
    issue: 'Stat evidence is unavailable; re-import the original source to refresh older matches.',
    release:
      'Re-import the original export. Matches imported before stat evidence was retained carry none, and it is not reconstructible from the stored record.',
  },
  'evidence-malformed': {
    issue: 'Stat evidence is malformed or conflicts across retained sources.',
    release:
      'The unit’s stored account vector is not a list of 93 whole numbers, the shape this build reads. Importing the same capture again changes nothing (it is a duplicate). The store keeps the vector as the capture carried it, so if a game patch changed its length, every match since the patch is held the same way until an app update reads the new shape; recorded matches then show a sheet, since they are recomputed from the stored vector. (A unit read straight from a decoded capture is also held here when the capture’s two copies of the vector disagree or its Bloom flag is neither true nor false.)',
  },
  'potentials-not-captured': {
    issue: 'The potential list was not captured; missing is not an empty list.',
    release:
      'Re-import the full export that retains the potential list. An absent list can never be read as no potentials.',
  },
  'substats-not-captured': {
    issue: 'Equipment substat lists were not fully captured.',
    release:
      'Every piece Orvane records carries its substat list, so on a recorded match this means the unit was fielded with fewer than six pieces, as the six-slot hold says. A unit fielded with fewer than six pieces stays held: a missing list would silently understate the build.',
  },
  'vector-missing': {
    issue: 'A complete account contribution vector is missing.',
    release:
      'Held until the unit has an account vector of 93 whole numbers. Importing the same capture again changes nothing (it is a duplicate). When the capture carried a vector this build cannot read, the stat evidence hold beside this one says so, and an app update that reads it shows the sheet on recorded matches, which are recomputed from the stored vector. When the capture carried no vector at all, nothing releases that match; later matches whose capture carries one show a sheet.',
  },
  'vector-unmapped': {
    issue: 'The account vector has additional contributions that need mapping.',
    release:
      'Blocked until the extra nonzero channels are identified. Only indexes 0, 2, 3, 12, 14 and 15 are mapped, and the mapping is still a candidate.',
  },
  'vector-bounds': {
    issue: 'The account vector is outside supported bounds.',
    release:
      'Held until the mapped channels (indexes 0, 2, 3, 12, 14 and 15) are integers within 0 to 10,000,000. Importing the same capture again changes nothing (it is a duplicate). A value outside that range needs the channel mapping reviewed; an app update that accepts it shows the sheet on recorded matches, which are recomputed from the stored vector.',
  },
  'six-slots': {
    issue: 'Six distinct equipment slots are required.',
    release:
      "Held until the unit shows six pieces in six distinct slots (Weapon, Gloves, Armor, Shoes, Necklace and Ring). A piece the decoder's gear table did not know has no slot; an app update whose table knows it fills the slot in on recorded matches when it starts. A unit fielded with fewer than six pieces stays held.",
  },
  'set-mapping': {
    issue: 'Equipment set mapping is missing or disagrees with the catalog.',
    release:
      "Held until every piece's set ID and piece count agree with the stat catalog. A piece missing from the decoder's gear table or from the stat catalog needs an app update that adds it; recorded matches pick it up when the update starts. A set ID that disagrees with the catalog needs the mapping reviewed.",
  },
  'gear-stat': {
    issue: 'An equipment stat is missing or unsupported.',
    release:
      'Blocked until the gear stat index is mapped. Only the eleven known NST stat indexes convert to a sheet stat.',
  },
  'duplicate-potential': {
    issue: 'Duplicate potential observations need review.',
    release:
      'Blocked until repeated potential rows are understood; summing them would count one node twice. Importing the same capture again changes nothing (it is a duplicate); an app update that reads such rows shows the sheet on recorded matches.',
  },
  'potential-unmapped': {
    issue: 'A potential ID or level is absent from the stat catalog.',
    release:
      'A catalog refresh with a provenance entry is required. An unknown potential level is held, never treated as zero.',
  },
  'potential-stat': {
    issue: 'A potential uses an unsupported sheet stat (including percentage speed).',
    release:
      'Blocked until percentage speed and the other unsupported potential stats are modelled; the engine has no sheet slot for them.',
  },
  conflict: {
    issue: 'Conflicting match sources must be resolved before reconstructing stats.',
    release:
      'Two recordings of this match disagree on something both saw. The store keeps the conflict rather than averaging it away or picking one, since one of two disagreeing sources is not evidence. It is released when a later recording settles it: one that saw your own team replaces a copy whose team was only inferred from your account. An app update whose rules no longer count the difference as a conflict also releases it when the app starts. Until then the sheet stays held.',
  },
} as const;

/** The code of a fixed sentence. */
export type IssueCode = keyof typeof HOLDS;

/**
 * A fixed sentence is fully described by its code. The unsupported contribution is one code for
 * any number of sentences, so it also carries the stat key that the sentence names. Its code is
 * not an IssueCode, which keeps it out of issueText; callers must narrow on code before they read
 * key.
 */
export type HoldCode = { code: IssueCode } | { code: 'unsupported-contribution'; key: string };

/**
 * What sheetHold decides about one sheet. When held is false, reasons is empty, but the reverse
 * does not follow: a sheet without a result and without issues is held with no reason to show.
 */
export interface HoldVerdict {
  /**
   * Ask this flag, not the length of reasons, whether figures may be shown.
   */
  held: boolean;
  /** Sentences, in the order in which they were raised. */
  reasons: string[];
}

/** The code of each fixed sentence, in the order in which a sheet raises them, the conflict last. */
export const HOLD_CODES: Readonly<Record<string, IssueCode>> = Object.fromEntries(
  (Object.keys(HOLDS) as IssueCode[]).map((code) => [HOLDS[code].issue, code]),
);

/**
 * Lookups go through a Map because the sentences come in as arbitrary strings. Indexing the plain
 * object HOLD_CODES with 'constructor' would find an inherited member and pass it off as a code;
 * the Map answers undefined.
 */
const BY_ISSUE: ReadonlyMap<string, IssueCode> = new Map(Object.entries(HOLD_CODES));

/**
 * The one fixed sentence that sheetHold adds itself, from its conflict argument. It is taken from
 * the table, so holdCode resolves it to 'conflict' like any other.
 */
export const CONFLICT_HOLD = HOLDS.conflict.issue;

/**
 * The trailing space is part of the prefix. unsupportedContribution writes it, and holdCode and
 * releaseCondition recognise it, so the three stay in step only as long as they share this
 * constant.
 */
export const UNSUPPORTED_CONTRIBUTION_PREFIX = 'Unsupported stat contribution: ';
/**
 * One text serves every key, because keys are open-ended and cannot each have an entry in HOLDS.
 */
const UNSUPPORTED_CONTRIBUTION_RELEASE =
  'Blocked until this contribution key is mapped to one of the eight sheet stats.';
/**
 * The answer for a sentence outside the table, so that releaseCondition has something to show for
 * any string.
 */
const UNKNOWN_RELEASE = 'No release condition is recorded for this hold yet; the sheet stays held.';

/**
 * Raising a hold through its code rather than by typing the sentence keeps the wording identical
 * to the table, and only identical wording finds its way back through holdCode.
 */
export function issueText(code: IssueCode): string {
  return HOLDS[code].issue;
}

/**
 * The key 'acc' gives 'Unsupported stat contribution: acc.'. The closing full stop is required, as
 * holdCode refuses a sentence without it. The key must not be empty, or holdCode returns null for
 * the result.
 */
export function unsupportedContribution(key: string): string {
  return `${UNSUPPORTED_CONTRIBUTION_PREFIX}${key}.`;
}

/** The code of a sentence, null for one that this build does not know. */
export function holdCode(issue: string): HoldCode | null {
  const code = BY_ISSUE.get(issue);
  // No code is an empty string, so a falsy value can only mean that the sentence is not in the
  // table.
  if (code) return { code };
  // Both ends must fit before anything is cut off. The bare prefix ends in a space and so fails
  // here, although releaseCondition accepts it.
  if (!issue.startsWith(UNSUPPORTED_CONTRIBUTION_PREFIX) || !issue.endsWith('.')) return null;
  // Cuts the prefix and just the last character: 'Unsupported stat contribution: acc.' leaves
  // 'acc', and a key with full stops of its own, such as 'a.b', survives whole.
  const key = issue.slice(UNSUPPORTED_CONTRIBUTION_PREFIX.length, -1);
  // A prefix followed only by the full stop names no contribution, so it counts as unknown.
  return key === '' ? null : { code: 'unsupported-contribution', key };
}

/** What would make a held sheet show its figures. The bare prefix stands for every unsupported contribution. */
export function releaseCondition(issue: string): string {
  // Looser than holdCode: the full stop and the key are not checked, so a cut-off sentence has a
  // release condition but no code. Testing the prefix before the table hides nothing, since no
  // fixed sentence begins with it; the nearest, 'Unsupported stat catalog version.', parts from it
  // after 'Unsupported stat c'.
  if (issue.startsWith(UNSUPPORTED_CONTRIBUTION_PREFIX)) return UNSUPPORTED_CONTRIBUTION_RELEASE;
  const code = BY_ISSUE.get(issue);
  // HOLDS is indexed only with a code that the Map returned, so the entry exists.
  return code ? HOLDS[code].release : UNKNOWN_RELEASE;
}

/** Whether the player may see a sheet's figures. Two recordings that disagree hold even a computed one. */
export function sheetHold(sheet: RankedSheet, conflict: boolean): HoldVerdict {
  // The conflict comes first and the sheet's own issues keep their order behind it: issues a and b
  // become conflict, a, b. The result is not looked at, so a computed sheet with no issues is held
  // by the conflict alone. The spread builds a new array and leaves sheet.issues untouched.
  if (conflict) return { held: true, reasons: [CONFLICT_HOLD, ...sheet.issues] };
  // The absence of a result decides, not the number of issues. A held sheet passes on its own
  // issues array, not a copy, so changing reasons would change the sheet.
  return sheet.result === null ? { held: true, reasons: sheet.issues } : { held: false, reasons: [] };
}
