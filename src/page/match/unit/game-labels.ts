// The game's word for a code of the game data, or the code itself where the game has none.
import { lookUp } from '@orvane/shared';
import { term } from '../../kit/terms.ts';

type Terms = Readonly<Record<string, string>>;

/** The id of the game term for a code. `gameText` needs it to mark the element that shows the term. */
export function gameTermOf(terms: Terms, code: string): string | null {
  return lookUp(terms, code);
}

export function gameLabel(terms: Terms, code: string): string {
  const id = gameTermOf(terms, code);
  return id === null ? code : term(id);
}
