// What the matches against each player come to. That of past weeks is kept together, as there are tens of thousands.
import { randomUUID } from 'node:crypto';
import type { StoreContext } from '../context.ts';
import { getSetting, setSetting } from '../settings.ts';
import { wholeText, withChecksum } from './checksums.ts';
import { FACED_PLAYERS, type FacedPlayer, PAST_FACED } from './faced-players.ts';
import { keepPast, keptPast, newestWeek } from './kept-past.ts';
import { readWeeks } from './kept-weeks.ts';
import { recordVersion } from './unchanged.ts';

/** A short list, like that of one match. Each fielded unit comes last, with the number of matches behind it. */
export type FacedSum = [
  uid: string,
  matchId: string,
  startedAt: string | null,
  starLinkLevel: number | null,
  rating: number | null,
  firstSeen: string | null,
  wins: number,
  losses: number,
  undecided: number,
  ...units: number[],
];

/** Where the units begin. */
const UNITS = 9;
const PLAYERS_AT_ONCE = 2_000;

type FacedSums = Map<string, FacedSum>;

/** By the players' uids. Each step reads a week of matches, or some of the players that were kept. */
export function* readFaced(context: StoreContext): Generator<void, FacedSums> {
  const version = recordVersion(context.driver);
  const until = newestWeek(context.driver);
  const kept = keptPast(context, PAST_FACED);
  const past = kept && (yield* sumsIn(context, kept.text));
  const faced: FacedSums = past ?? new Map();
  const [newest = [], ...others] = yield* readWeeks(context, FACED_PLAYERS, past && kept!.until);
  for (const players of others) {
    for (const player of players) addMatch(faced, player);
    yield;
  }
  if (until !== null && (past === null || others.length > 0)) {
    try {
      const text = yield* keepSums(context, faced);
      // What was stored since may be missing in it.
      if (recordVersion(context.driver) === version) keepPast(context, PAST_FACED, { until, text });
    } catch {
      // A locked database or a full disk takes nothing from the answer.
    }
  }
  for (const player of newest) addMatch(faced, player);
  return faced;
}

function addMatch(
  faced: FacedSums,
  [uid, matchId, startedAt, selfWon, starLinkLevel, rating, ...templateIds]: FacedPlayer,
): void {
  let sum = faced.get(uid);
  if (sum === undefined) {
    sum = [uid, matchId, startedAt, starLinkLevel, rating, startedAt, 0, 0, 0];
    faced.set(uid, sum);
  } else {
    const [, newestId, newestStart, , , firstSeen] = sum;
    const isNewer =
      startedAt === newestStart
        ? BigInt(matchId) > BigInt(newestId)
        : (startedAt ?? '') > (newestStart ?? '');
    if (isNewer) [sum[1], sum[2], sum[3], sum[4]] = [matchId, startedAt, starLinkLevel, rating];
    if (startedAt !== null && (firstSeen === null || startedAt < firstSeen)) sum[5] = startedAt;
  }
  if (selfWon === null) sum[8]++;
  else sum[selfWon === 1 ? 6 : 7]++;
  for (const templateId of templateIds) countUnit(sum, templateId);
}

function countUnit(sum: FacedSum, templateId: number): void {
  for (let at = UNITS; at < sum.length; at += 2) {
    if (sum[at] !== templateId) continue;
    (sum[at + 1] as number)++;
    return;
  }
  sum.push(templateId, 1);
}

/** How often the player fielded each unit, the most fielded first. */
export function fieldedUnits(sum: FacedSum): { templateId: number; count: number }[] {
  const units: { templateId: number; count: number }[] = [];
  for (let at = UNITS; at < sum.length; at += 2)
    units.push({ templateId: sum[at] as number, count: sum[at + 1] as number });
  return units.sort((a, b) => b.count - a.count || a.templateId - b.templateId);
}

// ---- As texts, none of which takes long to read. ----

/** What belongs together begins with the same name. */
const partKey = (part: number) => `past_faced_part.${part}`;

/** Gives the name of the parts, and their number. */
function* keepSums(context: StoreContext, faced: FacedSums): Generator<void, string> {
  const name = randomUUID();
  const sums = [...faced.values()];
  let part = 0;
  for (let from = 0; from < sums.length; from += PLAYERS_AT_ONCE) {
    const text = JSON.stringify(sums.slice(from, from + PLAYERS_AT_ONCE));
    setSetting(context, partKey(part++), `${name} ${withChecksum(text)}`);
    yield;
  }
  return `${name} ${part}`;
}

/** Null when a part is damaged, or was written for another past. */
function* sumsIn(context: StoreContext, text: string): Generator<void, FacedSums | null> {
  const [name = '', parts] = text.split(' ');
  if (parts === undefined) return null;
  const faced: FacedSums = new Map();
  for (let part = 0; part < Number(parts); part++) {
    const kept = getSetting(context, partKey(part));
    const text = kept?.startsWith(`${name} `) ? wholeText(kept.slice(name.length + 1)) : null;
    if (text === null) return null;
    for (const sum of JSON.parse(text) as FacedSum[]) faced.set(sum[0], sum);
    yield;
  }
  return faced;
}
