// Describes the skills of units: how much damage they deal, and texts made from the effects in world.ts.
import { term } from './terms.ts';
import { eachLocale, fill, type Row, type Text, textOf, word } from './words.ts';
import { type Effect, needs, type Skill, type SkillSlot, type UnitClass } from './world.ts';

/**
 * How much each stat adds to a skill's damage. No skill of the invented game uses HP, but the format has a field for
 * it.
 */
type Factor = {
  readonly atk: number;
  readonly hp: number;
  readonly def: number;
  readonly spd: number;
};

type Damage = {
  /** Hundredths of a percent of each stat. */
  readonly factor: Factor;
  readonly target: string;
  readonly hitCount: number;
  readonly cooldown: number;
  /** How much more damage the skill deals at each level, in percent. */
  readonly dmgBonusByLevel: readonly number[];
};

/** The id of the newest Champion. Nobody has measured its damage yet, so its skills have no damage facts. */
export const unmeasured = 1054;

export const cooldowns: Readonly<Record<SkillSlot, number>> = { basic: 0, special: 3, hyper: 4, passive: 0 };

const dmgBonusByLevel = [0, 0, 5, 5, 10, 15, 20, 20, 25, 30];

const attackFactors = {
  basic: { enemy_one: 9000, enemy_all: 5500 },
  special: { enemy_one: 13_500, enemy_all: 7500 },
  hyper: { enemy_one: 21_000, enemy_all: 11_500 },
} as const;

/** How much of a skill's usual attack factor each class gets. */
const attackShare: Readonly<Record<UnitClass, number>> = {
  striker: 1,
  ranger: 0.95,
  caster: 1,
  assassin: 1.05,
  supporter: 0.7,
  defender: 0.4,
};

/** The unit that deals the damage. A unit without a class, such as a boss, counts as a striker. */
type Dealer = { readonly class?: UnitClass; readonly speed: number };

const factorOf = (base: number, { class: unitClass, speed }: Dealer): Factor => {
  const atk = Math.round((base * attackShare[unitClass ?? 'striker']) / 100) * 100;
  if (unitClass === 'defender') return { atk, hp: 0, def: base * 2, spd: 0 };
  // For the fastest Champions, speed adds to the damage.
  const quick = unitClass !== undefined && unitClass !== 'supporter' && speed >= 114;
  return { atk, hp: 0, def: 0, spd: quick ? 1500 : 0 };
};

/** The damage facts of a skill; null when it deals no damage from a stat. */
export const damageOf = (dealer: Dealer, skill: Skill, slot: SkillSlot): Damage | null => {
  const { aim } = skill;
  if (slot === 'passive' || (aim !== 'enemy_one' && aim !== 'enemy_all')) return null;
  return {
    factor: factorOf(attackFactors[slot][aim], dealer),
    target: aim,
    hitCount: slot === 'hyper' ? 5 : slot === 'special' ? 3 : 1,
    cooldown: cooldowns[slot],
    dmgBonusByLevel,
  };
};

