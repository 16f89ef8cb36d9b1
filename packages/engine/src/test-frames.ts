// The shipped protocol, and frames with other packets in them, for tests on whole matches.
import { readFileSync } from 'node:fs';
import { type FrameEvent, loadSchema, xorTransform } from '@orvane/capture';
import { protocolAt, type Value } from '../../../tools/traffic/encode.ts';
import { parseLookups } from './match/lookups.ts';

const asset = (name: string) => readFileSync(new URL(`../assets/protocol/${name}`, import.meta.url), 'utf8');

/** The generation that evenings are played in by default. */
export const schema = loadSchema(asset('schema-live-2026-11-12.json'));
/** Writes packets of that generation. */
export const protocol = protocolAt(0, 3);
export const lookups = parseLookups(asset('lookups/units.json'), asset('equip-sets.json'));

/** The frame with a packet of these fields, by position. */
export function refilled(frame: FrameEvent, packetId: number, fields: Value): FrameEvent {
  const body = xorTransform(protocol.encode(packetId, fields));
  return { ...frame, packetId, compressed: false, body };
}
