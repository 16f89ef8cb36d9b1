// Makes game data for tests: the built-in data without its pictures, with changes.
import { cpSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type PackSources, packDirSources } from '@orvane/catalog';
import { builtInGameData } from './game-data.ts';

export function copyGameData(folder: string): PackSources {
  const { catalogDir, statsFile, protocolDir } = builtInGameData().sources;
  const sources = packDirSources(folder);
  cpSync(join(catalogDir, 'data'), join(sources.catalogDir, 'data'), { recursive: true });
  cpSync(join(catalogDir, 'icons', 'manifest.json'), join(sources.catalogDir, 'icons', 'manifest.json'));
  cpSync(statsFile, sources.statsFile);
  cpSync(join(protocolDir, 'lookups'), join(sources.protocolDir, 'lookups'), { recursive: true });
  cpSync(join(protocolDir, 'equip-sets.json'), join(sources.protocolDir, 'equip-sets.json'));
  return sources;
}

// biome-ignore lint/suspicious/noExplicitAny: a test changes what the file happens to hold.
export function editJson(file: string, change: (content: any) => void): void {
  const content = JSON.parse(readFileSync(file, 'utf8'));
  change(content);
  writeFileSync(file, JSON.stringify(content));
}
