// Chooses between the two forms of a Korean particle. Texts write both, as in "은(는)"; the last sound before decides.

type Final = 'consonant' | 'rieul' | 'vowel';

const PARTICLES = ['은(는)', '이(가)', '을(를)', '와(과)', '(으)로', '(이)나'] as const;

const FORMS: Readonly<Record<Final, readonly string[]>> = {
  consonant: ['은', '이', '을', '과', '으로', '이나'],
  rieul: ['은', '이', '을', '과', '로', '이나'],
  vowel: ['는', '가', '를', '와', '로', '나'],
};

// How Korean numbers end: the digits 0 to 9; ten, hundred and thousand; the powers of 10,000.
const DIGIT_FINAL = [...'영일이삼사오육칠팔구'].map(syllableFinal);
const PLACE_FINAL: Final = 'consonant';
const MYRIAD_FINAL = [...'만억조경'].map(syllableFinal);

// While a message is formatted, each pair is replaced by one of Unicode's noncharacters, which no real text uses: a pair
// in a value, such as a player's name, then stays as it is.
const FIRST_MARK = 0xfdd0;
const MARKS = /[\uFDD0-\uFDEF]/g;

/** Whether a value is a text that already contains one of these marks. */
export function holdsMark(value: unknown): boolean {
  return typeof value === 'string' && value.search(MARKS) >= 0;
}

/** The text with a mark in place of every pair. */
export function markParticles(text: string): string {
  return PARTICLES.reduce(
    (marked, pair, i) => marked.replaceAll(pair, String.fromCharCode(FIRST_MARK + i)),
    text,
  );
}

/** Replaces every mark by the particle that fits the sound before it, or by the pair when that sound is unknown. */
export function resolveParticles(text: string, before = ''): string {
  return text.replace(MARKS, (mark, at: number) => {
    const index = mark.charCodeAt(0) - FIRST_MARK;
    const final = finalSound(before + text.slice(0, at));
    return (final === null ? PARTICLES[index] : FORMS[final][index]) ?? mark;
  });
}

/** How the text ends when read aloud, or null when its last character does not tell. */
function finalSound(text: string): Final | null {
  const number = /(\d[\d,]*)(\.\d+)?$/.exec(text);
  if (number !== null) return numberFinal(number[1] ?? '', number[2]);
  return syllableFinal(text.slice(-1));
}

function syllableFinal(syllable: string): Final | null {
  const code = syllable.charCodeAt(0);
  if (!(code >= 0xac00 && code <= 0xd7a3)) return null;
  const final = (code - 0xac00) % 28;
  if (final === 0) return 'vowel';
  return final === 8 ? 'rieul' : 'consonant';
}

function numberFinal(whole: string, decimals: string | undefined): Final | null {
  const digits = decimals ?? whole.replaceAll(',', '');
  const zeros = /0*$/.exec(digits)?.[0].length ?? 0;
  if (decimals !== undefined || zeros === 0 || zeros === digits.length) {
    return DIGIT_FINAL[Number(digits.at(-1))] ?? null;
  }
  if (zeros < 4) return PLACE_FINAL;
  return MYRIAD_FINAL[Math.floor(zeros / 4) - 1] ?? null;
}
