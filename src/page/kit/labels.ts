// The coded fields of a match, a unit or a battle in words.
import type {
  CaptureState,
  MatchDetailView,
  MatchStatus,
  MatchSummaryView,
  SheetStat,
  SideName,
  SideView,
  StatLineView,
  TeamName,
  UnitRef,
} from '@orvane/shared';
import { enumValue, enumWord, wordsOf } from './enums.ts';
import {
  firstGrapheme,
  formatInteger,
  formatList,
  formatNumber,
  formatPercent,
  formatPercentValue,
  graphemes,
  isWide,
  type NumberOptions,
} from './formatters.ts';
import { t } from './messages.tsx';
import { sideRef, sideSelect, teamLabel } from './sides.ts';
import { lookUp, SHEET_STAT_TERM, SKILL_SLOT_TERM, STAT_TERM, term, WIRE_SLOT_TERM } from './terms.ts';

export * from './enums.ts';
export * from './sides.ts';

/** A stored value with every digit it has. */
export const ALL_DECIMALS: NumberOptions = { maxDecimals: 20, grouping: false };

/** Stats whose stored value is a percentage. */
export const PERCENT_STATS: ReadonlySet<string> = new Set([
  'NST_NV_RATE_ATK',
  'NST_NV_RATE_HP',
  'NST_NV_RATE_DEF',
  'NST_RATE_CRITICAL',
  'NST_RATE_CRITICAL_DAMAGE',
  'NST_RATE_EFFECT_HIT',
  'NST_RATE_EFFECT_EVADE',
]);

/** The skill slots of the game data. */
export const CATALOG_SLOTS: ReadonlySet<string> = new Set(['basic', 'special', 'hyper', 'passive', 'astand']);

/** Data-quality issues that concern one side, and arrive with "self_" or "opponent_" before them. */
export const SIDE_ISSUES: ReadonlySet<string> = new Set([
  'identity_unknown',
  'duplicate_units',
  'team_incomplete',
  'unit_unknown',
  'equipment_incomplete',
  'equipment_slots_unknown',
  'equipment_fields_unknown',
  'progression_incomplete',
  'duplicate_equipment_slot',
]);

export type Verdict = 'victory' | 'defeat' | 'unfinished' | 'unknown';

export const VERDICT_WORD = wordsOf<Verdict>(['victory', 'defeat', 'unfinished', 'unknown'], (verdict) =>
  t(`enum.verdict.${verdict}`),
);

export const SHEET_STAT_LABELS = wordsOf(Object.keys(SHEET_STAT_TERM) as SheetStat[], (stat) =>
  term(SHEET_STAT_TERM[stat]),
);

export function unitLabel({ name, templateId }: Pick<UnitRef, 'name' | 'templateId'>): string {
  return name ?? t('format.unit.unnamed', { id: String(templateId) });
}

/** The letters that a portrait shows when it has no picture. */
export function monogram(name: string | null, templateId: number): string {
  if (name === null || name.trim() === '') return `#${String(templateId).slice(-2)}`;
  const variant = /[(（](.*?)[)）]/s.exec(name)?.[1]?.trim() ?? '';
  const base = name.replace(/\s*[(（].*[)）]\s*/s, '').trim();
  const [first = '', second = ''] = graphemes(base);
  const head = first.toUpperCase();
  if (isWide(head)) return head;
  return head + (variant === '' ? second.toLowerCase() : firstGrapheme(variant).toUpperCase());
}

export function modeLabel(mode: string, unnamed: number | null = null): string {
  if (unnamed !== null) return t('format.mode.unnamed', { value: String(unnamed) });
  return enumWord('mode', mode) ?? mode;
}

export function mapLabel(map: string): string {
  const word = enumWord('map', map);
  if (word !== null) return word;
  const rest = /^(?:NMT_PVP_ARENA_|MAP_BATTLE_)(.*)$/.exec(map)?.[1];
  if (rest === undefined) return map;
  const pieces = rest.toLowerCase().split('_');
  return pieces.map((piece) => piece.slice(0, 1).toUpperCase() + piece.slice(1)).join(' ');
}

export function statLabel({ stat, statId }: Pick<StatLineView, 'stat' | 'statId'>): string {
  if (stat === null) {
    return statId === null ? t('format.stat.notCaptured') : t('format.stat.numbered', { id: String(statId) });
  }
  const id = lookUp(STAT_TERM, stat);
  return id === null ? stat : term(id);
}

export function statValue({
  stat,
  value,
  valueRaw,
}: Pick<StatLineView, 'stat' | 'value' | 'valueRaw'>): string {
  if (value === null) return valueRaw === null ? t('format.value.notCaptured') : rawValue(valueRaw);
  if (stat !== null && PERCENT_STATS.has(stat)) return formatPercentValue(value, ALL_DECIMALS);
  return stat !== null && unscaledRate(stat) ? rawValue(value) : formatNumber(value, ALL_DECIMALS);
}

/** A rate whose scale nothing tells: its stored number is shown as it is. */
function unscaledRate(stat: string): boolean {
  return /^NST_(NV_)?RATE_/.test(stat) && !PERCENT_STATS.has(stat);
}

function rawValue(value: number): string {
  return t('format.value.raw', { value: String(value) });
}

/** A figure of a stat sheet; a percentage is a ratio. */
export function sheetNumber(value: number, percent: boolean): string {
  return percent ? formatPercent(value, { decimals: 2, grouping: false }) : formatInteger(Math.round(value));
}

