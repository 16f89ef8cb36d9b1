// Runs the whole application in this process with a hidden window, for tools that send the same requests as the
// player's page.
import { servePage } from '../src/main/application/page-files.ts';
import { start } from '../src/main/application/start.ts';
import { createShell } from '../src/main/shell/browser-shell.ts';
import type { AnswerRequest, AppWindow } from '../src/main/shell/shell.ts';

export interface OpenedApplication {
  window: AppWindow;
  /** Imports a capture file as from the button in History, and gives the number of its matches. */
  importCapture(path: string): Promise<number>;
  close(): Promise<void>;
}

/** Opens the application on a data directory, and waits for the first list. The page must have been built. */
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
        const answer: AnswerRequest = (channel, request) => {
          if (channel === 'app.rendererReady') shown.resolve(opening);
          return options.answer(channel, request);
        };
        const opening = shell.openWindow({ ...options, answer, hidden: true });
        const window = await opening;
        // Nobody sees the hidden window, so every question is answered with "cancel".
        window.ask = async ({ cancel }) => cancel;
        return window;
      },
      showErrorBox: async () => {},
      ask: async () => null,
    },
  });
  const early = ended.then((code) => {
    throw new Error(`The application ended by itself, with code ${code}`);
  });
  const window = await Promise.race([shown.promise, early]);
  return {
    window,
    importCapture(path) {
      window.chooseFile = async () => path;
      const request = 'orvane.import.pcapng().then(({ matches }) => matches.length)';
      return window.page.evaluate(request) as Promise<number>;
    },
    async close() {
      await window.close();
      const code = await ended;
      if (code !== 0) throw new Error(`The application ended with code ${code}`);
    },
  };
}
