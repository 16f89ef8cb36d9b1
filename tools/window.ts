// Opens a window with a tiny page that asks the main process one thing: the quickest look at the desktop shell.
// It stays until it is closed. With --picture=FILE it saves a picture of the page and ends.
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createShell } from '../src/main/shell/browser-shell.ts';
import type { AppWindow, Menu } from '../src/main/shell/shell.ts';

const PAGE = `<!doctype html>
<html lang="en">
  <meta name="color-scheme" content="light dark" />
  <title>Orvane</title>
  <style>
    body { font: 15px/1.5 system-ui, sans-serif; margin: 48px; }
    img { width: 56px; }
    button { font: inherit; padding: 6px 14px; }
  </style>
  <img src="orvane-asset://icons/ring.svg" alt="" />
  <h1>Orvane</h1>
  <p id="answer">Asking ...</p>
  <p><button id="question">Ask a question</button> <button id="save">Choose a place to save</button>
  <button id="open">Choose a file</button></p>
  <script src="/page.js"></script>
</html>`;

const SCRIPT = `
const show = (text) => { document.querySelector('#answer').textContent = text; };
orvane.app.info().then((info) => show('The main process answers: ' + info.version), (error) => show(error.message));
document.querySelector('#question').onclick = () => orvane.settings.get().then(show);
document.querySelector('#save').onclick = () => orvane.share.exportBundle().then(show);
document.querySelector('#open').onclick = () => orvane.import.pcapng().then(show);
`;

const RING = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 56 56">
<circle cx="28" cy="28" r="20" fill="none" stroke="#2f8f83" stroke-width="10"/></svg>`;

const MENU: Menu[] = [
  { label: 'File', items: [{ label: 'Quit', role: 'quit' }] },
  {
    label: 'Edit',
    items: [
      { label: 'Undo', role: 'undo' },
      { label: 'Redo', role: 'redo' },
      'separator',
      { label: 'Cut', role: 'cut' },
      { label: 'Copy', role: 'copy' },
      { label: 'Paste', role: 'paste' },
    ],
  },
  {
    label: 'View',
    items: [
      { label: 'Reload', role: 'reload' },
      { label: 'Toggle Developer Tools', role: 'toggleDevTools' },
      'separator',
      { label: 'Actual Size', role: 'resetZoom' },
      { label: 'Zoom In', role: 'zoomIn' },
      { label: 'Zoom Out', role: 'zoomOut' },
    ],
  },
];

const picture = process.argv.find((arg) => arg.startsWith('--picture='))?.slice('--picture='.length);
const shell = createShell(process.env.ORVANE_BROWSER ?? null);
const profile = mkdtempSync(join(tmpdir(), 'orvane-window-'));
const started = performance.now();
const answered = Promise.withResolvers<void>();

async function answer(window: AppWindow, channel: string): Promise<unknown> {
  switch (channel) {
    case 'app.info':
      console.log(`The page asked after ${Math.round(performance.now() - started)} ms.`);
      answered.resolve();
      return { version: `Node ${process.versions.node}` };
    case 'settings.get': {
      const buttons = ['Yes', 'No'];
      const question = {
        title: 'Orvane',
        message: 'Is this a good question?',
        detail: 'It has two answers.',
      };
      return `The answer is ${buttons[await window.ask({ ...question, buttons, default: 0, cancel: 1 })]}.`;
    }
    case 'share.export': {
      const exists = (name: string) => `${name} is already there. Replace it?`;
      const words = { name: 'Name', save: 'Save', cancel: 'Cancel', replace: 'Replace', exists };
      return (
        (await window.chooseSavePath({ title: 'Save a file', name: 'orvane.json', words })) ?? 'Not saved.'
      );
    }
    case 'import.pcapng':
      return (await window.chooseFile({ title: 'Import', extensions: ['pcapng', 'pcap'] })) ?? 'No file.';
    default:
      throw new Error(`Nothing answers ${channel}`);
  }
}

const files: Record<string, { type: string; body: string }> = {
  '/': { type: 'text/html', body: PAGE },
  '/page.js': { type: 'text/javascript', body: SCRIPT },
};
const window: AppWindow = await shell.openWindow({
  title: 'Orvane',
  width: 1000,
  height: 680,
  profile,
  hidden: picture !== undefined,
  page: (path) => files[path] ?? null,
  assets: (path) => (path === 'icons/ring.svg' ? { type: 'image/svg+xml', body: RING } : null),
  // The page shows whatever it is answered.
  answer: (channel) => answer(window, channel) as Promise<never>,
  onConsoleError: ({ message, source, line }) => console.error(`${message} (${source}:${line})`),
  onFailure: console.error,
});
window.setMenu(MENU, 'en');
const stopHearing = shell.onEnding(() => void window.close());
if (picture !== undefined) {
  await answered.promise;
  writeFileSync(picture, await window.page.picture());
  await window.close();
}
console.log(`The window is ${await window.ended}.`);
stopHearing();
rmSync(profile, { recursive: true, force: true, maxRetries: 5 });
