// A download host on this computer for tests: it serves a folder, and damages single files when it is told to.
import { once } from 'node:events';
import { mkdirSync, readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';

interface Fault {
  status?: number;
  location?: string;
  change?: (bytes: Buffer) => Uint8Array;
  isCut?: boolean;
}

export interface ReleaseHost {
  folder: string;
  origin: string;
  /** Every path that was asked for. */
  asked: string[];
  /** What happens to the file at this path from now on. */
  at(path: string): {
    answers(status: number): void;
    redirects(location: string): void;
    changes(change: (bytes: Buffer) => Uint8Array): void;
    /** The connection ends in the middle of the file. */
    breaksOff(): void;
  };
  /** Ends all faults. */
  mend(): void;
  /** Answers only this user from now on, as "name:password". */
  admitOnly(user: string): void;
  close(): Promise<void>;
}

export async function serveReleases(folder: string): Promise<ReleaseHost> {
  mkdirSync(folder, { recursive: true });
  const faults = new Map<string, Fault>();
  const asked: string[] = [];
  let admitted: string | undefined;
  const server = createServer(({ url = '/', headers }, response) => {
    asked.push(url);
    if (headers.authorization !== admitted) {
      response.writeHead(401).end();
      return;
    }
    const { status = 200, location, change = (bytes: Buffer) => bytes, isCut } = faults.get(url) ?? {};
    if (location !== undefined) response.setHeader('location', location);
    if (status !== 200) {
      response.writeHead(status).end();
      return;
    }
    try {
      const bytes = change(readFileSync(join(folder, url)));
      if (isCut) response.write(bytes.subarray(0, bytes.length / 2), () => response.destroy());
      else response.end(bytes);
    } catch {
      response.writeHead(404).end();
    }
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  return {
    folder,
    origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    asked,
    at: (path) => ({
      answers: (status) => faults.set(path, { status }),
      redirects: (location) => faults.set(path, { status: 302, location }),
      changes: (change) => faults.set(path, { change }),
      breaksOff: () => faults.set(path, { isCut: true }),
    }),
    mend: () => faults.clear(),
    admitOnly(user) {
      admitted = `Basic ${Buffer.from(user).toString('base64')}`;
    },
    async close() {
      server.closeAllConnections();
      server.close();
      await once(server, 'close');
    },
  };
}
