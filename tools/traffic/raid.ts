// Plays one attempt at a boss of the Cosmo Gate, on the lobby connection or on another.
import { Rng } from '../../src/main/fixture/rng.ts';
import { raidBattleId, raids, raidTurnLimit } from '../gamedata/world.ts';
import type { Value } from './encode.ts';
import { type Fight, playFight } from './fight.ts';
import { championFighter, enemyFighter, type Fighter } from './fighter.ts';
import { ARENA_PORT, type Evening, lobbyOf, loseLobby, serverId } from './lobby.ts';
import { buildOf } from './players.ts';
import { endRecord, playerRecord, unitRecord } from './records.ts';
import { raidSheet } from './sheet.ts';
import { gameTime } from './stage.ts';
import { sendStep } from './steps.ts';
import type { AttemptPlan, PlayedAttempt } from './types.ts';

const RAID_PORT = 9320;
const MODE = 'NBT_PVE_RANKING_RAID';
/** This Champion is always in the team, since burning works well against bosses. */
const BURNER = 1005;

/**
 * Computes the whole fight first, then sends it step by step. A refused attempt returns before it
 * gets a battle id and leaves nothing in `evening.attempts`.
 */
export function playAttempt(evening: Evening, plan: AttemptPlan): void {
  const { stage, random, account } = evening;
  const { raidGroup = raids[0]!.group, step = 1, exStage = 0, on = 'lobby', finish = 'battle' } = plan;
  const raid = raids.find(({ group }) => group === raidGroup)!;
  const connection = connectionFor(evening, on);
  // The burner comes first, followed by the three dearest favourites. Filtering it out of the
  // favourites keeps it from being in the team twice.
  const team = [BURNER, ...account.favourites.filter((id) => id !== BURNER)].slice(0, 4);

  stage.ask(connection, 1216, [['RankingRaid', 1, team]], 1217, [
    'NEC_OK',
    [['RankingRaid', 1, team], 91_200],
  ]);
  stage.ask(connection, 1482, [raid.season], 1483, ['NEC_OK', 0, raid.season, 0, 0, 0, []]);
  stage.wait(2500);
  const answer = finish === 'refused' ? ['NEC_RAID_LOCKED', 0] : ['NEC_OK', 2];
  stage.ask(connection, 1480, [raid.group, exStage, 1], 1481, answer);
  if (finish === 'refused') return;
  stage.wait(200);

  const battleUid = serverId(stage.now, random);
  // The first step without an extra stage gives 1. Step 3 at extra stage 2 gives 1.6 * 1.3, so
  // 2.08.
  const strength = (0.7 + step * 0.3) * (1 + exStage * 0.15);
  // A raid with a minion has two of them beside the boss, so there are either one or three foes.
  const enemies = [raid.boss, ...(raid.minion === null ? [] : [raid.minion, raid.minion])];
  const champions = team.map((templateId, slot) => {
    return championFighter(1 + slot, 'Ateam', slot, templateId, raidSheet(buildOf(account, templateId)));
  });
  // The team has the ids 1 to 4 and the foes begin at 6, the same numbering that `teamOf` uses in
  // ranked.ts.
  const foes = enemies.map((templateId, slot) => enemyFighter(6 + slot, slot, templateId, strength));
  // Made before the fight is played, because `playFight` works on these same fighter objects and
  // `shareTaken` later finds their remaining hp changed.
  const rosters = {
    Ateam: champions.map((fighter) => unitRecord(fighter, buildOf(account, fighter.templateId))),
    Bteam: foes.map((fighter) => unitRecord(fighter, null)),
  };
  const fight = playFight({
    mode: 'pve',
    fighters: [...champions, ...foes],
    breakSkills: { Ateam: account.breakSkill, Bteam: null },
    rosters,
    battleId: battleUid,
    stopAfter: finish === 'battle' ? null : random.int(5, 9),
    resigns: finish === 'gave-up' ? 'Ateam' : null,
    turnLimit: raidTurnLimit,
    // The fight has its own random numbers, so that a change in the fight changes nothing that is played after it.
    random: new Rng(random.int(0, 0xffffffff)),
  });
  // Must follow `playFight`, as it reads the hp that the fight has left to the foes.
  const shareBp = shareTaken(foes);
  // Only a fight that was played out scores. A full share of 10,000 at step 2 and extra stage 1
  // gives 2,400,000 + 1000 + 1. The other finishes keep their share but score 0.
  const attempt: PlayedAttempt = {
    battleUid,
    connection,
    raidGroup: raid.group,
    battleId: raidBattleId(raidGroup, step),
    exStage,
    startedAt: stage.now,
    endedAt: null,
    outcome: outcomeOf(fight, finish),
    shareBp,
    score: finish === 'battle' ? shareBp * 120 * step + exStage * 1000 + 1 : 0,
    fight: fight.played,
  };
  // Added before the fight is sent, so that an unfinished attempt is listed too. `endAttempt`
  // fills in `endedAt` on this same object; without it the field stays null.
  evening.attempts.push(attempt);

  const ownSide = ['Ateam', playerRecord(account), rosters.Ateam];
  const bossSide = { 0: 'Bteam', 2: rosters.Bteam, 5: enemies };
  sendStart(evening, attempt, ownSide, bossSide);
  // The opening step goes out as a plain 604 message. The later ones go through `sendStep`, after
  // a longer wait.
  fight.steps.forEach((told, index) => {
    stage.wait(index === 0 ? 400 : random.int(1500, 5000));
    if (index === 0) stage.send(connection, 'server', 604, [told.actions]);
    else sendStep(stage, connection, told, 'Ateam', null);
  });
  stage.wait(1500);
  // The connection breaks off with no closing 612 message and no new raid page. A broken arena
  // connection is also forgotten, or the next user of `evening.arena` would send on a closed one.
  if (finish === 'unfinished') {
    if (on === 'lobby') loseLobby(evening);
    else stage.close(connection, 'rst');
    if (on === 'arena') evening.arena = null;
    return;
  }
  endAttempt(evening, attempt, fight, raid.season, team);
  // Only a connection opened for this attempt is closed. The lobby and arena connections belong to
  // the evening and stay open for what comes next.
  if (on === 'own') stage.close(connection);
}

