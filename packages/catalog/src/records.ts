// Makes records of the data files' entries. A field that is missing or of another type reads as empty or null.

import { isPlainObject } from '@orvane/base';
import { listOf, localizedOf, numberOf, tableOf, textOf } from './file-values.ts';
import { staysInside } from './stays-inside.ts';
import type {
  BanStack,
  BreakSkillRecord,
  BuffRecord,
  CapabilityEntry,
  CapabilityNeed,
  EquipmentRecord,
  IconEntry,
  JsonObject,
  PotentialRecord,
  PvpSeason,
  RipperRecord,
  SetRecord,
  SkillDamage,
  SkillRecord,
  TierRow,
  UnitRecord,
} from './types.ts';

// ---- Units, skills and gear. ----

export function unitRecord(entry: JsonObject, key: string): UnitRecord {
  // The key doubles as the id: "1001" becomes 1001, while text that is no number would become NaN,
  // so callers must pass numeric keys. The text ids fall back to the key itself and are thus never
  // null.
  return {
    id: Number(key),
    strId: textOf(entry.strId) ?? key,
    assetKey: textOf(entry.assetKey) ?? key,
    kind: textOf(entry.kind) ?? '',
    name: localizedOf(entry.name),
    title: localizedOf(entry.title),
    class: textOf(entry.class),
    element: textOf(entry.element),
    grade: textOf(entry.grade),
    attackTag: textOf(entry.attackTag),
    skills: listOf(entry.skills, numberOf) ?? [],
    icon: textOf(entry.icon),
  };
}

/**
 * Damage keeps three states apart: an object, null for a skill without damage from stats, and no
 * property at all where the file does not tell. The spread at the end leaves the property out, so
 * `'damage' in record` is false in that last case.
 */
export function skillRecord(entry: JsonObject, key: string): SkillRecord {
  const damage = skillDamage(entry.damage);
  return {
    id: Number(key),
    strId: textOf(entry.strId) ?? key,
    slot: textOf(entry.slot),
    skillType: textOf(entry.skillType),
    name: localizedOf(entry.name),
    desc: localizedOf(entry.desc),
    levels: listOf(entry.levels, skillLevel) ?? [],
    icon: textOf(entry.icon),
    unitIds: listOf(entry.unitIds, numberOf) ?? [],
    ...(damage === undefined ? {} : { damage }),
  };
}

/**
 * A level needs its number, because nothing else says which level the texts belong to. The texts
 * themselves may be missing.
 */
function skillLevel(value: unknown): SkillRecord['levels'][number] | null {
  const { level, name, desc } = tableOf(value);
  return typeof level === 'number' ? { level, name: localizedOf(name), desc: localizedOf(desc) } : null;
}

/** Facts with a gap count as not given, because a damage figure made from them would be wrong. */
function skillDamage(value: unknown): SkillDamage | null | undefined {
  // This has to come before the object check, which would turn a stated null into "not given".
  if (value === null) return null;
  if (!isPlainObject(value)) return undefined;
  const { atk, hp, def, spd } = tableOf(value.factor);
  const { hitCount, cooldown, dmgBonusByLevel } = value;
  // Zero counts as given: a factor with `spd: 0` passes, but one without `spd` makes the whole
  // damage undefined. An empty bonus list passes too, since `every` holds for an empty array.
  const complete =
    typeof atk === 'number' &&
    typeof hp === 'number' &&
    typeof def === 'number' &&
    typeof spd === 'number' &&
    typeof hitCount === 'number' &&
    typeof cooldown === 'number' &&
    Array.isArray(dmgBonusByLevel) &&
    dmgBonusByLevel.every((bonus) => typeof bonus === 'number');
  if (!complete) return undefined;
  const factor = { atk, hp, def, spd };
  // The spread comes first so that further facts of the file survive while the checked values
  // replace their raw ones. `factor` is built anew and keeps just its four stats. A missing target
  // does not spoil the rest.
  return { ...value, factor, target: textOf(value.target), hitCount, cooldown, dmgBonusByLevel };
}

export function equipmentRecord(entry: JsonObject, key: string): EquipmentRecord {
  const { stat, value, perEnchant } = tableOf(entry.mainStat);
  // The main stat is all or nothing: a stat with a value but no `perEnchant` gives null. The
  // checker narrows the three types through `known` because they are all constants.
  const known = typeof stat === 'string' && typeof value === 'number' && typeof perEnchant === 'number';
  return {
    id: Number(key),
    nameKey: textOf(entry.nameKey) ?? key,
    slot: textOf(entry.slot),
    tier: numberOf(entry.tier),
    grade: textOf(entry.grade),
    mainStat: known ? { stat, value, perEnchant } : null,
    setId: numberOf(entry.setId),
    icon: textOf(entry.icon),
  };
}

