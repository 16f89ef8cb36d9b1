export { boardsOf } from './src/battle/boards.ts';
export {
  BREAK_SKILL_COOLDOWN,
  BREAK_SKILL_POINTS,
  CERTAIN,
  DOMAIN_TURNS,
  otherTeam,
  PVE_DEF_CONSTANT,
  PVP_DEF_CONSTANT,
  TEAMS,
} from './src/battle/constants.ts';
export { breakdownIdentitiesHold } from './src/battle/hits.ts';
export { buildBattleLog } from './src/battle/log.ts';
export { pairsOf, rollOfPair, summarizeLuck } from './src/battle/luck.ts';
export { LEADER_SPEED_BONUS, leaderOptions, openingSpeedRoll } from './src/battle/opening-roll.ts';
export { summarizeBattle } from './src/battle/summary.ts';
export type * from './src/battle/types.ts';
export { HOLD_KINDS, type HoldKind, holdKind } from './src/hold-kinds.ts';
export { buildPlacedMatch } from './src/match/build-record.ts';
export { digestStart } from './src/match/extras.ts';
export { enrichGear, type NamedGear, parseLookups } from './src/match/lookups.ts';
export { decodeKnownFrame, packetClassForId } from './src/match/readers.ts';
export { BATTLE_PACKET_IDS } from './src/packet-ids.ts';
export { derivePveAttempt } from './src/pve/derive.ts';
export { NO_FIGHT } from './src/pve/fight.ts';
export { PVE_MODES } from './src/pve/modes.ts';
export { PveTracker } from './src/pve/tracker.ts';
export type * from './src/pve/types.ts';
export { ServerFloods } from './src/server-floods.ts';
export { serverTimeMs } from './src/server-time.ts';
export { Session } from './src/session/session.ts';
export { EVIDENCE_SLICE_INCOMPLETE, tellsOfNoSlice, warningsWithSlice } from './src/session/write-slice.ts';
export { dumpsJson, hashJson, pyJsonDumps, ValueError } from './src/stored-json.ts';
export type * from './src/types.ts';
