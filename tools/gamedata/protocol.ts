// The game's protocol: every class, enum and packet in one table, and the writer of the schema files made from it.
//
// How to read the table. A line that starts at the margin names a class or a packet; the indented lines below it
// hold its fields in wire order, each line beginning with the position of its first field. A field is written
// `name:type`, `name:type*n` for n fields of one kind, and `name:type@2` for a field that the second generation
// of the protocol added. Most readers address fields by position alone, and so does tools/traffic, which plays the
// game: where a field moves, both must follow.
// "Battle.PlayState" is an enum that the game declares within a class: readers must find it under its own name.
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type ProtocolSchema, SCHEMA_GENERATION_FILES } from '@orvane/capture';
import { hashOf } from '../../src/main/fixture/players.ts';
import { toJson } from './document.ts';

/** The generations of the protocol, oldest first. All but the first have their version in the name of their file. */
export const GENERATIONS = SCHEMA_GENERATION_FILES.map(({ file, fromMs }) => ({
  version: /live-[\d-]+/.exec(file)?.[0] ?? 'live-2026-09-01',
  file,
  fromMs,
}));

/**
 * Relative to the repository's root, so that the writer can be pointed at another root, as the
 * tests do with a temporary folder.
 */
export const PROTOCOL_DIR = 'packages/engine/assets/protocol';

/**
 * The packet table leaves this prefix out. It is put back in `packet_ids`, where readers compare
 * full names such as `kNetPacket_RANKING_RAID_PROFILE_REQ`.
 */
const PACKET_PREFIX = 'kNetPacket_';