// biome-ignore format: one phrase a line reads as a table
const phrases = {
  damageOne: ['Deals {0} as damage to one enemy.', '적 1명에게 {0}만큼 피해를 줍니다.', '敵1体に{0}分のダメージを与える。', '对1名敌人造成相当于{0}的伤害。', '對1名敵人造成相當於{0}的傷害。', 'สร้างความเสียหายเท่ากับ {0} แก่ศัตรู 1 ตัว', 'Memberikan kerusakan sebesar {0} kepada satu musuh.', 'Gây sát thương bằng {0} lên 1 kẻ địch.'],
  damageAll: ['Deals {0} as damage to all enemies.', '적 전체에게 {0}만큼 피해를 줍니다.', '敵全体に{0}分のダメージを与える。', '对所有敌人造成相当于{0}的伤害。', '對所有敵人造成相當於{0}的傷害。', 'สร้างความเสียหายเท่ากับ {0} แก่ศัตรูทั้งหมด', 'Memberikan kerusakan sebesar {0} kepada semua musuh.', 'Gây sát thương bằng {0} lên toàn bộ kẻ địch.'],
  faster: ['Damage rises with SPD.', '속도에 비례해 피해가 증가합니다.', '速度に応じてダメージが上昇する。', '伤害随速度提升。', '傷害隨速度提升。', 'ความเสียหายเพิ่มตามความเร็ว', 'Kerusakan naik sesuai SPD.', 'Sát thương tăng theo tốc độ.'],
  bonus: ['Damage +{0}%', '피해 +{0}%', 'ダメージ+{0}%', '伤害+{0}%', '傷害+{0}%', 'ความเสียหาย +{0}%', 'Kerusakan +{0}%', 'Sát thương +{0}%'],
  share: ['{1}% of {0}', '{0}의 {1}%', '{0}の{1}%', '{0}的{1}%', '{0}的{1}%', '{1}% ของ{0}', '{1}% {0}', '{1}% {0}'],
  effect: ['<color=#DD982C>{0}</color>: {1}', '<color=#DD982C>{0}</color>: {1}', '<color=#DD982C>{0}</color>：{1}', '<color=#DD982C>{0}</color>：{1}', '<color=#DD982C>{0}</color>：{1}', '<color=#DD982C>{0}</color>: {1}', '<color=#DD982C>{0}</color>: {1}', '<color=#DD982C>{0}</color>: {1}'],
  allyAll: ['all allies', '아군 전체', '味方全体', '全体我军', '全體我軍', 'พันธมิตรทั้งหมด', 'semua sekutu', 'toàn bộ đồng minh'],
  enemyAll: ['all enemies', '적 전체', '敵全体', '全体敌人', '全體敵人', 'ศัตรูทั้งหมด', 'semua musuh', 'toàn bộ kẻ địch'],
  enemyOne: ['the target', '대상', '対象', '目标', '目標', 'เป้าหมาย', 'target', 'mục tiêu'],
  self: ['self', '자신', '自身', '自身', '自身', 'ตนเอง', 'diri sendiri', 'bản thân'],
  highAtk: ['the ally with the highest ATK', '공격력이 가장 높은 아군', '攻撃力が最も高い味方', '攻击力最高的我军', '攻擊力最高的我軍', 'พันธมิตรที่มีพลังโจมตีสูงสุด', 'sekutu dengan ATK tertinggi', 'đồng minh có tấn công cao nhất'],
  lowHp: ['the ally with the lowest HP', '생명력 비율이 가장 낮은 아군', 'HP割合が最も低い味方', '生命力比例最低的我军', '生命力比例最低的我軍', 'พันธมิตรที่มี HP ต่ำสุด', 'sekutu dengan HP terendah', 'đồng minh có HP thấp nhất'],
  random: ['a random ally', '무작위 아군 1명', 'ランダムな味方1体', '随机1名我军', '隨機1名我軍', 'พันธมิตรแบบสุ่ม 1 ตัว', 'satu sekutu acak', '1 đồng minh ngẫu nhiên'],
  revived: ['the revived ally', '부활한 아군', '復活した味方', '被复活的我军', '被復活的我軍', 'พันธมิตรที่คืนชีพ', 'sekutu yang dibangkitkan', 'đồng minh được hồi sinh'],
  attacker: ['the attacker', '공격자', '攻撃者', '攻击者', '攻擊者', 'ผู้โจมตี', 'penyerang', 'kẻ tấn công'],
  oneTurn: ['1 turn', '1턴', '1ターン', '1回合', '1回合', '1 เทิร์น', '1 giliran', '1 lượt'],
  turns: ['{0} turns', '{0}턴', '{0}ターン', '{0}回合', '{0}回合', '{0} เทิร์น', '{0} giliran', '{0} lượt'],
  chance: ['{0}% chance', '{0}% 확률', '確率{0}%', '{0}%机率', '{0}%機率', 'โอกาส {0}%', 'peluang {0}%', 'tỉ lệ {0}%'],
  removes: ['removes {0}', '{0}개 해제', '{0}個解除', '解除{0}个', '解除{0}個', 'ลบ {0} อย่าง', 'menghapus {0}', 'giải {0} hiệu ứng'],
  removesAll: ['removes all', '모두 해제', 'すべて解除', '全部解除', '全部解除', 'ลบทั้งหมด', 'menghapus semua', 'giải toàn bộ'],
  conditional: ['while HP is above 50%', '생명력이 50%를 넘을 때', 'HPが50%を超えている間', '生命力高于50%时', '生命力高於50%時', 'เมื่อ HP มากกว่า 50%', 'saat HP di atas 50%', 'khi HP trên 50%'],
  onCrit: ['on a critical hit', '치명타 발생 시', '会心発生時', '暴击时', '暴擊時', 'เมื่อติดคริติคอล', 'saat serangan kritis', 'khi chí mạng'],
  nova: ['with Nova Burst', '노바 버스트 시', 'ノヴァバースト時', '新星爆发时', '新星爆發時', 'เมื่อใช้โนวาเบิร์สต์', 'dengan Ledakan Nova', 'khi dùng Bùng nổ Nova'],
  start: ['at the start of battle', '전투 시작 시', '戦闘開始時', '战斗开始时', '戰鬥開始時', 'เมื่อเริ่มการต่อสู้', 'di awal pertempuran', 'khi bắt đầu trận'],
  stars: ['from Limit Break {0}', '한계 돌파 {0}단계부터', '限界突破{0}から', '突破极限{0}起', '突破極限{0}起', 'ตั้งแต่ทะลวงขีดจำกัด {0}', 'mulai Terobos Batas {0}', 'từ Đột phá giới hạn {0}'],
  base: ['before Stellar Blooming', '수호성 개화 전', '守護星開花前', '守护星开花前', '守護星開花前', 'ก่อนดาวผู้พิทักษ์เบ่งบาน', 'sebelum Mekar Bintang', 'trước khi Tinh Tú Nở Rộ'],
  bloom: ['after Stellar Blooming', '수호성 개화 후', '守護星開花後', '守护星开花后', '守護星開花後', 'หลังดาวผู้พิทักษ์เบ่งบาน', 'setelah Mekar Bintang', 'sau khi Tinh Tú Nở Rộ'],
} as const satisfies Readonly<Record<string, Row>>;