export function setRecord(entry: JsonObject, key: string): SetRecord {
  return {
    id: Number(key),
    name: localizedOf(entry.name),
    desc: localizedOf(entry.desc),
    needParts: numberOf(entry.needParts),
    stats: listOf(entry.stats, statValue) ?? [],
    icon: textOf(entry.icon),
  };
}

/**
 * Returns a new pair, so other facts of the entry are lost here; `banStack` reads the one it needs
 * from the raw effect. A value of 0 is kept.
 */
function statValue(entry: unknown): { stat: string; value: number } | null {
  const { stat, value } = tableOf(entry);
  return typeof stat === 'string' && typeof value === 'number' ? { stat, value } : null;
}

export function potentialRecord(entry: JsonObject, key: string): PotentialRecord {
  return {
    id: Number(key),
    strId: textOf(entry.strId) ?? key,
    type: textOf(entry.type),
    iconCategory: textOf(entry.iconCategory),
    class: textOf(entry.class),
    unitId: numberOf(entry.unitId),
    name: localizedOf(entry.name),
    effect: localizedOf(entry.effect),
    levels: listOf(entry.levels, potentialLevel) ?? [],
  };
}

/**
 * Works as `skillLevel` does, with the level number as the one required fact. The values inside
 * `stats` are not checked, so their readers must do it.
 */
function potentialLevel(value: unknown): PotentialRecord['levels'][number] | null {
  const { level, reqPp, desc, stats } = tableOf(value);
  return typeof level === 'number'
    ? { level, reqPp: numberOf(reqPp), desc: localizedOf(desc), stats: tableOf(stats) }
    : null;
}

// ---- What happens in battle. ----

export function buffRecord(entry: JsonObject, key: string): BuffRecord {
  // The four booleans are true for a literal true alone: a missing value, 1 or "true" all read as
  // false, and the record does not show the difference.
  return {
    id: Number(key),
    strId: textOf(entry.strId) ?? key,
    name: localizedOf(entry.name),
    desc: localizedOf(entry.desc),
    icon: textOf(entry.icon),
    shown: entry.shown === true,
    positive: entry.positive === true,
    status: textOf(entry.status),
    maxLevel: numberOf(entry.maxLevel),
    priority: numberOf(entry.priority),
    infinite: entry.infinite === true,
    undispellable: entry.undispellable === true,
    flags: listOf(entry.flags, textOf) ?? [],
  };
}

export function breakSkillRecord(entry: JsonObject, key: string): BreakSkillRecord {
  const { domain } = entry;
  // A domain that is an object is kept even if it is empty, with null for each number it lacks;
  // null for the whole domain means that the file gives no object.
  return {
    id: Number(key),
    strId: textOf(entry.strId) ?? key,
    unitId: numberOf(entry.unitId),
    name: localizedOf(entry.name),
    desc: localizedOf(entry.desc),
    maxLevel: numberOf(entry.maxLevel),
    cooldown: numberOf(entry.cooldown),
    breakPoints: numberOf(entry.breakPoints),
    target: textOf(entry.target),
    novaForce: numberOf(entry.novaForce),
    domain: isPlainObject(domain)
      ? {
          id: numberOf(domain.id),
          name: localizedOf(domain.name),
          desc: localizedOf(domain.desc),
          turns: numberOf(domain.turns),
        }
      : null,
    icon: textOf(entry.icon),
  };
}

// ---- Ranked play. ----

export function tierRow(value: unknown): TierRow | null {
  // A row without its key, tier, division or lowest score is refused, since it could not be placed
  // on the ladder. A missing name is accepted.
  const { key, tier, division, scoreMin, rotationBan, name } = tableOf(value);
  const complete =
    typeof key === 'string' &&
    typeof tier === 'string' &&
    typeof division === 'number' &&
    typeof scoreMin === 'number';
  if (!complete) return null;
  // False is an answer of its own and must stay apart from null, which stands for a row that says
  // nothing. A plain `=== true` would merge the two.
  const flag = typeof rotationBan === 'boolean' ? rotationBan : null;
  return { key, tier, division, scoreMin, rotationBan: flag, name: localizedOf(name) };
}

