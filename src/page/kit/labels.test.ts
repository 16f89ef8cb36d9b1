/*
 * Checks the wording functions against literal English text, so a reworded message or a changed
 * fallback fails here. They read one active locale shared by the whole module, which is why it is
 * put back to English before each test and only the game-term tests switch it. Most tests gather
 * several calls into one array and compare it at once, setting known codes beside unknown, null
 * and zero ones. Unknown codes are expected to come back unchanged or with their number, never as
 * an error.
 */
import { ENGLISH_STATE, type GameTerms, type LocaleState, setActiveLocale } from '@orvane/shared';
import { QUALITY_ISSUES } from '@orvane/store';
import { afterAll, beforeEach, describe, expect, it, test } from 'vitest';
import {
  breakSkillLevel,
  endFacts,
  formatWinRate,
  issueLabel,
  ledgerNumber,
  mapLabel,
  modeLabel,
  monogram,
  playerFacts,
  recordLabel,
  SHEET_STAT_LABELS,
  sheetNumber,
  shortHash,
  sideRef,
  sideSelect,
  skillSlotLabel,
  skillSlotLetter,
  skillSlotRank,
  skillSlotTerm,
  skipsSentence,
  statLabel,
  statValue,
  surrenderMark,
  teamLabel,
  unitLabel,
  VERDICT_WORD,
  verdictOf,
  winnerFact,
  wireSlotLabel,
} from './labels.ts';
import { t } from './messages.tsx';
import { fillGameTemplate, gameText, term, termParam } from './terms.ts';

/**
 * The only game text in the default state is the English one for `TT_GOLD`. Any other id has to
 * come from the program's own words or be shown as the id.
 */
const ENGLISH_TERMS: GameTerms = { data: {}, ui: {}, en: { TT_GOLD: 'Gold' } };

/**
 * Builds a complete state from the English one at each call. Nothing carries over from an earlier
 * `speak`, so a language that is left out goes back to its English default.
 */
function speak(state: Partial<LocaleState>): void {
  setActiveLocale({ ...ENGLISH_STATE, terms: ENGLISH_TERMS, ...state });
}
beforeEach(() => speak({}));
afterAll(() => setActiveLocale(ENGLISH_STATE));

describe('game terms', () => {
  const BREAK = 'SI_ORBITAL_ARRAY_SKILL';
  // The English table says "Orbital" on purpose: it differs from the program's "Break Skill", so a
  // lookup that took the wrong source would show.
  const korean: GameTerms = { data: { [BREAK]: '브레이크' }, ui: {}, en: { [BREAK]: 'Orbital' } };

  it('are the program’s own where English is wanted, the game’s in every other language', () => {
    // The program's own word wins for the Break Skill, `TT_GOLD` comes from the game's English
    // table, and the ids without either are returned as they are.
    expect([term(BREAK), gameText(BREAK)]).toEqual(['Break Skill', { 'data-verbatim': '' }]);
    expect([term('TT_GOLD'), term('TT_NOWHERE'), term('NST_RATE_HIT')]).toEqual([
      'Gold',
      'TT_NOWHERE',
      'NST_RATE_HIT',
    ]);
    // With Korean game data on an English interface, `term` gives the Korean word and `gameText`
    // marks it as `ko`, while `termParam` stays English.
    speak({ data: 'ko', terms: korean });
    expect([term(BREAK), gameText(BREAK).lang, termParam(BREAK)]).toEqual(['브레이크', 'ko', 'Break Skill']);
    // Once the interface is Korean too, the text is in the language around it and needs no `lang`.
    speak({ data: 'ko', ui: 'ko', terms: korean });
    expect([gameText(BREAK).lang, gameText().lang]).toEqual([undefined, undefined]);
  });

  it('fall back to English, and say so on another interface', () => {
    // The default terms hold no Thai word, so the Break Skill falls back to English and is marked
    // `en`. Without an id, `gameText` reports the data language, `th`.
    speak({ data: 'th', ui: 'ko' });
    expect([term(BREAK), gameText(BREAK).lang, gameText().lang]).toEqual(['Break Skill', 'en', 'th']);
    speak({ data: 'th' });
    expect(gameText(BREAK).lang).toBeUndefined();
  });

  it('inside a sentence follow the interface', () => {
    // Only the Break Skill has a Japanese interface term here, so the other id shows the English
    // fallback.
    speak({ ui: 'ja', terms: { ...ENGLISH_TERMS, ui: { [BREAK]: 'ブレイク' } } });
    expect([termParam(BREAK), termParam('SI_COSMO_GATE')]).toEqual(['ブレイク', 'Cosmo Gate']);
  });

  it('stand out in the accented interface, whose language counts as English', () => {
    speak({ ui: 'en-XA' });
    expect([term(BREAK), gameText(BREAK).lang]).toEqual(['⟪Ɓŕéáķ Šķíļļ⟫', undefined]);
  });

  it('have their holes filled', () => {
    // A hole whose value is null or missing keeps its braces, but 0 is a value and fills its hole.
    expect([fillGameTemplate('T{0}', [3]), fillGameTemplate('{1}/{0}/{2}', [0, null])]).toEqual([
      'T3',
      '{1}/0/{2}',
    ]);
  });
});

