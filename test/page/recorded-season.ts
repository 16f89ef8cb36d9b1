// A player's record as it comes to be: played, captured, read and stored.
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createCatalog } from '@orvane/catalog';
import { openPlayerRecord, type PlayerRecord } from '../../src/main/application/player-record.ts';
import { closeAll } from '../../src/main/application/quit.ts';
import { createCatalogView } from '../../src/main/catalog/catalog-view.ts';
import { runtimeFacts } from '../../src/main/contracts/runtime.ts';
import { PROTOCOL_FOLDER } from '../../src/main/pipeline/protocol.ts';
import { captureBytes } from '../../tools/traffic/capture.ts';
import { playSeason } from '../../tools/traffic/scenarios.ts';
import type { PlayedMatch } from '../../tools/traffic/types.ts';

/**
 * The caller owns the result. The record works on files in a temporary folder of its own, so
 * whatever a test wants from it has to be read before close() is called.
 */
export interface RecordedSeason {
  record: PlayerRecord;
  /** What really happened, whatever the capture saw of it. */
  played: PlayedMatch[];
  close(): Promise<void>;
}

/**
 * Writes each evening over the same capture file and waits for its import before the next one
 * replaces it. Without that wait an import could read the bytes of a later evening. The matches in
 * played keep the order of the evenings.
 */
export async function recordSeason(matches: number): Promise<RecordedSeason> {
  const dataDir = mkdtempSync(join(tmpdir(), 'orvane-season-'));
  const record = openPlayerRecord({
    launch: { locale: null, captureAllowed: false },
    dataDir,
    view: createCatalogView(createCatalog()),
    runtime: runtimeFacts(() => null),
    systemLanguages: ['en-US'],
    gameNames: PROTOCOL_FOLDER,
  });
  const played: PlayedMatch[] = [];
  const file = join(dataDir, 'evening.pcapng');
  for (const evening of playSeason({ matches })) {
    writeFileSync(file, captureBytes(evening));
    await record.source.importPcapng(file);
    played.push(...evening.matches);
  }
  return {
    record,
    played,
    // The folder goes last, because the record still has its data there until everything in its
    // closing list has ended.
    async close() {
      await closeAll(record.closing, () => {});
      rmSync(dataDir, { recursive: true });
    },
  };
}
