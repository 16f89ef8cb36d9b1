// Plays a season and stores it as the application does: every match through its capture, every fight from its slice.
import { FeederChain } from '@orvane/capture';
import { Session } from '@orvane/engine';
import type { Store } from '@orvane/store';
import { readFight } from '../../src/main/evidence/fight-reading.ts';
import { FIGHT_REVISION } from '../../src/main/evidence/stored-fights.ts';
import type { Protocol } from '../../src/main/pipeline/protocol.ts';
import { captureBytes } from '../traffic/capture.ts';
import { playSeason } from '../traffic/scenarios.ts';
import type { SeasonPlan } from '../traffic/types.ts';

export function storeSeason(store: Store, { schemas, lookups }: Protocol, plan: SeasonPlan): void {
  for (const evening of playSeason(plan)) {
    const slices = new Map<string, Uint8Array>();
    const writeEvidence = ({ matchId, bytes }: { matchId: string | null; bytes: Uint8Array }) => {
      const path = `evidence/${matchId}.pcapng`;
      slices.set(path, bytes);
      return path;
    };
    const capture = captureBytes(evening);
    const session = new Session({ schema: schemas.forCapture(capture), lookups, writeEvidence });
    const chain = new FeederChain();
    const news = [...chain.feed(capture), ...chain.close()].flatMap((event) => session.feed(event));
    for (const event of [...news, ...session.close()]) {
      if (event.kind !== 'match-closed') continue;
      const { match } = event;
      const matchId = match.matchId!;
      store.ingest(match);
      const context = { schemas, buffPositive: () => null };
      const { record } = readFight(context, matchId, slices.get(match.evidence.path!)!, match.warnings, null);
      store.recordFight({ matchId, revision: FIGHT_REVISION, ...record });
    }
  }
}
