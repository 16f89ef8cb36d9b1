// Plays one ranked match: queue, draft, battle and result, with whatever its plan lets go wrong.
import { Rng } from '../../src/main/fixture/rng.ts';
import { otherTeam } from './board.ts';
import { type Draft, playDraft } from './draft.ts';
import type { Value } from './encode.ts';
import { type Fight, type FightStep, playFight } from './fight.ts';
import { championFighter, type Fighter } from './fighter.ts';
import { ARENA_PORT, type Evening, lobbyOf, loseLobby, openRankedPage, serverId } from './lobby.ts';
import { type Account, accountOf, buildOf, OPPONENTS } from './players.ts';
import { playAttempt } from './raid.ts';
import { breakSkillRecord, endRecord, playerRecord, unitRecord } from './records.ts';
import { rankedSheet, type Sheet } from './sheet.ts';
import { gameTime } from './stage.ts';
import { sendStep } from './steps.ts';
import type { MatchPlan, PlayedMatch, PlayedSide, RotationEntry, TeamName } from './types.ts';

const MAPS = ['NMT_PVP_ARENA_ORBITAL', 'NMT_PVP_ARENA_NEBULA', 'NMT_PVP_ARENA_VESTIBULE'];
const MODE = 'NBT_PVP_RANK_SINGLE';

/**
 * The fight is computed in full before its first message is sent, so the plan's faults only change
 * how it is told. The rating is settled only if the match ended.
 */
export function playMatch(evening: Evening, plan: MatchPlan): void {
  const { stage, random, career, account } = evening;
  const { finish = 'battle', endOn = 'lobby', missed, verify = true } = plan;
  // Switched off before the ranked page is opened, so the page, queue and draft are left out as
  // well. `playSteps` switches the capture on again at the middle step.
  if (missed === 'first-half') stage.captured = false;

  const rotation = openRankedPage(evening, true);
  stage.wait(random.int(2000, 9000));
  const arena = openArena(evening, verify);
  const queuedAt = stage.now;
  stage.send(arena, 'client', 1689, [MODE]);
  stage.wait(40);
  stage.send(arena, 'server', 1690, [MODE, random.int(20, 400)]);
  // The attempt is played between joining the queue and finding the opponent, so its time counts
  // as time in the queue.
  if (plan.whileQueued !== undefined) playAttempt(evening, plan.whileQueued);
  stage.wait(random.int(6000, 45_000));

  const opponent = opponentNear(career.rating, evening);
  // `accountOf` makes a new object at each call, so the new name holds for this match only.
  opponent.name = plan.opponentName ?? opponent.name;
  const matchId = serverId(stage.now, random);
  const selfTeam: TeamName = random.chance(0.5) ? 'Ateam' : 'Bteam';
  const [Ateam, Bteam] = selfTeam === 'Ateam' ? [account, opponent] : [opponent, account];
  stage.send(arena, 'server', 1691, [matchId, 10]);
  stage.wait(3500);
  const draft = playDraft(stage, arena, { Ateam, Bteam }, selfTeam, random);

  // Needs the finished draft for the rosters and bans, and the rotation from the ranked page for
  // the weakened Champions.
  const teams = { Ateam: teamOf('Ateam', draft, rotation), Bteam: teamOf('Bteam', draft, rotation) };
  const fight = playFight({
    mode: 'pvp',
    fighters: [...teams.Ateam.fighters, ...teams.Bteam.fighters],
    breakSkills: { Ateam: Ateam.breakSkill, Bteam: Bteam.breakSkill },
    rosters: { Ateam: teams.Ateam.records, Bteam: teams.Bteam.records },
    battleId: matchId,
    stopAfter: finish === 'battle' ? null : random.int(7, 13),
    resigns: finish === 'surrender' ? selfTeam : finish === 'opponent-surrender' ? otherTeam(selfTeam) : null,
    turnLimit: null,
    // The fight has its own random numbers, so that a change in the fight changes nothing that is played after it.
    random: new Rng(random.int(0, 0xffffffff)),
  });
  // Although `playFight` returns a result for an unfinished match too, its winner, end reason and
  // end connection are recorded as null.
  const ended = finish !== 'unfinished';
  const match: PlayedMatch = {
    matchId,
    connection: arena,
    resumedOn: null,
    queuedAt,
    startedAt: stage.now,
    endedAt: null,
    map: random.pick(MAPS),
    selfTeam,
    winner: ended ? fight.winner : null,
    endReason: ended ? (finish === 'battle' ? 'Normal' : 'GiveUpBattle') : null,
    surrendered: finish === 'surrender',
    endOn: ended ? endOn : null,
    ratingBefore: career.rating,
    ratingAfter: career.rating,
    firstPick: draft.firstPick,
    rotation,
    sides: { Ateam: teams.Ateam.side, Bteam: teams.Bteam.side },
    fight: fight.played,
  };
  // The player's account has a fixed rating, while the one in `career` moves with each match. This
  // must come before `sendStart`, which sends the ratings of both sides.
  match.sides[selfTeam].rating = career.rating;
  // Added before it is sent, so that an unfinished match is listed too. `playSteps`, `endMatch`
  // and `settleRating` complete this same object.
  evening.matches.push(match);

  // Only the message that describes the battle is left out. The draft before it and the steps
  // after it are captured.
  if (missed === 'start') stage.captured = false;
  sendStart(evening, match, draft, [sideRecord(teams.Ateam, Ateam), sideRecord(teams.Bteam, Bteam)]);
  if (missed === 'start') stage.captured = true;
  stage.wait(random.int(1500, 4000));
  stage.ask(arena, 602, [matchId], 603, ['NEC_OK']);
  stage.wait(300);

  // After a reconnect this is another connection than `arena`, which is closed by then, so
  // everything that follows must use it.
  const connection = playSteps(evening, plan, fight, match);
  if (ended) {
    endMatch(evening, match, fight, connection);
    // Comes after `endMatch`, which sets the end time used here, and before the ranked page is
    // opened again with the career as it now stands.
    settleRating(evening, match);
    stage.wait(random.int(3000, 8000));
    openRankedPage(evening, false);
  } else {
    stage.close(connection, 'rst');
    loseLobby(evening);
  }
}

