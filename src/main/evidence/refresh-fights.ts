// Reads every fight that no one has read yet, or not as fights are read today: one match at a time, in the background.
import { errorMessage, retrying, withFewerPauses } from '@orvane/base';
import type { LogFields } from '../log/json-lines.ts';
import { FIGHT_REVISION, type FightContext, refreshMatchFight } from './stored-fights.ts';

const NOT_RECORDED = 'The fight could not be recorded.';

export function* refreshFights(context: FightContext, retryMs = 1000): Generator<unknown, void> {
  const { store, log, revision = FIGHT_REVISION } = context;
  /** Matches whose slice could not be read; the next start tries them again. */
  const deferred = new Set<string>();
  let [matches, kept] = [0, 0];
  let last: string | null = null;
  const patiently = <Answer>(attempt: () => Generator<unknown, Answer>, fields: LogFields) =>
    retrying(attempt, retryMs, (error, made) => {
      log('warn', 'fight.backfill.failed', { ...fields, error: errorMessage(error), attempt: made });
    });
  const next = function* () {
    const listed = store.listFightsToRefresh(revision, deferred.size + 1);
    // Among many matches, that alone takes as long as a turn may.
    yield 0;
    return listed.find(({ matchId }) => !deferred.has(matchId));
  };

  for (;;) {
    const entry = yield* patiently(next, { revision });
    if (entry === undefined) break;
    if (matches === 0) log('info', 'fight.backfill.start', { revision });
    const { matchId, state } = entry;
    if (matchId === last) {
      log('warn', 'fight.backfill.stuck', { matchId, state, revision });
      return;
    }
    try {
      const outcome = yield* patiently(() => withFewerPauses(refreshMatchFight(context, entry)), {
        matchId,
        revision,
      });
      if (outcome === 'kept') kept += 1;
      if (outcome === 'deferred') deferred.add(matchId);
    } catch {
      // It was told each time. Off the list, it lets the others have their turn.
      if (state !== null) store.markFightChecked(matchId, revision);
      else store.recordFight({ matchId, revision, state: 'unreadable', detail: NOT_RECORDED });
    }
    last = matchId;
    matches += 1;
    yield;
  }
  if (matches > 0) log('info', 'fight.backfill.done', { matches, kept, deferred: deferred.size, revision });
}
