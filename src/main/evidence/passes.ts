// Looks after the stored evidence: what must be done at start, on every change of the stored matches, and in between.
import {
  atOnce,
  type BackgroundWork,
  errorMessage,
  fileErrorText,
  inBackground,
  type RestingWork,
} from '@orvane/base';
import type { RetentionPolicy } from '@orvane/shared';
import type { Store } from '@orvane/store';
import type { Pipeline } from '../pipeline/pipeline.ts';
import { backfillBreakSkills } from './break-skills.ts';
import { refreshFights } from './fight-backfill.ts';
import { type FightContext, readMatchFight } from './fights.ts';
import { repairPlacements } from './find-own-side.ts';
import { countMatchFrames } from './match-frames.ts';
import { redecodeStored } from './redecode.ts';
import { applyEvidenceRetention } from './retention.ts';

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
  /** How often the retention setting was applied. */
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
  const applyRetention = function* (): Generator<void, void> {
    if (stopped) return;
    const run = ++runs;
    const options = { drift: pipeline.isDrifting };
    for (const _ of applyEvidenceRetention(store, retention(), log, now(), options)) {
      yield;
      // A later run knows the setting as it is now.
      if (stopped || run !== runs) return;
    }
  };

  const ends: (() => void)[] = [];
  const begin = (failedEvent: string, work: BackgroundWork, pause = pauseMs) => {
    const failed = (error: unknown) => log('warn', failedEvent, { error: fileErrorText(error) });
    ends.push(inBackground(work, { pauseMs: pause, failed }));
  };
  const retain = () => begin('evidence.retention-failed', applyRetention(), 0);
  const readFights = function* (): RestingWork {
    yield* refreshFights(context, retryMs);
    retain();
    begin('statistics.sums.failed', store.sumUpPastWeeks());
  };

  attempt('placement.repair.failed', () => repairPlacements(context));
  attempt('redecode.failed', () =>
    atOnce(summarise(redecodeStored(context).changed.map(({ matchId }) => matchId))),
  );
  attempt('breakSkills.backfill.failed', () => backfillBreakSkills(context));
  pipeline.beforeTelling(function* ({ reason, matchIds }) {
    if (reason === 'imported' || reason === 'updated') yield* summarise(matchIds);
    yield* applyRetention();
  });
  retain();
  begin('matchFrames.backfill.failed', countMatchFrames(context));
  begin('fight.backfill.stopped', readFights());

  return {
    retain,
    stop: () => {
      stopped = true;
      for (const end of ends) end();
    },
  };
}
