// What the traffic maker plays and what it tells about it. Instants are microseconds since 1970, the ticks of the
// captures it writes; ids of matches, battles and players are bigint.

export type TeamName = 'Ateam' | 'Bteam';
export type Sender = 'client' | 'server';

/** Everything that was sent in one stretch of play, with a plain account of it. */
export interface Played {
  connections: PlayedConnection[];
  /** In the order in which they were sent. */
  frames: PlayedFrame[];
  matches: PlayedMatch[];
  attempts: PlayedAttempt[];
  /** Ends that the server sent for matches which this stretch never saw. */
  strayEnds: bigint[];
}

export interface PlayedConnection {
  role: 'lobby' | 'arena' | 'raid';
  /** The client's port, which is different for each of its connections. */
  clientPort: number;
  serverPort: number;
  openedAt: number;
  /** False when the capture missed the opening, for example because it began later. */
  openCaptured: boolean;
  closedAt: number | null;
  closedBy: 'fin' | 'rst' | null;
}

export interface PlayedFrame {
  at: number;
  /** Place of its connection in `connections`. */
  connection: number;
  from: Sender;
  packetId: number;
  sequence: bigint;
  compressed: boolean;
  /** The serialised packet, before compression and masking. */
  packet: Uint8Array;
  /** The whole frame as it goes over the wire. */
  bytes: Uint8Array;
  /** False for a frame that was sent but that the capture never saw. */
  captured: boolean;
}

export interface PlayedMatch {
  matchId: bigint;
  /** Place of its connection in `connections`, and of the one that resumed the fight, if any. */
  connection: number;
  resumedOn: number | null;
  queuedAt: number;
  startedAt: number;
  endedAt: number | null;
  map: string;
  selfTeam: TeamName;
  /** Null for a match without an end or without a winner. */
  winner: TeamName | null;
  endReason: 'Normal' | 'GiveUpBattle' | null;
  /** Whether the player gave up, which the server acknowledges. */
  surrendered: boolean;
  endOn: 'lobby' | 'arena' | null;
  ratingBefore: number;
  ratingAfter: number;
  firstPick: TeamName;
  rotation: RotationEntry[];
  sides: Record<TeamName, PlayedSide>;
  fight: PlayedFight;
}

export interface PlayedSide {
  uid: bigint;
  name: string;
  guild: string | null;
  region: string | null;
  rating: number;
  starLink: number;
  /** The Champion that this side banned before the draft. */
  preBan: number;
  /** The five picked Champions in pick order. */
  roster: number[];
  /** The Champion in `roster` that the other side banned. */
  banned: number;
  breakSkill: ChosenBreakSkill | null;
  /** The four Champions that fought, the leader first. */
  units: PlayedUnit[];
}

/** The Break Skill that a player takes into battle. */
export interface ChosenBreakSkill {
  skillId: number;
  level: number;
}

interface PlayedUnit {
  battleUnitId: number;
  templateId: number;
  build: Build;
}

/** How a player has built a Champion. */
export interface Build {
  templateId: number;
  limitBreak: number;
  sigil: number;
  favor: number;
  /** By skill slot, of which the game has eleven: nothing at 0, then basic, special, hyper and passive. */
  skillLevels: number[];
  /** Strength, vitality, endurance, focus, protection. */
  journey: number[];
  potentials: { id: number; level: number }[];
  gear: GearPiece[];
  /** What the account adds to the Champion's stats, by stat id. */
  account: number[];
}

export interface GearPiece {
  uid: bigint;
  templateId: number;
  level: number;
  main: StatLine;
  subs: StatLine[];
}

export interface StatLine {
  statId: number;
  raw: number;
}

export interface RotationEntry {
  templateId: number;
  level: number;
}

/** A fight as the server told it, action by action. */
export interface PlayedFight {
  turns: number;
  actions: PlayedAction[];
  /** HP at the end, by battle unit id. */
  hpEnd: Map<number, number>;
}

export type PlayedAction =
  | { kind: 'spawn' | 'wave' | 'result' | 'dead'; id: bigint }
  | { kind: 'turn'; id: bigint; turn: number; unitId: number; hits: PlayedHit[]; heals: PlayedHeal[] }
  | ({ kind: 'skill'; id: bigint; hits: PlayedHit[]; heals: PlayedHeal[] } & SkillUse)
  | { kind: 'nova'; id: null; unitId: number; level: number }
  | { kind: 'added'; id: bigint; buffId: number; hits: PlayedHit[] };

