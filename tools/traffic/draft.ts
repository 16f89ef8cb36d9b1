// A ranked draft: two pre-bans, ten picks in turn, one ban each, and the packets that tell of it.
import type { Rng } from '../../src/main/fixture/rng.ts';
import { otherTeam } from './board.ts';
import type { Value } from './encode.ts';
import { type Account, buildOf, playable } from './players.ts';
import { gameTime, type Stage } from './stage.ts';
import type { TeamName } from './types.ts';

interface DraftSide {
  account: Account;
  preBan: number;
  roster: number[];
  /** The position in `roster` of the Champion that the other side bans. */
  banned: number;
}

export interface Draft {
  firstPick: TeamName;
  sides: Record<TeamName, DraftSide>;
  /** The record of the finished draft, which the packet at the battle's start repeats. */
  final: Value;
}

/** Which bans both sides have been told of so far. */
interface Shown {
  preBans: boolean;
  bans: boolean;
}

/** How many Champions are picked in each of the six rounds. The sides take turns, and `firstPick` begins. */
const ROUNDS = [1, 2, 2, 2, 2, 1];

export function playDraft(
  stage: Stage,
  connection: number,
  accounts: Record<TeamName, Account>,
  selfTeam: TeamName,
  random: Rng,
): Draft {
  const preBans = preBansOf(accounts, random);
  const sides: Record<TeamName, DraftSide> = {
    Ateam: { account: accounts.Ateam, preBan: preBans.Ateam, roster: [], banned: 0 },
    Bteam: { account: accounts.Bteam, preBan: preBans.Bteam, roster: [], banned: 0 },
  };
  const firstPick: TeamName = random.chance(0.5) ? 'Ateam' : 'Bteam';
  let step = 0;
  const shown: Shown = { preBans: false, bans: false };

  const snapshot = (phase: string, active: TeamName | 'NoTeam'): Value => {
    step += 1;
    const participants = [
      participantRecord('Ateam', sides.Ateam, shown),
      participantRecord('Bteam', sides.Bteam, shown),
    ];
    return [step, phase, 1, gameTime(stage.now + 30e6), active, 0n, participants];
  };
  const tell = (phase: string, active: TeamName | 'NoTeam') => {
    stage.send(connection, 'server', 1628, [snapshot(phase, active)]);
  };

  tell('PreBan', 'NoTeam');
  stage.wait(random.int(2000, 7000));
  stage.ask(connection, 1629, [[sides[selfTeam].preBan]], 1630, ['NEC_OK']);
  stage.wait(random.int(500, 3000));
  shown.preBans = true;
  tell('PreBanResult', 'NoTeam');
  stage.wait(1500);

  ROUNDS.forEach((picks, round) => {
    const team = round % 2 === 0 ? firstPick : otherTeam(firstPick);
    const phase = `PickUnit_${round + 1}`;
    tell(phase, team);
    const picked = pickFor(sides, team, picks, random);
    stage.wait(random.int(1500, 9000));
    if (team === selfTeam) stage.ask(connection, 1631, [picked], 1632, ['NEC_OK']);
    sides[team].roster.push(...picked);
    tell(phase, team);
  });

  for (const side of Object.values(sides)) side.banned = random.int(0, 4);
  tell('BanUnit', 'NoTeam');
  stage.wait(random.int(2000, 6000));
  stage.ask(connection, 1635, [sides[otherTeam(selfTeam)].banned], 1636, ['NEC_OK']);
  shown.bans = true;
  tell('SelectLeader', 'NoTeam');
  stage.wait(random.int(1000, 4000));
  stage.ask(connection, 1633, [0], 1634, ['NEC_OK']);
  tell('Ready', 'NoTeam');
  stage.wait(1200);
  return { firstPick, sides, final: snapshot('Ready', 'NoTeam') };
}

function participantRecord(
  team: TeamName,
  { account, preBan, roster, banned }: DraftSide,
  shown: Shown,
): Value {
  const { skillId = 0, level = 0 } = account.breakSkill ?? {};
  const candidates = roster.map((templateId) => {
    const { limitBreak, sigil, skillLevels } = buildOf(account, templateId);
    return [templateId, account.starLink, limitBreak, sigil, 0, skillLevels];
  });
  const preBans = shown.preBans ? [preBan] : [];
  return [team, 30, preBans, candidates, [], shown.bans ? banned : -1, 0, [skillId, level]];
}

/** Before the draft, each side bans a Champion that the other side likes. */
function preBansOf(accounts: Record<TeamName, Account>, random: Rng): Record<TeamName, number> {
  const dreaded = (account: Account) => random.pick(account.favourites.slice(0, 3));
  const Ateam = dreaded(accounts.Bteam);
  let Bteam = dreaded(accounts.Ateam);
  while (Bteam === Ateam) Bteam = random.pick(accounts.Ateam.favourites);
  return { Ateam, Bteam };
}

function pickFor(sides: Draft['sides'], team: TeamName, count: number, random: Rng): number[] {
  const gone = new Set(Object.values(sides).flatMap(({ preBan, roster }) => [preBan, ...roster]));
  const liked = sides[team].account.favourites.filter((id) => !gone.has(id));
  const others = random.shuffle(playable.filter(({ id }) => !gone.has(id) && !liked.includes(id)));
  return [...liked, ...others.map(({ id }) => id)].slice(0, count);
}
