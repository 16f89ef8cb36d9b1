// Makes the eleven files of the game-data catalog and the raid lookup from the tables in world.ts. The files have every
// field of their formats, also those that the application does not read.
import { byId, tableDigest } from './document.ts';
import { assetKey, attackTag, gearName } from './lookups.ts';
import { cooldowns, damageOf, describe, needOf, sizeOf, unmeasured } from './skills.ts';
import { allGear, potentialStats, potentials } from './stats.ts';
import { term, terms } from './terms.ts';
import { eachLocale, fill, type Row, skillName, type Text, textOf, word } from './words.ts';
import {
  type BreakSkill,
  type Buff,
  breakSkills,
  buffs,
  type Champion,
  champions,
  domainLength,
  type Effect,
  type GearItem,
  type GearSet,
  type GearSlot,
  gearSets,
  needs,
  otherUnits,
  type Potential,
  raidBattleId,
  raids,
  raidTurnLimit,
  rankedTiers,
  rotationBanFrom,
  type SheetStat,
  type Skill,
  type SkillSlot,
  skillIds,
  type TierRow,
} from './world.ts';

const patchDate = '2026-11-18';
const build = 'invented_01_2026_11_18';
/**
 * The digest of these tables becomes `origin`, which stands in the header of every file, so a
 * change in one of them changes all headers. Ranked tiers and raids are not listed here: their
 * digests stand only under `sources` of their own files.
 */
const world = { champions, otherUnits, allGear, potentials, buffs, breakSkills, needs };
/** Fills the field in which a real catalog names the commits that it was made from. */
const origin = tableDigest(world).slice(0, 40);

/**
 * Puts the common header in front of a file's content. The content is spread last, so a key such
 * as `build` or `sources` in it would replace the header's field. Each key of `tables` becomes a
 * path, as `other-units` becomes `tables/other-units.json`, and its value is only digested here,
 * not copied into the file.
 */
const file = <T extends object>(kind: string, tables: Readonly<Record<string, unknown>>, content: T) => ({
  format: `orvane-catalog/${kind}/1`,
  build,
  patchDate,
  ripper: {
    head: origin,
    bridgesCommit: origin,
    bridgesCommittedAt: `${patchDate}T00:00:00+00:00`,
    bridgesDirty: false,
  },
  sources: Object.entries(tables).map(([name, table]) => ({
    path: `tables/${name}.json`,
    sha256: tableDigest(table),
  })),
  ...content,
});

/** The header fields that the icon manifest shares with the data files. */
export const buildFacts = { build, patchDate };

// Units and skills

const unitsFile = () =>
  file(
    'units',
    { champions, 'other-units': otherUnits },
    {
      units: byId([
        ...champions.map((champion) => ({
          id: champion.id,
          strId: `UNIT_${assetKey(champion)}`,
          assetKey: assetKey(champion).toLowerCase(),
          kind: 'champion',
          name: word(champion.name),
          title: champion.title === null ? null : word(champion.title),
          class: champion.class,
          element: champion.element,
          grade: champion.grade,
          attackTag: attackTag(champion),
          skills: skillIds(champion.id),
          icon: `UNIT_${assetKey(champion)}`,
        })),
        ...otherUnits.map((unit) => ({
          id: unit.id,
          strId: `UNIT_${assetKey(unit)}`,
          assetKey: assetKey(unit).toLowerCase(),
          kind: unit.kind,
          name: word(unit.name),
          title: null,
          class: null,
          element: unit.element,
          grade: null,
          attackTag: null,
          skills: unit.skills.map((_, place) => skillIds(unit.id)[place]),
          icon: `UNIT_${assetKey(unit)}`,
        })),
      ]),
    },
  );

/**
 * The order is part of the data: the place of a slot here is also its place in what `skillIds`
 * returns, and the skills of other units get their slots by place. Another order would give skills
 * the wrong ids.
 */
const slots = ['basic', 'special', 'hyper', 'passive'] as const;

/** The catalog calls the fourth slot of a unit's skill levels "astand". It belongs to the passive skill. */
const catalogSlot = (slot: SkillSlot): string => (slot === 'passive' ? 'astand' : slot);

/**
 * The icon's name comes from the skill's name alone, so two units whose skills have the same name
 * share an icon. A skill called "Iron Wave" would get `SKILL_IRON_WAVE`.
 */
const skillIcon = (skill: Skill): string => `SKILL_${skill.name.toUpperCase().replace(' ', '_')}`;

/**
 * Makes the catalog entry of one skill. The type of `unit` asks only for what the damage and the
 * ids need, so that Champions and other units both fit. `class` is optional because other units
 * have none.
 */
