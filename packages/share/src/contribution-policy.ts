// What a contribution may carry, wherever it comes from: this much of a match leaves the computer, and no more.
import { isCalendarInstant, isPlainObject } from '@orvane/base';
import { QUALITY_ISSUES, REASON_CONFLICTING_IMPORTS } from '@orvane/store';
import { HOLD_SELF_TEAM_INFERRED, HOLD_STAT_VECTOR_LENGTH } from './contribution.ts';
import { contributionSchema, MAX_FINDINGS, validateAgainstSchema } from './json-schema.ts';

/** Every member that a contribution can have. The player reads this list before sharing. */
export const CONTRIBUTION_KEY_ALLOWLIST: readonly string[] = [
  'bans',
  'bans.draftBan',
  'bans.draftBan.opponent',
  'bans.draftBan.self',
  'bans.preBan',
  'bans.preBan.opponent',
  'bans.preBan.self',
  'clientBuild',
  'firstPick',
  'holds',
  'matchId',
  'playedAt',
  'players',
  'players[].rating',
  'players[].side',
  'players[].starLinkLevel',
  'players[].uid',
  'result',
  'result.selfTeam',
  'result.surrendered',
  'result.winnerTeam',
  'rosters',
  'rosters[].side',
  'rosters[].units',
  'rosters[].units[].bannedInDraft',
  'rosters[].units[].equipment',
  'rosters[].units[].equipment[].level',
  'rosters[].units[].equipment[].mainStat',
  'rosters[].units[].equipment[].mainStat.statId',
  'rosters[].units[].equipment[].mainStat.valueRaw',
  'rosters[].units[].equipment[].setId',
  'rosters[].units[].equipment[].substats',
  'rosters[].units[].equipment[].substats[].statId',
  'rosters[].units[].equipment[].substats[].valueRaw',
  'rosters[].units[].equipment[].templateId',
  'rosters[].units[].favor',
  'rosters[].units[].fielded',
  'rosters[].units[].journey',
  'rosters[].units[].journey.endurance',
  'rosters[].units[].journey.focus',
  'rosters[].units[].journey.protection',
  'rosters[].units[].journey.strength',
  'rosters[].units[].journey.vitality',
  'rosters[].units[].level',
  'rosters[].units[].limitBreak',
  'rosters[].units[].potentials',
  'rosters[].units[].potentials[].id',
  'rosters[].units[].potentials[].level',
  'rosters[].units[].resonance',
  'rosters[].units[].sigil',
  'rosters[].units[].skillLevels',
  'rosters[].units[].statVector',
  'rosters[].units[].templateId',
  'rotation',
  'rotation.entries',
  'rotation.entries[].gameId',
  'rotation.entries[].level',
  'rotation.weekOf',
  'schemaVersion',
  'schemaVersionDecoded',
  'seasonKey',
];

/** Names that no member may have at any depth. They still protect players if the list above ever allows too much. */
const FORBIDDEN_KEYS: readonly string[] = [
  'displayName',
  'display_name',
  'name',
  'nickname',
  'guild',
  'guildName',
  'guild_name',
  'pseudonym',
  'region',
  'profileText',
  'profile_text',
  'player',
  'title',
  'country',
  'profileIcon',
  'profileFrame',
  'notes',
  'note',
  'evidence',
  'evidencePath',
  'evidence_path',
  'raw',
  'rawFields',
  'raw_fields',
  'frames',
  'packets',
  'packet',
  'capture',
  'path',
  'source',
  'ip',
  'clientIp',
  'client_ip',
  'serverKey',
  'server_key',
  'sessionKey',
  'session_key',
];

const CONTRIBUTION_HOLDS: ReadonlySet<unknown> = new Set([
  ...QUALITY_ISSUES,
  REASON_CONFLICTING_IMPORTS,
  HOLD_SELF_TEAM_INFERRED,
  HOLD_STAT_VECTOR_LENGTH,
]);
const ID_LIMIT = 2n ** 63n;

/** Everything that is wrong with a contribution; nothing when it may be shared. */
export function validateContribution(value: unknown, at = '$'): string[] {
  return listed(at, [
    ...validateAgainstSchema(contributionSchema(), value, { path: at }),
    ...contributionPolicyErrors(value, at),
  ]);
}

/** Checks what the schema cannot express. Also checks all keys, so that privacy does not rest on the schema alone. */
export function contributionPolicyErrors(value: unknown, at = '$'): string[] {
  const disallowed: string[] = [];
  const forbidden: string[] = [];
  walkKeys(value, at, (name, path, location) => {
    if (!ALLOWED.has(path)) disallowed.push(`${location}: key is not in the contribution allowlist`);
    if (FORBIDDEN.has(name)) forbidden.push(`${location}: forbidden key`);
  });
  return [...disallowed, ...forbidden, ...contributionSemanticErrors(value, at)];
}

/** Each finding once, and at most `MAX_FINDINGS` of them. */
export function listed(at: string, findings: readonly string[]): string[] {
  const distinct = [...new Set(findings)];
  const unlisted = distinct.length - MAX_FINDINGS;
  if (unlisted <= 0) return distinct;
  return [...distinct.slice(0, MAX_FINDINGS), `${at}: ${unlisted} more findings not listed`];
}

// ---- Keys. ----

const ALLOWED: ReadonlySet<string> = new Set(CONTRIBUTION_KEY_ALLOWLIST);
const FORBIDDEN: ReadonlySet<string> = new Set(FORBIDDEN_KEYS);

/** Visits every member of every record in the value. A member's `path` is written as in the allowlist. */
function walkKeys(
  value: unknown,
  at: string,
  visit: (name: string, path: string, location: string) => void,
  path = '',
): void {
  if (Array.isArray(value)) {
    for (const [index, item] of value.entries()) {
      // Most items are numbers, and have no members to visit.
      if (typeof item === 'object') walkKeys(item, `${at}[${index}]`, visit, `${path}[]`);
    }
  } else if (isPlainObject(value)) {
    for (const [name, part] of Object.entries(value)) {
      const below = path === '' ? name : `${path}.${name}`;
      visit(name, below, `${at}.${name}`);
      walkKeys(part, `${at}.${name}`, visit, below);
    }
  }
}

// ---- Values. ----

function contributionSemanticErrors(value: unknown, at: string): string[] {
  if (!isPlainObject(value)) return [];
  const { matchId, playedAt, holds } = value;
  const errors: string[] = [];
  if (typeof matchId === 'string' && /^[0-9]+$/.test(matchId) && BigInt(matchId) >= ID_LIMIT) {
    errors.push(`${at}.matchId: must be below 2^63`);
  }
  if (typeof playedAt === 'string' && !isCalendarInstant(playedAt)) {
    errors.push(`${at}.playedAt: is not a valid instant`);
  }
  for (const [index, hold] of Array.isArray(holds) ? holds.entries() : []) {
    if (typeof hold === 'string' && !CONTRIBUTION_HOLDS.has(hold)) {
      errors.push(`${at}.holds[${index}]: not in the holds vocabulary`);
    }
  }
  // The schema checks this as well. It is checked twice, because mixed-up sides could tell who the opponent is.
  for (const list of ['players', 'rosters']) {
    const entries = value[list];
    if (!Array.isArray(entries)) continue;
    for (const [index, entry] of entries.slice(0, 2).entries()) {
      const side = index === 0 ? 'self' : 'opponent';
      if (!isPlainObject(entry) || entry.side !== side) {
        errors.push(`${at}.${list}[${index}].side: must be "${side}"`);
      }
    }
  }
  return errors;
}
