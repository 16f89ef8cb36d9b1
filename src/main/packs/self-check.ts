// Tells why a data pack on the disk cannot be used: its files differ from its manifest, or cannot be read.

import { readFileSync, statSync } from 'node:fs';
import { isDeepStrictEqual } from 'node:util';
import { errorMessage, sha256Hex } from '@orvane/base';
import {
  createCatalog,
  type PackFormats,
  type PackManifest,
  type PackSources,
  packDirSources,
  packSourceFile,
  readPackFormats,
} from '@orvane/catalog';
import { type CodedMessage, coded } from '@orvane/shared';
import { statCatalogErrors } from '@orvane/stats';
import { createCatalogView } from '../catalog/catalog-view.ts';
import { loadNames } from '../pipeline/protocol.ts';
import { catalogFoldersOf } from './game-data.ts';

/** Null for a pack that can be used. */
export function packFault(folder: string, { files, formats }: PackManifest): CodedMessage | null {
  const sources = packDirSources(folder);
  for (const { path, sha256, bytes } of files) {
    const file = packSourceFile(sources, path);
    const size = statSync(file, { throwIfNoEntry: false })?.size;
    if (size === undefined) return coded('pack.file.missing', { path });
    if (size !== bytes) return coded('pack.file.size', { path });
    if (sha256Hex(readFileSync(file)) !== sha256) return coded('pack.file.changed', { path });
  }
  try {
    return contentFault(sources, formats);
  } catch (error) {
    return coded('pack.content.unreadable', { detail: errorMessage(error) });
  }
}

/** Reads everything in the same way as the application's start, so that what would fail there fails here. */
function contentFault(sources: PackSources, formats: PackFormats): CodedMessage | null {
  if (!isDeepStrictEqual(readPackFormats(sources), formats)) return coded('pack.content.formats');
  const [statError] = statCatalogErrors(JSON.parse(readFileSync(sources.statsFile, 'utf8')));
  if (statError !== undefined) return coded('pack.content.stats', { detail: statError });
  createCatalogView(createCatalog('en', { ...catalogFoldersOf(sources), reload: true }));
  const { namesProblem } = loadNames(sources.protocolDir);
  return namesProblem === null ? null : coded('pack.content.unreadable', { detail: namesProblem });
}