const skillEntry = (
  unit: { readonly id: number; readonly class?: Champion['class']; readonly speed: number },
  slot: SkillSlot,
  skill: Skill,
) => {
  // Worked out for the unmeasured unit too, since the description is written from it. Only the
  // `damage` field at the end is left undefined for that unit, and JSON.stringify drops such a
  // field.
  const damage = damageOf(unit, skill, slot);
  const id = skillIds(unit.id)[slots.indexOf(slot)] as number;
  return {
    id,
    strId: `SKILL_${id}`,
    slot: catalogSlot(slot),
    skillType: slot === 'passive' ? 'passive' : 'active',
    name: skillName(skill.name),
    desc: describe(skill, damage),
    levels: Array.from({ length: slot === 'passive' ? 4 : 10 }, (_, place) => {
      // `place` counts from 0 and the level from 1, so level 3 reads the bonus at index 2. A level
      // without a bonus, or a skill without damage, gets 0 here and therefore no description of
      // its own. Passive skills have 4 levels, the others 10.
      const bonus = damage?.dmgBonusByLevel[place] ?? 0;
      return { level: place + 1, name: null, desc: bonus > 0 ? describe(skill, damage, bonus) : null };
    }),
    icon: skillIcon(skill),
    unitIds: [unit.id],
    damage: unit.id === unmeasured ? undefined : damage,
  };
};

/**
 * A Champion has a skill under each slot's name, while another unit has a list whose places are
 * matched with `slots`. Such a list may hold fewer than four skills, but not more, because there
 * is no fifth slot to give.
 */
const skillsFile = () =>
  file(
    'skills',
    { champions, 'other-units': otherUnits },
    {
      skills: byId([
        ...champions.flatMap((champion) =>
          slots.map((slot) => skillEntry(champion, slot, champion.skills[slot])),
        ),
        ...otherUnits.flatMap((unit) =>
          unit.skills.map((skill, place) => skillEntry(unit, slots[place]!, skill)),
        ),
      ]),
    },
  );

// Gear

// biome-ignore format: one slot a line reads as a table
const mainStats: Readonly<Record<GearSlot, { readonly stat: string; readonly value: number; readonly perEnchant: number }>> = {
  weapon: { stat: 'NST_ATK', value: 60, perEnchant: 8 },
  gloves: { stat: 'NST_RATE_CRITICAL', value: 400, perEnchant: 60 },
  armor: { stat: 'NST_HP', value: 300, perEnchant: 40 },
  shoes: { stat: 'NST_TURN_SPEED', value: 10, perEnchant: 1 },
  necklace: { stat: 'NST_NV_RATE_HP', value: 500, perEnchant: 70 },
  ring: { stat: 'NST_NV_RATE_ATK', value: 500, perEnchant: 70 },
};

/**
 * Tier and grade are not part of the key, so all items of one family and slot share a name and an
 * icon. A weapon of a family `dawn` would have the key `GEAR_DAWN_WEAPON`.
 */
const nameKey = ({ family, slot }: GearItem): string => `GEAR_${family.toUpperCase()}_${slot.toUpperCase()}`;

/**
 * The items refer to their names by key, and `names` holds each key once. When several items have
 * the same key, Object.fromEntries keeps the name made from the last of them, so `gearName` should
 * not depend on what the key leaves out.
 */
const equipmentFile = () =>
  file(
    'equipment',
    { gear: allGear },
    {
      items: byId(
        allGear.map((item) => ({
          id: item.id,
          nameKey: nameKey(item),
          slot: item.slot,
          tier: item.tier,
          grade: item.grade,
          mainStat: mainStats[item.slot],
          setId: item.set,
          icon: nameKey(item),
        })),
      ),
      names: Object.fromEntries(allGear.map((item) => [nameKey(item), gearName(item)])),
    },
  );

/**
 * A flat stat and its rate have the same term, as `atk` and `atk_rate` do. In the finished text
 * only the percent sign from `gainText` tells them apart.
 */
const statTerms: Readonly<Record<SheetStat, string>> = {
  atk: 'NST_ATK',
  hp: 'NST_HP',
  def: 'NST_DEF',
  spd: 'NST_TURN_SPEED',
  atk_rate: 'NST_ATK',
  hp_rate: 'NST_HP',
  def_rate: 'NST_DEF',
  crit_rate: 'NST_RATE_CRITICAL',
  crit_dmg: 'NST_RATE_CRITICAL_DAMAGE',
  eff_rate: 'NST_RATE_EFFECT_HIT',
  eff_resist: 'NST_RATE_EFFECT_EVADE',
};

/** Such as "ATK +3%" or "SPD +18". Only the stat's name differs from language to language. */
const gainText = (stat: string, value: number): Text => {
  // These four are amounts in points. Every other stat is taken as a fraction, so a new flat stat
  // has to be added here, or 18 would be written as 1800%.
  const flat = stat === 'atk' || stat === 'hp' || stat === 'def' || stat === 'spd';
  // Rounds to one decimal of a percent: 0.035 becomes 35, then 3.5%. Rounding before the division
  // also removes the remainders of binary fractions, as 0.07 * 100 alone would print
  // 7.000000000000001.
  const amount = flat ? `${value}` : `${Math.round(value * 1000) / 10}%`;
  return eachLocale((locale) => `${term(statTerms[stat as SheetStat])[locale]} +${amount}`);
};

/**
 * Each gain is first made in all languages, and then the gains are joined language by language, as
 * in "ATK +3% · SPD +18". An empty list gives an empty text, which is why `potentialEffect` looks
 * at the length before it calls this.
 */
const gainsText = (stats: readonly (readonly [stat: string, value: number])[]): Text => {
  const gains = stats.map(([stat, value]) => gainText(stat, value));
  return eachLocale((locale) => gains.map((gain) => gain[locale]).join(' · '));
};

