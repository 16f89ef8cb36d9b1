// The game's own words that the page shows among its own, in the languages in use.
import { type CatalogLocale, type LocalizedText, textIn } from '@orvane/catalog';
import { type GameTerms, type InterfaceLocale, PSEUDO_LOCALE } from '@orvane/shared';

// biome-ignore format: one group of terms a line
export const GAME_TERM_IDS: readonly string[] = [
  'NST_HP', 'NST_ATK', 'NST_DEF', 'NST_TURN_SPEED', 'NST_RATE_CRITICAL', 'NST_RATE_CRITICAL_DAMAGE', 'NST_RATE_EFFECT_HIT', 'NST_RATE_EFFECT_EVADE',
  'NST_NV_RATE_ATK', 'NST_NV_RATE_HP', 'NST_NV_RATE_DEF', 'NST_NV_RATE_TURN_SPEED',
  'NST_RATE_HIT', 'NST_RATE_EVADE', 'NST_RATE_DAMAGE_UP', 'NST_RATE_DAMAGE_REDUCE', 'NST_RATE_PENETRATE_DEF',
  'ET_WEAPON', 'ET_GLOVES', 'ET_ARMOR', 'ET_SHOES', 'ET_NECKLACE', 'ET_RING',
  'IG_COMMON', 'IG_UNCOMMON', 'IG_RARE', 'IG_UNIQUE', 'IG_LEGENDARY', 'SI_EQUIP_TIER_ICON',
  'TT_BRONZE', 'TT_SILVER', 'TT_GOLD', 'TT_PLATINUM', 'TT_DIAMOND', 'TT_MASTER', 'TT_GRANDMASTER', 'TT_ETERNIUM',
  'NURT_STRIKER', 'NURT_DEFENDER', 'NURT_RANGER', 'NURT_CASTER', 'NURT_SUPPORTER', 'NURT_ASSASSIN',
  'NUAT_SUN', 'NUAT_MOON', 'NUAT_STAR', 'NUAT_CHAOS', 'NUAT_ORDER',
  'SI_STAR_LINK', 'SI_STAR_LINK_LEVEL', 'SI_POTENTIAL', 'SI_LV', 'SI_DRAFT',
  'SI_BRONZE_NUMBER', 'SI_SILVER_NUMBER', 'SI_GOLD_NUMBER', 'SI_PLATINUM_NUMBER', 'SI_DIAMOND_NUMBER', 'SI_MASTER_NUMBER', 'SI_GRANDMASTER_NUMBER',
  'SI_SKILL1', 'SI_SKILL2', 'SI_SKILL3', 'SI_PASSIVE_SKILL', 'SI_CROSS_ATTACK', 'SI_REVENGE_ATTACK', 'SI_TRIGGER_SKILL',
  'BI_NAME_EXTRA_TURN', 'BI_NAME_BARRIER', 'SI_GUIDE_NAME_20407', 'SI_GUIDE_NAME_10803', 'SI_NOVA_BURST', 'SI_ORBITAL_ARRAY_SKILL', 'SI_SPEED_GAUGE', 'NST_SUPER_ARMOR', 'NST_RATE_CRITICAL_EVADE',
  'SI_LIMIT_BREAK_01', 'SI_UNIT_STAR_GRADE_ENFORCE', 'SI_LEADER', 'SI_ROTATION_BAN',
  'SI_COSMO_GATE', 'SI_RAID_POINT', 'SI_BEST_RECORD',
];

/** A term that a language lacks is left out: no other language stands in. */
export function localeTerms(
  entryOf: (id: string) => LocalizedText | null,
  data: CatalogLocale,
  ui: InterfaceLocale,
): GameTerms {
  // Looks each id up once, for all the languages asked for below. An id without an entry stays in
  // this list as null and drops out when its text is read.
  const entries = GAME_TERM_IDS.map((id) => [id, entryOf(id)] as const);
  // Keeps the order of the id list, and reads the entries found above without asking the catalog
  // again.
  const termsIn = (locale: CatalogLocale): Record<string, string> =>
    Object.fromEntries(
      entries.flatMap(([id, entry]) => {
        const text = textIn(entry, locale);
        // The empty list makes flatMap drop the term, so its key is absent from the result and not
        // present with null.
        return text === null ? [] : [[id, text]];
      }),
    );
  // The pseudo locale is no catalog language, so English is read for it: Japanese data under a
  // pseudo interface gives Japanese in data, and the same English terms in ui and en.
  return { data: termsIn(data), ui: termsIn(ui === PSEUDO_LOCALE ? 'en' : ui), en: termsIn('en') };
}
