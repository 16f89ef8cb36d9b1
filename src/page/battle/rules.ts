// Words that several views of a fight share: rules of the game, extra turns and kinds of attack.
import { attackTypeLabel } from '../kit/labels.ts';
import { t } from '../kit/messages.tsx';
import { ATTACK_TYPE_TERM, gameTermOf, term } from '../kit/terms.ts';
import type { TipContent } from '../kit/tips.ts';

export const durationRule = () => t('battle.rule.duration');
export const cooldownRule = () => t('battle.rule.cooldown');

/** The game's own description, then a paragraph with the rule behind it. */
export function withRule(description: string | null, rule: string | null): string | null {
  return [description, rule].filter(Boolean).join('\n\n') || null;
}

export function extraTurnTip(unit: string): TipContent {
  return {
    title: term('BI_NAME_EXTRA_TURN'),
    meta: [t('battle.extraTurn.fact', { unit })],
    body: t('battle.extraTurn.tip'),
  };
}

/** The words for a kind of attack and the game term they are; null for a kind without words. */
export function attackTypeWord(type: string): { text: string; term: string | null } | null {
  const id = gameTermOf(ATTACK_TYPE_TERM, type);
  if (id !== null) return { text: term(id), term: id };
  const text = attackTypeLabel(type);
  return text === null ? null : { text, term: null };
}