// biome-ignore format: one sentence a line reads as a table
const sentences = {
  setPieces: ['{0}\nComplete with {1} pieces.', '{0}\n장비 {1}개로 완성됩니다.', '{0}\n{1}部位で完成。', '{0}\n集齐{1}件生效。', '{0}\n集滿{1}件生效。', '{0}\nครบเซ็ตเมื่อสวม {1} ชิ้น', '{0}\nLengkap dengan {1} bagian.', '{0}\nHoàn thành với {1} món.'],
  secondWind: ['Recovers {0}% of max HP when HP first falls below 30%.', '생명력이 처음으로 30% 미만이 되면 최대 생명력의 {0}%를 회복합니다.', 'HPが初めて30%を下回った時、最大HPの{0}%を回復する。', '生命力首次低于30%时，恢复最大生命力的{0}%。', '生命力首次低於30%時，恢復最大生命力的{0}%。', 'ฟื้นฟู HP สูงสุด {0}% เมื่อ HP ต่ำกว่า 30% ครั้งแรก', 'Memulihkan {0}% HP maksimum saat HP pertama kali di bawah 30%.', 'Hồi {0}% HP tối đa khi HP lần đầu xuống dưới 30%.'],
  oath: ['Raises the damage of the ultimate skill by 10%.', '궁극기의 피해가 10% 증가합니다.', '究極スキルのダメージが10%上昇する。', '必杀技的伤害提升10%。', '必殺技的傷害提升10%。', 'เพิ่มความเสียหายของสกิลอัลติเมต 10%', 'Menaikkan kerusakan skill pamungkas sebesar 10%.', 'Tăng 10% sát thương của kỹ năng tối thượng.'],
  oathName: ['Oath of {0}', '{0}의 맹세', '{0}の誓い', '{0}的誓言', '{0}的誓言', 'คำสาบานของ {0}', 'Sumpah {0}', 'Lời Thề Của {0}'],
  trajectory: ['Raises damage by 5% during the first three turns.', '첫 3턴 동안 피해가 5% 증가합니다.', '最初の3ターンの間、与えるダメージが5%上昇する。', '前3回合内伤害提升5%。', '前3回合內傷害提升5%。', 'เพิ่มความเสียหาย 5% ใน 3 เทิร์นแรก', 'Menaikkan kerusakan sebesar 5% selama tiga giliran pertama.', 'Tăng 5% sát thương trong 3 lượt đầu.'],
} as const satisfies Readonly<Record<string, Row>>;

/**
 * The values take the places {0}, {1} and so on, in the order in which they are passed. A row has
 * one sentence for each language, so a placeholder has to stand in all of them, though its
 * position may differ, as word order does.
 */
const sentence = (key: keyof typeof sentences, ...values: readonly (Text | string | number)[]): Text =>
  fill(textOf(sentences[key]), ...values);

/**
 * The gains fill the first line and the number of pieces the second. A set of 4 pieces with 0.15
 * of `atk_rate` reads "ATK +15%" and below it "Complete with 4 pieces."
 */
const setDescription = ({ bonus, pieces }: GearSet): Text =>
  sentence('setPieces', gainsText(bonus.map(({ stat, value }) => [stat, value])), pieces);

const setsFile = () =>
  file(
    'sets',
    { 'gear-sets': gearSets },
    {
      sets: byId(
        gearSets.map((set) => ({
          id: set.id,
          name: word(set.name),
          desc: setDescription(set),
          needParts: set.pieces,
          stats: set.bonus,
          icon: `SET_${set.family.toUpperCase()}`,
        })),
      ),
    },
  );

// Potentials

const potentialEffect = (potential: Potential, level: number): Text => {
  // The order of these cases matters. A potential that gives stats is described by them, even if
  // it belongs to a Champion. Without stats, one with an owner gets the oath's sentence, and the
  // number of levels decides between the remaining two.
  const gains = Object.entries(potentialStats(potential, level));
  if (gains.length > 0) return gainsText(gains);
  if (potential.unitId !== null) return sentence('oath');
  // Only the second wind grows with its level: 4% at level 1, 12% at level 3. The trajectory has a
  // single level and a fixed text.
  return potential.levels > 1 ? sentence('secondWind', 4 * level) : sentence('trajectory');
};

/**
 * The `effect` of a potential is the text of its highest level, while `levels` describes each one.
 * The points required grow by 10 a level, so level 3 has a `reqPp` of 30.
 */
const potentialsFile = () =>
  file(
    'potentials',
    { potentials },
    {
      potentials: byId(
        potentials.map((potential) => {
          // A potential that belongs to nobody has null as its `unitId`, which matches no
          // Champion, so `owner` is undefined. Its class is then null and its name comes from the
          // table. With an owner, the name is made from the Champion's name instead.
          const owner = champions.find(({ id }) => id === potential.unitId);
          return {
            id: potential.id,
            strId: `POTENTIAL_${potential.id}`,
            type: potential.type,
            iconCategory: potential.category,
            class: owner?.class ?? null,
            unitId: potential.unitId,
            name: owner === undefined ? word(potential.name) : sentence('oathName', word(owner.name)),
            effect: potentialEffect(potential, potential.levels),
            levels: Array.from({ length: potential.levels }, (_, place) => ({
              level: place + 1,
              reqPp: 10 * (place + 1),
              desc: potentialEffect(potential, place + 1),
              stats: potentialStats(potential, place + 1),
            })),
          };
        }),
      ),
    },
  );

