// The words of the invented game in eight languages. Other tables name a word by its English text.
import { LOCALES, type Locale } from '@orvane/shared';

/**
 * Each language is a required key, so an object literal of this type that leaves one out does not
 * compile. That holds for `textOf` and for the `order` table, but not for `eachLocale`, which
 * casts its result: there the type is true only as long as `LOCALES` lists each `Locale`.
 * `Readonly` is a compile-time guard and does not freeze the object.
 */
export type Text = Readonly<Record<Locale, string>>;

/**
 * One text in each language, in the order of `LOCALES`. Names that stay the same in Indonesian and Vietnamese end after
 * Thai.
 */
export type Row = readonly [
  en: string,
  ko: string,
  ja: string,
  zhCN: string,
  zhTW: string,
  th: string,
  id?: string,
  vi?: string,
];

/**
 * Takes the row apart by position, so the column order carries the meaning. Two swapped columns
 * would still compile, since all of them are strings. The defaults apply to an entry that is left
 * out or undefined: the row for Alder has six entries, so its `id` and `vi` both become "Alder",
 * while the row for Cinder Colossus brings its own "Kolosus Bara". As the optional columns come
 * last, a row that gives only a Vietnamese name must still put something in the Indonesian place.
 */
export const textOf = ([en, ko, ja, zhCN, zhTW, th, id = en, vi = en]: Row): Text => ({
  en,
  ko,
  ja,
  'zh-CN': zhCN,
  'zh-TW': zhTW,
  th,
  id,
  vi,
});

/** Makes a text by calling `make` for each language. */
export const eachLocale = (make: (locale: Locale) => string): Text =>
  Object.fromEntries(LOCALES.map((locale) => [locale, make(locale)])) as Text;

/**
 * Replaces `{0}`, `{1}` and so on in a text by the values. A value can be a text in all languages, or a plain text or
 * number.
 */
export const fill = (template: Text, ...values: readonly (Text | string | number)[]): Text =>
  eachLocale((locale) =>
    template[locale].replace(/\{(\d)\}/g, (_, place: string) => {
      // `place` is the digit caught by the pattern, still a string, hence the conversion. One
      // digit means that places run from 0 to 9; `{10}` does not match the pattern and stays in
      // the text as it stands. The place is an index and not a running count, so each translation
      // may use the values in its own order, or one value twice: "{1} / {0}" with the values "a"
      // and "b" gives "b / a".
      const value = values[Number(place)];
      // Stops the whole text rather than letting the word "undefined" slip into one language. The
      // test is for undefined only, so 0 and an empty text count as proper values. The message
      // quotes the English template whichever language was being filled, because that is the text
      // to search for. Values beyond the highest place are ignored without an error.
      if (value === undefined) throw new Error(`"${template.en}" lacks its value ${place}`);
      // Of the permitted kinds of value only a `Text` is an object, so this test is enough to tell
      // it from a string or number. A `Text` is read in the language being filled, which is how a
      // translated word lands in a translated sentence. Numbers get no grouping by language: 1000
      // becomes "1000" everywhere. Because a function supplies the replacement, a "$" in a value
      // has no special meaning, and a value that itself contains "{0}" is not filled again.
      return typeof value === 'object' ? value[locale] : String(value);
    }),
  );