/** The members of every enum, numbered from 0. `@2` marks a member that the second generation of the protocol added. */
const ENUMS: Record<string, string> = {
  StatType: `
    NST_HP NST_TURN_SPEED NST_ATK NST_DEF NST_RATE_CRITICAL NST_RATE_CRITICAL_DAMAGE NST_RATE_EFFECT_HIT
    NST_RATE_EFFECT_EVADE NST_RATE_HIT NST_RATE_EVADE NST_RATE_CRITICAL_EVADE NST_RATE_DEFINITE_EFFECT_EVADE
    NST_NV_RATE_HP NST_NV_RATE_TURN_SPEED NST_NV_RATE_ATK NST_NV_RATE_DEF NST_RATE_CROSS_ATTACK
    NST_RATE_REVENGE_ATTACK NST_RATE_PREEMPTIVE_DEFEND NST_RATE_PREEMPTIVE_DEFEND_REDUCE NST_SUPER_ARMOR
    NST_RATE_DAMAGE_VAMPIRISM NST_RATE_PENETRATION NST_RATE_HEAL_GIVEN NST_RATE_HEAL_TAKEN NST_RATE_BARRIER_GIVEN
    NST_RATE_DAMAGE_GIVEN NST_RATE_DAMAGE_TAKEN NST_RATE_DAMAGE_TO_SUN NST_RATE_DAMAGE_TO_MOON
    NST_RATE_DAMAGE_TO_STAR NST_RATE_DAMAGE_TO_ORDER NST_RATE_DAMAGE_TO_CHAOS NST_RATE_DAMAGE_FROM_SUN
    NST_RATE_DAMAGE_FROM_MOON NST_RATE_DAMAGE_FROM_STAR NST_RATE_DAMAGE_FROM_ORDER NST_RATE_DAMAGE_FROM_CHAOS
    NST_RATE_DAMAGE_BASIC NST_RATE_DAMAGE_SPECIAL NST_RATE_DAMAGE_HYPER NST_RATE_DAMAGE_COUNTER NST_RATE_DAMAGE_DUAL
    NST_RATE_DAMAGE_OVER_TIME NST_RATE_DAMAGE_SINGLE NST_RATE_DAMAGE_AREA NST_RATE_DAMAGE_TO_BOSS
    NST_RATE_DAMAGE_TO_BROKEN NST_RATE_DAMAGE_TO_BARRIER NST_RATE_DAMAGE_AT_FULL_HP NST_RATE_DAMAGE_AT_LOW_HP
    NST_RATE_DAMAGE_SHARE NST_RATE_DAMAGE_REFLECT NST_RATE_DAMAGE_LIMIT NST_TOUGHNESS NST_TOUGHNESS_DAMAGE
    NST_RATE_TOUGHNESS_RECOVER NST_NOVA_FORCE NST_RATE_NOVA_FORCE NST_GAUGE_AT_START NST_GAUGE_PER_KILL
    NST_RATE_GAUGE_UP NST_RATE_GAUGE_DOWN NST_RATE_GAUGE_RESIST NST_COOLDOWN_SPECIAL NST_COOLDOWN_HYPER
    NST_RATE_EXTRA_TURN NST_RATE_REVIVE NST_RATE_REVIVE_HP NST_RATE_TAUNT_RESIST NST_RATE_FREEZE_RESIST
    NST_RATE_STUN_RESIST NST_RATE_SLEEP_RESIST NST_RATE_BURN_RESIST NST_RATE_POISON_RESIST NST_RATE_BLEED_RESIST
    NST_RATE_SILENCE_RESIST NST_RATE_BLIND_RESIST NST_RATE_CURSE_RESIST NST_RATE_DISPEL NST_RATE_DISPEL_RESIST
    NST_BUFF_TURNS NST_DEBUFF_TURNS NST_RATE_STEAL_BUFF NST_RATE_SUMMON_HP NST_RATE_SUMMON_ATK NST_RATE_GOLD
    NST_RATE_EXPERIENCE NST_RATE_ITEM NST_RATE_AFFECTION NST_RATE_DOMAIN_POWER NST_DOMAIN_TURNS NST_BREAK_POINTS`,
  ErrorCode: `
    NEC_OK NEC_UNKNOWN NEC_NOT_LOGGED_IN NEC_MAINTENANCE NEC_INVALID_PARAMETER NEC_NOT_ENOUGH_TICKET
    NEC_SEASON_CLOSED NEC_ALREADY_IN_BATTLE NEC_NOT_YOUR_TURN NEC_RAID_LOCKED NEC_EX_STAGE_LOCKED@2`,
  TeamType: 'NoTeam Ateam Bteam',
  WinnerType: 'Undecided AteamWin BteamWin Timeout',
  EndReason: 'Normal SessionRelease GiveUpBattle',
  BattleType: `
    NBT_NONE NBT_PVE_STORY NBT_PVE_DAILY NBT_PVE_RANKING_RAID NBT_PVE_CLOISTER NBT_PVP_FRIENDLY NBT_PVP_FREE
    NBT_PVP_RANK_SINGLE NBT_PVP_RANK_DUAL NBT_PVE_EXPEDITION@3`,
  DraftPhase: `
    Wait PreBan PreBanResult PickUnit_1 PickUnit_2 PickUnit_3 PickUnit_4 PickUnit_5 PickUnit_6 BanUnit SelectLeader
    Ready`,
  DeckType: 'Story Daily PvpRank PvpFree RankingRaid Cloister Expedition@3',
  UnitKind: 'Champion Monster Boss Summon',
  AdjustType: 'NoAdjust Striker Defender Ranger Caster Supporter Assassin',
  ElementType: 'NoElement Order Moon Star Chaos Sun',
  PlayState: 'NUPS_NONE NUPS_PLAY NUPS_DIE NUPS_LEAVE@3',
  SnapshotPhase: 'NO_PHASE SPAWN TURN_START SKILL_START SKILL_HIT SKILL_END BATTLE_END',
  ActionType: `
    NoAction Spawn SelectTurnUnit DoSkill Revive UnitDead BattleResult ChangeForm Message AddDamage WaveStart
    ChangeField@2`,
  AttackType: 'NoAttack NormalAttack CrossAttack RevengeAttack ReactAttack',
  SkillSlot: `
    NSI_NONE NSI_SKILL_1_ATTACK NSI_SKILL_2_SPECIAL NSI_SKILL_3_HYPER NSI_SKILL_4_PASSIVE NSI_SKILL_5_ASTAND
    NSI_SKILL_6_FORM NSI_SKILL_7_FORM NSI_SKILL_8_FORM NSI_SKILL_9_FORM NSI_SKILL_ORBITAL`,
  HitOutcome: 'NoOutcome NormalHit CriticalHit Evade Immune',
  BuffEventType: 'NO_EVENT ADD DELETE RESIST EVADE DISPEL',
  CurrencyType: 'Gold Crystal Ticket RaidTicket ArenaCoin',
};

