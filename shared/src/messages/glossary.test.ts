// Each term of the English texts has one fixed word in every translation.
import { expect, it } from 'vitest';
import { MESSAGES } from './catalogs.ts';

/**
 * Checks that where an English text uses a listed term, the translation under the same namespace
 * and key contains the word fixed for that language. The order here is the order of the columns
 * after the English one in `TERMS`: position 0 is Japanese, 1 Korean, 2 Simplified Chinese and 3
 * Traditional Chinese. The test pairs the two by index alone, so moving a locale here without
 * moving its column would compare texts with another language's words. `as const` keeps the locale
 * names as literal types, which serve as keys of `MESSAGES`.
 */
const LOCALES = ['ja', 'ko', 'zh-CN', 'zh-TW'] as const;

// biome-ignore format: one term a line reads as a table
const TERMS: readonly (readonly [english: string, ...words: string[]])[] = [
  ['break skill', 'ブレイクスキル', '브레이크 스킬', '破防技能', '破防技能'],
  ['break point', 'ブレイクポイント', '브레이크 포인트', '破防点数', '破防點數'],
  ['nova burst', 'ノヴァバースト', '노바 버스트', '新星爆发', '新星爆發'],
  ['nova force', 'ノヴァフォース', '노바 포스', '新星原力', '新星原力'],
  ['preemptive guard', '先制防御', '선제 방어', '主动防御', '主動防禦'],
  ['dual attack', '挟撃', '협공', '夹攻', '夾攻'],
  ['counterattack', '反撃', '반격', '反击', '反擊'],
  ['trigger skill', 'トリガースキル', '트리거 스킬', '触发技能', '觸發技能'],
  ['domain deployment', '領域展開', '영역 전개', '领域展开', '領域展開'],
  ['toughness', '強靭度', '강인도', '强韧度', '強韌度'],
  ['action gauge', '行動ゲージ', '행동 게이지', '行动条', '行動條'],
  ['effect hit', '効果命中', '효과 적중', '效果命中', '效果命中'],
  ['effect res', '効果耐性', '효과 저항', '效果抗性', '效果抗性'],
  ['crit res', '会心耐性', '치명타 저항', '暴击抗性', '暴擊抗性'],
  ['champion', '勇者', '용사', '勇者', '勇者'],
  ['substat', '補助ステータス', '보조 능력치', '协助能力值', '協助能力值'],
  ['main stat', 'メインステータス', '주 능력치', '主要能力值', '主要能力值'],
  ['potential', '潜在力', '잠재력', '潜质', '潛力'],
  ['limit[- ]break', '限界突破', '한계 돌파', '突破极限', '突破極限'],
  ['sigil', '守護星刻印', '수호성 각인', '守护星刻印', '守護星刻印'],
  ['star link', 'スターリンク', '스타 링크', '星链', '星鏈'],
  ['stellar archive', 'ステラーアーカイブ', '스텔라 아카이브', '星辰档案', '星辰檔案'],
  ['cosmo gate', 'コスモゲート', '코스모 게이트', '星穹传送门', '星穹傳送門'],
  ['roster', 'ロスター', '로스터', '阵容', '陣容'],
  ['pre-ban', '事前BAN', '프리밴', '事先禁用', '事先禁用'],
  ['draft ban', 'ドラフトBAN', '드래프트 밴', '选角禁用', '選角禁用'],
  ['rotation ban', 'ローテーションBAN', '로테이션 밴', '轮流禁用', '輪流禁用'],
  ['win rate', '勝率', '승률', '胜率', '勝率'],
  ['pseudonym', '仮名', '가명', '化名', '化名'],
  ['evidence slice', '証拠スライス', '증거 파일', '证据片段', '證據片段'],
  ['evidence manifest', '証拠マニフェスト', '증거 매니페스트', '证据清单', '證據清單'],
  ['bundle', 'バンドル', '번들', '贡献包', '打包'],
  ['share log', '共有ログ', '공유 로그', '分享日志', '送出紀錄'],
  ['public key', '公開鍵', '공개 키', '公钥', '公開金鑰'],
  ['release key', 'リリース鍵', '릴리스 키', '发布密钥', '發行金鑰'],
  ['preflight', '事前チェック', '사전 점검', '预检', '預檢'],
  ['attempt', '挑戦', '도전', '挑战', '挑戰'],
  ['installer', 'インストーラー', '설치 프로그램', '安装程序', '安裝程式'],
];

it('each term is translated with the same words everywhere', () => {
  // Mismatches are gathered instead of failing at the first, so a single run lists them all with
  // their locale and key.
  const faults: string[] = [];
  for (const [english, ...words] of TERMS) {
    // The English column is regular expression source, not plain text: `limit[- ]break` finds both
    // "limit break" and "limit-break". The word boundaries and the optional "s" accept "attempt"
    // and "Attempts" but not "attempted", and "effect res" does not match inside "effect
    // resistance". There is no `g` flag, so `test` keeps no position between calls and one
    // expression can serve all the texts.
    const term = new RegExp(`\\b${english}s?\\b`, 'i');
    for (const [i, locale] of LOCALES.entries()) {
      // The row type allows any number of words, so the compiler does not notice a row that is too
      // short. The missing word would then be `undefined`, and `includes` would search for the
      // text "undefined".
      const word = words[i]!;
      for (const [namespace, table] of Object.entries(MESSAGES[locale])) {
        // The walk starts from the translation's own keys, so a key that exists only in English is
        // passed over here. An empty table, such as `term` in the translations, gives no rounds.
        for (const [key, text] of Object.entries(table)) {
          // The check runs one way: the fixed word may also appear where the English text lacks
          // the term. One occurrence anywhere in the translation is enough, but it must match
          // exactly, including spaces: for "break skill", Korean needs "브레이크 스킬" with its space.
          if (term.test(MESSAGES.en[namespace]![key]!) && !text.includes(word))
            faults.push(`${locale} ${namespace}.${key}: no "${word}" for "${english}"`);
        }
      }
    }
  }
  // Comparing with an empty list, rather than checking a length, makes a failure print the
  // collected messages.
  expect(faults).toEqual([]);
});