// Ranked play

const tierOrder = [...new Set(rankedTiers.map(({ tier }) => tier))];

/**
 * Compares places in `tierOrder`, which follows the first appearance of each tier in
 * `rankedTiers`, so that table has to run from the lowest tier to the highest. The tier
 * `rotationBanFrom` has to be in it: if indexOf gave -1, every tier would count as banned. Duel
 * tiers pass through here too and get the same flag.
 */
const tierEntry = ({ tier, division, scoreMin }: TierRow) => ({
  key: `${tier}-${division}`,
  tier,
  division,
  scoreMin,
  rotationBan: tierOrder.indexOf(tier) >= tierOrder.indexOf(rotationBanFrom),
  name: term(`TT_${tier.toUpperCase()}`),
});

/** The tiers of unranked duels: six divisions in bronze, one in eternium, and five in each tier between them. */
const duelTiers: readonly TierRow[] = tierOrder
  .flatMap((tier) => {
    const divisions = tier === 'bronze' ? 6 : tier === 'eternium' ? 1 : 5;
    // Divisions count down to 1, the highest of a tier. The score then rises by 100 with each row
    // across all tiers: if bronze comes first, its division 6 starts at 0 and its division 1 at
    // 500, and division 5 of the next tier starts at 600.
    return Array.from({ length: divisions }, (_, place) => ({ tier, division: divisions - place }));
  })
  .map((row, place) => ({ ...row, scoreMin: 100 * place }));

/**
 * The tier groups are stored under these two ids, and the seasons in `pvpFile` refer to them by
 * `tierGroupId`. Both files read the constants, so they cannot drift apart.
 */
const rankedGroupId = 900;
const duelGroupId = 100;

/**
 * The season numbers in each group repeat the ids given in `pvpFile`: 1 for duels, 901 and 902 for
 * ranked play. A season added there has to be added here too.
 */
const tiersFile = () =>
  file(
    'tiers',
    { 'ranked-tiers': rankedTiers, 'duel-tiers': duelTiers },
    {
      rankedGroupId,
      rotationBanFromTier: rotationBanFrom,
      groups: {
        [duelGroupId]: { id: duelGroupId, seasons: [1], tiers: duelTiers.map(tierEntry) },
        [rankedGroupId]: { id: rankedGroupId, seasons: [901, 902], tiers: rankedTiers.map(tierEntry) },
      },
    },
  );

/**
 * The number beside each stat is the stem of its battle effect ids, to which `banStacks` appends
 * the level as a last digit.
 */
const bannedStats = [
  ['NST_NV_RATE_ATK', 501],
  ['NST_NV_RATE_HP', 502],
  ['NST_NV_RATE_DEF', 503],
  ['NST_NV_RATE_TURN_SPEED', 504],
  ['NST_RATE_EFFECT_HIT', 505],
  ['NST_RATE_EFFECT_EVADE', 506],
] as const;

/**
 * One entry for each ban level, with all banned stats in it. At level 3, `NST_NV_RATE_ATK` gets
 * the value -3000 and the effect 501 * 10 + 3 = 5013. The ids stay distinct as long as levels have
 * one digit, since level 10 of 501 would give 5020, next to 5021 of the following stat.
 */
const banStacks = [1, 2, 3, 4].map((level) => ({
  level,
  effects: bannedStats.map(([stat, effect]) => ({
    stat,
    value: -1000 * level,
    battleEffectId: effect * 10 + level,
  })),
}));

/**
 * The values shared by both ranked seasons. The duel season in `pvpFile` starts from them as well
 * and then overrides what differs, so a field added here also reaches that season unless it is
 * replaced there.
 */
const seasonOf = (id: number, kind: 'free' | 'main') => ({
  id,
  pvpType: 'PT_RANK',
  kind,
  intervalId: id,
  title: null,
  tierGroupId: rankedGroupId,
  banEffectGroupId: 50,
  statScaleId: 2,
  fixedLevel: 200,
  fixedResonance: 10,
});

/**
 * Several numbers in this file refer to each other. 50 is the key in `banEffectGroups` and is
 * named by the seasons and by `rotationBan`; 1 and 2 are keys of `statScales`. `maxLevel` has to
 * equal the number of levels in `banStacks`, which is 4.
 */
const pvpFile = () =>
  file(
    'pvp',
    { 'ban-stacks': banStacks },
    {
      seasons: [
        {
          ...seasonOf(1, 'main'),
          pvpType: 'PT_ASYNC',
          tierGroupId: duelGroupId,
          banEffectGroupId: null,
          statScaleId: 1,
          fixedLevel: null,
          fixedResonance: null,
        },
        seasonOf(901, 'free'),
        seasonOf(902, 'main'),
      ],
      rotationBan: {
        maxLevel: 4,
        weeklyBanCount: 3,
        fromTier: rotationBanFrom,
        applyBanLevel: 1,
        exceptUnitIds: [],
        effectGroupId: 50,
        stacks: banStacks,
      },
      fixedLevel: 200,
      fixedResonance: 10,
      rankedStatScaleId: 2,
      statScales: {
        1: { stat: 1, starLink: 1, stellar: 1, equip: 1, tactics: 1 },
        2: { stat: 0.1, starLink: 0, stellar: 0.1, equip: 0.1, tactics: 0 },
      },
      banEffectGroups: { 50: banStacks.map(({ level }) => level) },
      week: { day: 'sunday', time: '19:00:00Z' },
      constants: { defense: 300 },
    },
  );