/** How many stats the game has. Every list of a unit's stats has this length. */
export const STAT_COUNT = Object.keys(membersOf(ENUMS.StatType!, 1)).length;

const CLASSES = `
Stat
   0 type:StatType value:int
StatBlock
   0 values:int[]
Gear
   0 uid:long template:int level:int lockedUntil:long favourite:bool
   5 main:Stat subs:List<Stat> linkedUnit:int skin:int
Potential
   0 id:int level:int saleIndex:int blessing:int
Journey
   0 points:List<int>
Unit
   0 kind:UnitKind template:int level:int limitBreak:int sigil:int
   5 resonance:int affection:int skillLevels:List<int> gear:List<Gear> journey:Journey
  10 potentials:List<Potential> battleUnit:int leader:bool boss:bool elite:bool
  15 auto:bool team:TeamType costume:int account:StatBlock position:int
  20 adjust:AdjustType form:byte marks:List<int> nickname:string bloom:bool
  25 weaponSkin:int@2 echo:int@3

Profile
   0 accountLevel:int uid:long server:short name:string text:string
   5 icon:int frame:int title:int ranking:int guild:long
  10 created:DateTime lastLogin:DateTime power:int starLink:int supports:int[]
  15 likes:ushort badge:byte hidden:bool region:string
Guild
   0 id:long name:string level:int emblem:int
PlayerInfo
   0 profile:Profile guild:Guild
SideBreakSkill
   0 template:int rank:int experience:int skill:int level:int
Side
   0 team:TeamType player:PlayerInfo units:List<Unit> formation:int auto:bool
   5 enemiesAtStart:List<int> enemiesJoining:List<int> cheers:int ready:bool order:byte
  10 breakSkill:SideBreakSkill
BattleState
   0 uid:long seed:int type:BattleType battle:int map:string
   5 sideA:Side sideB:Side tempo:float turnLimit:int wave:int
  10 started:DateTime rules:List<int> weather:int replay:bool spectators:int
  15 exStage:int

DraftCandidate
   0 template:int starLink:int limitBreak:int sigil:int form:int
   5 skillLevels:List<int>
DraftBreakSkill
   0 skill:int level:int
DraftParticipant
   0 team:TeamType secondsLeft:int preBans:List<int> roster:List<DraftCandidate> shown:List<DraftCandidate>
   5 banned:int leader:int breakSkill:DraftBreakSkill emote:int@2 banner:int@3
DraftSnapshot
   0 step:int phase:DraftPhase round:int deadline:DateTime active:TeamType
   5 elapsed:TimeSpan participants:List<DraftParticipant>
RatingPair
   0 uid:long rating:int
MatchState
   0 round:int season:int mode:byte draft:DraftSnapshot battle:BattleState
   5 rules:int ratings:List<RatingPair>

Buff
   0 id:int source:int caster:int turns:int applied:int
   5 barrier:int stack:int level:int stats:List<Stat>
BuffEvent
   0 event:BuffEventType buff:int level:int life:int
ExtraTurn
   0 token:int turn:int
UnitState
   0 play:Battle.PlayState unit:int position:int maxHp:int hp:int
   5 kills:int form:byte elite:bool aggro:int gauge:int
  10 gaugeRank:int lastSlot:SkillSlot cooldowns:List<int> skills:List<int> buffs:List<Buff>
  15 events:List<BuffEvent> extraTurn:ExtraTurn stats:StatBlock toughness:int nova:int
  20 mark:int@2 stance:int@3
TeamBlock
   0 template:int unit:int team:TeamType skill:int level:int
   5 cooldown:int points:int domain:int domainTurns:int uses:int
Snapshot
   0 phase:SnapshotPhase units:List<UnitState> combo:int summons:int auto:bool
   5 hp:int maxHp:int wave:int timeLeft:int nova:int
  10 novaMax:int block:TeamBlock
CombatContext
   0 term:int*24
  24 base:double scale:double subtotal:double critical:int area:int
  29 element:double advantage:bool elements:int genericUp:double counterSlot:bool
  34 slot:int targetElement:int targetElementUp:double crit:int critBonus:double
  39 form:int domain:int upSum:double targetDef:double defUp:int
  44 defRatio:double defReduction:double penetration:double defDown:int genericDown:double
  49 down:int*7
  56 trueDamage:bool downSum:double afterDef:double afterModifiers:double teamCorrection:double
  61 roll:double maxHpCap:double chain:int rounds:int distance:int
  66 accuracy:int evasion:int
Hit
   0 index:int part:int attacker:UnitState target:UnitState sharer:UnitState
   5 context:CombatContext damage:int toughness:int combo:int outcome:HitOutcome
  10 teamHp:int delay:int shared:int
Heal
   0 index:int source:UnitState target:UnitState amount:int
Guard
   0 picked:int guard:int
TurnInfo
   0 wave:int round:int turn:int
Spawn
   0 wave:int teamA:Snapshot teamB:Snapshot rosterA:List<Unit> rosterB:List<Unit>
TurnStart
   0 unit:int info:TurnInfo hits:List<Hit> heals:List<Heal> teamA:Snapshot
   5 teamB:Snapshot
SkillUse
   0 actor:int attack:AttackType slot:SkillSlot target:int guard:Guard
   5 hits:List<Hit> extraHits:List<Hit> heals:List<Heal> teamA:List<Snapshot> teamB:List<Snapshot>
Revive
   0 unit:int state:UnitState
UnitDead
   0 unit:int state:UnitState killer:int
ResultHeader
   0 winner:WinnerType score:int turns:int
BattleResult
   0 header:ResultHeader
ChangeForm
   0 unit:int form:int
Message
   0 unit:int text:string
AddedGroup
   0 buff:int hits:List<Hit> teamA:Snapshot teamB:Snapshot
AddedDamage
   0 groups:List<AddedGroup>
WaveStart
   0 wave:int last:bool
Action
   0 id:long type:ActionType spawn:Spawn turn:TurnStart skill:SkillUse
   5 revive:Revive dead:UnitDead result:BattleResult form:ChangeForm message:Message
  10 added:AddedDamage wave:WaveStart

EndTotals
   0 wave:int dealt:int taken:int healed:int
EndEntry
   0 slot:int unit:int template:int level:int hp:int
   5 maxHp:int down:bool totals:List<EndTotals> element:ElementType
RaidRecord
   0 raidGroup:int grade:int score:int exStage:int added:int
   5 templates:List<int> gear:List<long>
Reward
   0 currency:CurrencyType amount:int
EndState
   0 battle:int uid:long turns:int turnsEcho:int turnsB:int
   5 cleared:bool stars:int experience:int affection:int rewards:List<Reward>
  10 mvp:int combo:int seconds:int retries:int shareBp:int
  15 teamA:List<EndEntry> teamB:List<EndEntry> likes:int replay:long first:bool
  20 score:int record:RaidRecord winner:WinnerType type:BattleType reason:EndReason
  25 bonus:int@2 medals:int@3
GiveUpState
   0 winner:WinnerType score:int turn:int wave:int seconds:int
   5 refund:int stars:int combo:int turnsB:int

RankData
   0 season:int rating:int best:int rank:int tier:int
   5 bestStreak:int@2 shield:int@3
RotationRow
   0 unit:int level:int reserved:int
Rotation
   0 rows:List<RotationRow>
HistoryEntry
   0 match:long opponent:long opponentName:string ratingBefore:int ratingAfter:int
   5 won:bool played:DateTime units:List<int> opponentUnits:List<int> surrendered:bool@2
  10 mode:int@3
Deck
   0 type:DeckType slot:int units:List<int>
DeckReply
   0 deck:Deck power:int
RankingRow
   0 rank:int name:string score:int units:List<int>
Mail
   0 id:long sent:DateTime title:string body:string rewards:List<Reward>
`;

