// Why a sheet shows no figures. A sheet gives each reason as an English sentence, which can be read without the page's
// messages. `holdCode` finds the code of a sentence, and the page has its own text for each code.
import type { RankedSheet } from './types.ts';

/** The sentences by code, in the order in which a sheet raises them. */
export const ISSUES = {
  'not-ranked': 'This is not a ranked match.',
  'catalog-version': 'Unsupported stat catalog version.',
  'character-missing': 'Character stat data is unavailable.',
  bloom: 'This Champion can Bloom; the captured form flag needs verification.',
  'level-resonance': 'Unexpected ranked level or resonance; check the packet mapping.',
  'star-level': 'Star level is missing or outside the passive table.',
  'sigil-stage': 'Sigil stage is missing or unsupported.',
  'favor-level': 'Favor level is missing or unsupported.',
  'journey-range': 'Journey stats are missing or outside the supported range.',
  'journey-class': 'Journey class conversion is unavailable.',
  'evidence-missing': 'Stat evidence is unavailable; re-import the original source to refresh older matches.',
  'evidence-malformed': 'Stat evidence is malformed or conflicts across retained sources.',
  'potentials-not-captured': 'The potential list was not captured; missing is not an empty list.',
  'substats-not-captured': 'Equipment substat lists were not fully captured.',
  'vector-missing': 'A complete account contribution vector is missing.',
  'vector-unmapped': 'The account vector has additional contributions that need mapping.',
  'vector-bounds': 'The account vector is outside supported bounds.',
  'six-slots': 'Six distinct equipment slots are required.',
  'set-mapping': 'Equipment set mapping is missing or disagrees with the catalog.',
  'gear-stat': 'An equipment stat is missing or unsupported.',
  'duplicate-potential': 'Duplicate potential observations need review.',
  'potential-unmapped': 'A potential ID or level is absent from the stat catalog.',
  'potential-stat': 'A potential uses an unsupported sheet stat (including percentage speed).',
  conflict: 'Conflicting match sources must be resolved before reconstructing stats.',
} as const;

/** The code of a fixed sentence. */
export type IssueCode = keyof typeof ISSUES;

type HoldCode = { code: IssueCode } | { code: 'unsupported-contribution'; key: string };

interface HoldVerdict {
  held: boolean;
  /** Sentences, in the order in which they were raised. */
  reasons: string[];
}

/** The code of each fixed sentence. */
export const HOLD_CODES: Readonly<Record<string, IssueCode>> = Object.fromEntries(
  (Object.keys(ISSUES) as IssueCode[]).map((code) => [ISSUES[code], code]),
);

/** The same as a map, since `HOLD_CODES` would find something for the text "constructor". */
const BY_ISSUE: ReadonlyMap<string, IssueCode> = new Map(Object.entries(HOLD_CODES));

export const CONFLICT_HOLD = ISSUES.conflict;

export const UNSUPPORTED_CONTRIBUTION_PREFIX = 'Unsupported stat contribution: ';

export function unsupportedContribution(key: string): string {
  return `${UNSUPPORTED_CONTRIBUTION_PREFIX}${key}.`;
}

/** The code of a sentence, null for one that this build does not know. */
export function holdCode(issue: string): HoldCode | null {
  const code = BY_ISSUE.get(issue);
  if (code) return { code };
  if (!issue.startsWith(UNSUPPORTED_CONTRIBUTION_PREFIX) || !issue.endsWith('.')) return null;
  const key = issue.slice(UNSUPPORTED_CONTRIBUTION_PREFIX.length, -1);
  return key === '' ? null : { code: 'unsupported-contribution', key };
}

/** Whether a sheet's figures are hidden from the player, and why. A conflict between recordings always hides them. */
export function sheetHold(sheet: RankedSheet, conflict: boolean): HoldVerdict {
  if (conflict) return { held: true, reasons: [CONFLICT_HOLD, ...sheet.issues] };
  return sheet.result === null ? { held: true, reasons: sheet.issues } : { held: false, reasons: [] };
}