// biome-ignore format: one name a line reads as a table
const unitNames: readonly Row[] = [
  ['Alder', '앨더', 'アルダー', '奥尔德', '奧爾德', 'อัลเดอร์'],
  ['Briar', '브라이어', 'ブライア', '布莱尔', '布萊爾', 'ไบรเออร์'],
  ['Clover', '클로버', 'クローバー', '克洛芙', '克洛芙', 'โคลเวอร์'],
  ['Dahlia', '달리아', 'ダリア', '达莉娅', '達莉婭', 'ดาเลีย'],
  ['Elm', '엘름', 'エルム', '艾尔姆', '艾爾姆', 'เอล์ม'],
  ['Fern', '펀', 'ファーン', '芙恩', '芙恩', 'เฟิร์น'],
  ['Gentian', '젠션', 'ゲンチアナ', '詹蒂安', '詹蒂安', 'เจนเชียน'],
  ['Hazel', '헤이즐', 'ヘイゼル', '海泽尔', '海澤爾', 'เฮเซล'],
  ['Iris', '아이리스', 'アイリス', '艾丽丝', '艾麗絲', 'ไอริส'],
  ['Juniper', '주니퍼', 'ジュニパー', '朱尼珀', '朱尼珀', 'จูนิเปอร์'],
  ['Linden', '린든', 'リンデン', '林登', '林登', 'ลินเดน'],
  ['Maple', '메이플', 'メイプル', '梅普尔', '梅普爾', 'เมเปิล'],
  ['Myrtle', '머틀', 'マートル', '默特尔', '默特爾', 'เมอร์เทิล'],
  ['Nettle', '네틀', 'ネトル', '奈特尔', '奈特爾', 'เนทเทิล'],
  ['Olive', '올리브', 'オリーヴ', '奥莉芙', '奧莉芙', 'โอลีฟ'],
  ['Poppy', '포피', 'ポピー', '波比', '波比', 'ป๊อปปี้'],
  ['Quince', '퀸스', 'クインス', '昆斯', '昆斯', 'ควินซ์'],
  ['Rowan', '로완', 'ローワン', '罗恩', '羅恩', 'โรแวน'],
  ['Saffron', '사프란', 'サフラン', '萨芙兰', '薩芙蘭', 'แซฟฟรอน'],
  ['Sorrel', '소렐', 'ソレル', '索瑞尔', '索瑞爾', 'ซอร์เรล'],
  ['Tansy', '탠지', 'タンジー', '坦西', '坦西', 'แทนซี'],
  ['Thistle', '시슬', 'シスル', '西丝尔', '西絲爾', 'ทิสเซิล'],
  ['Violet', '바이올렛', 'ヴァイオレット', '维奥莱特', '維奧萊特', 'ไวโอเล็ต'],
  ['Willow', '윌로우', 'ウィロー', '薇洛', '薇洛', 'วิลโลว์'],
  ['Yarrow', '야로우', 'ヤロウ', '亚罗', '亞羅', 'ยาร์โรว์'],
  ['Aster', '애스터', 'アスター', '阿斯特', '阿斯特', 'แอสเตอร์'],
  ['Basil', '바질', 'バジル', '巴兹尔', '巴茲爾', 'เบซิล'],
  ['Cypress', '사이프러스', 'サイプレス', '赛普雷斯', '賽普雷斯', 'ไซเปรส'],
  ['Heather', '헤더', 'ヘザー', '海瑟', '海瑟', 'เฮเทอร์'],
  ['Laurel', '로렐', 'ローレル', '劳蕾尔', '勞蕾爾', 'ลอเรล'],
  ['Camellia', '카멜리아', 'カメリア', '卡梅莉亚', '卡梅莉亞', 'คาเมเลีย'],
  ['Jasmine', '재스민', 'ジャスミン', '茉丝敏', '茉絲敏', 'แจสมิน'],
  ['Larkspur', '라크스퍼', 'ラークスパー', '拉克丝珀', '拉克絲珀', 'ลาร์กสเปอร์'],
  ['Lotus', '로터스', 'ロータス', '洛塔丝', '洛塔絲', 'โลตัส'],
  ['Magnolia', '매그놀리아', 'マグノリア', '玛格诺莉亚', '瑪格諾莉亞', 'แมกโนเลีย'],
  ['Marigold', '메리골드', 'マリーゴールド', '玛丽戈尔德', '瑪麗戈爾德', 'แมรี่โกลด์'],
  ['Peony', '피오니', 'ピオニー', '皮奥妮', '皮奧妮', 'พีโอนี'],
  ['Wisteria', '위스테리아', 'ウィステリア', '薇丝特莉亚', '薇絲特莉亞', 'วิสทีเรีย'],
  ['Gravemaw', '그레이브모', 'グレイヴモー', '墓口巨兽', '墓口巨獸', 'เกรฟมอว์'],
  ['Cinder Colossus', '잿불 거신', '燼の巨神', '余烬巨神', '餘燼巨神', 'ยักษ์เถ้าเพลิง', 'Kolosus Bara', 'Người Khổng Lồ Tro Tàn'],
  ['Hollow Choir', '공허의 성가대', '虚ろなる聖歌隊', '空洞唱诗班', '空洞唱詩班', 'คณะประสานเสียงกลวง', 'Paduan Suara Hampa', 'Dàn Hợp Xướng Rỗng'],
  ['Hollow Chorister', '공허의 성가대원', '虚ろなる聖歌隊員', '空洞唱诗者', '空洞唱詩者', 'นักร้องกลวง', 'Penyanyi Hampa', 'Ca Viên Rỗng'],
  ['Lance Array', '창 어레이', 'ランスアレイ', '长枪阵列', '長槍陣列', 'แถวหอก', 'Larik Tombak', 'Dàn Thương'],
  ['Mirror Array', '거울 어레이', 'ミラーアレイ', '镜面阵列', '鏡面陣列', 'แถวกระจก', 'Larik Cermin', 'Dàn Gương'],
  ['Veil Array', '장막 어레이', 'ヴェールアレイ', '帷幕阵列', '帷幕陣列', 'แถวม่าน', 'Larik Tabir', 'Dàn Màn'],
  ['Spring Array', '샘 어레이', 'スプリングアレイ', '涌泉阵列', '湧泉陣列', 'แถวน้ำพุ', 'Larik Mata Air', 'Dàn Suối'],
  ['Anchor Array', '닻 어레이', 'アンカーアレイ', '锚定阵列', '錨定陣列', 'แถวสมอ', 'Larik Jangkar', 'Dàn Neo'],
];