/**
 * The terms are both the content and the source of this file, so a changed term changes the digest
 * in the header along with the text.
 */
const stringsFile = () => file('strings', { terms }, { strings: terms });

// Buffs and Break Skills

// biome-ignore format: one sentence a line reads as a table
const buffSentences = {
  up: ['Raises the stat named by the effect.', '효과에 표시된 능력치가 증가합니다.', '効果名のステータスが上昇する。', '提升效果所示的能力值。', '提升效果所示的能力值。', 'เพิ่มค่าสถานะตามชื่อเอฟเฟกต์', 'Menaikkan statistik yang disebut efek ini.', 'Tăng chỉ số nêu trong hiệu ứng.'],
  down: ['Lowers the stat named by the effect.', '효과에 표시된 능력치가 감소합니다.', '効果名のステータスが低下する。', '降低效果所示的能力值。', '降低效果所示的能力值。', 'ลดค่าสถานะตามชื่อเอฟเฟกต์', 'Menurunkan statistik yang disebut efek ini.', 'Giảm chỉ số nêu trong hiệu ứng.'],
  BUFF_TRUE_AIM: ['The next attack cannot graze.', '다음 공격이 회피되지 않습니다.', '次の攻撃は回避されない。', '下次攻击不会被回避。', '下次攻擊不會被迴避。', 'การโจมตีครั้งถัดไปไม่ถูกหลบ', 'Serangan berikutnya tidak dapat dihindari.', 'Đòn kế tiếp không thể bị né.'],
  BUFF_WEAK_SPOT: ['The next attack is a critical hit.', '다음 공격이 반드시 치명타가 됩니다.', '次の攻撃が必ず会心になる。', '下次攻击必定暴击。', '下次攻擊必定暴擊。', 'การโจมตีครั้งถัดไปติดคริติคอลแน่นอน', 'Serangan berikutnya pasti kritis.', 'Đòn kế tiếp chắc chắn chí mạng.'],
  BUFF_PHANTOM: ['The next attack against this unit grazes.', '이 유닛에 대한 다음 공격을 회피합니다.', 'このユニットへの次の攻撃を回避する。', '回避对此角色的下次攻击。', '迴避對此角色的下次攻擊。', 'หลบการโจมตีครั้งถัดไปที่มายังตัวละครนี้', 'Menghindari serangan berikutnya terhadap unit ini.', 'Né đòn kế tiếp nhắm vào nhân vật này.'],
  BUFF_BARRIER: ['Takes damage in place of HP.', '생명력 대신 피해를 흡수합니다.', 'HPの代わりにダメージを受ける。', '代替生命力承受伤害。', '代替生命力承受傷害。', 'รับความเสียหายแทน HP', 'Menerima kerusakan sebagai ganti HP.', 'Nhận sát thương thay cho HP.'],
  BUFF_SKILL_NULLIFY: ['Nullifies the next skill against this unit.', '이 유닛에 대한 다음 스킬을 무효화합니다.', 'このユニットへの次のスキルを無効にする。', '使对此角色的下个技能无效。', '使對此角色的下個技能無效。', 'ลบล้างสกิลถัดไปที่มายังตัวละครนี้', 'Meniadakan skill berikutnya terhadap unit ini.', 'Vô hiệu kỹ năng kế tiếp nhắm vào nhân vật này.'],
  BUFF_LAST_STAND: ['HP cannot fall below 1.', '생명력이 1 미만으로 떨어지지 않습니다.', 'HPが1未満にならない。', '生命力不会低于1。', '生命力不會低於1。', 'HP จะไม่ต่ำกว่า 1', 'HP tidak dapat turun di bawah 1.', 'HP không thể xuống dưới 1.'],
  BUFF_DAMAGE_BREAK: ['Holds off damage above a share of max HP.', '최대 생명력의 일정 비율을 넘는 피해를 차단합니다.', '最大HPの一定割合を超えるダメージを防ぐ。', '抵挡超过最大生命力一定比例的伤害。', '抵擋超過最大生命力一定比例的傷害。', 'ป้องกันความเสียหายที่เกินสัดส่วนของ HP สูงสุด', 'Menahan kerusakan di atas sebagian HP maksimum.', 'Chặn sát thương vượt một phần HP tối đa.'],
  DEBUFF_BUFF_BLOCK: ['No buff can be applied.', '버프를 받을 수 없습니다.', 'バフを受けられない。', '无法获得强化效果。', '無法獲得強化效果。', 'ไม่สามารถรับบัฟได้', 'Tidak dapat menerima buff.', 'Không thể nhận hiệu ứng có lợi.'],
  DEBUFF_DULLED: ['The next attack cannot be a critical hit.', '다음 공격이 치명타가 되지 않습니다.', '次の攻撃は会心にならない。', '下次攻击不会暴击。', '下次攻擊不會暴擊。', 'การโจมตีครั้งถัดไปไม่ติดคริติคอล', 'Serangan berikutnya tidak dapat kritis.', 'Đòn kế tiếp không thể chí mạng.'],
  DEBUFF_STUN: ['Cannot act.', '행동할 수 없습니다.', '行動できない。', '无法行动。', '無法行動。', 'ไม่สามารถแอ็กชันได้', 'Tidak dapat bertindak.', 'Không thể hành động.'],
  DEBUFF_SILENCE: ['Can only use the basic skill.', '기본기만 사용할 수 있습니다.', '基本スキルしか使えない。', '只能使用普攻。', '只能使用普攻。', 'ใช้ได้เฉพาะสกิลพื้นฐาน', 'Hanya dapat memakai skill dasar.', 'Chỉ có thể dùng kỹ năng cơ bản.'],
  DEBUFF_SLEEP: ['Cannot act until hit.', '공격받을 때까지 행동할 수 없습니다.', '攻撃を受けるまで行動できない。', '受到攻击前无法行动。', '受到攻擊前無法行動。', 'ไม่สามารถแอ็กชันได้จนกว่าจะถูกโจมตี', 'Tidak dapat bertindak sampai terkena serangan.', 'Không thể hành động cho đến khi bị đánh.'],
  DEBUFF_TAUNT: ['Must attack the unit that taunted it.', '도발한 유닛만 공격합니다.', '挑発したユニットしか攻撃できない。', '只能攻击施加嘲讽的角色。', '只能攻擊施加嘲諷的角色。', 'ต้องโจมตีตัวละครที่ยั่วยุ', 'Harus menyerang unit yang memprovokasi.', 'Buộc phải đánh kẻ đã khiêu khích.'],
  dot: ['Takes damage at the start of each turn.', '턴 시작 시 피해를 받습니다.', 'ターン開始時にダメージを受ける。', '回合开始时受到伤害。', '回合開始時受到傷害。', 'ได้รับความเสียหายเมื่อเริ่มเทิร์น', 'Menerima kerusakan di awal setiap giliran.', 'Nhận sát thương khi bắt đầu lượt.'],
  STATE_TOUGHNESS_BROKEN: ['Takes more damage until its next turn.', '다음 턴까지 받는 피해가 증가합니다.', '次のターンまで受けるダメージが増加する。', '直到下个回合，承受的伤害提升。', '直到下個回合，承受的傷害提升。', 'รับความเสียหายเพิ่มจนถึงเทิร์นถัดไป', 'Menerima lebih banyak kerusakan hingga giliran berikutnya.', 'Nhận thêm sát thương cho đến lượt kế tiếp.'],
  BUFF_OMEGA_PROTOCOL: ['Recovers HP at the end of each turn.', '턴 종료 시 생명력을 회복합니다.', 'ターン終了時にHPを回復する。', '回合结束时恢复生命力。', '回合結束時恢復生命力。', 'ฟื้นฟู HP เมื่อจบเทิร์น', 'Memulihkan HP di akhir setiap giliran.', 'Hồi HP khi kết thúc lượt.'],
} as const satisfies Readonly<Record<string, Row>>;

