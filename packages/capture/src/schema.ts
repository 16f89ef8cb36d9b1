// The versions of the game's protocol ("generations"), and the choice of the one that was in force when a capture was
// made.
import { PcapngFeeder } from './pcapng-reader.ts';
import { ticksToMilliseconds } from './time.ts';
import type { ProtocolSchema, SchemaSet } from './types.ts';

/** The generations that the application ships, each with the time (in milliseconds) from which it holds. */
export const SCHEMA_GENERATION_FILES: readonly { file: string; fromMs: number | null }[] = [
  { file: 'schema.json', fromMs: null },
  { file: 'schema-live-2026-10-22.json', fromMs: Date.UTC(2026, 9, 21, 23) },
  { file: 'schema-live-2026-11-12.json', fromMs: Date.UTC(2026, 10, 12, 1) },
];

/** How much of a capture is read at a time while its first packet is looked for. */
const PROBE_BYTES = 65_536;

/** Reads a generation from JSON text or its UTF-8 bytes. */
export function loadSchema(source: string | Uint8Array): ProtocolSchema {
  const text = typeof source === 'string' ? source.replace(/^\ufeff/, '') : new TextDecoder().decode(source);
  return JSON.parse(text);
}

export function schemaSet(generations: SchemaSet['generations']): SchemaSet {
  const latest = generations.at(-1)?.schema;
  if (latest === undefined || generations[0]?.fromMs !== null)
    throw new Error('a schema set needs a first generation that begins at null');
  for (let index = 1; index < generations.length; index++) {
    const before = generations[index - 1]!.fromMs ?? Number.NEGATIVE_INFINITY;
    const { fromMs } = generations[index]!;
    if (fromMs === null || fromMs <= before)
      throw new Error(`schema generation ${index} must begin after the one before it`);
  }
  const schemaAt = (ms: number | null) =>
    ms === null ? latest : generations.findLast(({ fromMs }) => fromMs === null || fromMs <= ms)!.schema;
  return {
    generations,
    latest,
    version: generations.map(({ schema }) => schemaVersionOf(schema)).join('+'),
    at: schemaAt,
    forCapture: (bytes) => schemaAt(firstPacketTimeMs(bytes)),
  };
}

/**
 * The generation with the version that a stored record names, or null when this build lacks it. A schema without a
 * version has null.
 */
export function generationNamed({ generations }: SchemaSet, version: string | null): ProtocolSchema | null {
  return generations.find(({ schema }) => (schema.schema_version ?? null) === version)?.schema ?? null;
}

export function schemaVersionOf(schema: ProtocolSchema): string {
  return schema.schema_version ?? 'unknown';
}

/** The time of a capture's first packet in milliseconds since the epoch, null when none can be read. */
function firstPacketTimeMs(bytes: Uint8Array): number | null {
  const reader = new PcapngFeeder({ copy: false });
  for (let position = 0; position < bytes.length; position += PROBE_BYTES) {
    const { packets, failure } = reader.feedUntilFailure(bytes.subarray(position, position + PROBE_BYTES));
    const first = packets[0];
    if (first !== undefined) return ticksToMilliseconds(first.timestampTicks, first.tsResolution);
    if (failure !== null) return null;
  }
  return null;
}