function sendStart(
  { stage, random }: Evening,
  attempt: PlayedAttempt,
  ownSide: Value,
  bossSide: Value,
): void {
  const { connection, battleUid, battleId, startedAt, exStage } = attempt;
  // The start takes two exchanges: 600 brings the battle with both sides, and 602 follows 2.5
  // seconds later, before any step is sent.
  stage.ask(connection, 600, [battleId, 1], 601, [
    'NEC_OK',
    {
      0: battleUid,
      1: random.int(1, 0x7fffffff),
      2: MODE,
      3: battleId,
      4: 'MAP_BATTLE_COSMO_GATE',
      5: ownSide,
      6: bossSide,
      7: 1,
      8: raidTurnLimit,
      10: gameTime(startedAt),
      15: exStage,
    },
  ]);
  stage.wait(2500);
  stage.ask(connection, 602, [battleUid], 603, ['NEC_OK']);
}

/** The end of the fight, and the raid's page with the new score. */
function endAttempt(
  { stage, account }: Evening,
  attempt: PlayedAttempt,
  fight: Fight,
  season: number,
  team: number[],
): void {
  const { connection, battleUid, battleId, raidGroup, exStage, outcome, shareBp, score } = attempt;
  const gaveUp = outcome === 'gave-up';
  // Giving up is a request of the client, so its exchange comes before the server's closing
  // message. The boss's side is named as the winner.
  if (gaveUp) {
    const state = { 0: 'BteamWin', 2: fight.turns, 8: fight.turnsB };
    stage.ask(connection, 616, [battleUid], 617, ['NEC_OK', state]);
    stage.wait(100);
  }
  // `buildOf` seeds its random numbers from the account and the Champion, so building again gives
  // the same gear uids as the rosters sent at the start.
  const gear = team.flatMap((templateId) => buildOf(account, templateId).gear.map(({ uid }) => uid));
  const record = [raidGroup, 3, score, exStage, 0, team, gear];
  // Taken just before the closing message, so the attempt ends at that message and not after the
  // raid page that follows.
  attempt.endedAt = stage.now;
  stage.send(connection, 'server', 612, [
    'NEC_OK',
    endRecord(battleUid, battleId, MODE, fight, gaveUp ? 'GiveUpBattle' : 'Normal', {
      5: outcome === 'cleared',
      14: shareBp,
      20: score,
      21: gaveUp ? null : record,
    }),
  ]);
  stage.wait(900);
  // An attempt that was given up leaves no record, so the page comes back with a score of 0 and an
  // empty list.
  const records = gaveUp ? [] : [record];
  stage.ask(connection, 1482, [season], 1483, ['NEC_OK', score, season, score, 1450, 20_000, records]);
}

function connectionFor(evening: Evening, on: 'lobby' | 'own' | 'arena'): number {
  if (on === 'lobby') return lobbyOf(evening);
  if (on === 'own') return evening.stage.open('raid', RAID_PORT);
  // Opened at first use and then kept on the evening, where `openArena` in ranked.ts can take it
  // over for a later match.
  evening.arena ??= evening.stage.open('arena', ARENA_PORT);
  return evening.arena;
}

/**
 * Counts the hp of all foes together, in hundredths of a percent. If 375 of 1500 are left, the
 * share is 7500.
 */
function shareTaken(foes: Fighter[]): number {
  const all = foes.reduce((sum, { maxHp }) => sum + maxHp, 0);
  const left = foes.reduce((sum, { hp }) => sum + hp, 0);
  return Math.floor((10_000 * (all - left)) / all);
}

/**
 * A finish that the plan forces goes before whatever the fight came to. Otherwise a win clears the
 * raid, and a fight without one is told apart by whether its turns went past the limit.
 */
function outcomeOf(fight: Fight, finish: NonNullable<AttemptPlan['finish']>): PlayedAttempt['outcome'] {
  if (finish === 'gave-up' || finish === 'unfinished') return finish;
  if (fight.winner === 'Ateam') return 'cleared';
  return fight.turns > raidTurnLimit ? 'turn-limit' : 'wiped';
}