/**
 * A packet's heading is its number and its name, and its fields follow the same rules as those of
 * a class. Field types may name classes from the table above, but not other packets. Types are
 * written without spaces, even after the comma in `Dictionary<int,Deck>`, because a space ends a
 * field.
 */
const PACKETS = `
200 HEART_BEAT_REQ
   0 clientTime:long
201 HEART_BEAT_ACK
   0 clientTime:long serverTime:DateTime
210 ARENA_HEART_BEAT_REQ
   0 clientTime:long
211 ARENA_HEART_BEAT_ACK
   0 clientTime:long serverTime:DateTime
330 CHAT_NOT
   0 channel:short speaker:string text:string
340 MAIL_LIST_REQ
   0 page:ushort
341 MAIL_LIST_ACK
   0 result:ErrorCode mails:Mail[]
402 LOGIN_REQ
   0 uid:long token:string build:string platform:sbyte language:string
403 LOGIN_ACK
   0 result:ErrorCode profile:Profile wallet:Dictionary<CurrencyType,long> decks:Dictionary<int,Deck> events:HashSet<int>
   5 seed:byte[] openDecks:List<DeckType> drift:double

600 BATTLE_LOAD_REQ
   0 battle:int deckSlot:int
601 BATTLE_LOAD_ACK
   0 result:ErrorCode battle:BattleState
602 BATTLE_LOAD_COMPLETE_REQ
   0 battle:long
603 BATTLE_LOAD_COMPLETE_ACK
   0 result:ErrorCode
604 BATTLE_START_NOT
   0 actions:List<Action>
605 BATTLE_INTERLUDE_NOT
   0 battle:long turn:int
606 BATTLE_NEXT_TURN_REQ
   0 lastAction:long
607 BATTLE_NEXT_TURN_ACK
   0 result:ErrorCode turn:int actions:List<Action>
608 BATTLE_NEXT_TURN_NOT
   0 actions:List<Action>
609 BATTLE_SELECT_SKILL_REQ
   0 target:int slot:SkillSlot
610 BATTLE_SELECT_SKILL_ACK
   0 result:ErrorCode target:int slot:SkillSlot
611 BATTLE_SELECT_SKILL_NOT
   0 target:int slot:SkillSlot
612 BATTLE_END_NOT
   0 result:ErrorCode state:EndState
616 BATTLE_GIVEUP_REQ
   0 battle:long
617 BATTLE_GIVEUP_ACK
   0 result:ErrorCode state:GiveUpState
630 BATTLE_USE_NOVA_FORCE_NOT
   0 unit:int level:int teamA:Snapshot teamB:Snapshot

1216 DECK_SET_REQ
   0 deck:Deck
1217 DECK_SET_ACK
   0 result:ErrorCode reply:DeckReply

1480 RANKING_RAID_BATTLE_START_REQ
   0 raidGroup:int exStage:int deckSlot:int
1481 RANKING_RAID_BATTLE_START_ACK
   0 result:ErrorCode tickets:int
1482 RANKING_RAID_INFO_REQ
   0 season:int
1483 RANKING_RAID_INFO_ACK
   0 result:ErrorCode seasonHigh:int season:int total:int rank:int
   5 rankers:int records:List<RaidRecord> drafts:List<RaidRecord> pending:RaidRecord
1484 RANKING_RAID_PREVIEW_REQ
   0 raidGroup:int
1485 RANKING_RAID_PREVIEW_ACK
   0 result:ErrorCode enemies:List<int>
1486 RANKING_RAID_TOTAL_RANKING_LIST_REQ
   0 page:int
1487 RANKING_RAID_TOTAL_RANKING_LIST_ACK
   0 result:ErrorCode rows:List<RankingRow>
1488 RANKING_RAID_BOSS_RANKING_LIST_REQ
   0 raidGroup:int page:int
1489 RANKING_RAID_BOSS_RANKING_LIST_ACK
   0 result:ErrorCode rows:List<RankingRow>
1490 RANKING_RAID_PROFILE_REQ
   0 uid:long
1491 RANKING_RAID_PROFILE_ACK
   0 result:ErrorCode profile:Profile
1500 CLOISTER_BATTLE_START_REQ
   0 floor:int deckSlot:int
1501 CLOISTER_BATTLE_START_ACK
   0 result:ErrorCode

1609 PVP_START_BATTLE_NOT
   0 match:MatchState
1628 PVP_DRAFT_NOT
   0 draft:DraftSnapshot
1629 PVP_PRE_BAN_REQ
   0 units:List<int>
1630 PVP_PRE_BAN_ACK
   0 result:ErrorCode
1631 PVP_PICK_REQ
   0 units:List<int>
1632 PVP_PICK_ACK
   0 result:ErrorCode
1633 PVP_LEADER_REQ
   0 slot:int
1634 PVP_LEADER_ACK
   0 result:ErrorCode
1635 PVP_BAN_REQ
   0 slot:int
1636 PVP_BAN_ACK
   0 result:ErrorCode
1672 RANK_PVP_DATA_REQ
   0 season:int
1673 RANK_PVP_DATA_ACK
   0 result:ErrorCode serverTime:DateTime data:RankData wins:int losses:int
   5 streak:int defence:List<int> rewarded:bool rotation:Rotation
1680 RANK_HISTORY_REQ
   0 season:int
1681 RANK_HISTORY_ACK
   0 result:ErrorCode entries:List<HistoryEntry>
1687 ARENA_VERIFY_REQ
   0 uid:long key:string build:int@2 locale:int@3
1688 ARENA_VERIFY_ACK
   0 result:ErrorCode
1689 ARENA_MATCHING_REQ
   0 mode:BattleType
1690 ARENA_MATCHING_START_NOT
   0 mode:BattleType waiting:int
1691 ARENA_MATCH_NOT
   0 match:long seconds:int
1692 ARENA_RECONNECT_REQ
   0 uid:long match:long
1693 ARENA_RECONNECT_ACK
   0 result:ErrorCode match:long
1694 ARENA_CONNECTION_EXPIRED_NOT
   0 match:long
`;

