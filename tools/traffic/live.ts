// Plays the frames over real sockets on this computer, so that a running capture sees them as the game's traffic.
import { once } from 'node:events';
import { connect, createServer, type Server, type Socket } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Played, PlayedFrame, Sender } from './types.ts';

interface LiveOptions {
  /** How many times faster than played. Default Infinity, which leaves out all waiting. */
  speed?: number;
  /** Called before each frame. If it gives a promise, the frame is sent only once the promise is fulfilled. */
  before?: (frame: PlayedFrame) => Promise<void> | void;
}

const { pid, platform } = process;
/** On Linux each process plays on an address of its own, so that several can play at the same time. */
const HOST = platform === 'linux' ? `127.${pid >> 16}.${(pid >> 8) & 255}.${pid & 255}` : '127.0.0.1';
/** A capture filter that lets through only what this process plays. */
export const PLAYED_HERE = `tcp and host ${HOST}`;
/**
 * One port for each role. In capture files, the arena's port differs from match to match. Here, each port would need a
 * server of its own.
 */
const PORTS = { lobby: 9300, arena: 9301, raid: 9302 };

/** Both ends of a connection. */
type Line = Record<Sender, Socket>;

export async function playLive(
  played: Played,
  { speed = Infinity, before }: LiveOptions = {},
): Promise<void> {
  const servers = {
    lobby: await listen(PORTS.lobby),
    arena: await listen(PORTS.arena),
    raid: await listen(PORTS.raid),
  };
  const lines = new Map<number, Line>();

  const open = async (connection: number): Promise<Line> => {
    const { role } = played.connections[connection]!;
    const client = connect(PORTS[role], HOST);
    const [[server]] = await Promise.all([once(servers[role], 'connection'), once(client, 'connect')]);
    const line: Line = { client, server };
    for (const socket of Object.values(line)) socket.setNoDelay(true).on('error', () => socket.destroy());
    lines.set(connection, line);
    return line;
  };

  const close = async (connection: number) => {
    const line = lines.get(connection)!;
    lines.delete(connection);
    if (played.connections[connection]!.closedBy === 'rst') {
      line.client.resetAndDestroy();
    } else {
      line.server.resume();
      line.client.resume();
      line.client.end();
      await once(line.server, 'end');
      line.server.end();
    }
  };

  try {
    let now = played.frames[0]?.at ?? 0;
    for (const frame of played.frames) {
      for (const connection of [...lines.keys()]) {
        const { closedAt } = played.connections[connection]!;
        if (closedAt !== null && closedAt <= frame.at) await close(connection);
      }
      if (speed !== Infinity) await sleep((frame.at - now) / 1000 / speed);
      now = frame.at;
      await before?.(frame);
      if (frame.captured) await deliver(lines.get(frame.connection) ?? (await open(frame.connection)), frame);
    }
    for (const connection of [...lines.keys()]) await close(connection);
  } finally {
    for (const { client, server } of lines.values()) {
      client.destroy();
      server.destroy();
    }
    for (const server of Object.values(servers)) server.close();
  }
}

async function listen(port: number): Promise<Server> {
  const server = createServer().listen(port, HOST);
  await once(server, 'listening');
  return server;
}

/** Waits until the other side has all of the frame, so that frames of different connections keep their order. */
async function deliver(line: Line, { from, bytes }: PlayedFrame): Promise<void> {
  const receiver = from === 'client' ? line.server : line.client;
  line[from].write(bytes);
  for (let missing = bytes.length; missing > 0; ) {
    const piece = receiver.read() as Uint8Array | null;
    if (piece !== null) missing -= piece.length;
    else await once(receiver, 'readable');
  }
}