// The id's last two digits stand in for a blank name: 20407 gives #07. Otherwise the base name
// gives the first letter and the bracketed variant the second, even if the brackets come first. A
// wide first character stands alone, variant or not.
test.each<[string | null, number, string]>([
  [null, 20407, '#07'],
  ['  ', 7, '#7'],
  ['Abc (Def)', 1, 'AD'],
  ['Abc（def）', 1, 'AD'],
  ['abC', 1, 'Ab'],
  ['(Def) Abc', 1, 'AD'],
  ['星辰', 1, '星'],
  ['하루 (달)', 1, '하'],
  ['A', 1, 'A'],
])('the monogram of %s', (name, id, letters) => {
  expect(monogram(name, id)).toBe(letters);
});

test('a side is spoken of as you, the opponent, the boss, or by its team', () => {
  // Runs the result through a real message, so the parameters of `sideSelect` are checked together
  // with the wording that they choose.
  const roster = (...args: Parameters<typeof sideRef>) =>
    t('match.roster.aria', sideSelect(sideRef(...args)));
  // With the player in team B the sides are "you" and "the opponent". If the team is unknown,
  // `self` counts as team A and both sides are named by team.
  expect([
    roster('self', 'Bteam'),
    roster('opponent', 'Bteam'),
    roster('self', null),
    roster('opponent', null),
  ]).toEqual(['Your roster', "Opponent's roster", "Ateam's roster", "Bteam's roster"]);
  expect(sideRef('opponent', 'Bteam')).toEqual({ side: 'opponent', placed: true, team: 'Ateam' });
  // Only the opponent's side turns into the boss; the player's own side stays `self` in the same
  // fight.
  expect(sideSelect(sideRef('opponent', 'Ateam', 'boss'))).toEqual({ side: 'boss', team: 'Bteam' });
  expect(sideSelect(sideRef('self', 'Ateam', 'boss')).side).toBe('self');
});

test.each([
  ['self_team_incomplete', 'Your team does not have four units'],
  ['opponent_team_incomplete', 'Bteam does not have four units'],
  ['team_incomplete', 'team_incomplete'],
  ['self_new_issue', 'self_new_issue'],
  ['not_ranked', 'Not a ranked match'],
])('the issue %s', (code, words) => {
  // Codes of the player's side run with a known team, the others with none. That is why the
  // opponent's issue names Bteam instead of speaking of the opponent.
  expect(issueLabel(code, code.startsWith('self') ? 'Ateam' : null)).toBe(words);
});

test('every issue that a stored match can have is worded', () => {
  // A code without words is returned unchanged, so the filter keeps just the unworded ones and a
  // failure lists them.
  expect(QUALITY_ISSUES.filter((code) => issueLabel(code, 'Ateam') === code)).toEqual([]);
});

describe('a match', () => {
  const unnamedValues = { battleType: null, winner: null, battleEndReason: null };

  it('has a verdict only when it ended', () => {
    // An unfinished match has no result even when `selfWon` is true, whereas a `held` one still
    // counts as a defeat.
    const verdicts = [
      verdictOf({ status: 'unfinished', selfWon: true }),
      verdictOf({ status: 'complete', selfWon: null }),
      verdictOf({ status: 'held', selfWon: false }),
    ];
    expect(verdicts.map((verdict) => VERDICT_WORD[verdict])).toEqual([
      'Unfinished',
      'Result unknown',
      'Defeat',
    ]);
    expect([surrenderMark({ surrendered: true }), surrenderMark({ surrendered: null })]).toEqual([
      'surrendered',
      null,
    ]);
  });

  it('tells how it ended as far as it is known', () => {
    // `giveUpAckSeen` is left out here, as in a list of matches, and must read like an unknown
    // one.
    const unknown = { surrendered: null, battleEndReason: null, unnamedValues };
    expect(endFacts(unknown)).toBe('surrender unknown; end state not decoded; give-up ack unknown');
    const known = { surrendered: true, battleEndReason: 'GiveUp', unnamedValues, giveUpAckSeen: true };
    expect(endFacts(known)).toBe('you surrendered; end state GiveUp; give-up ack seen');
    const unnamed = { surrendered: false, battleEndReason: null, giveUpAckSeen: false };
    expect(endFacts({ ...unnamed, unnamedValues: { ...unnamedValues, battleEndReason: 9 } })).toBe(
      'you did not surrender; end state 9, not named by the schema; no give-up ack',
    );
    // Winner 0 is a captured value that has no name, so it must not read as unknown.
    expect([
      winnerFact({ winnerTeam: 'Ateam', unnamedValues }),
      winnerFact({ winnerTeam: null, unnamedValues: { ...unnamedValues, winner: 0 } }),
      winnerFact({ winnerTeam: null, unnamedValues }),
    ]).toEqual(['Ateam won', 'result 0, not named by the schema', 'winner unknown']);
  });

  it('names its mode, map and players, and shows new codes as they are', () => {
    expect([modeLabel('NBT_PVP_RANK_SINGLE'), modeLabel('NBT_NEW'), modeLabel('x', 7)]).toEqual([
      'Ranked',
      'NBT_NEW',
      'battle type 7 (not named by the schema)',
    ]);
    expect(['NMT_PVP_ARENA_ORBITAL', 'MAP_BATTLE_NORTH_GATE', 'ELSEWHERE'].map(mapLabel)).toEqual([
      'Orbital',
      'North Gate',
      'ELSEWHERE',
    ]);
    expect(playerFacts({ guild: null, region: 'KR' })).toEqual(['no guild', 'KR']);
    // `constructor` exists on every plain object, so it shows that the word lookup ignores
    // inherited properties.
    expect([teamLabel('Ateam'), teamLabel('constructor')]).toEqual(['Ateam', 'constructor']);
    expect(unitLabel({ name: null, templateId: 1015 })).toBe('unit #1015');
  });
});

