// Plays a season and stores it as the application does: each match is read from a capture, and each fight from the
// match's slice.
import type { Store } from '@orvane/store';
import { readFight } from '../../src/main/evidence/fight-reading.ts';
import { FIGHT_REVISION } from '../../src/main/evidence/stored-fights.ts';
import type { Protocol } from '../../src/main/pipeline/protocol.ts';
import { captureBytes } from '../traffic/capture.ts';
import { decodeCapture } from '../traffic/decode.ts';
import { playSeason } from '../traffic/scenarios.ts';
import type { SeasonPlan } from '../traffic/types.ts';

export function storeSeason(store: Store, { schemas }: Protocol, plan: SeasonPlan): void {
  const context = { schemas, buffPositive: () => null };
  for (const evening of playSeason(plan)) {
    const { matches, slices } = decodeCapture(captureBytes(evening));
    for (const [at, match] of matches.entries()) {
      const matchId = match.matchId!;
      store.ingest({ ...match, evidence: { ...match.evidence, path: `evidence/${matchId}.pcapng` } });
      const { record } = readFight(context, matchId, slices[at]!, match.warnings, null);
      store.recordFight({ matchId, revision: FIGHT_REVISION, ...record });
    }
  }
}