export function banStack(value: unknown): BanStack | null {
  const entry = tableOf(value);
  // `stat &&` passes the null of a malformed effect on to `listOf`. For a sound one, the effect id
  // is added from the raw entry and may be null.
  const effects = listOf(entry.effects, (effect) => {
    const stat = statValue(effect);
    return stat && { ...stat, battleEffectId: numberOf(tableOf(effect).battleEffectId) };
  });
  // Unlike the lists that fall back to an empty one, a null list here refuses the whole stack. An
  // empty array is truthy and would be kept.
  return typeof entry.level === 'number' && effects ? { level: entry.level, effects } : null;
}

/**
 * The id and the type are required; every other field may be null without losing the season.
 */
export function pvpSeason(value: unknown): PvpSeason | null {
  const season = tableOf(value);
  const { id, pvpType } = season;
  if (typeof id !== 'number' || typeof pvpType !== 'string') return null;
  return {
    id,
    pvpType,
    kind: textOf(season.kind),
    intervalId: numberOf(season.intervalId),
    title: localizedOf(season.title),
    tierGroupId: numberOf(season.tierGroupId),
    banEffectGroupId: numberOf(season.banEffectGroupId),
    statScaleId: numberOf(season.statScaleId),
    fixedLevel: numberOf(season.fixedLevel),
    fixedResonance: numberOf(season.fixedResonance),
  };
}

// ---- What a unit brings to a draft. ----

/** Nearly all facts are optional, so an entry is checked as a whole instead of read fact by fact. */
const CAPABILITY_TYPES: ReadonlyMap<string, string> = new Map([
  ['need', 'string'],
  ['slot', 'string'],
  ['form', 'string'],
  ['wide', 'boolean'],
  ['pick', 'string'],
  ['pct', 'number'],
  ['count', 'number'],
  ['all', 'boolean'],
  ['turns', 'number'],
  ['cooldown', 'number'],
  ['via', 'string'],
  ['chance', 'number'],
  ['conditional', 'boolean'],
  ['onCrit', 'boolean'],
  ['nova', 'boolean'],
  ['stars', 'number'],
  ['start', 'boolean'],
  ['only', 'string'],
  ['onlyStatus', 'string'],
]);

export function capabilityEntry(value: unknown): CapabilityEntry | null {
  // Nulls go first, because `typeof null` is "object" and would fail the check below. So `pct:
  // null` ends up as an absent `pct`, which is what the optional fields of the type mean.
  const facts = Object.entries(tableOf(value)).filter(([, fact]) => fact !== null);
  // One fact of a wrong type, such as `chance: "50"`, refuses the whole entry. A key that the
  // table does not know passes and stays in the entry. Types are compared, not values.
  const sound = facts.every(
    ([key, fact]) => !CAPABILITY_TYPES.has(key) || CAPABILITY_TYPES.get(key) === typeof fact,
  );
  const entry = Object.fromEntries(facts);
  // Presence is enough to test here, since `sound` has already shown both to be strings if they
  // exist. The cast is needed because the checker cannot follow a check made through the map.
  return sound && 'need' in entry && 'slot' in entry ? (entry as unknown as CapabilityEntry) : null;
}

export function capabilityNeed(value: unknown): CapabilityNeed | null {
  const { key, group, side, name } = tableOf(value);
  // The side is compared with its two literals, so a third word refuses the need instead of
  // reaching code that expects one of two.
  const complete =
    typeof key === 'string' && typeof group === 'string' && (side === 'ally' || side === 'enemy');
  return complete ? { key, group, side, name: localizedOf(name) } : null;
}

// ---- Icons, and where the data comes from. ----

/** No entry when its file would lie outside the icons folder. */
export function iconEntry({
  file,
  bytes,
  width,
  height,
  lossless,
  sourceSha256,
}: JsonObject): IconEntry | null {
  // "units/1.png" and "a..b.png" pass; "../1.png", "/1.png" and "C:1.png" give null. The sizes
  // below may be null without refusing the entry.
  if (typeof file !== 'string' || !staysInside(file)) return null;
  return {
    file,
    bytes: numberOf(bytes),
    width: numberOf(width),
    height: numberOf(height),
    lossless: lossless === true,
    sourceSha256: textOf(sourceSha256),
  };
}

export function ripperRecord(value: unknown): RipperRecord | null {
  const { head, bridgesCommit, bridgesCommittedAt, bridgesDirty } = tableOf(value);
  // The commit is what makes the record worth having, so it alone decides between a record and
  // null.
  return typeof bridgesCommit === 'string'
    ? {
        head: textOf(head),
        bridgesCommit,
        bridgesCommittedAt: textOf(bridgesCommittedAt),
        bridgesDirty: bridgesDirty === true,
      }
    : null;
}
