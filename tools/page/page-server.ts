// Serves the page from its sources, with each change shown at once, to a window that may open no socket
// and runs no inline script.
import { once } from 'node:events';
import type { ServerResponse } from 'node:http';
import { fileURLToPath } from 'node:url';
import { createServer, type Plugin, type ViteDevServer } from 'vite';
import { PAGE_CONFIG } from './config.ts';
import { HOT_HEAR, HOT_TELL } from './hot-addresses.ts';

const HOT_SOCKET = fileURLToPath(new URL('./hot-socket.ts', import.meta.url));
/**
 * A request for messages is answered after this time even when there are none: the application, which passes it on for
 * the window, gives up after five minutes.
 */
const ANSWER_MS = 60_000;

/** A socket to the development server that is opened here for the page, since the page itself may open none. */
interface Line {
  page: string;
  socket: WebSocket;
  messages: string[];
}

/** Answers the server's address. */
export async function startPageServer(): Promise<string> {
  const server = await createServer({
    ...PAGE_CONFIG,
    plugins: [...(PAGE_CONFIG.plugins ?? []), hotMessages()],
    server: { host: '127.0.0.1', port: 0 },
    logLevel: 'warn',
  });
  await server.listen();
  return addressOf(server);
}

function addressOf({ httpServer }: ViteDevServer): string {
  const at = httpServer?.address();
  if (!at || typeof at === 'string') throw new Error('The development server has no port');
  return `http://127.0.0.1:${at.port}`;
}

function hotMessages(): Plugin {
  let line: Line | null = null;

  /** The window shows one page at a time. Once reloaded, it is another, which the server has to greet anew. */
  function lineOf(page: string, address: string): Line {
    if (line?.page === page) return line;
    line?.socket.close();
    const messages: string[] = [];
    const socket = new WebSocket(address, 'vite-hmr');
    socket.addEventListener('message', ({ data }) => messages.push(data));
    line = { page, socket, messages };
    return line;
  }

  async function hear({ socket, messages }: Line, response: ServerResponse): Promise<void> {
    if (messages.length === 0) {
      await once(socket, 'message', { signal: AbortSignal.timeout(ANSWER_MS) }).catch(() => null);
    }
    response.setHeader('Content-Type', 'application/json').end(JSON.stringify(messages.splice(0)));
  }

  return {
    name: 'hot-messages',
    configureServer(server) {
      server.middlewares.use((request, response, next) => {
        const { pathname, searchParams } = new URL(request.url ?? '/', 'http://page');
        if (pathname === HOT_HEAR) {
          const address = `${addressOf(server).replace('http', 'ws')}/?token=${searchParams.get('token')}`;
          void hear(lineOf(searchParams.get('page') ?? '', address), response);
        } else if (pathname === HOT_TELL) {
          line?.socket.send(searchParams.get('text') ?? '');
          response.setHeader('Content-Type', 'text/plain').end();
        } else next();
      });
    },
    transformIndexHtml: {
      order: 'post',
      handler: (html) =>
        html
          .replace(/<script type="module">[\s\S]*?<\/script>/, script('/@id/@vitejs/plugin-react/preamble'))
          .replace('<head>', `<head>${script(`/@fs${HOT_SOCKET}`)}`),
    },
  };
}

const script = (path: string) => `<script type="module" src="${path}"></script>`;
