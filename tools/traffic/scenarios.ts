// The scenarios by name, and whole seasons of evenings.
import { Rng } from '../../src/main/fixture/rng.ts';
import { raids } from '../gamedata/world.ts';
import { generationAt } from './encode.ts';
import { playEvening } from './evening.ts';
import { newCareer } from './lobby.ts';
import type { ActivityPlan, EveningPlan, MatchPlan, Played, SeasonPlan } from './types.ts';

const HOUR_MS = 3_600_000;
const DAY_MS = 24 * HOUR_MS;
/** The first whole day of the newest protocol. */
const SEASON_START = Date.UTC(2026, 10, 13);

const match = (plan: MatchPlan = {}): ActivityPlan => ({ kind: 'match', ...plan });

export const SCENARIOS = {
  /** The standard: one ranked match from login to the new rating, complete in everything. */
  match: { activities: [match()] },
  'two-matches': { activities: [match(), match()] },
  surrender: { activities: [match({ finish: 'surrender' })] },
  'opponent-surrender': { activities: [match({ finish: 'opponent-surrender' })] },
  /** The battle's end comes on its own connection, not in the lobby. */
  'arena-end': { activities: [match({ endOn: 'arena' })] },
  reconnect: { activities: [match({ reconnect: true })] },
  /** The capture lost the battle's start notification. */
  'lost-start': { activities: [match({ missed: 'start' })] },
  /** The capture joined in the middle of a battle. */
  'late-start': { fromLogin: false, activities: [match({ missed: 'first-half' }), match()] },
  unfinished: { activities: [match({ finish: 'unfinished' }), match()] },
  'stray-end': { activities: [{ kind: 'stray-end' }, match()] },
  /** Nothing in the capture names the player. */
  unverified: { activities: [match({ verify: false })] },
  /** An attempt at a boss on the lobby connection, while the match is being searched. */
  'cosmo-beside': { activities: [match({ whileQueued: {} })] },
  /** The attempt and the match share a connection. */
  'cosmo-same-connection': { activities: [{ kind: 'attempt', on: 'arena' }, match()] },
  cosmo: {
    activities: [
      { kind: 'attempt', on: 'own' },
      { kind: 'attempt', raidGroup: 10544, step: 2, exStage: 2 },
      { kind: 'attempt', raidGroup: 10545, finish: 'gave-up' },
      { kind: 'attempt', finish: 'refused' },
    ],
  },
  /** An evening with something of everything. */
  evening: {
    activities: [
      match(),
      match({ endOn: 'arena' }),
      { kind: 'attempt' },
      match({ finish: 'surrender' }),
      match({ reconnect: true }),
      match(),
    ],
  },
} satisfies Record<string, EveningPlan>;

export type ScenarioName = keyof typeof SCENARIOS;

export function playScenario(name: ScenarioName, plan: Omit<EveningPlan, 'activities'> = {}): Played {
  return playEvening({ ...SCENARIOS[name], ...plan });
}

/**
 * Evening after evening; each is played only when it is asked for. All speak the protocol of the first one, because a
 * file that holds them is read with a single protocol.
 */
export function* playSeason(plan: SeasonPlan = {}): Generator<Played> {
  const { seed = 1, start = SEASON_START, matches = 300, perEvening = 7 } = plan;
  const random = new Rng(seed);
  const career = newCareer();
  let left = matches;
  let generation: number | undefined;
  for (let day = 0; left > 0; day += 1) {
    const count = Math.min(left, random.int(Math.ceil(perEvening / 2), Math.floor(perEvening * 1.5)));
    left -= count;
    const activities = Array.from({ length: count }, () => anyMatch(random)).flatMap((next) =>
      random.chance(0.08) ? [anyAttempt(random), next] : [next],
    );
    const eveningSeed = random.int(0, 0x7fffffff);
    const begin = start + day * DAY_MS + random.int(17 * HOUR_MS, 21 * HOUR_MS);
    generation ??= generationAt(begin);
    yield playEvening({ seed: eveningSeed, start: begin, activities, generation }, career);
  }
}

function anyMatch(random: Rng): ActivityPlan {
  const endOn = random.chance(0.7) ? 'lobby' : 'arena';
  const mishap = random.next();
  if (mishap < 0.05) return match({ finish: 'surrender', endOn });
  if (mishap < 0.1) return match({ finish: 'opponent-surrender', endOn });
  if (mishap < 0.115) return match({ finish: 'unfinished' });
  if (mishap < 0.13) return match({ reconnect: true });
  return match({ endOn });
}

function anyAttempt(random: Rng): ActivityPlan {
  return {
    kind: 'attempt',
    raidGroup: random.pick(raids).group,
    step: random.int(1, 3),
    exStage: random.int(0, 4),
    on: random.chance(0.8) ? 'lobby' : 'own',
    finish: random.chance(0.1) ? 'gave-up' : 'battle',
  };
}