type Phrase = keyof typeof phrases;

const phrase = (key: Phrase, ...values: readonly (Text | string | number)[]): Text =>
  fill(textOf(phrases[key]), ...values);

const join = (texts: readonly Text[], separator: string): Text =>
  eachLocale((locale) => texts.map((text) => text[locale]).join(separator));

const plain = (text: string): Text => eachLocale(() => text);

const turnsText = (turns: number): Text => (turns === 1 ? phrase('oneTurn') : phrase('turns', turns));

export const needOf = (effect: Effect) => needs.find(({ key }) => key === effect.need)!;

/** The size of an effect in percent, negative when it lowers something. Null for an effect without a size. */
export const sizeOf = (effect: Effect): number | null => effect.pct ?? needOf(effect).pct;

const whom = (effect: Effect, skill: Skill): Text => {
  if (effect.pick !== undefined) return phrase(effect.pick);
  const enemy = needOf(effect).side === 'enemy';
  if (effect.wide) return phrase(enemy ? 'enemyAll' : 'allyAll');
  return phrase(enemy || skill.aim === 'ally_one' ? 'enemyOne' : 'self');
};

const effectText = (effect: Effect, skill: Skill): Text => {
  const size = sizeOf(effect);
  const facts: Text[] = [whom(effect, skill)];
  if (size !== null) facts.push(plain(`${size > 0 ? '+' : '−'}${Math.abs(size)}%`));
  if (effect.all) facts.push(phrase('removesAll'));
  if (effect.count !== undefined) {
    const removal = effect.need === 'dispel' || effect.need === 'cleanse';
    facts.push(removal ? phrase('removes', effect.count) : turnsText(effect.count));
  }
  if (effect.turns !== null) facts.push(turnsText(effect.turns));
  if (effect.chance !== undefined) facts.push(phrase('chance', effect.chance));
  if (effect.stars !== undefined) facts.push(phrase('stars', effect.stars));
  for (const caveat of ['conditional', 'onCrit', 'nova', 'start'] as const) {
    if (effect[caveat]) facts.push(phrase(caveat));
  }
  if (effect.form !== undefined) facts.push(phrase(effect.form));
  return phrase('effect', word(needOf(effect).name), join(facts, ' · '));
};

const shares = { atk: 'NST_ATK', def: 'NST_DEF' } as const;

const damageText = ({ factor, target }: Damage): Text => {
  const parts = (['atk', 'def'] as const)
    .filter((stat) => factor[stat] > 0)
    .map((stat) => phrase('share', term(shares[stat]), factor[stat] / 100));
  return phrase(target === 'enemy_all' ? 'damageAll' : 'damageOne', join(parts, ' + '));
};

/** The description of a skill. If its level has a damage bonus, the text names it. */
export const describe = (skill: Skill, damage: Damage | null, bonus = 0): Text => {
  const lines = skill.effects.map((effect) => effectText(effect, skill));
  if (damage !== null) lines.unshift(damageText(damage));
  if (damage !== null && damage.factor.spd > 0) lines.push(phrase('faster'));
  if (bonus > 0) lines.push(phrase('bonus', bonus));
  return join(lines, '\n');
};
