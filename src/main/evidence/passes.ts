// Looks after the stored evidence: what must be done at start, on every change of the stored matches, and in between.
import { atOnce, errorMessage, fileErrorText } from '@orvane/base';
import type { RetentionPolicy } from '@orvane/shared';
import type { Store } from '@orvane/store';
import type { Pipeline } from '../pipeline/pipeline.ts';
import { BackgroundPass } from './background-pass.ts';
import { backfillBreakSkills } from './break-skills.ts';
import { FightBackfill } from './fight-backfill.ts';
import { type FightContext, readMatchFight } from './fights.ts';
import { repairPlacements } from './find-own-side.ts';
import { MatchFramesBackfill } from './match-frames.ts';
import { redecodeStored } from './redecode.ts';
import { applyEvidenceRetention } from './retention.ts';
import { StepTimer } from './step-timer.ts';

/** How long the retention setting may be applied before others have their turn. */
const RETAIN_MS = 8;

export interface EvidencePassesOptions {
  store: Store;
  pipeline: Pick<Pipeline, 'logger' | 'schemas' | 'catalogs' | 'isDrifting' | 'beforeTelling'>;
  buffPositive: FightContext['buffPositive'];
  /** The player's setting as it is now. */
  retention: () => RetentionPolicy;
  now?: () => number;
  /** Between two matches of the work in the background. */
  pauseMs?: number;
  /** Before a failed step of it is tried again. */
  retryMs?: number;
}

export interface EvidencePasses {
  /** Applies the retention setting; to be called when it was changed. */
  retain(): void;
  /**
   * Ends the work in the background and deletes nothing any more; to be called before the pipeline and the store close.
   * The fights of matches that the closing pipeline still stores are summed up all the same.
   */
  stop(): void;
}

/**
 * Mends what earlier starts left, before any capture runs, and goes on in the background. Whoever listens to the
 * pipeline hears of a changed match when its fight is stored and the retention setting applied.
 */
export function startEvidencePasses(options: EvidencePassesOptions): EvidencePasses {
  const { store, pipeline, buffPositive, retention, now = Date.now, pauseMs = 50, retryMs } = options;
  const { log } = pipeline.logger;
  const { schemas, catalogs } = pipeline;
  const context = { store, schemas, catalogs, buffPositive, log, now };
  let stopped = false;
  /** How often the retention setting was applied to everything. */
  let runs = 0;

  const attempt = (failedEvent: string, work: () => void) => {
    try {
      work();
    } catch (error) {
      log('warn', failedEvent, { error: errorMessage(error) });
    }
  };
  const summarise = function* (matchIds: readonly string[]): Generator<void, void> {
    for (const matchId of matchIds) {
      try {
        const storeFight = yield* readMatchFight(context, matchId);
        yield;
        storeFight();
      } catch (error) {
        log('warn', 'fight.failed', { matchId, error: errorMessage(error) });
      }
      yield;
    }
  };
  const retainInSteps = function* (): Generator<void, void> {
    if (stopped) return;
    const run = runs;
    try {
      for (const _ of applyEvidenceRetention(store, retention(), log, now(), {
        drift: pipeline.isDrifting,
      })) {
        yield;
        // A later run knows the setting as it is now.
        if (stopped || run !== runs) return;
      }
    } catch (error) {
      log('warn', 'evidence.retention-failed', { error: fileErrorText(error) });
    }
  };

  let retaining: Generator<void, void> | null = null;
  const retainOn = () => {
    const start = performance.now();
    while (retaining !== null && performance.now() - start < RETAIN_MS) {
      if (retaining.next().done) retaining = null;
    }
    if (retaining !== null && !retainTimer.pending) retainTimer.next(0);
  };
  const retainTimer = new StepTimer(retainOn);
  /** Most often there is little to do, which is done at once. The rest follows in the background. */
  const retain = () => {
    runs += 1;
    retaining?.return();
    retaining = retainInSteps();
    retainOn();
  };

  attempt('placement.repair.failed', () => repairPlacements(context));
  attempt('redecode.failed', () =>
    atOnce(summarise(redecodeStored(context).changed.map(({ matchId }) => matchId))),
  );
  attempt('breakSkills.backfill.failed', () => backfillBreakSkills(context));
  const matchFrames = new MatchFramesBackfill(context, pauseMs);
  const sums = new BackgroundPass(() => store.sumUpPastWeeks(), {
    pauseMs,
    failed: (error) => log('warn', 'statistics.sums.failed', { error }),
  });
  const fights = new FightBackfill(context, pauseMs, retryMs, () => {
    retain();
    sums.start();
  });
  pipeline.beforeTelling(function* ({ reason, matchIds }) {
    if (reason === 'imported' || reason === 'updated') yield* summarise(matchIds);
    yield* retainInSteps();
  });
  retain();
  matchFrames.start();
  fights.start();

  return {
    retain,
    stop: () => {
      stopped = true;
      retainTimer.stop();
      retaining?.return();
      matchFrames.stop();
      fights.stop();
      sums.stop();
    },
  };
}