/**
 * One heading of a table with its fields in wire order, counted fields already spread out. Nothing
 * has been left out for a generation yet; that happens when the entry is compiled.
 */
interface TableEntry {
  /**
   * The whole heading: `Unit` for a class, but `601 BATTLE_LOAD_ACK`, with the number, for a
   * packet.
   */
  name: string;
  /**
   * `since` is the first generation that has the field, 1 if the table has no mark for it.
   */
  fields: { name: string; type: string; since: number }[];
}

/** One generation of the protocol, the first being 1. */
export function protocolOf(generation: number): ProtocolSchema {
  // Both tables are read anew for each generation, so a mistake in either one throws before any
  // part of the schema is made.
  const classes = readTable(CLASSES);
  const packets = readTable(PACKETS);
  // Only these words are replaced within field types. Enums are missing from the list on purpose
  // of the lookup: their names must survive, as the schema lists enums under them.
  const plainNames = classes.map((entry) => entry.name);
  // Classes and packets draw their names from one pool, because both end up as keys of the same
  // `classes` object, where a shared name would overwrite an entry. A name is derived from the
  // heading and not from its place in the table, so adding an entry leaves the other names alone
  // unless two of them collide. Changing a packet's number does change the name of its class.
  const opaque = opaqueNames([...plainNames, ...packets.map((entry) => entry.name)], 'class');
  // Replaces the class names inside a type and leaves the rest: in `List<Unit>`, `List` stays and
  // `Unit` gets its short name. The dot belongs to the pattern so that `Battle.PlayState` is
  // tested as one word, which is no class and stays whole. Digits do not belong to it, so a class
  // with a digit in its name would not be found. The last step puts the space after a comma that
  // the table cannot hold.
  const fieldType = (type: string) =>
    type
      .replaceAll(/[A-Za-z.]+/g, (word) => (plainNames.includes(word) ? opaque.get(word)! : word))
      .replaceAll(',', ', ');
  // Turns one entry into its schema form for the requested generation. Classes and packets take
  // the same path, since a packet's content is a class like any other.
  const compile = ({ name, fields }: TableEntry): ProtocolSchema['classes'][string] => {
    const present = fields.filter((field) => field.since <= generation);
    // Names are made for all fields, also those that this generation lacks, so that a collision is
    // settled the same way each time and a field keeps its name from one generation to the next.
    // The heading is the scope, which is why `uid` gets its name separately in `Profile` and in
    // `Gear`.
    const names = opaqueNames(
      fields.map((field) => field.name),
      name,
    );
    // `order` holds the wire order that readers follow by position, and `fields` gives the type
    // for the name found there. Both come from the same filtered list and must stay in step.
    // Whether a field is an enum is judged by the type as the table writes it.
    return {
      fields: Object.fromEntries(present.map((field) => [names.get(field.name)!, fieldType(field.type)])),
      order: present.map((field) => [names.get(field.name)!, isEnum(field.type) ? 'enum' : 'value']),
    };
  };
  // A generation below 1 or above the last one has no entry in `GENERATIONS` and throws here.
  return {
    schema_version: GENERATIONS[generation - 1]!.version,
    classes: Object.fromEntries(
      [...classes, ...packets].map((entry) => [opaque.get(entry.name)!, compile(entry)]),
    ),
    enums: Object.fromEntries(
      Object.entries(ENUMS).map(([name, members]) => [name, membersOf(members, generation)]),
    ),
    packet_ids: Object.fromEntries(
      packets.map((entry) => {
        // The heading `601 BATTLE_LOAD_ACK` gives the key `601` and the name
        // `kNetPacket_BATTLE_LOAD_ACK`. Numbers must be unique, as a second packet with the same
        // number would replace the first. Keys that are whole numbers are listed in ascending
        // order, whatever their order in the table.
        const [id, name] = entry.name.split(' ') as [string, string];
        return [id, { class: opaque.get(entry.name)!, name: PACKET_PREFIX + name }];
      }),
    ),
  };
}

