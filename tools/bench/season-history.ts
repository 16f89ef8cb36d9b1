// Plays a season and stores it as the application does: every match through its capture, every fight from its slice.
import { FeederChain } from '@orvane/capture';
import { Session, type SessionMatch } from '@orvane/engine';
import type { Store } from '@orvane/store';
import { readFight } from '../../src/main/evidence/fight-reading.ts';
import { FIGHT_REVISION } from '../../src/main/evidence/stored-fights.ts';
import type { Protocol } from '../../src/main/pipeline/protocol.ts';
import { captureBytes } from '../traffic/capture.ts';
import { playSeason } from '../traffic/scenarios.ts';
import type { SeasonPlan } from '../traffic/types.ts';

export function storeSeason(store: Store, protocol: Protocol, plan: SeasonPlan): void {
  const slices = new Map<string, Uint8Array>();
  for (const match of seasonMatches(protocol, plan, slices)) {
    store.ingest(match);
    const slice = slices.get(match.evidence.path!)!;
    const context = { schemas: protocol.schemas, buffPositive: () => null };
    const { record } = readFight(context, match.matchId!, slice, match.warnings, null);
    store.recordFight({ matchId: match.matchId!, revision: FIGHT_REVISION, ...record });
    slices.clear();
  }
}

/** The matches as the session hands them over; their slices go to the given map instead of the disk. */
function* seasonMatches(
  { schemas, lookups }: Protocol,
  plan: SeasonPlan,
  slices: Map<string, Uint8Array>,
): Generator<SessionMatch> {
  const writeEvidence = ({ matchId, bytes }: { matchId: string | null; bytes: Uint8Array }) => {
    const path = `evidence/${matchId}.pcapng`;
    slices.set(path, bytes);
    return path;
  };
  for (const evening of playSeason(plan)) {
    const capture = captureBytes(evening);
    const session = new Session({ schema: schemas.forCapture(capture), lookups, writeEvidence });
    const chain = new FeederChain();
    for (const event of [...chain.feed(capture), ...chain.close()]) {
      for (const news of session.feed(event)) if (news.kind === 'match-closed') yield news.match;
    }
    for (const news of session.close()) if (news.kind === 'match-closed') yield news.match;
  }
}
