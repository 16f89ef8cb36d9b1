// Writes what was played as a capture file: the packets of every connection, in the order of their times.
import { closeSync, fstatSync, ftruncateSync, openSync, writeFileSync } from 'node:fs';
import { Rng } from '../../src/main/fixture/rng.ts';
import { Conversation } from './conversation.ts';
import { PacketFile } from './packet-file.ts';
import type { CaptureOptions, Played, PlayedConnection, PlayedFrame } from './types.ts';

/** Writes one stretch of play, or many in a row, of which only one is in memory at a time. */
export function writeCapture(
  played: Played | Iterable<Played>,
  path: string,
  options: CaptureOptions = {},
): void {
  const file = openSync(path, 'w');
  try {
    record(played, options, (bytes) => writeFileSync(file, bytes));
    if (options.cut !== undefined) ftruncateSync(file, fstatSync(file).size - options.cut);
  } finally {
    closeSync(file);
  }
}

export function captureBytes(played: Played | Iterable<Played>, options: CaptureOptions = {}): Uint8Array {
  const pieces: Uint8Array[] = [];
  record(played, options, (bytes) => pieces.push(bytes.slice()));
  const whole = Buffer.concat(pieces);
  return whole.subarray(0, whole.length - (options.cut ?? 0));
}

function record(
  played: Played | Iterable<Played>,
  options: CaptureOptions,
  write: (bytes: Uint8Array) => void,
): void {
  const file = new PacketFile(options, write);
  const random = new Rng(options.seed ?? 1);
  for (const stretch of Symbol.iterator in played ? played : [played]) {
    const conversations = stretch.connections.map(
      (connection) => new Conversation(connection, file, options, random),
    );
    for (const event of eventsOf(stretch)) {
      const conversation = conversations[event.connection]!;
      if (event.kind === 'frame') conversation.carry(event.frame);
      else if (event.kind === 'open') conversation.open();
      else conversation.close();
    }
  }
  file.end();
}

type Event = { at: number; connection: number } & (
  | { kind: 'open' | 'close' }
  | { kind: 'frame'; frame: PlayedFrame }
);

/**
 * The events in the order of their times. Of two events at the same time, the opening or closing of a connection comes
 * first.
 */
function eventsOf({ connections, frames }: Played): Event[] {
  const edges = connections.flatMap(edgesOf);
  const sent = frames.map((frame): Event => {
    const { at, connection } = frame;
    return { kind: 'frame', at, connection, frame };
  });
  return [...edges, ...sent].sort((a, b) => a.at - b.at);
}

function edgesOf({ openedAt, openCaptured, closedAt }: PlayedConnection, connection: number): Event[] {
  const edges: Event[] = [];
  if (openCaptured) edges.push({ kind: 'open', at: openedAt, connection });
  if (closedAt !== null) edges.push({ kind: 'close', at: closedAt, connection });
  return edges;
}