// biome-ignore format: one title a line reads as a table
const titles: readonly Row[] = [
  ['Warden of the Pass', '고개의 파수꾼', '峠の番人', '山口守望者', '山口守望者', 'ผู้เฝ้าช่องเขา', 'Penjaga Celah Gunung', 'Người Gác Đèo'],
  ['Spring', '봄', '春', '春日', '春日', 'ฤดูใบไม้ผลิ', 'Musim Semi', 'Mùa Xuân'],
  ['Lady of Cinders', '잿불의 여인', '燼の貴婦人', '余烬夫人', '餘燼夫人', 'สตรีแห่งเถ้าถ่าน', 'Puan Bara', 'Quý Bà Tro Tàn'],
  ['Last of the Rangers', '마지막 순찰자', '最後の野伏', '最后的游侠', '最後的遊俠', 'พรานคนสุดท้าย', 'Sang Penjelajah Terakhir', 'Kiểm Lâm Cuối Cùng'],
  ['Shield of the Grove', '숲의 방패', '木立の盾', '林间之盾', '林間之盾', 'โล่แห่งพงไพร', 'Perisai Rimba', 'Lá Chắn Của Rừng'],
  ['Blade at Dusk', '황혼의 칼날', '黄昏の刃', '暮色之刃', '暮色之刃', 'คมดาบยามสนธยา', 'Bilah Senja', 'Lưỡi Kiếm Hoàng Hôn'],
  ['Keeper of the Gate', '문의 수호자', '門の守り手', '守门人', '守門人', 'ผู้พิทักษ์ประตู', 'Penjaga Gerbang', 'Người Giữ Cổng'],
  ['Voice of Dawn', '새벽의 목소리', '暁の声', '黎明之声', '黎明之聲', 'เสียงแห่งรุ่งอรุณ', 'Suara Fajar', 'Tiếng Nói Bình Minh'],
  ['Hammer of the North', '북방의 망치', '北の槌', '北境之锤', '北境之錘', 'ค้อนแห่งแดนเหนือ', 'Palu dari Utara', 'Búa Phương Bắc'],
  ['Whisper in the Leaves', '잎새의 속삭임', '葉擦れの囁き', '叶间低语', '葉間低語', 'เสียงกระซิบในใบไม้', 'Bisikan Dedaunan', 'Lời Thì Thầm Trong Lá'],
  ['Red Vanguard', '붉은 선봉', '紅の先鋒', '赤色先锋', '赤色先鋒', 'แนวหน้าสีชาด', 'Garda Depan Merah', 'Tiên Phong Đỏ'],
  ['Eye of the Tower', '탑의 눈', '塔の眼', '高塔之眼', '高塔之眼', 'ดวงตาแห่งหอคอย', 'Mata Menara', 'Con Mắt Của Tháp'],
  ['Wall of Thorns', '가시 장벽', '棘の壁', '荆棘之墙', '荊棘之牆', 'กำแพงหนาม', 'Dinding Duri', 'Bức Tường Gai'],
  ['Bringer of Truce', '휴전의 사자', '和議の使者', '休战使者', '休戰使者', 'ผู้นำสันติ', 'Pembawa Gencatan', 'Sứ Giả Đình Chiến'],
  ['Keeper of Dreams', '꿈의 관리인', '夢守り', '守梦人', '守夢人', 'ผู้รักษาความฝัน', 'Penjaga Mimpi', 'Người Giữ Giấc Mơ'],
  ['Reader of Storms', '폭풍을 읽는 자', '嵐を読む者', '观风暴者', '觀風暴者', 'ผู้อ่านพายุ', 'Pembaca Badai', 'Người Đọc Bão'],
  ['Healer of the Vale', '골짜기의 치유사', '谷の癒し手', '谷地医者', '谷地醫者', 'ผู้เยียวยาแห่งหุบเขา', 'Tabib Lembah', 'Thầy Thuốc Thung Lũng'],
  ['Golden Lance', '황금의 창', '黄金の槍', '黄金之枪', '黃金之槍', 'หอกทองคำ', 'Tombak Emas', 'Ngọn Thương Vàng'],
  ['Swift of the Steppe', '초원의 질풍', '草原の疾風', '草原疾风', '草原疾風', 'สายลมแห่งทุ่งหญ้า', 'Si Gesit dari Stepa', 'Cơn Gió Thảo Nguyên'],
  ['Bitter Remedy', '쓰디쓴 약', '苦い薬', '苦口良药', '苦口良藥', 'ยาขม', 'Obat Pahit', 'Liều Thuốc Đắng'],
  ['Knife of the Court', '궁정의 단검', '宮廷の短刀', '宫廷之匕', '宮廷之匕', 'มีดแห่งราชสำนัก', 'Belati Istana', 'Con Dao Cung Đình'],
  ['Duellist of the Stars', '별의 결투가', '星の決闘者', '星辰决斗者', '星辰決鬥者', 'นักดวลแห่งดวงดาว', 'Pendekar Bintang', 'Kẻ Quyết Đấu Vì Sao'],
  ['Song over Water', '물 위의 노래', '水面の歌', '水上之歌', '水上之歌', 'บทเพลงเหนือสายน้ำ', 'Nyanyian di Atas Air', 'Khúc Hát Mặt Nước'],
  ['Old Soldier', '노병', '老兵', '老兵', '老兵', 'ทหารเฒ่า', 'Prajurit Tua', 'Người Lính Già'],
  ['Chartmaker', '성도 제작자', '星図師', '绘图师', '繪圖師', 'ผู้เขียนแผนที่', 'Pembuat Peta', 'Người Vẽ Hải Đồ'],
  ['Cook of the Company', '부대의 요리사', '一座の料理番', '随军厨师', '隨軍廚師', 'พ่อครัวประจำกอง', 'Juru Masak Pasukan', 'Đầu Bếp Của Đoàn'],
  ['Summer', '여름', '夏', '夏日', '夏日', 'ฤดูร้อน', 'Musim Panas', 'Mùa Hè'],
  ['Mourner of the Isles', '섬들의 애도자', '島々の弔い人', '群岛哀悼者', '群島哀悼者', 'ผู้ไว้อาลัยแห่งหมู่เกาะ', 'Peratap Kepulauan', 'Người Khóc Quần Đảo'],
  ['Heart of the Moor', '황야의 심장', '荒野の心', '荒原之心', '荒原之心', 'หัวใจแห่งทุ่งร้าง', 'Jantung Padang', 'Trái Tim Đồng Hoang'],
  ['Uncrowned', '왕관 없는 자', '無冠', '无冕者', '無冕者', 'ผู้ไร้มงกุฎ', 'Tanpa Mahkota', 'Kẻ Không Vương Miện'],
  ['Formal', '정장', '正装', '礼装', '禮裝', 'ชุดพิธีการ', 'Busana Resmi', 'Lễ Phục'],
  ['Winter Court', '겨울 궁정', '冬の宮廷', '冬之宫廷', '冬之宮廷', 'ราชสำนักฤดูหนาว', 'Istana Musim Dingin', 'Triều Đình Mùa Đông'],
  ['Night Market', '야시장', '夜市', '夜市', '夜市', 'ตลาดกลางคืน', 'Pasar Malam', 'Chợ Đêm'],
  ['First Flight', '첫 비행', '初飛行', '初次飞翔', '初次飛翔', 'การบินครั้งแรก', 'Terbang Perdana', 'Chuyến Bay Đầu'],
  ['Still Water', '고요한 물', '静水', '静水', '靜水', 'สายน้ำนิ่ง', 'Air Tenang', 'Mặt Nước Lặng'],
  ['Thousandth Spring', '천 번째 봄', '千度目の春', '第一千个春天', '第一千個春天', 'ฤดูใบไม้ผลิที่หนึ่งพัน', 'Musim Semi Keseribu', 'Mùa Xuân Thứ Một Nghìn'],
  ['Harvest Fire', '추수의 불꽃', '収穫の火', '丰收之火', '豐收之火', 'ไฟแห่งการเก็บเกี่ยว', 'Api Panen', 'Ngọn Lửa Mùa Gặt'],
  ['Empress of Gardens', '정원의 여제', '庭園の女帝', '庭园女帝', '庭園女帝', 'จักรพรรดินีแห่งอุทยาน', 'Maharani Taman', 'Nữ Hoàng Vườn Tược'],
  ['Hanging Lantern', '매달린 등불', '吊り灯籠', '悬灯', '懸燈', 'โคมแขวน', 'Lentera Gantung', 'Chiếc Đèn Treo'],
];