test('stat lines say what was captured', () => {
  const line = { stat: null, statId: null, value: null, valueRaw: null };
  expect([statLabel(line), statLabel({ ...line, statId: 1200 })]).toEqual(['stat not captured', 'stat 1200']);
  expect([statLabel({ ...line, stat: 'NST_ATK' }), statLabel({ ...line, stat: 'NST_NEW' })]).toEqual([
    'ATK',
    'NST_NEW',
  ]);
  // One line for each path through `statValue`: nothing captured, only a raw number, a percentage,
  // a rate of unknown scale, and a plain value with all its decimals.
  const values = [
    line,
    { ...line, valueRaw: 4 },
    { ...line, stat: 'NST_RATE_CRITICAL', value: 12.5 },
    { ...line, stat: 'NST_RATE_HIT', value: 3500 },
    { ...line, stat: 'NST_ATK', value: 1234.56789 },
  ];
  expect(values.map(statValue)).toEqual(['value not captured', 'raw 4', '12.5%', 'raw 3500', '1234.56789']);
  expect(SHEET_STAT_LABELS.eff_resist).toBe('Effect RES');
  expect([sheetNumber(0.155, true), sheetNumber(1234.5, false)]).toEqual(['15.50%', '1,235']);
  // 1234.25 becomes 12342.5 tenths, which round up to 12343 and give 1,234.3.
  expect([ledgerNumber(null, 'flat'), ledgerNumber(0.1234, 'rate'), ledgerNumber(1234.25, 'flat')]).toEqual([
    'n/a',
    '12.3%',
    '1,234.3',
  ]);
});

test('skill slots have the game’s words, by their catalog and their packet names', () => {
  expect(['basic', 'astand', 'hyper2', 'new', null].map(skillSlotLabel)).toEqual([
    'Basic',
    'Passive',
    'Ultimate 2',
    'new',
    'slot unknown',
  ]);
  expect(skillSlotTerm('ultimate')).toBeNull();
  expect(['basic', 'astand', 'hyper2', 'new', null].map(skillSlotLetter).join('')).toBe('BPUns');
  // Packet slots count from 1, so 0 and 4 lie outside the known names and are shown by number. An
  // unknown name is shown as it is, and null stays null.
  expect([1, 'NSI_SKILL_1_ATTACK', 3, 4, 0, 'NSI_NEW', null].map(wireSlotLabel)).toEqual([
    'Basic',
    'Basic',
    'Ultimate',
    'Slot 4',
    'Slot 0',
    'NSI_NEW',
    null,
  ]);
  // Second skills share the rank of their slot, and unknown or missing slots get 9 to sort last.
  expect(['astand', 'attack2', 'special', 'hyper2', 'new', null].map(skillSlotRank)).toEqual([
    0, 1, 2, 3, 9, 9,
  ]);
});

test('records, win rates, Break Skill levels, digests and skipped matches are worded', () => {
  expect([recordLabel(3, 2, 0), recordLabel(1200, 3, 1)]).toEqual(['3 – 2', '1,200 – 3, 1 undecided']);
  expect([formatWinRate(null), formatWinRate(0.545)]).toEqual(['no decided match', '55%']);
  expect([breakSkillLevel(5, 5), breakSkillLevel(5, null)]).toEqual([
    'Level 5, the max',
    'Level 5 as recorded; ranked may play it at max level',
  ]);
  expect([shortHash('0123456789abcdef'), shortHash('0123', 2), shortHash('')]).toEqual([
    '0123456789ab',
    '01',
    'no digest',
  ]);
  expect(
    skipsSentence([
      { reason: 'held', count: 2 },
      { reason: 'odd', count: 1 },
    ]),
  ).toBe('2 held and 1 odd');
  expect(skipsSentence([])).toBe('');
});
