// The coded fields of a match in words: its result, its end, its place and its players.
import type { MatchDetailView, MatchStatus, MatchSummaryView, SideView } from '@orvane/shared';
import { formatInteger, formatPercent } from '../formatters.ts';
import { t } from '../messages.tsx';
import { enumWord, wordsOf } from './enums.ts';
import { teamLabel } from './sides.ts';

/**
 * `unknown` is for a match that is not unfinished but whose winner was not captured.
 */
export type Verdict = 'victory' | 'defeat' | 'unfinished' | 'unknown';

/**
 * Each read looks the word up again. Copying a word into a constant would keep it in the language
 * of that moment.
 */
export const VERDICT_WORD = wordsOf<Verdict>(['victory', 'defeat', 'unfinished', 'unknown'], (verdict) =>
  t(`enum.verdict.${verdict}`),
);

export const VERDICT_TONE: Record<Verdict, string> = {
  victory: 'victory',
  defeat: 'defeat',
  unfinished: 'mute',
  unknown: 'mute',
};

/**
 * The status is tested first, so a `selfWon` stored with an unfinished match is ignored.
 */
export function verdictOf({ status, selfWon }: Pick<MatchSummaryView, 'status' | 'selfWon'>): Verdict {
  if (status === 'unfinished') return 'unfinished';
  if (selfWon === null) return 'unknown';
  return selfWon ? 'victory' : 'defeat';
}

/**
 * No mark is given for both false and null, so its absence does not prove that nobody surrendered;
 * `endFacts` tells the two apart.
 */
export function surrenderMark({ surrendered }: Pick<MatchSummaryView, 'surrendered'>): string | null {
  return surrendered === true ? t('format.surrendered') : null;
}

/** The matches of a list lack `giveUpAckSeen`. */
type Ending = Pick<MatchSummaryView, 'battleEndReason' | 'unnamedValues' | 'surrendered'> &
  Partial<Pick<MatchDetailView, 'giveUpAckSeen'>>;

/** Who gave up, how the battle ended and whether the game confirmed it, in one line. */
export function endFacts({ battleEndReason, unnamedValues, giveUpAckSeen, surrendered }: Ending): string {
  // Null is tested before truth in both choices, as it would otherwise read as a plain "no".
  return t('format.end.facts', {
    who: t(
      surrendered === null
        ? 'format.end.surrenderUnknown'
        : surrendered
          ? 'format.end.surrendered'
          : 'format.end.notSurrendered',
    ),
    reason: endState(battleEndReason, unnamedValues.battleEndReason),
    ack: t(
      giveUpAckSeen === undefined || giveUpAckSeen === null
        ? 'format.end.ackUnknown'
        : giveUpAckSeen
          ? 'format.end.ackSeen'
          : 'format.end.noAck',
    ),
  });
}

/**
 * The name comes first, then the number that the schema has no name for: null and 9 give "end
 * state 9, not named by the schema".
 */
function endState(state: string | null, unnamed: number | null): string {
  if (state !== null) return t('format.end.state', { state });
  if (unnamed !== null) return t('format.end.stateUnnamed', { value: String(unnamed) });
  return t('format.end.stateUnknown');
}

export function winnerFact({
  winnerTeam,
  unnamedValues,
}: Pick<MatchDetailView, 'winnerTeam' | 'unnamedValues'>): string {
  if (winnerTeam !== null) return t('format.winner.team', { team: teamLabel(winnerTeam) });
  const { winner } = unnamedValues;
  // Compared with null because 0 is a possible value.
  return winner === null ? t('format.winner.unknown') : t('format.winner.unnamed', { value: String(winner) });
}

/**
 * A given number wins over the name. Don't pass this function straight to `map`, which would hand
 * it the index as that number.
 */
export function modeLabel(mode: string, unnamed: number | null = null): string {
  if (unnamed !== null) return t('format.mode.unnamed', { value: String(unnamed) });
  return enumWord('mode', mode) ?? mode;
}

/**
 * A translated word wins. Without one, a known prefix is cut off and the rest made readable:
 * `MAP_BATTLE_NORTH_GATE` leaves `NORTH_GATE`, then "North Gate". Names without such a prefix are
 * returned unchanged.
 */
export function mapLabel(map: string): string {
  const word = enumWord('map', map);
  if (word !== null) return word;
  const rest = /^(?:NMT_PVP_ARENA_|MAP_BATTLE_)(.*)$/.exec(map)?.[1];
  if (rest === undefined) return map;
  const pieces = rest.toLowerCase().split('_');
  return pieces.map((piece) => piece.slice(0, 1).toUpperCase() + piece.slice(1)).join(' ');
}

/** The stored name of a mode or a map that was not captured. */
const UNSEEN = 'unknown';

/** The mode and the map of a match, as far as they were captured. */
export function modeAndMap({
  mode,
  map,
  unnamedValues: { battleType },
}: Pick<MatchDetailView, 'mode' | 'map' | 'unnamedValues'>): string {
  // A mode stored as unknown still counts as captured if its battle type has a number, which
  // `modeLabel` then shows.
  const played = mode === UNSEEN && battleType === null ? null : modeLabel(mode, battleType);
  const place = map === UNSEEN ? null : mapLabel(map);
  if (played !== null && place !== null) return t('match.band.modeOnMap', { mode: played, map: place });
  // At least one of the two is null here, so whichever is known stands alone.
  return played ?? place ?? t('match.band.noModeOrMap');
}

export function matchStatusLabel(status: MatchStatus): string {
  return t(`enum.status.${status}`);
}

/**
 * Takes any string, so a code without a word is shown as it is, unlike in `matchStatusLabel`,
 * whose type limits the codes.
 */
export function endTransportLabel(transport: string): string {
  return enumWord('endTransport', transport) ?? transport;
}

/** Guild and region of a player. */
export function playerFacts({
  guild,
  region,
}: Pick<SideView, 'guild' | 'region'>): [guild: string, region: string] {
  return [guild ?? t('format.player.noGuild'), region ?? t('format.player.regionUnknown')];
}

/**
 * Undecided matches are mentioned only above zero: 3, 2, 0 gives "3 – 2", and 1200, 3, 1 gives
 * "1,200 – 3, 1 undecided".
 */
export function recordLabel(wins: number, losses: number, undecided: number): string {
  const record = { wins: formatInteger(wins), losses: formatInteger(losses) };
  return undecided > 0
    ? t('format.record.withUndecided', { ...record, undecided })
    : t('format.record.wonLost', record);
}

/**
 * The rate is a fraction, so 0.545 reads 55%. Null means that no match was decided, which differs
 * from a rate of 0.
 */
export function formatWinRate(rate: number | null): string {
  return rate === null ? t('format.winRate.none') : formatPercent(rate);
}
