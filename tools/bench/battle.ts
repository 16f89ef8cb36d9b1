// Measures how long a player waits for a fight: reading it back from its evidence slice, and shaping it for the page.
import { collectCaptureFrames } from '@orvane/capture';
import { createCatalog } from '@orvane/catalog';
import { buildBattleLog } from '@orvane/engine';
import { buildBattleLogView } from '../../src/main/battle/fight-view.ts';
import { createCatalogView } from '../../src/main/catalog/catalog-view.ts';
import { loadProtocol } from '../../src/main/pipeline/protocol.ts';
import { captureBytes, playScenario } from '../traffic/index.ts';
import { type Measurement, withinLimit } from './measurement.ts';

const FIGHTS = 40;

export async function bench(): Promise<Measurement[]> {
  const { latest } = loadProtocol().schemas;
  const view = createCatalogView(createCatalog());
  const rebuilding: number[] = [];
  const shaping: number[] = [];
  for (let seed = 0; seed < FIGHTS; seed++) {
    const slice = captureBytes(playScenario('match', { seed }));
    const start = performance.now();
    const log = buildBattleLog(collectCaptureFrames(slice, { strict: false }).frames, latest);
    const rebuilt = performance.now();
    if (log === null) throw new Error('the capture holds no fight');
    JSON.stringify(buildBattleLogView(log, { matchId: '1', selfTeam: 'Ateam', view }));
    rebuilding.push(rebuilt - start);
    shaping.push(performance.now() - rebuilt);
  }
  return [
    within('a battle log: reading it from its slice', rebuilding),
    within('a battle log: shaping it for the page', shaping),
  ];
}

/** The median counts: other programs slow the same computer down now and then. */
function within(work: string, times: readonly number[]): Measurement {
  const measured = times.toSorted((a, b) => a - b)[times.length >> 1]!;
  return withinLimit(work, measured, 50);
}
