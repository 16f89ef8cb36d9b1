// Accented English: a text on the screen without accents has bypassed the catalogs.

export const PSEUDO_OPEN = '⟦';
export const PSEUDO_CLOSE = '⟧';

const LETTERS = 'abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ';
const LOOK_ALIKES = 'áƀçđéƒğĥíĵķļɱñóþʠŕšţúṽŵẋýžÁƁÇĐÉƑĞĤÍĴĶĻṀÑÓÞɊŔŠŢÚṼŴẊÝŽ';
const ACCENTED = new Map([...LETTERS].map((letter, i) => [letter, LOOK_ALIKES.charAt(i)]));

/** The text with every ASCII letter replaced by its accented look-alike. */
export function accent(text: string): string {
  return text.replace(/[A-Za-z]/g, (letter) => ACCENTED.get(letter) ?? letter);
}

/** A game term as the pseudo-locale shows it. */
export function pseudoTerm(text: string): string {
  return `⟪${accent(text)}⟫`;
}
