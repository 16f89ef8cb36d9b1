// For tests on whole matches: the shipped protocol, and a way to put another packet into a frame.
import { readFileSync } from 'node:fs';
import { type FrameEvent, loadSchema, xorTransform } from '@orvane/capture';
import { createProtocol, type Value } from '../../../tools/traffic/encode.ts';
import { parseLookups } from './match/lookups.ts';

const asset = (name: string) => readFileSync(new URL(`../assets/protocol/${name}`, import.meta.url), 'utf8');

/** The protocol generation in which invented evenings are played by default. */
export const schema = loadSchema(asset('schema-live-2026-11-12.json'));
/** Writes packets of that generation. */
export const protocol = createProtocol(schema);
export const lookups = parseLookups(asset('lookups/units.json'), asset('equip-sets.json'));

/** A copy of the frame with another packet in it, given by its id and its fields in order. */
export function refilled(frame: FrameEvent, packetId: number, fields: Value): FrameEvent {
  const body = xorTransform(protocol.encode(packetId, fields));
  return { ...frame, packetId, compressed: false, body };
}