function sendStart({ stage, random }: Evening, match: PlayedMatch, draft: Draft, sides: Value[]): void {
  const { matchId, connection, map, startedAt } = match;
  const seed = random.int(1, 0x7fffffff);
  // The places in this list match the numbered keys of the raid's start message in raid.ts: the
  // sides are at 5 and 6, and the time is at 10.
  const battle = [matchId, seed, MODE, 0, map, ...sides, 1, 0, 1, gameTime(startedAt)];
  const ratings = Object.values(match.sides).map(({ uid, rating }) => [uid, rating]);
  stage.send(connection, 'server', 1609, [[1, 12, 1, draft.final, battle, 0, ratings]]);
}

function endMatch(evening: Evening, match: PlayedMatch, fight: Fight, connection: number): void {
  const { stage } = evening;
  const { matchId, winner, surrendered, endOn, endReason } = match;
  // Only the player's own surrender is a request from this client. When the opponent surrenders,
  // the closing message alone tells of it.
  if (surrendered) {
    const state = { 0: `${winner}Win`, 2: fight.turns, 8: fight.turnsB };
    stage.ask(connection, 616, [matchId], 617, ['NEC_OK', state]);
  }
  stage.wait(400);
  // `settleRating` needs this time for the history entry, so it has to be set before that is
  // called.
  match.endedAt = stage.now;
  const end = ['NEC_OK', endRecord(matchId, 0, MODE, fight, endReason!)];
  // The result can come on the lobby connection, but 1694 goes on the connection of the battle,
  // which is then closed.
  stage.send(endOn === 'lobby' ? lobbyOf(evening) : connection, 'server', 612, end);
  stage.wait(150);
  stage.send(connection, 'server', 1694, [matchId]);
  stage.close(connection);
}