// biome-ignore format: one name a line reads as a table
const names: readonly Row[] = [
  // Statuses and what teams need
  ['Healing', '회복', '回復', '治疗', '恢復', 'ฟื้นฟู HP', 'Pemulihan', 'Hồi phục'],
  ['Barrier', '보호막', 'バリア', '护盾', '護盾', 'เกราะป้องกัน', 'Perisai', 'Lá chắn'],
  ['Revival', '부활', '復活', '复活', '復活', 'คืนชีพ', 'Kebangkitan', 'Hồi sinh'],
  ['Recovery Up', '회복량 증가', '回復量アップ', '治疗量提升', '恢復量提升', 'เพิ่มการฟื้นฟู', 'Pemulihan Naik', 'Tăng hồi phục'],
  ['Debuff Removal', '디버프 해제', 'デバフ解除', '解除弱化效果', '解除弱化效果', 'ลบดีบัฟ', 'Hapus Debuff', 'Giải hiệu ứng bất lợi'],
  ['DEF Up', '방어력 증가', '防御力アップ', '防御力提升', '防禦力提升', 'เพิ่มพลังป้องกัน', 'DEF Naik', 'Tăng phòng thủ'],
  ['Damage Reduction', '받는 피해 감소', '被ダメージ軽減', '伤害减免', '傷害減免', 'ลดความเสียหาย', 'Pengurangan Kerusakan', 'Giảm sát thương nhận'],
  ['Skill Nullification', '스킬 무효화', 'スキル無効', '技能无效', '技能無效', 'ลบล้างสกิล', 'Kebal Skill', 'Vô hiệu kỹ năng'],
  ['Effect RES Up', '효과 저항 증가', '効果耐性アップ', '效果抗性提升', '效果抗性提升', 'เพิ่มต้านทานเอฟเฟกต์', 'RES Efek Naik', 'Tăng kháng hiệu ứng'],
  ['ATK Up', '공격력 증가', '攻撃力アップ', '攻击力提升', '攻擊力提升', 'เพิ่มพลังโจมตี', 'ATK Naik', 'Tăng tấn công'],
  ['Crit Rate Up', '치명타 확률 증가', '会心率アップ', '暴击率提升', '暴擊率提升', 'เพิ่มอัตราคริติคอล', 'Peluang Kritis Naik', 'Tăng tỉ lệ chí mạng'],
  ['Crit Damage Up', '치명타 피해 증가', '会心ダメージアップ', '暴击伤害提升', '暴擊傷害提升', 'เพิ่มความเสียหายคริติคอล', 'Kerusakan Kritis Naik', 'Tăng sát thương chí mạng'],
  ['Damage Up', '주는 피해 증가', '与ダメージアップ', '伤害提升', '傷害提升', 'เพิ่มความเสียหาย', 'Kerusakan Naik', 'Tăng sát thương'],
  ['Action Gauge Up', '행동 게이지 증가', '行動ゲージアップ', '行动条提升', '行動條提升', 'เพิ่มเกจแอ็กชัน', 'Pengukur Aksi Naik', 'Tăng thanh hành động'],
  ['SPD Up', '속도 증가', '速度アップ', '速度提升', '速度提升', 'เพิ่มความเร็ว', 'SPD Naik', 'Tăng tốc độ'],
  ['Action Gauge Down', '행동 게이지 감소', '行動ゲージダウン', '行动条降低', '行動條降低', 'ลดเกจแอ็กชัน', 'Pengukur Aksi Turun', 'Giảm thanh hành động'],
  ['SPD Down', '속도 감소', '速度ダウン', '速度降低', '速度降低', 'ลดความเร็ว', 'SPD Turun', 'Giảm tốc độ'],
  ['Cooldown Increase', '쿨타임 증가', 'クールタイム延長', '冷却时间增加', '冷卻時間增加', 'เพิ่มคูลดาวน์', 'Jeda Skill Bertambah', 'Tăng hồi chiêu'],
  ['DEF Down', '방어력 감소', '防御力ダウン', '防御力降低', '防禦力降低', 'ลดพลังป้องกัน', 'DEF Turun', 'Giảm phòng thủ'],
  ['ATK Down', '공격력 감소', '攻撃力ダウン', '攻击力降低', '攻擊力降低', 'ลดพลังโจมตี', 'ATK Turun', 'Giảm tấn công'],
  ['Damage Taken Up', '받는 피해 증가', '被ダメージアップ', '承受伤害提升', '承受傷害提升', 'รับความเสียหายเพิ่ม', 'Kerusakan Diterima Naik', 'Tăng sát thương nhận'],
  ['Effect RES Down', '효과 저항 감소', '効果耐性ダウン', '效果抗性降低', '效果抗性降低', 'ลดต้านทานเอฟเฟกต์', 'RES Efek Turun', 'Giảm kháng hiệu ứng'],
  ['Accuracy Down', '명중률 감소', '命中率ダウン', '命中率降低', '命中率降低', 'ลดความแม่นยำ', 'Akurasi Turun', 'Giảm chính xác'],
  ['Recovery Down', '회복량 감소', '回復量ダウン', '治疗量降低', '恢復量降低', 'ลดการฟื้นฟู', 'Pemulihan Turun', 'Giảm hồi phục'],
  ['Buff Removal', '버프 해제', 'バフ解除', '解除强化效果', '解除強化效果', 'ลบบัฟ', 'Hapus Buff', 'Giải hiệu ứng có lợi'],
  ['Buff Block', '버프 차단', 'バフ阻害', '强化效果封锁', '強化效果封鎖', 'ปิดกั้นบัฟ', 'Blokir Buff', 'Chặn hiệu ứng có lợi'],
  ['Debuff Extension', '디버프 연장', 'デバフ延長', '弱化效果延长', '弱化效果延長', 'ยืดเวลาดีบัฟ', 'Perpanjang Debuff', 'Kéo dài hiệu ứng bất lợi'],
  ['Stun', '기절', '気絶', '眩晕', '暈眩', 'สตัน', 'Pingsan', 'Choáng'],
  ['Silence', '침묵', '沈黙', '沉默', '沉默', 'ใบ้', 'Bungkam', 'Câm lặng'],
  ['Sleep', '수면', '睡眠', '睡眠', '睡眠', 'หลับ', 'Tidur', 'Ngủ'],
  ['Taunt', '도발', '挑発', '嘲讽', '嘲諷', 'ยั่วยุ', 'Provokasi', 'Khiêu khích'],
  ['Burn', '화상', '火傷', '灼烧', '灼燒', 'เผาไหม้', 'Terbakar', 'Thiêu đốt'],
  ['Bleed', '출혈', '出血', '流血', '流血', 'เลือดไหล', 'Pendarahan', 'Chảy máu'],
  ['Poison', '중독', '毒', '中毒', '中毒', 'พิษ', 'Racun', 'Trúng độc'],
  ['Freeze', '빙결', '凍結', '冻结', '凍結', 'แช่แข็ง', 'Beku', 'Đóng băng'],
  ['True Aim', '필중', '必中', '必中', '必中', 'เล็งแม่น', 'Bidikan Jitu', 'Bách phát bách trúng'],
  ['Weak Spot', '급소 포착', '急所看破', '洞察弱点', '洞察弱點', 'จุดอ่อน', 'Titik Lemah', 'Điểm yếu'],
  ['Phantom', '환영', '幻影', '幻影', '幻影', 'ภาพลวงตา', 'Bayangan Semu', 'Ảo ảnh'],
  ['Last Stand', '불굴', '不屈', '不屈', '不屈', 'ยืนหยัดครั้งสุดท้าย', 'Pertahanan Terakhir', 'Bất khuất'],
  ['Damage Break', '대미지 브레이크', 'ダメージブレイク', '伤害破防', '傷害破防', 'ดาเมจเบรก', 'Pemecah Kerusakan', 'Phá sát thương'],
  ['Dulled Edge', '무뎌진 날', '鈍った刃', '锋芒钝化', '鋒芒鈍化', 'คมทื่อ', 'Bilah Tumpul', 'Lưỡi cùn'],
  ['Toughness Broken', '강인도 격파', '強靭度ブレイク', '强韧度击破', '強韌度擊破', 'ความทนทานแตก', 'Ketangguhan Hancur', 'Phá vỡ sức bền'],
  ['Omega Protocol', '오메가 프로토콜', 'オメガプロトコル', '欧米伽协议', '歐米伽協議', 'โอเมกาโปรโตคอล', 'Protokol Omega', 'Giao thức Omega'],
  // Break Skills
  ['Falling Lance', '낙하하는 창', '墜ちる槍', '坠落之枪', '墜落之槍', 'หอกร่วงหล่น', 'Tombak Jatuh', 'Ngọn Thương Rơi'],
  ['Shattered Mirror', '깨진 거울', '砕けた鏡', '碎镜', '碎鏡', 'กระจกแตก', 'Cermin Pecah', 'Gương Vỡ'],
  ['Wellspring', '생명의 샘', '命の泉', '生命之泉', '生命之泉', 'ตาน้ำ', 'Mata Air', 'Suối Nguồn'],
  ['Twilight Veil', '황혼의 장막', '黄昏の帳', '暮光之幕', '暮光之幕', 'ม่านสนธยา', 'Tabir Senja', 'Màn Hoàng Hôn'],
  ['Twilight Field', '황혼의 영역', '黄昏の領域', '暮光领域', '暮光領域', 'อาณาเขตสนธยา', 'Ranah Senja', 'Lãnh Địa Hoàng Hôn'],
  ['Lance Field', '창의 영역', '槍の領域', '长枪领域', '長槍領域', 'อาณาเขตหอก', 'Ranah Tombak', 'Lãnh Địa Ngọn Thương'],
  ['Mirror Field', '거울의 영역', '鏡の領域', '镜之领域', '鏡之領域', 'อาณาเขตกระจก', 'Ranah Cermin', 'Lãnh Địa Gương'],
  ['Spring Field', '샘의 영역', '泉の領域', '泉之领域', '泉之領域', 'อาณาเขตตาน้ำ', 'Ranah Mata Air', 'Lãnh Địa Suối Nguồn'],
  ['Anchor Field', '닻의 영역', '錨の領域', '锚之领域', '錨之領域', 'อาณาเขตสมอ', 'Ranah Jangkar', 'Lãnh Địa Mỏ Neo'],
  ['Dead Anchor', '죽은 닻', '死せる錨', '死锚', '死錨', 'สมอมรณะ', 'Jangkar Mati', 'Mỏ Neo Chết'],
  // Gear sets and families
  ['Speed Set', '속도 세트', '速度セット', '速度套装', '速度套裝', 'เซ็ตความเร็ว', 'Set Kecepatan', 'Bộ Tốc Độ'],
  ['Defense Set', '방어 세트', '防御セット', '防御套装', '防禦套裝', 'เซ็ตป้องกัน', 'Set Pertahanan', 'Bộ Phòng Thủ'],
  ['Hit Set', '적중 세트', '命中セット', '命中套装', '命中套裝', 'เซ็ตแม่นยำ', 'Set Ketepatan', 'Bộ Chính Xác'],
  ['Resistance Set', '저항 세트', '抵抗セット', '抗性套装', '抗性套裝', 'เซ็ตต้านทาน', 'Set Ketahanan', 'Bộ Kháng Cự'],
  ['Attack Set', '공격 세트', '攻撃セット', '攻击套装', '攻擊套裝', 'เซ็ตโจมตี', 'Set Serangan', 'Bộ Tấn Công'],
  ['Life Set', '생명 세트', '生命セット', '生命套装', '生命套裝', 'เซ็ตชีวิต', 'Set Kehidupan', 'Bộ Sinh Mệnh'],
  ['Critical Set', '치명 세트', '会心セット', '暴击套装', '暴擊套裝', 'เซ็ตคริติคอล', 'Set Kritis', 'Bộ Chí Mạng'],
  ['Ruin Set', '파멸 세트', '破滅セット', '毁灭套装', '毀滅套裝', 'เซ็ตหายนะ', 'Set Kehancuran', 'Bộ Hủy Diệt'],
  ['Comet', '혜성', 'コメット', '彗星', '彗星', 'ดาวหาง', 'Komet', 'Sao Chổi'],
  ['Anvil', '모루', 'アンヴィル', '铁砧', '鐵砧', 'ทั่งเหล็ก', 'Paron', 'Đe Sắt'],
  ['Beacon', '봉화', 'ビーコン', '烽火', '烽火', 'ประภาคาร', 'Suar', 'Hải Đăng'],
  ['Drifter', '방랑자', 'ドリフター', '漂泊', '漂泊', 'ผู้พเนจร', 'Pengembara', 'Lãng Khách'],
  ['Ember', '잉걸불', 'エンバー', '余火', '餘火', 'ถ่านเพลิง', 'Bara', 'Than Hồng'],
  ['Fathom', '심해', 'ファゾム', '深渊', '深淵', 'ห้วงลึก', 'Samudra Dalam', 'Vực Sâu'],
  ['Glint', '섬광', 'グリント', '闪光', '閃光', 'ประกายแสง', 'Kilau', 'Ánh Lóe'],
  ['Harrow', '써레', 'ハロー', '裂地', '裂地', 'คราดเหล็ก', 'Garu', 'Bừa Sắt'],
  ['Festival', '축제', '祝祭', '庆典', '慶典', 'เทศกาล', 'Festival', 'Lễ Hội'],
  // Potentials
  ['Keen Edge', '예리한 날', '鋭い刃', '锋利之刃', '鋒利之刃', 'คมกริบ', 'Bilah Tajam', 'Lưỡi Sắc'],
  ['Deep Breath', '깊은 호흡', '深呼吸', '深呼吸', '深呼吸', 'หายใจลึก', 'Napas Dalam', 'Hơi Thở Sâu'],
  ['Thick Bark', '두꺼운 껍질', '厚い樹皮', '厚树皮', '厚樹皮', 'เปลือกหนา', 'Kulit Kayu Tebal', 'Vỏ Dày'],
  ['Sharp Eye', '매서운 눈', '鋭い眼', '锐眼', '銳眼', 'สายตาเฉียบคม', 'Mata Tajam', 'Mắt Tinh'],
  ['Hard Lesson', '혹독한 교훈', '厳しい教訓', '惨痛教训', '慘痛教訓', 'บทเรียนราคาแพง', 'Pelajaran Keras', 'Bài Học Đắt'],
  ['Firm Hand', '단단한 손', '確かな手', '稳健之手', '穩健之手', 'มือมั่นคง', 'Tangan Teguh', 'Bàn Tay Vững'],
  ['Clear Mind', '맑은 정신', '澄んだ心', '清明之心', '清明之心', 'จิตใจแจ่มใส', 'Pikiran Jernih', 'Tâm Trí Sáng'],
  ['Second Wind', '재기', 'セカンドウィンド', '重振旗鼓', '重振旗鼓', 'ลมหายใจใหม่', 'Napas Kedua', 'Hồi Sức'],
  ['Rising Arc I', '상승 궤적 I', '上昇の軌跡Ⅰ', '上升轨迹I', '上升軌跡I', 'วิถีรุ่งโรจน์ I', 'Lintasan Naik I', 'Quỹ Đạo Vươn Lên I'],
  ['Rising Arc II', '상승 궤적 II', '上昇の軌跡Ⅱ', '上升轨迹II', '上升軌跡II', 'วิถีรุ่งโรจน์ II', 'Lintasan Naik II', 'Quỹ Đạo Vươn Lên II'],
  ['Rising Arc III', '상승 궤적 III', '上昇の軌跡Ⅲ', '上升轨迹III', '上升軌跡III', 'วิถีรุ่งโรจน์ III', 'Lintasan Naik III', 'Quỹ Đạo Vươn Lên III'],
  ['Sheltered Arc I', '수호 궤적 I', '守護の軌跡Ⅰ', '庇护轨迹I', '庇護軌跡I', 'วิถีคุ้มภัย I', 'Lintasan Lindung I', 'Quỹ Đạo Che Chở I'],
  ['Sheltered Arc II', '수호 궤적 II', '守護の軌跡Ⅱ', '庇护轨迹II', '庇護軌跡II', 'วิถีคุ้มภัย II', 'Lintasan Lindung II', 'Quỹ Đạo Che Chở II'],
  ['Swift Arc', '신속 궤적', '迅速の軌跡', '迅捷轨迹', '迅捷軌跡', 'วิถีว่องไว', 'Lintasan Gesit', 'Quỹ Đạo Nhanh Nhẹn'],
  ['Patient Arc', '인내 궤적', '忍耐の軌跡', '忍耐轨迹', '忍耐軌跡', 'วิถีอดทน', 'Lintasan Sabar', 'Quỹ Đạo Nhẫn Nại'],
  ['Far Arc I', '머나먼 궤적 I', '遥かなる軌跡Ⅰ', '遥远轨迹I', '遙遠軌跡I', 'วิถีไกลโพ้น I', 'Lintasan Jauh I', 'Quỹ Đạo Xa Xôi I'],
  ['Far Arc II', '머나먼 궤적 II', '遥かなる軌跡Ⅱ', '遥远轨迹II', '遙遠軌跡II', 'วิถีไกลโพ้น II', 'Lintasan Jauh II', 'Quỹ Đạo Xa Xôi II'],
  ['Final Arc', '마지막 궤적', '最後の軌跡', '最终轨迹', '最終軌跡', 'วิถีสุดท้าย', 'Lintasan Akhir', 'Quỹ Đạo Cuối'],
];