/**
 * A buff does not know its group: the first need that names the buff decides it. A buff that no
 * need names has no group, and its `status` in the catalog is null.
 */
const groupOf = ({ id }: Buff): string | null => needs.find(({ buff }) => buff === id)?.group ?? null;

const buffDescription = (buff: Buff): Text => {
  // The wider type allows a lookup with any `strId`, and makes the compiler count on finding
  // nothing.
  const own: Readonly<Partial<Record<string, Row>>> = buffSentences;
  // The group is tested before the sign, so that a buff in the group `dot` is described by its
  // damage and not as a lowered stat. This choice is used only when the buff has no sentence of
  // its own: `DEBUFF_STUN` has one, while a positive buff without one reads "Raises the stat named
  // by the effect."
  const usual = groupOf(buff) === 'dot' ? 'dot' : buff.positive ? 'up' : 'down';
  return textOf(own[buff.strId] ?? buffSentences[usual]);
};

/**
 * `priority` is the place in the source table, counted from 1 before `byId` gets the entries.
 * Moving a row in that table therefore changes priorities, although the ids stay the same.
 */
const buffsFile = () =>
  file(
    'buffs',
    { buffs },
    {
      buffs: byId(
        buffs.map((buff, place) => {
          // The prefix alone decides that an effect is both endless and impossible to dispel.
          // `STATE_TOUGHNESS_BROKEN` is such an effect, `BUFF_PHANTOM` is not.
          const state = buff.strId.startsWith('STATE_');
          return {
            id: buff.id,
            strId: buff.strId,
            name: word(buff.name),
            desc: buffDescription(buff),
            icon: buff.strId,
            shown: !buff.flags.includes('hide'),
            positive: buff.positive,
            status: groupOf(buff),
            maxLevel: 1,
            priority: place + 1,
            infinite: state,
            undispellable: state,
            flags: buff.flags,
          };
        }),
      ),
    },
  );