/** Writes the schema files of all generations into the repository at `root`. The bytes are the same each time. */
export function writeProtocol(root: string): void {
  // The folder is made if it is missing, and files of the same names are overwritten, so the
  // writer works on an empty root as well as on the repository.
  const folder = join(root, PROTOCOL_DIR);
  mkdirSync(folder, { recursive: true });
  // Places in the list count from 0 and generations from 1. This relies on `GENERATIONS` running
  // from the oldest to the newest: in another order, a file would get the fields of the wrong
  // generation.
  GENERATIONS.forEach(({ file }, index) => {
    writeFileSync(join(folder, file), toJson(protocolOf(index + 1), 2, '  '));
  });
}

/**
 * Reads a table line by line: a line at the margin opens an entry, and an indented line adds
 * fields to the entry opened last. It throws on a wrong position or an unreadable field instead of
 * skipping it, because a lost field would shift every later position without notice.
 */
function readTable(table: string): TableEntry[] {
  const entries: TableEntry[] = [];
  // Empty lines, such as those between groups and at both ends of the text, carry nothing. A line
  // of spaces alone is not empty and would be taken for a line of fields.
  for (const line of table.split('\n').filter((text) => text !== '')) {
    if (!line.startsWith(' ')) {
      entries.push({ name: line, fields: [] });
      continue;
    }
    // `fields` is the entry's own array, so each push below extends the entry. A table must begin
    // with a heading, or there is no entry to extend.
    const { name, fields } = entries.at(-1)!;
    const [position, ...words] = line.trim().split(' ');
    // The written position must equal the number of fields read so far, counted ones included. If
    // a sixth field is put into the first line of `Gear` and the second line still begins with 5,
    // this throws "Gear: 5 should be 6". Only the start of each line is checked.
    if (Number(position) !== fields.length)
      throw new Error(`${name}: ${position} should be ${fields.length}`);
    for (const word of words) {
      // The parts are name, type, count and generation, with the count before the generation if
      // both are given. `weaponSkin:int@2` gives no count and generation 2; `term:int*24` gives
      // the count 24 and no generation. The mark is a single digit. A word that does not fit
      // leaves all parts undefined, which the next line reports.
      const [, field, type, times, since] = /^(\w+):([^*@]+)(?:\*(\d+))?(?:@(\d))?$/.exec(word) ?? [];
      if (field === undefined || type === undefined) throw new Error(`${name}: cannot read "${word}"`);
      // A counted field becomes that many fields with a number at the end of their names:
      // `down:int*7` at position 49 gives `down0` to `down6` at 49 to 55. Without a count there is
      // one field, under its plain name.
      for (let i = 0; i < Number(times ?? 1); i += 1) {
        fields.push({ name: times === undefined ? field : field + i, type, since: Number(since ?? 1) });
      }
    }
  }
  return entries;
}