// A skill's name consists of a manner and a move, such as "Moonlit Slash".

// biome-ignore format: one word a line reads as a table
const manners: readonly Row[] = [
  ['Moonlit', '달빛', '月光の', '月光', '月光', 'แสงจันทร์', 'Sinar Bulan', 'Ánh Trăng'],
  ['Silent', '침묵의', '静寂の', '寂静', '寂靜', 'เงียบงัน', 'Senyap', 'Tĩnh Lặng'],
  ['Thorned', '가시', '茨の', '荆棘', '荊棘', 'หนามแหลม', 'Berduri', 'Gai Góc'],
  ['Crimson', '진홍의', '真紅の', '绯红', '緋紅', 'สีเลือด', 'Merah Tua', 'Đỏ Thẫm'],
  ['Verdant', '신록의', '新緑の', '翠绿', '翠綠', 'เขียวขจี', 'Menghijau', 'Xanh Tươi'],
  ['Radiant', '광휘의', '光輝の', '辉光', '輝光', 'เจิดจรัส', 'Bercahaya', 'Rạng Ngời'],
  ['Burning', '불타는', '燃え盛る', '炽焰', '熾焰', 'ลุกโชน', 'Membara', 'Rực Cháy'],
  ['Golden', '황금의', '黄金の', '黄金', '黃金', 'สีทอง', 'Keemasan', 'Hoàng Kim'],
  ['Steady', '굳건한', '揺るがぬ', '沉稳', '沉穩', 'มั่นคง', 'Mantap', 'Vững Vàng'],
  ['Piercing', '꿰뚫는', '貫く', '穿透', '穿透', 'ทะลวง', 'Penembus', 'Xuyên Thấu'],
  ['Iron', '강철의', '鋼の', '钢铁', '鋼鐵', 'เหล็กกล้า', 'Besi', 'Sắt Thép'],
  ['Shadowed', '그림자', '影の', '暗影', '暗影', 'เงามืด', 'Berbayang', 'Bóng Tối'],
  ['Frozen', '얼어붙은', '凍てつく', '冰封', '冰封', 'เยือกแข็ง', 'Membeku', 'Băng Giá'],
  ['Dreaming', '꿈꾸는', '夢見る', '梦境', '夢境', 'ห้วงฝัน', 'Mimpi', 'Mộng Mơ'],
  ['Stormy', '폭풍의', '嵐の', '风暴', '風暴', 'พายุคลั่ง', 'Badai', 'Bão Tố'],
  ['Gentle', '온화한', '優しき', '温柔', '溫柔', 'อ่อนโยน', 'Lembut', 'Dịu Dàng'],
  ['Swift', '신속한', '疾風の', '迅捷', '迅捷', 'ฉับไว', 'Kilat', 'Thần Tốc'],
  ['Venomous', '맹독의', '猛毒の', '剧毒', '劇毒', 'พิษร้าย', 'Berbisa', 'Kịch Độc'],
  ['Starlit', '별빛', '星明かりの', '星辉', '星輝', 'แสงดาว', 'Sinar Bintang', 'Ánh Sao'],
  ['Flowing', '흐르는', '流水の', '流水', '流水', 'สายน้ำไหล', 'Mengalir', 'Dòng Chảy'],
  ['Crushing', '짓누르는', '圧し潰す', '碾碎', '碾碎', 'บดขยี้', 'Penghancur', 'Nghiền Nát'],
];

