// Serves the page from its sources, with each change shown at once, to a window that may open no socket
// and runs no inline script.
import type { ServerResponse } from 'node:http';
import { fileURLToPath } from 'node:url';
import { createServer, type Plugin, type ViteDevServer } from 'vite';
import { PAGE_CONFIG } from './config.ts';
import { HOT_HEAR, HOT_TELL } from './hot-addresses.ts';

const HOT_SOCKET = fileURLToPath(new URL('./hot-socket.ts', import.meta.url));
/**
 * A request for messages is answered after this time at the latest. A window that asks nothing for much longer has
 * gone.
 */
const ANSWER_MS = 20_000;
const GONE_MS = 3 * ANSWER_MS;

/** A socket to the development server that is opened here for one page, since the page itself may open none. */
interface Line {
  socket: WebSocket;
  messages: string[];
  /** Settled when there are messages to send to the page. */
  stir: PromiseWithResolvers<void>;
  gone: NodeJS.Timeout;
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
  const lines = new Map<string, Line>();

  function lineOf(page: string, address: string): Line {
    const known = lines.get(page);
    if (known) return known;
    const socket = new WebSocket(address, 'vite-hmr');
    const close = () => {
      lines.delete(page);
      socket.close();
    };
    const line: Line = {
      socket,
      messages: [],
      stir: Promise.withResolvers(),
      gone: setTimeout(close, GONE_MS),
    };
    socket.addEventListener('message', ({ data }) => {
      line.messages.push(data);
      line.stir.resolve();
    });
    lines.set(page, line);
    return line;
  }

  async function hear(line: Line, response: ServerResponse): Promise<void> {
    line.gone.refresh();
    const timer = setTimeout(line.stir.resolve, ANSWER_MS);
    await line.stir.promise;
    clearTimeout(timer);
    line.stir = Promise.withResolvers();
    response.setHeader('Content-Type', 'application/json').end(JSON.stringify(line.messages.splice(0)));
  }

  return {
    name: 'hot-messages',
    configureServer(server) {
      server.middlewares.use((request, response, next) => {
        const { pathname, searchParams } = new URL(request.url ?? '/', 'http://page');
        const page = searchParams.get('page') ?? '';
        if (pathname === HOT_HEAR) {
          const address = `${addressOf(server).replace('http', 'ws')}/?token=${searchParams.get('token')}`;
          void hear(lineOf(page, address), response);
        } else if (pathname === HOT_TELL) {
          lines.get(page)?.socket.send(searchParams.get('text') ?? '');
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
