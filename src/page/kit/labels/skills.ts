// Words for skill slots and attack types, which have one name in the game data and another in the battle packets.
import { lookUp } from '@orvane/shared';
import { firstGrapheme } from '../formatters.ts';
import { has, t } from '../messages.tsx';
import { gameTermOf, SKILL_SLOT_TERM, term, WIRE_SLOT_TERM } from '../terms.ts';
import { enumWord } from './enums.ts';

/** The skill slots of the game data. `SKILL_SLOT_TERM` also has "ultimate", which only the table of team needs uses. */
const CATALOG_SLOTS: ReadonlySet<string> = new Set(['basic', 'special', 'hyper', 'passive', 'astand']);

export function skillSlotTerm(slot: string | null): string | null {
  return slot !== null && CATALOG_SLOTS.has(slot) ? gameTermOf(SKILL_SLOT_TERM, slot) : null;
}

export function skillSlotLabel(slot: string | null): string {
  if (slot === null) return t('format.slot.unknown');
  const id = skillSlotTerm(slot);
  return id === null ? (enumWord('slot', slot) ?? slot) : term(id);
}

/**
 * The letter that stands for a skill without a picture: the first one of its slot's game term. For slots without a game
 * term the translations give the letter, as the words for two slots may begin with the same one.
 */
export function skillSlotLetter(slot: string | null): string {
  const own = `unit.skill.pip.${slot ?? 'unknown'}`;
  return has(own) ? t(own) : firstGrapheme(skillSlotLabel(slot));
}

const WIRE_SLOTS = Object.keys(WIRE_SLOT_TERM);

/** The game term for a skill slot of the battle packets, which is a number or a name there. */
export function wireSlotTerm(slot: number | string | null): string | null {
  if (slot === null) return null;
  const name = typeof slot === 'number' ? WIRE_SLOTS[slot - 1] : slot;
  return name === undefined ? null : gameTermOf(WIRE_SLOT_TERM, name);
}

export function wireSlotLabel(slot: number | string | null): string | null {
  if (slot === null) return null;
  const id = wireSlotTerm(slot);
  if (id !== null) return term(id);
  return typeof slot === 'number' ? t('format.slot.numbered', { n: slot }) : slot;
}

/** The order of skills by their slot. A second skill of a slot, such as `attack2`, stands beside the first. */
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

/** The word for an attack type that has no game term. */
export function attackTypeLabel(type: string): string | null {
  return enumWord('attackType', type);
}

export function breakSkillLevel(level: number, maxLevel: number | null): string {
  const full = maxLevel !== null && level >= maxLevel;
  return t(full ? 'format.breakSkill.max' : 'format.breakSkill.asRecorded', { level: String(level) });
}