// biome-ignore format: one word a line reads as a table
const moves: readonly Row[] = [
  ['Slash', '베기', '斬撃', '斩击', '斬擊', 'ฟัน', 'Tebasan', 'Nhát Chém'],
  ['Tempest', '폭풍', '大嵐', '狂澜', '狂瀾', 'มหาพายุ', 'Prahara', 'Cuồng Phong'],
  ['Resolve', '결의', '決意', '决意', '決意', 'ปณิธาน', 'Tekad', 'Quyết Tâm'],
  ['Arrow', '화살', '矢', '之箭', '之箭', 'ลูกศร', 'Panah', 'Mũi Tên'],
  ['Rain', '비', '雨', '箭雨', '箭雨', 'สายฝน', 'Hujan', 'Cơn Mưa'],
  ['Instinct', '본능', '本能', '本能', '本能', 'สัญชาตญาณ', 'Naluri', 'Bản Năng'],
  ['Spark', '불꽃', '火花', '火花', '火花', 'ประกายไฟ', 'Percikan', 'Tia Lửa'],
  ['Bloom', '개화', '開花', '绽放', '綻放', 'เบ่งบาน', 'Mekar', 'Nở Rộ'],
  ['Fortune', '행운', '幸運', '幸运', '幸運', 'โชคชะตา', 'Keberuntungan', 'Vận May'],
  ['Wave', '파도', '波動', '波涛', '波濤', 'คลื่น', 'Gelombang', 'Làn Sóng'],
  ['Verdict', '심판', '裁き', '裁决', '裁決', 'คำพิพากษา', 'Vonis', 'Phán Quyết'],
  ['Blow', '강타', '一撃', '重击', '重擊', 'ทุบ', 'Hantaman', 'Cú Đánh'],
  ['Shelter', '은신처', '庇護', '庇护', '庇護', 'ที่กำบัง', 'Naungan', 'Mái Che'],
  ['Challenge', '도전장', '挑戦状', '挑衅', '挑釁', 'คำท้าทาย', 'Tantangan', 'Lời Thách Thức'],
  ['Root', '뿌리', '根', '之根', '之根', 'ราก', 'Akar', 'Cội Rễ'],
  ['Hymn', '찬가', '賛歌', '赞歌', '讚歌', 'บทเพลงสรรเสริญ', 'Himne', 'Thánh Ca'],
  ['Stab', '찌르기', '刺突', '刺击', '刺擊', 'แทง', 'Tikaman', 'Nhát Đâm'],
  ['Whisper', '속삭임', '囁き', '低语', '低語', 'เสียงกระซิบ', 'Bisikan', 'Lời Thì Thầm'],
  ['Touch', '손길', '手', '之触', '之觸', 'สัมผัส', 'Sentuhan', 'Cái Chạm'],
  ['Return', '귀환', '帰還', '归来', '歸來', 'การหวนคืน', 'Kepulangan', 'Sự Trở Về'],
  ['Lance', '창', '槍', '长枪', '長槍', 'หอก', 'Tombak', 'Ngọn Thương'],
  ['Volley', '일제 사격', '斉射', '齐射', '齊射', 'ระดมยิง', 'Rentetan', 'Loạt Bắn'],
  ['Kiss', '입맞춤', '口づけ', '之吻', '之吻', 'จุมพิต', 'Kecupan', 'Nụ Hôn'],
];