// biome-ignore format: one sentence a line reads as a table
const breakSentences: Readonly<Record<number, Row>> = {
  101: ['Strikes <b>all enemies</b> from above and lowers their Toughness.', '위에서 <b>적 전체</b>를 공격하고 강인도를 감소시킵니다.', '上空から<b>敵全体</b>を攻撃し、強靭度を削る。', '从上空攻击<b>全体敌人</b>，并降低其强韧度。', '從上空攻擊<b>全體敵人</b>，並降低其強韌度。', 'โจมตี<b>ศัตรูทั้งหมด</b>จากเบื้องบนและลดความทนทาน', 'Menyerang <b>semua musuh</b> dari atas dan menurunkan Ketangguhan mereka.', 'Tấn công <b>toàn bộ kẻ địch</b> từ trên cao và giảm sức bền của chúng.'],
  102: ['Strikes <b>all enemies</b> and removes one buff from each.', '<b>적 전체</b>를 공격하고 버프를 1개씩 해제합니다.', '<b>敵全体</b>を攻撃し、バフを1個ずつ解除する。', '攻击<b>全体敌人</b>，各解除1个强化效果。', '攻擊<b>全體敵人</b>，各解除1個強化效果。', 'โจมตี<b>ศัตรูทั้งหมด</b>และลบบัฟตัวละ 1 อย่าง', 'Menyerang <b>semua musuh</b> dan menghapus satu buff dari masing-masing.', 'Tấn công <b>toàn bộ kẻ địch</b> và giải 1 hiệu ứng có lợi của mỗi kẻ.'],
  103: ['Heals <b>all allies</b> and grants Omega Protocol for 2 turns.', '<b>아군 전체</b>를 회복시키고 2턴 동안 오메가 프로토콜을 부여합니다.', '<b>味方全体</b>を回復し、2ターンの間オメガプロトコルを付与する。', '治疗<b>全体我军</b>，并赋予欧米伽协议2回合。', '恢復<b>全體我軍</b>，並賦予歐米伽協議2回合。', 'ฟื้นฟู<b>พันธมิตรทั้งหมด</b>และมอบโอเมกาโปรโตคอล 2 เทิร์น', 'Memulihkan <b>semua sekutu</b> dan memberi Protokol Omega selama 2 giliran.', 'Hồi phục <b>toàn bộ đồng minh</b> và ban Giao thức Omega trong 2 lượt.'],
  104: ['Strikes <b>all enemies</b>.', '<b>적 전체</b>를 공격합니다.', '<b>敵全体</b>を攻撃する。', '攻击<b>全体敌人</b>。', '攻擊<b>全體敵人</b>。', 'โจมตี<b>ศัตรูทั้งหมด</b>', 'Menyerang <b>semua musuh</b>.', 'Tấn công <b>toàn bộ kẻ địch</b>.'],
  105: ['Strikes <b>all enemies</b> and lowers their action gauge.', '<b>적 전체</b>를 공격하고 행동 게이지를 감소시킵니다.', '<b>敵全体</b>を攻撃し、行動ゲージを下げる。', '攻击<b>全体敌人</b>，并降低其行动条。', '攻擊<b>全體敵人</b>，並降低其行動條。', 'โจมตี<b>ศัตรูทั้งหมด</b>และลดเกจแอ็กชัน', 'Menyerang <b>semua musuh</b> dan menurunkan pengukur aksi mereka.', 'Tấn công <b>toàn bộ kẻ địch</b> và giảm thanh hành động của chúng.'],
};

// biome-ignore format: as above
const deploySentence: Row = ['{0} Deploys the {1}.', '{0} {1}을 전개합니다.', '{0}{1}を展開する。', '{0}展开{1}。', '{0}展開{1}。', '{0} กาง{1}', '{0} Membentangkan {1}.', '{0} Triển khai {1}.'];

// biome-ignore format: as above
const domainSentences: Readonly<Record<BreakSkill['target'], Row>> = {
  enemies: ['Lowers the healing of <b>all enemies</b> by 30%.', '<b>적 전체</b>의 회복량을 30% 감소시킵니다.', '<b>敵全体</b>の回復量を30%下げる。', '使<b>全体敌人</b>的治疗量降低30%。', '使<b>全體敵人</b>的恢復量降低30%。', 'ลดการฟื้นฟูของ<b>ศัตรูทั้งหมด</b> 30%', 'Menurunkan pemulihan <b>semua musuh</b> sebesar 30%.', 'Giảm 30% hồi phục của <b>toàn bộ kẻ địch</b>.'],
  allies: ['Raises the healing of <b>all allies</b> by 30%.', '<b>아군 전체</b>의 회복량을 30% 증가시킵니다.', '<b>味方全体</b>の回復量を30%上げる。', '使<b>全体我军</b>的治疗量提高30%。', '使<b>全體我軍</b>的恢復量提高30%。', 'เพิ่มการฟื้นฟูของ<b>พันธมิตรทั้งหมด</b> 30%', 'Meningkatkan pemulihan <b>semua sekutu</b> sebesar 30%.', 'Tăng 30% hồi phục của <b>toàn bộ đồng minh</b>.'],
};

const breakDescription = ({ id, domain }: BreakSkill): Text => {
  const row = breakSentences[id];
  // A Break Skill added to the world without a sentence here stops the making of the catalog,
  // instead of leaving a gap in the texts.
  if (row === undefined) throw new Error(`No description for the Break Skill ${id}`);
  // The skill's own sentence fills {0} and the name of its domain {1}. In English, skill 104 reads
  // "Strikes <b>all enemies</b>. Deploys the", followed by the domain's name. The tags belong to
  // the text and are kept.
  return fill(textOf(deploySentence), textOf(row), word(domain));
};