/** A figure of the ledger behind a stat sheet. */
export function ledgerNumber(value: number | null, kind: string): string {
  if (value === null) return t('format.na');
  if (kind === 'rate') return formatPercent(value, { decimals: 1, grouping: false });
  return formatNumber(Math.round(value * 10) / 10, { maxDecimals: 1 });
}

export function skillSlotTerm(slot: string | null): string | null {
  return slot !== null && CATALOG_SLOTS.has(slot) ? lookUp(SKILL_SLOT_TERM, slot) : null;
}

export function skillSlotLabel(slot: string | null): string {
  if (slot === null) return t('format.slot.unknown');
  const id = skillSlotTerm(slot);
  return id === null ? (enumWord('slot', slot) ?? slot) : term(id);
}

const WIRE_SLOTS = Object.keys(WIRE_SLOT_TERM);

/** The term of a skill slot that the battle packets give by its number or its name. */
export function wireSlotTerm(slot: number | string | null): string | null {
  if (slot === null) return null;
  const name = typeof slot === 'number' ? WIRE_SLOTS[slot - 1] : slot;
  return name === undefined ? null : lookUp(WIRE_SLOT_TERM, name);
}

export function wireSlotLabel(slot: number | string | null): string | null {
  if (slot === null) return null;
  const id = wireSlotTerm(slot);
  if (id !== null) return term(id);
  return typeof slot === 'number' ? t('format.slot.numbered', { n: slot }) : slot;
}

const SLOT_RANKS: Readonly<Record<string, number>> = {
  passive: 0,
  astand: 0,
  basic: 1,
  attack2: 1,
  special: 2,
  special2: 2,
  hyper: 3,
  hyper2: 3,
};

/** The place of a skill in a list of skills; unknown slots come last. */
export function skillSlotRank(slot: string | null): number {
  return (slot === null ? null : lookUp(SLOT_RANKS, slot)) ?? 9;
}

export function verdictOf({ status, selfWon }: Pick<MatchSummaryView, 'status' | 'selfWon'>): Verdict {
  if (status === 'unfinished') return 'unfinished';
  if (selfWon === null) return 'unknown';
  return selfWon ? 'victory' : 'defeat';
}

export function surrenderMark({ surrendered }: Pick<MatchSummaryView, 'surrendered'>): string | null {
  return surrendered === true ? t('format.surrendered') : null;
}

type Ending = Pick<MatchSummaryView, 'battleEndReason' | 'unnamedValues' | 'surrendered'> &
  Partial<Pick<MatchDetailView, 'giveUpAckSeen'>>;

/** Who gave up, how the battle ended and whether the game confirmed it, in one line. */
export function endFacts({ battleEndReason, unnamedValues, giveUpAckSeen, surrendered }: Ending): string {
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
  return winner === null ? t('format.winner.unknown') : t('format.winner.unnamed', { value: String(winner) });
}

/** Guild and region of a player. */
export function playerFacts({
  guild,
  region,
}: Pick<SideView, 'guild' | 'region'>): [guild: string, region: string] {
  return [guild ?? t('format.player.noGuild'), region ?? t('format.player.regionUnknown')];
}

export function recordLabel(wins: number, losses: number, undecided: number): string {
  const record = { wins: formatInteger(wins), losses: formatInteger(losses) };
  return undecided > 0
    ? t('format.record.withUndecided', { ...record, undecided })
    : t('format.record.wonLost', record);
}

export function formatWinRate(rate: number | null): string {
  if (rate === null) return t('format.winRate.none');
  return formatPercentValue(Math.round(rate * 100), { grouping: false });
}

export function breakSkillLevel(level: number, maxLevel: number | null): string {
  const full = maxLevel !== null && level >= maxLevel;
  return t(full ? 'format.breakSkill.max' : 'format.breakSkill.asRecorded', { level: String(level) });
}

export function shortHash(hex: string | null, length = 12): string {
  return hex === null || hex === '' ? t('format.hash.none') : hex.slice(0, length);
}

/** How many matches were left out for which reasons; an empty text when none was. */
export function skipsSentence(skipped: readonly { reason: string; count: number }[]): string {
  return formatList(
    skipped.map(
      ({ reason, count }) =>
        (enumValue('skip', reason) && enumWord('skipCount', reason, { n: count })) ??
        t('format.skipped.unknown', { n: count, reason }),
    ),
  );
}

export function updaterWord(state: string): string {
  return enumWord('updater', state) ?? state;
}

export function matchStatusLabel(status: MatchStatus): string {
  return t(`enum.status.${status}`);
}

export function captureStateLabel(state: CaptureState): string {
  return t(`enum.captureState.${state}`);
}

export function endTransportLabel(transport: string): string {
  return enumWord('endTransport', transport) ?? transport;
}

/** The word of an attack type that is no game term. */
export function attackTypeLabel(type: string): string | null {
  return enumWord('attackType', type);
}

const SIDE_ISSUE = /^(self|opponent)_(.+)$/;

export function issueLabel(code: string, selfTeam: TeamName | null): string {
  const [, side, issue = ''] = SIDE_ISSUE.exec(code) ?? [];
  if (SIDE_ISSUES.has(issue)) {
    const words = enumWord('issue', issue, sideSelect(sideRef(side as SideName, selfTeam)));
    if (words !== null) return words;
  }
  // A side's issue that does not name its side has no words that would be true.
  return SIDE_ISSUES.has(code) ? code : (enumWord('issue', code) ?? code);
}
