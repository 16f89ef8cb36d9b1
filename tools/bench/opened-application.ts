// The whole application in this process, with its window open, for benchmarks that ask what the player's page asks.
import { servePage } from '../../src/main/application/page-files.ts';
import { start } from '../../src/main/application/start.ts';
import { createShell } from '../../src/main/shell/browser-shell.ts';
import type { AppWindow } from '../../src/main/shell/shell.ts';

export interface OpenedApplication {
  window: AppWindow;
  /** Imports a capture file as from the button in History, and gives the number of its matches. */
  importCapture(path: string): Promise<number>;
  close(): Promise<void>;
}

/** Opens it on a data directory, and waits for the first list. The page must have been built. */
export async function openApplication(dataDir: string): Promise<OpenedApplication> {
  const shown = Promise.withResolvers<AppWindow>();
  const shell = createShell();
  const ended = start({
    args: [`--data-dir=${dataDir}`],
    packaged: false,
    page: servePage(),
    shell: {
      ...shell,
      async openWindow(options) {
        const ready = Promise.withResolvers<void>();
        const answer: typeof options.answer = (channel, ...request) => {
          if (channel === 'app.rendererReady') ready.resolve();
          return options.answer(channel, ...request);
        };
        const window = await shell.openWindow({ ...options, answer, hidden: true });
        void ready.promise.then(() => shown.resolve(window));
        return window;
      },
    },
  });
  const window = await shown.promise;
  return {
    window,
    importCapture(path) {
      window.chooseFile = async () => path;
      const request = 'orvane.import.pcapng().then(({ matches }) => matches.length)';
      return window.page.evaluate(request) as Promise<number>;
    },
    async close() {
      await window.close();
      await ended;
    },
  };
}