/**
 * One map over all five tables, keyed by the English column, and filled once when the module
 * loads; the tables must therefore stand above it. An English text has to be unique across the
 * tables and not just within its own, because a later row with the same key would replace the
 * earlier one silently. Two Champions who share a name, such as the two called Alder, share one
 * row. The return type on the callback keeps each pair a tuple, which the `Map` constructor needs
 * to tell key from value.
 */
const dictionary = new Map(
  [...unitNames, ...titles, ...names, ...manners, ...moves].map((row): [string, Text] => [
    row[0],
    textOf(row),
  ]),
);

/** The word in all languages. */
export const word = (en: string): Text => {
  // The match is exact, including case and inner spaces: "ATK Up" is found, "ATK up" is not. All
  // five tables answer here, so the result does not tell whether the text was a name, a title or
  // part of a skill name.
  const text = dictionary.get(en);
  // Turns a misspelt or untranslated name into an error at the moment it is looked up, instead of
  // an undefined text that would fail later and further away. The quotes in the message make stray
  // spaces visible. Whoever adds a unit, status or potential whose name is looked up here must add
  // its row to one of the tables first.
  if (text === undefined) throw new Error(`No words for "${en}"`);
  // Callers get the stored object itself, not a copy, so two lookups of one word return the same
  // object. A caller that cast away `Readonly` and changed it would change the word for everyone.
  // `fill` and `mannered` build new texts instead.
  return text;
};

