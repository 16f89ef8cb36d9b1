// Plays evenings: a login, ranked matches and boss attempts in their order, with the lobby's traffic around them.
import { Rng } from '../../src/main/fixture/rng.ts';
import { protocolAt } from './encode.ts';
import { type Evening, earlierResults, lobbyOf, newCareer, serverId } from './lobby.ts';
import { selfAccount } from './players.ts';
import { playAttempt } from './raid.ts';
import { playMatch } from './ranked.ts';
import { Stage } from './stage.ts';
import type { EveningPlan, Played } from './types.ts';

/**
 * Date.UTC counts months from 0, so 10 is November.
 */
const DEFAULT_START = Date.UTC(2026, 10, 18, 20, 30);

/**
 * The draws here come from one Rng, so an added draw shifts what follows it for the same seed.
 * `career` is changed in place; pass it on to let a later evening continue it.
 */
export function playEvening(plan: EveningPlan, career = newCareer()): Played {
  const start = plan.start ?? DEFAULT_START;
  const protocol = protocolAt(start, plan.generation);
  const random = new Rng(plan.seed ?? 1);
  const stage = new Stage(protocol, start, 49_800 + random.int(0, 12_000));
  const strayEnds: bigint[] = [];

  const evening: Evening = {
    stage,
    random,
    career,
    account: selfAccount(),
    lobby: null,
    arena: null,
    matches: [],
    attempts: [],
  };

  if (career.history.length === 0) career.history = earlierResults(start, random);
  // Set before lobbyOf, so that it covers the login. The loop sets it to true again, so a false
  // `fromLogin` holds for the login and the wait after it.
  stage.captured = plan.fromLogin ?? true;
  lobbyOf(evening);
  stage.wait(random.int(4000, 20_000));
  // No list means one match, while an empty list plays nothing.
  for (const activity of plan.activities ?? [{ kind: 'match' }]) {
    stage.captured = true;
    if (activity.kind === 'match') playMatch(evening, activity);
    else if (activity.kind === 'attempt') playAttempt(evening, activity);
    else strayEnds.push(sendStrayEnd(evening));
    stage.wait(random.int(8000, 40_000));
  }
  if (evening.arena !== null) stage.close(evening.arena);
  if (evening.lobby !== null) stage.close(evening.lobby);
  return {
    connections: stage.connections,
    frames: stage.frames,
    matches: evening.matches,
    attempts: evening.attempts,
    strayEnds,
  };
}

/** Sends the end of a match whose start this client never saw. */
function sendStrayEnd(evening: Evening): bigint {
  const { stage, random } = evening;
  // The id is made for a time before the present, as the match began earlier than its end is
  // reported.
  const matchId = serverId(stage.now - 600e6, random);
  stage.send(lobbyOf(evening), 'server', 612, [
    'NEC_OK',
    { 1: matchId, 2: 18, 3: 18, 4: 9, 22: 'AteamWin', 23: 'NBT_PVP_RANK_SINGLE', 24: 'Normal' },
  ]);
  return matchId;
}
