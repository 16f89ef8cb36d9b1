// The records that several packets carry: players, their Champions, and the state of a battle's end.
// tools/gamedata/protocol.ts names their positions. Fields that nothing here depends on have any plausible value.
import { breakSkills, type Element, type UnitClass } from '../gamedata/world.ts';
import type { Value } from './encode.ts';
import type { Fight } from './fight.ts';
import type { Fighter } from './fighter.ts';
import type { Account } from './players.ts';
import type { Build, ChosenBreakSkill, StatLine, TeamName } from './types.ts';

/** The protocol's member for one of the world's words: "Striker" for "striker". */
const memberOf = (word: UnitClass | Element) => word[0]!.toUpperCase() + word.slice(1);

/**
 * Each key is the position of a field in the packet. Position 0 stays within 80 to 119 however
 * large `starLink` grows: a `starLink` of 45 gives 80 + 5 = 85, and 54000 at position 12.
 */
export function profileRecord(account: Account): Value {
  return {
    0: 80 + (account.starLink % 40),
    1: account.uid,
    2: 1,
    3: account.name,
    4: '',
    5: 1001,
    7: 3,
    12: account.starLink * 1200,
    13: account.starLink,
    14: account.favourites.slice(0, 3),
    18: account.region,
  };
}

export function playerRecord(account: Account): Value {
  return [profileRecord(account), account.guild === null ? null : [7001n, account.guild, 12, 4]];
}

/**
 * A null `build` is allowed, for a fighter that no player has built: its level at 5 becomes 0,
 * positions 9 and 18 become null, and the fields read through `build?.` are undefined. `champion`
 * is checked on its own, so a fighter without one gets 'NoAdjust' at 20 and false at 24.
 */
export function unitRecord(fighter: Fighter, build: Build | null): Value {
  const { champion } = fighter;
  return {
    0: fighter.kind,
    1: fighter.templateId,
    2: fighter.level,
    3: build?.limitBreak,
    4: build?.sigil,
    5: build === null ? 0 : 10,
    6: build?.favor,
    7: build?.skillLevels,
    8: build?.gear.map((piece) => [
      piece.uid,
      piece.templateId,
      piece.level,
      0n,
      true,
      statRecord(piece.main),
      piece.subs.map(statRecord),
      0,
      0,
    ]),
    9: build && [build.journey],
    10: build?.potentials.map(({ id, level }) => [id, level, 0, 0]),
    11: fighter.id,
    12: fighter.leader,
    13: fighter.kind === 'Boss',
    16: fighter.team,
    18: build && [build.account],
    19: fighter.slot,
    20: champion === null ? 'NoAdjust' : memberOf(champion.class),
    24: champion?.bloom ?? false,
  };
}

const statRecord = ({ statId, raw }: StatLine): Value => [statId, raw];

export function breakSkillRecord(skill: ChosenBreakSkill | null): Value {
  if (skill === null) return null;
  // The skill has to be in `breakSkills`. With an unknown id `find` returns undefined, and taking
  // `unitId` from it throws.
  const { unitId } = breakSkills.find(({ id }) => id === skill.skillId)!;
  return [unitId, 3, 0, skill.skillId, skill.level];
}

/** The record of a battle's end. `rest` has the fields that only some battles have. */
export function endRecord(
  battleUid: bigint,
  battleId: number,
  type: string,
  fight: Fight,
  reason: string,
  rest: { readonly [position: number]: Value } = {},
): Value {
  // Gives 'AteamWin', 'BteamWin' or, for a fight without a winner, 'Undecided'.
  const winner = fight.winner === null ? 'Undecided' : `${fight.winner}Win`;
  // `rest` is spread last, so a position given there replaces the one set here. Position 12 grows
  // with the turns: 10 turns give 60.
  return {
    0: battleId,
    1: battleUid,
    2: fight.turns,
    3: fight.turns,
    4: fight.turnsB,
    12: fight.turns * 6,
    15: entriesOf(fight, 'Ateam'),
    16: entriesOf(fight, 'Bteam'),
    22: winner,
    23: type,
    24: reason,
    ...rest,
  };
}

/**
 * One row for each fighter of the team, in the order of `fight.fighters`. A fighter counts as
 * fallen only at exactly 0 HP, so a negative value would be sent as still standing.
 */
function entriesOf(fight: Fight, team: TeamName): Value {
  return fight.fighters
    .filter((fighter) => fighter.team === team)
    .map((fighter) => [
      fighter.slot,
      fighter.id,
      fighter.templateId,
      fighter.level,
      fighter.hp,
      fighter.maxHp,
      fighter.hp === 0,
      [[1, fighter.dealt, fighter.taken, fighter.healed]],
      memberOf(fighter.element),
    ]);
}