function openArena(evening: Evening, verified: boolean): number {
  const { stage, account, random } = evening;
  const port = ARENA_PORT + random.int(0, 20);
  // Kept to be restored after the first packet, so that a capture already switched off for the
  // first half stays off.
  const { captured } = stage;
  // The client verifies itself in the first packet on a connection. A capture that missed this packet has missed the
  // opening of the connection too.
  stage.captured = captured && verified;
  // Takes over a connection that a raid attempt has left open, if there is one. Clearing
  // `evening.arena` makes it this match's own, since the match will close it and nobody else may
  // use it after that.
  const arena = evening.arena ?? stage.open('arena', port);
  evening.arena = null;
  const key = `${random.int(0, 0x7fffffff).toString(36)}-${random.int(0, 0x7fffffff).toString(36)}`;
  stage.ask(arena, 1687, [account.uid, key, 20_261_118, 1], 1688, ['NEC_OK']);
  stage.captured = captured;
  stage.wait(200);
  return arena;
}

/**
 * The nearest of four drawn accounts, the earlier one if two are equally near. For a rating of
 * 3080 and draws of 2900, 3150, 3400 and 3010, the distances are 180, 70, 320 and 70, so 3150 is
 * chosen.
 */
function opponentNear(rating: number, { random }: Evening): Account {
  const drawn = Array.from({ length: 4 }, () => accountOf(random.int(1, OPPONENTS)));
  return drawn.reduce((near, next) =>
    Math.abs(next.rating - rating) < Math.abs(near.rating - rating) ? next : near,
  );
}

/** One side as it goes into battle. */
interface Team {
  fighters: Fighter[];
  records: Value[];
  side: PlayedSide;
}

function teamOf(team: TeamName, draft: Draft, rotation: RotationEntry[]): Team {
  const { account, preBan, roster, banned } = draft.sides[team];
  // The ids of the two sides must not overlap, as both sides fight in one list.
  const firstId = team === 'Ateam' ? 1 : 6;
  // `banned` is a place in the roster here, while the side returned below holds the banned
  // Champion's template id. The places of those left are numbered anew from 0.
  const fielded = roster.filter((_, place) => place !== banned);
  const fighters = fielded.map((templateId, slot) => {
    // A Champion that is not in the rotation has no stacks and keeps its full stats.
    const stacks = rotation.find((entry) => entry.templateId === templateId)?.level ?? 0;
    // Only the sheet the fighter fights with is weakened. The build in the records and in `units`
    // stays as it is.
    const sheet = weakened(rankedSheet(buildOf(account, templateId)), stacks);
    return championFighter(firstId + slot, team, slot, templateId, sheet);
  });
  // In the same order as `fighters`, because the records below find each build by its slot.
  const units = fighters.map(({ id, templateId }) => ({
    battleUnitId: id,
    templateId,
    build: buildOf(account, templateId),
  }));
  const { uid, name, guild, region, rating, starLink, breakSkill } = account;
  return {
    fighters,
    records: fighters.map((fighter, slot) => unitRecord(fighter, units[slot]!.build)),
    side: {
      uid,
      name,
      guild,
      region,
      rating,
      starLink,
      preBan,
      roster,
      banned: roster[banned]!,
      breakSkill,
      units,
    },
  };
}

function sideRecord({ records, fighters }: Team, account: Account): Value {
  return {
    0: fighters[0]!.team,
    1: playerRecord(account),
    2: records,
    8: true,
    10: breakSkillRecord(account.breakSkill),
  };
}

/**
 * Each stack takes a tenth off the four main stats: with 3 stacks, an attack of 1234 becomes 863.
 * The two effect rates lose 0.1 a stack and stop at 0, so 0.25 with 3 stacks gives 0.
 */
