// The shipped protocol, and frames with other packets in them, for tests on whole matches.
import { readFileSync } from 'node:fs';
import { type FrameEvent, loadSchema, xorTransform } from '@orvane/capture';

const asset = (name: string) => readFileSync(new URL(`../assets/protocol/${name}`, import.meta.url), 'utf8');

/** The generation that evenings are played in by default. */
export const schema = loadSchema(asset('schema-live-2026-11-12.json'));
export const lookupTexts = [asset('lookups/units.json'), asset('equip-sets.json')] as const;

export function refilled(frame: FrameEvent, packetId: number, packet: Uint8Array): FrameEvent {
  return { ...frame, packetId, compressed: false, body: xorTransform(packet) };
}
