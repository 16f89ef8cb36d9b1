// Measures the road from a closed match to its stored record, step by step.

import { readFileSync } from 'node:fs';
import { collectCaptureFrames, type FrameEvent, loadSchema } from '@orvane/capture';
import { buildPlacedMatch, hashJson, parseCatalogs } from '@orvane/engine';
import { captureBytes, playScenario } from '../traffic/index.ts';
import type { Measurement } from './measurement.ts';

const MATCHES = 60;
const ROUNDS = 12;

const asset = (name: string) =>
  readFileSync(new URL(`../../packages/engine/assets/protocol/${name}`, import.meta.url), 'utf8');

export async function bench(): Promise<Measurement[]> {
  const schema = loadSchema(asset('schema-live-2026-11-12.json'));
  const catalogs = parseCatalogs(asset('lookups/units.json'), asset('equip-sets.json'));
  const matches: FrameEvent[][] = Array.from(
    { length: MATCHES },
    (_, seed) => collectCaptureFrames(captureBytes(playScenario('match', { seed, generation: 3 }))).frames,
  );
  const build = (frames: FrameEvent[]) =>
    buildPlacedMatch(frames, schema, { source: 'bench', catalogs, endByMatchId: true }).result;
  const documents = matches.map(build);
  return [
    {
      work: 'a match to its document',
      measured: time(matches, build),
      unit: 'ms',
      against: 'limit',
      reference: 2,
      bar: 1,
    },
    {
      work: 'the evidence hash of a document',
      measured: time(documents, hashJson),
      unit: 'ms',
      against: 'limit',
      reference: 1,
      bar: 1,
    },
  ];
}

/** The best round's time for one item. */
function time<Item>(items: readonly Item[], work: (item: Item) => unknown): number {
  let best = Number.POSITIVE_INFINITY;
  for (let round = 0; round < ROUNDS; round++) {
    const start = performance.now();
    for (const item of items) work(item);
    best = Math.min(best, performance.now() - start);
  }
  return best / items.length;
}