/**
 * A domain has no id of its own and takes that of its Break Skill. Its description depends only on
 * the skill's target, so all skills aimed at enemies have the same domain text.
 */
const breakSkillsFile = () =>
  file(
    'breakSkills',
    { 'break-skills': breakSkills },
    {
      breakSkills: byId(
        breakSkills.map((skill) => ({
          id: skill.id,
          strId: `BREAK_SKILL_${skill.id}`,
          unitId: skill.unitId,
          name: word(skill.name),
          desc: breakDescription(skill),
          maxLevel: skill.maxLevel,
          cooldown: skill.cooldown,
          breakPoints: skill.breakPoints,
          target: skill.target,
          novaForce: 0,
          domain: {
            id: skill.id,
            name: word(skill.domain),
            desc: textOf(domainSentences[skill.target]),
            turns: domainLength,
          },
          icon: `BREAK_SKILL_${skill.id}`,
        })),
      ),
    },
  );

// What each Champion brings to a team

const strIdOf = (id: number | null): string | undefined => buffs.find((buff) => buff.id === id)?.strId;

/**
 * Fields that say nothing are set to undefined, so that JSON.stringify leaves them out. The two
 * operators differ on purpose: `||` also drops `wide` when it is false and a cooldown of 0, while
 * `??` drops only a missing size or length and keeps a 0. `via` is undefined when the need has no
 * buff.
 */
const capabilityOf = (slot: SkillSlot, effect: Effect) => ({
  need: effect.need,
  // Only this file calls the slots by the names that players use.
  slot: slot === 'hyper' ? 'ultimate' : slot,
  form: effect.form,
  wide: effect.wide || undefined,
  pick: effect.pick,
  pct: sizeOf(effect) ?? undefined,
  count: effect.count,
  all: effect.all,
  turns: effect.turns ?? undefined,
  cooldown: cooldowns[slot] || undefined,
  via: strIdOf(needOf(effect).buff),
  chance: effect.chance,
  conditional: effect.conditional,
  onCrit: effect.onCrit,
  nova: effect.nova,
  stars: effect.stars,
  start: effect.start,
});

const capabilitiesFile = () => {
  // Splits the buffs in two: those that a need names go to `statuses` with their names, the others
  // to `unmapped`, so each buff appears on exactly one side. A need without a buff adds null to
  // the set, which matches no buff's id.
  const mapped = new Set<number | null>(needs.map(({ buff }) => buff));
  return file(
    'capabilities',
    { champions, needs },
    {
      site: { head: origin, dirty: false, path: 'tables/champions.json', sha256: tableDigest(champions) },
      needs: needs.map(({ key, group, side, name }) => ({ key, group, side, name: word(name) })),
      statuses: Object.fromEntries(
        buffs.filter(({ id }) => mapped.has(id)).map(({ strId, name }) => [strId, word(name)]),
      ),
      units: Object.fromEntries(
        champions
          // The newest Champion's skills have not been examined yet.
          .filter(({ id }) => id !== unmeasured)
          .map(({ id, skills }) => [
            id,
            slots.flatMap((slot) => skills[slot].effects.map((effect) => capabilityOf(slot, effect))),
          ]),
      ),
      unmapped: buffs.filter(({ id }) => !mapped.has(id)).map(({ strId }) => strId),
    },
  );
};

// Boss raids

const exLadder = 1;

/**
 * Seasons are numbered from 1 in the order in which they first appear in `raids`, and each
 * collects the groups that name it. Each group has three steps against the same boss, and all of
 * them refer to the one ladder. Its nine levels run from 0 to 8: level 0 leaves all three factors
 * at 10,000, and level 8 has 18,000 for attack, 30,000 for HP and 14,000 for defence.
 */
const raidsFile = () =>
  file(
    'raids',
    { raids },
    {
      seasons: Object.fromEntries(
        [...new Set(raids.map(({ season }) => season))].map((id, place) => [
          id,
          {
            id,
            series: 'galaxy',
            number: place + 1,
            interval: id,
            raidGroups: raids.filter(({ season }) => season === id).map(({ group }) => group),
          },
        ]),
      ),
      raidGroups: Object.fromEntries(
        raids.map(({ group, season, boss }) => [
          group,
          {
            id: group,
            season,
            steps: [1, 2, 3].map((step) => ({
              step,
              battleId: raidBattleId(group, step),
              limitTurn: raidTurnLimit,
              exLadder,
              bossTemplateId: boss,
            })),
          },
        ]),
      ),
      exLadders: {
        [exLadder]: Array.from({ length: 9 }, (_, level) => ({
          level,
          scaleFactorAttack: 10_000 + 1000 * level,
          scaleFactorHp: 10_000 + 2500 * level,
          scaleFactorDefence: 10_000 + 500 * level,
          difficultyValue: level,
          effects: [],
        })),
      },
    },
  );

/** The content of every file in the catalog's data folder, by file name. */
export const catalogFiles = () => ({
  units: unitsFile(),
  skills: skillsFile(),
  equipment: equipmentFile(),
  sets: setsFile(),
  potentials: potentialsFile(),
  tiers: tiersFile(),
  pvp: pvpFile(),
  strings: stringsFile(),
  buffs: buffsFile(),
  breakSkills: breakSkillsFile(),
  capabilities: capabilitiesFile(),
  raids: raidsFile(),
});