/** A skill's use, apart from what it did. */
export interface SkillUse {
  actor: number;
  attack: 'NormalAttack' | 'CrossAttack' | 'RevengeAttack' | 'ReactAttack';
  slot: string;
  skillId: number;
  target: number | null;
  guard: { picked: number; guard: number } | null;
}

export interface PlayedHit {
  target: number;
  damage: number;
  hpAfter: number;
  outcome: HitOutcome;
}

export type HitOutcome = 'NormalHit' | 'CriticalHit' | 'Evade';

export interface PlayedHeal {
  target: number;
  amount: number;
  hpAfter: number;
}

/** One attempt at a boss of the Cosmo Gate. */
export interface PlayedAttempt {
  battleUid: bigint;
  connection: number;
  raidGroup: number;
  battleId: number;
  exStage: number;
  startedAt: number;
  endedAt: number | null;
  outcome: 'cleared' | 'turn-limit' | 'wiped' | 'gave-up' | 'unfinished';
  /** Share of the bosses' HP that was taken, in 1/10000. */
  shareBp: number;
  score: number;
  fight: PlayedFight;
}

/** Weeks of evenings, in some of which something goes wrong. */
export interface SeasonPlan {
  seed?: number;
  /** Milliseconds since 1970. */
  start?: number;
  /** Default 300. */
  matches?: number;
  /** Matches of an evening, on average. Default 7. */
  perEvening?: number;
}

/** One evening: what is played on one lobby connection, in order. */
export interface EveningPlan {
  /** Equal seeds play equal evenings. */
  seed?: number;
  /** Milliseconds since 1970. */
  start?: number;
  activities?: ActivityPlan[];
  /** Generation of the protocol, from 1; by the start's date when absent. */
  generation?: number;
  /** Whether the capture begins with the game's own start; false when it joined a running game. Default true. */
  fromLogin?: boolean;
}

export type ActivityPlan =
  ({ kind: 'match' } & MatchPlan) | ({ kind: 'attempt' } & AttemptPlan) | { kind: 'stray-end' };

export interface MatchPlan {
  /**
   * How it goes: fought to the end; given up by the player or by the opponent; or broken off without an end.
   * Default 'battle'.
   */
  finish?: 'battle' | 'surrender' | 'opponent-surrender' | 'unfinished';
  /** Which connection carries the end. Default 'lobby'. */
  endOn?: 'lobby' | 'arena';
  /** The player loses the connection in the middle of the battle and resumes on a new one. */
  reconnect?: boolean;
  /** What the capture missed: the battle's start notification alone, or everything up to the middle of the battle. */
  missed?: 'start' | 'first-half';
  /** False leaves out the client's verify, by which the player's side is known. Default true. */
  verify?: boolean;
  /** Takes the place of the opponent's own name. */
  opponentName?: string;
  /** An attempt at a boss while the match is being searched. */
  whileQueued?: AttemptPlan;
}

export interface AttemptPlan {
  raidGroup?: number;
  step?: number;
  exStage?: number;
  /** The lobby connection, a connection of its own, or the one that the next match will use. Default 'lobby'. */
  on?: 'lobby' | 'own' | 'arena';
  finish?: 'battle' | 'gave-up' | 'unfinished' | 'refused';
}

export interface CaptureOptions {
  /** Default 'pcapng'. 'pcap-ns' counts nanoseconds. */
  format?: 'pcapng' | 'pcap' | 'pcap-ns';
  /** Default 'ethernet'. */
  link?: 'ethernet' | 'raw' | 'null' | 'loop';
  ipv6?: boolean;
  /** Starts every stream shortly before its sequence numbers begin again at 0. */
  sequenceWrap?: boolean;
  /** Segments that the capture lost: a rate, or those the function picks. */
  lose?: number | ((segment: SegmentPlace) => boolean);
  /** Rate of segments that swap places with the one after them. */
  reorder?: number;
  /** Rate of segments that are sent twice. */
  repeat?: number;
  /** Bytes missing at the file's end. */
  cut?: number;
  /** The seed of the random numbers that decide where faults happen. */
  seed?: number;
}

/** Which part of which frame a segment carries. */
interface SegmentPlace {
  frame: PlayedFrame;
  /** Counts the segments of the frame, from 0. */
  part: number;
}
