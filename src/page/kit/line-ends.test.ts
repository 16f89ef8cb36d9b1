/*
 * Checks where the helpers put word joiners and no-break spaces by comparing whole strings. Both
 * characters are invisible, so `seen` turns them into | and _ first. Where an expectation skips
 * `seen`, the text has to come back unchanged.
 */
import { expect, test } from 'vitest';
import { endAtPoints, joinNodes, joinText, wholeCounts, wholeDate, wholeTimes } from './line-ends.ts';

/** With a mark that can be seen where no line may end. */
const seen = (text: unknown) => String(text).replaceAll('\u2060', '|').replaceAll('\u00a0', '_');

test('a Korean particle stays with what it follows', () => {
  expect(seen(joinText('‘빌드’는 모든 주(7일)를 100%로 (예: 1%) 합칩니다', 'ko'))).toBe(
    '‘빌드’|는 모든 주(7일)|를 100%|로 (예: 1%) 합칩니다',
  );
});

test('a particle stays with a node, a value and a bracket before it, and a word after a space does not', () => {
  const node = { a: 'node' };
  // A piece gets a joiner in front only if it begins with Hangul and follows a node or a closing
  // bracket, quote or percent sign. 피해 gets none, as the piece before it ends with a space.
  const joined = joinNodes(['대상 ', node, '에게 ', '피해 ', '5%', '로 ', node, ' 부여'], 'ko');
  expect(joined.map((piece) => (piece === node ? piece : seen(piece)))).toEqual([
    '대상 ',
    node,
    '|에게 ',
    '피해 ',
    '5%',
    '|로 ',
    node,
    ' 부여',
  ]);
});

test('a Chinese figure stays with its counter, and a date with its words', () => {
  expect(seen(joinText('第12回合 · 冷却4回合；共1,250场，1月1日周五', 'zh-CN'))).toBe(
    '第|12|回|合_· 冷却4|回|合；共1,250|场，1|月1|日周五',
  );
  expect(joinNodes(['受到19,474傷害', 5, '攻擊套裝 1／4'], 'zh-TW').map(seen)).toEqual([
    '受到19,474|傷害',
    '5',
    '攻擊套裝 1|／|4',
  ]);
  // 回合 is matched even without a figure, while 中位数 has no digit before it and stays as it is.
  expect(seen(joinText('放弃回合中位数', 'zh-CN'))).toBe('放弃回|合中位数');
  expect(joinText('12月31日', 'ja')).toBe('12月31日');
  expect(seen(joinText('効果耐性と対処方法', 'ja'))).toBe('効|果耐性と対処方|法');
});

test('dates and spans of time stay whole, but a span over two days may part', () => {
  expect(seen(wholeDate('2026-11-18'))).toBe('2026-|11-|18');
  expect(seen(wholeTimes('12月31日(木) 20:59～21:17'))).toBe('12月31日(木) 20:59|～|21:17');
  expect(seen(wholeTimes('Fri, Jan 1, 07:50 PM–08:03 PM'))).toBe('Fri, Jan 1, 07:50_PM|–|08:03_PM');
  expect(seen(wholeTimes('1월 1일 (금) 오후 06:21–오후 06:34'))).toBe('1월 1일 (금) 오후_06:21|–|오후_06:34');
  expect(seen(wholeTimes('1月1日週五 下午06:21–下午06:34'))).toBe('1月1日週五 下午06:21|–|下午06:34');
  // The dash is joined only if a clock time follows it directly. Here 1月 follows, so the line may
  // end at the dash.
  expect(seen(wholeTimes('12月31日(木) 23:59～1月1日(金) 00:17'))).toBe(
    '12月31日(木) 23:59～1月1日(金) 00:17',
  );
});

test('a figure stays with the word that it counts', () => {
  expect(seen(wholeCounts('2 – 1, 1 undecided'))).toBe('2 – 1, 1_undecided');
  expect(seen(wholeCounts('53건, 그중 대전 52건'))).toBe('53건, 그중 대전 52건');
});

test('a line of facts ends after a point, and not inside a short fact', () => {
  expect(seen(joinText('Level 0 · inactive', 'en'))).toBe('Level 0_· inactive');
  expect(joinNodes(['+15: ', 5, ' · '], 'ko').map(seen)).toEqual(['+15: ', '5', '_· ']);
  expect(seen(endAtPoints('Rowan (Ultimate): every ally · 1 turn · CD 4'))).toBe(
    'Rowan (Ultimate): every ally_· 1_turn_· CD_4',
  );
  // The split also takes a no-break space before the point, so joining the facts again does not
  // double it.
  expect(seen(endAtPoints('2 turns\u00a0· CD 4'))).toBe('2_turns_· CD_4');
  expect(endAtPoints('A whole sentence.')).toBe('A whole sentence.');
});