/**
 * Numbers the members that a generation has, by their place among them. `NBT_PVE_EXPEDITION@3` is
 * missing from the first two generations and is number 9 in the third. New members belong at the
 * end of their list, since one in the middle would renumber those after it. `STAT_COUNT` calls
 * this while the module loads, which works because a function declaration is available before its
 * line is reached.
 */
function membersOf(members: string, generation: number): Record<string, string> {
  // Most longer lists begin with a line break. Without the trim, an empty word would take number 0
  // and push every member up by one.
  const words = members.trim().split(/\s+/);
  // The filter comes before the numbering, so a member that is left out leaves no gap. A member
  // without a mark belongs to every generation.
  const present = words.filter((word) => Number(word.split('@')[1] ?? 1) <= generation);
  return Object.fromEntries(present.map((word, value) => [String(value), word.split('@')[0]!]));
}

/**
 * Tells enum fields from all others for `order`. A list of enums counts as well, so
 * `List<DeckType>` is an enum field, but `Dictionary<CurrencyType,long>` is a plain value.
 */
function isEnum(type: string): boolean {
  const element = /^List<(.*)>$/.exec(type)?.[1] ?? type;
  // Only the part after the last dot is looked up, so `Battle.PlayState` is found as `PlayState`.
  // A type without a dot is looked up whole.
  return Object.hasOwn(ENUMS, element.slice(element.lastIndexOf('.') + 1));
}