/**
 * Languages differ in two independent ways here, in which word comes first and in whether a space
 * parts them, so each has its own small function instead of a flag. Being a full record, the table
 * does not compile when a language lacks its entry. The functions only place the words: endings,
 * particles and linking characters have to be in the `manners` and `moves` rows already.
 */
const order: Readonly<Record<Locale, (manner: string, thing: string) => string>> = {
  // For a name that `skillName` has split, this restores the English input, since the first column
  // of a row is also its key: "Moonlit Slash" is split, looked up as "Moonlit" and "Slash", and
  // joined to "Moonlit Slash" again. So the English text of a skill can still be compared with the
  // name in the game tables.
  en: (manner, thing) => `${manner} ${thing}`,
  // Manner first, with a space. The manner row decides whether a particle is attached: Moonlit
  // Slash becomes "달빛 베기" with the bare noun, while Silent Slash becomes "침묵의 베기" because that row
  // already ends in its particle.
  ko: (manner, thing) => `${manner} ${thing}`,
  // Japanese is joined without a space, so the manner must bring the ending that ties it to the
  // noun: "月光の" and "斬撃" make "月光の斬撃", and the verb form "貫く" with "矢" makes "貫く矢". The two
  // Chinese entries join in the same way, but there some moves bring the link instead: "月光" and
  // "之箭" make "月光之箭". A changed row should be read in combination, not alone.
  ja: (manner, thing) => `${manner}${thing}`,
  'zh-CN': (manner, thing) => `${manner}${thing}`,
  'zh-TW': (manner, thing) => `${manner}${thing}`,
  // Thai puts the move first and writes the words together: Moonlit Slash is "ฟัน" followed by
  // "แสงจันทร์", giving "ฟันแสงจันทร์". It is the one language here that reverses the order
  // without a space, so it cannot share a function with the Japanese or the Indonesian entry.
  th: (manner, thing) => `${thing}${manner}`,
  // The move comes first, with a space between: Moonlit Slash becomes "Tebasan Sinar Bulan". Rows
  // for manners are therefore written to follow a noun, as in "Tebasan Senyap" for Silent Slash.
  id: (manner, thing) => `${thing} ${manner}`,
  // The same order as Indonesian. Both parts can have several words of their own, so Moonlit Arrow
  // becomes "Mũi Tên Ánh Trăng", and the finished name cannot be split at its spaces to get the
  // parts back. Only the English name can be taken apart that way.
  vi: (manner, thing) => `${thing} ${manner}`,
};

/** Joins the words for a manner and a thing, in the order that each language uses. */
export const mannered = (manner: Text, thing: Text): Text =>
  eachLocale((locale) => order[locale](manner[locale], thing[locale]));

/**
 * Skill names have no rows of their own. Each is put together from one of 21 manners and one of 23
 * moves, so 44 rows cover up to 483 names, and a new skill needs no new translation if both of its
 * words exist. Names that are rows as a whole belong to `word` instead: the Break Skill "Falling
 * Lance" would fail here, because "Falling" is not listed as a manner.
 */
export const skillName = (en: string): Text => {
  // The name must be two words with one space between them. The defaults keep both parts strings
  // when the split yields fewer: a single word such as "Slash" leaves `move` at its default, which
  // no table lists, so `word` throws. Two spaces in a row lead to the same error, because the
  // second part is then empty. A third word is dropped without an error.
  const [manner = '', move = ''] = en.split(' ');
  // The manner is looked up first, so when both words are unknown the error names the manner. Both
  // arguments have the type `Text`, so the compiler would not notice if they were swapped; the
  // names would then come out in the wrong order in every language. `mannered` is also exported
  // for callers that already hold two texts, for instance ones that are not in the dictionary.
  return mannered(word(manner), word(move));
};
