// Measures a store that holds 100,000 matches: opening it, looking at the history and the statistics, adding a match.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Store } from '@orvane/store';
import { loadProtocol } from '../../src/main/pipeline/protocol.ts';
import { fillStore } from './full-store.ts';
import { type Measurement, withinLimit } from './measurement.ts';
import { seasonMatches } from './season-history.ts';

const MATCHES = 100_000;
/** The best of these counts: other programs slow the same computer down for seconds at a time. */
const ROUNDS = 20;
const ADDED_EACH_ROUND = 10;

export async function bench(): Promise<Measurement[]> {
  const dataDir = mkdtempSync(join(tmpdir(), 'orvane-bench-'));
  try {
    return measure(dataDir);
  } finally {
    rmSync(dataDir, { recursive: true });
  }
}

function measure(dataDir: string): Measurement[] {
  const protocol = loadProtocol();
  fillStore(dataDir, protocol, MATCHES);
  const added = [...seasonMatches(protocol, { seed: 2, matches: ROUNDS * ADDED_EACH_ROUND })];
  const best = new Map<string, number>();
  const time = <Result>(work: string, run: () => Result): Result => {
    const start = performance.now();
    const result = run();
    best.set(work, Math.min(best.get(work) ?? Infinity, performance.now() - start));
    return result;
  };

  // Each round opens the store anew, so that memory holds nothing of the last one.
  for (let round = 0; round < ROUNDS; round++) {
    const store = time('open', () => Store.open({ dataDir, unitName: protocol.unitName }));
    const [newest] = time('page', () => {
      store.matchCount();
      return store.listMatches({ limit: 50 });
    });
    time('match', () => store.getMatch(newest!.matchId));
    time('first statistics', () => askForStatistics(store));
    const matches = added.splice(0, ADDED_EACH_ROUND);
    time('matches', () => {
      for (const match of matches) store.ingest(match);
    });
    time('statistics', () => askForStatistics(store));
    store.close();
  }
  best.set('ingest', best.get('matches')! / ADDED_EACH_ROUND);

  const within = (work: string, name: string, limit: number) =>
    withinLimit(`100,000 matches: ${name}`, best.get(work)!, limit);
  return [
    within('open', 'opening the store', 100),
    within('page', 'a history page', 10),
    within('match', 'one match', 10),
    within('statistics', 'all statistics, after other matches were stored', 100),
    within('first statistics', 'all statistics, asked for the first time', 1500),
    within('ingest', 'storing a match', 5),
  ];
}

/** Everything that the statistics screen shows. */
function askForStatistics(store: Store): void {
  store.fightStatsAll();
  for (const side of ['self', 'opponent'] as const) {
    store.unitStats({ side });
    store.compositionStats({ side });
  }
  store.statsWeeks();
  store.statsPopulation();
  store.banStats();
  store.firstPickStats();
  store.rotationExposure();
  store.openingStats();
}
