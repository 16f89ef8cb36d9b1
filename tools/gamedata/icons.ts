// Writes the icon files and their manifest. Every drawing is encoded as WebP.
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { sha256Hex } from '@orvane/base';
import sharp from 'sharp';
import { buildFacts } from './catalog.ts';
import { toJson } from './document.ts';
import { type Drawing, drawings, kinds } from './drawings.ts';

/** The highest allowed size of all icons together, which a test checks. */
const budgetBytes = 12_582_912;

type IconEntry = {
  readonly file: string;
  readonly bytes: number;
  readonly width: number;
  readonly height: number;
  readonly lossless: boolean;
  readonly sourceSha256: string;
};

const encode = async ({ kind, svg }: Drawing, size: number): Promise<Uint8Array> => {
  // The drawing is made at four times its size and then reduced, which keeps thin lines smooth. At a density of 72, a
  // drawing is as large as its `viewBox`: 256 for units, 64 for all else.
  const density = (72 * 4 * size) / (kind.startsWith('unit-') ? 256 : 64);
  return sharp(Buffer.from(svg), { density }).resize(size, size).webp({ quality: 86, effort: 5 }).toBuffer();
};

const earlierEntries = (manifest: string): Readonly<Record<string, IconEntry>> =>
  existsSync(manifest) ? JSON.parse(readFileSync(manifest, 'utf8')).entries : {};

/**
 * Writes the icons and their manifest. An icon whose drawing has not changed keeps its old file, because the encoder of
 * another computer may write different bytes for the same drawing.
 */
export const writeIcons = async (dir: string): Promise<void> => {
  mkdirSync(dir, { recursive: true });
  const manifest = join(dir, 'manifest.json');
  const earlier = earlierEntries(manifest);
  const entries = await Promise.all(
    drawings().map(async (drawing): Promise<[string, IconEntry]> => {
      const { dir: folder, size } = kinds[drawing.kind];
      const name = `${drawing.kind}/${drawing.key}`;
      const file = `${folder}/${drawing.key}.webp`;
      const sourceSha256 = sha256Hex(drawing.svg);
      const kept = earlier[name];
      if (kept?.sourceSha256 === sourceSha256 && existsSync(join(dir, file))) return [name, kept];
      const bytes = await encode(drawing, size);
      mkdirSync(dirname(join(dir, file)), { recursive: true });
      writeFileSync(join(dir, file), bytes);
      return [name, { file, bytes: bytes.length, width: size, height: size, lossless: false, sourceSha256 }];
    }),
  );
  const known = new Set(entries.map(([, { file }]) => file));
  for (const file of readdirSync(dir, { recursive: true, encoding: 'utf8' })) {
    if (file.endsWith('.webp') && !known.has(file.replaceAll('\\', '/'))) rmSync(join(dir, file));
  }
  const count = (kind: string) => entries.filter(([name]) => name.startsWith(`${kind}/`)).length;
  const content = {
    format: 'orvane-catalog/icons/1',
    ...buildFacts,
    budgetBytes,
    totalBytes: entries.reduce((sum, [, { bytes }]) => sum + bytes, 0),
    fileCount: entries.length,
    kinds: Object.fromEntries(
      Object.entries(kinds).map(([kind, facts]) => [kind, { ...facts, count: count(kind) }]),
    ),
    entries: Object.fromEntries(entries.toSorted(([a], [b]) => (a < b ? -1 : 1))),
  };
  writeFileSync(manifest, toJson(content, 2));
};