/**
 * Makes names without a meaning, like those in the game's own files. A word always gets the same name, and no two words
 * of the same scope share one.
 */
function opaqueNames(words: string[], scope: string): Map<string, string> {
  const names = new Map<string, string>();
  const taken = new Set<string>();
  // The order of the words matters only when two would get the same name: the earlier one keeps
  // it, and the later one has to try again.
  for (const word of words) {
    let name = '';
    // The attempt number is part of the hashed text, so each retry gives a new candidate, and the
    // same words in the same order lead to the same names on every run. The empty name makes the
    // loop run at least once.
    for (let attempt = 0; name === '' || taken.has(name); attempt += 1)
      name = opaqueName(`${scope} ${word} ${attempt}`);
    // Names are compared in lower case, and capitals come in only when the name is stored. Both
    // forms match one to one, so class names stay distinct too.
    taken.add(name);
    names.set(word, scope === 'class' ? name.toUpperCase() : name);
  }
  return names;
}

/**
 * Takes three letters and a digit from the hash, the lowest part first. A hash of 1000 gives m
 * (1000 % 26 = 12), then m (38 % 26 = 12), then b (1) and leaves 0 for the digit: `mmb0`. The hash
 * must be a whole number of at least 0, as a negative remainder would fall outside the letters.
 */
function opaqueName(text: string): string {
  let hash = hashOf(text);
  let name = '';
  for (let i = 0; i < 3; i += 1) {
    name += String.fromCharCode(97 + (hash % 26));
    hash = Math.floor(hash / 26);
  }
  // The digit comes last, so a name begins with a letter. Objects keep such keys in the order of
  // insertion, whereas keys that are whole numbers would be sorted.
  return name + (hash % 10);
}