function weakened(sheet: Sheet, stacks: number): Sheet {
  const rate = (value: number) => Math.floor((value * (10 - stacks)) / 10);
  return {
    ...sheet,
    atk: rate(sheet.atk),
    hp: rate(sheet.hp),
    def: rate(sheet.def),
    spd: rate(sheet.spd),
    effRate: Math.max(0, sheet.effRate - stacks * 0.1),
    effResist: Math.max(0, sheet.effResist - stacks * 0.1),
  };
}

/** Sends the fight, step by step, and gives the connection on which it ended. */
function playSteps(evening: Evening, plan: MatchPlan, fight: Fight, match: PlayedMatch): number {
  const { stage, random } = evening;
  // Rounded down, so of 13 steps the one with index 6 is the middle: six come before it, and it is
  // the first one captured or sent on the new connection.
  const middle = Math.floor(fight.steps.length / 2);
  let { connection } = match;
  fight.steps.forEach((step, index) => {
    // Comes before the reconnect, so that a plan with both shows the new connection from its
    // opening.
    if (index === middle && plan.missed === 'first-half') stage.captured = true;
    if (index === middle && plan.reconnect === true) {
      // A Nova Force use has no actions that could be repeated.
      const last = fight.steps.slice(0, index).findLast(({ nova }) => nova === null)!;
      connection = resume(evening, connection, match.matchId, last);
      // `match.connection` keeps the connection on which the match began, so both are known
      // afterwards.
      match.resumedOn = connection;
    }
    stage.wait(index === 0 ? 500 : random.int(2500, 9000));
    if (index === 0) stage.send(connection, 'server', 604, [step.actions]);
    else sendStep(stage, connection, step, match.selfTeam, 611);
  });
  stage.wait(1800);
  return connection;
}

/**
 * The connection breaks off, and the client continues the fight on a new one, where the server repeats its last step.
 */
function resume({ stage, random, account }: Evening, lost: number, matchId: bigint, last: FightStep): number {
  stage.close(lost, 'rst');
  stage.wait(random.int(3000, 9000));
  const connection = stage.open('arena', ARENA_PORT + random.int(0, 20));
  // The new connection is tied to the running fight by the account and the match id. It does not
  // go through the 1687 exchange of `openArena`.
  stage.ask(connection, 1692, [account.uid, matchId], 1693, ['NEC_OK', matchId]);
  stage.wait(800);
  stage.ask(connection, 602, [matchId], 603, ['NEC_OK']);
  // Repeats the turn and actions of a step that was already sent on the lost connection. The loop
  // in `playSteps` then goes on with the middle step, so none is skipped.
  stage.send(connection, 'server', 605, [matchId, last.turn]);
  stage.send(connection, 'server', 608, [last.actions]);
  return connection;
}

function settleRating({ career, random }: Evening, match: PlayedMatch): void {
  const won = match.winner === match.selfTeam;
  // A win adds 11 to 24 points and a loss takes as many, but never below 0. With a draw of 17, a
  // loss at 3080 leads to 3063.
  career.rating = Math.max(0, career.rating + random.int(11, 24) * (won ? 1 : -1));
  // Compared after the change, so that a win can set a new best at once.
  career.best = Math.max(career.best, career.rating);
  career.wins += won ? 1 : 0;
  career.losses += won ? 0 : 1;
  match.ratingAfter = career.rating;
  const own = match.sides[match.selfTeam];
  const opponent = match.sides[otherTeam(match.selfTeam)];
  const templates = ({ units }: PlayedSide) => units.map(({ templateId }) => templateId);
  const result = [
    match.matchId,
    opponent.uid,
    opponent.name,
    match.ratingBefore,
    match.ratingAfter,
    won,
    gameTime(match.endedAt!),
    templates(own),
    templates(opponent),
    match.surrendered,
  ];
  // The newest result comes first, and the oldest drops out once there are more than ten.
  career.history = [result, ...career.history].slice(0, 10);
}
