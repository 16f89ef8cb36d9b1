// Runs the real application with a hidden window. The test that started this process is told of every box, answers
// every question, and can run scripts in the page.
import { EventEmitter, once } from 'node:events';
import { servePage } from '../src/main/application/page-files.ts';
import { endProcess } from '../src/main/application/quit.ts';
import { start } from '../src/main/application/start.ts';
import { createShell } from '../src/main/shell/browser-shell.ts';
import type { AnswerRequest, AppWindow, Question, Shell } from '../src/main/shell/shell.ts';
import type { Words } from '../src/window/window-calls.ts';

const tell = (message: object) => process.send?.(message);
const real = createShell();
let window: AppWindow | null = null;
/** Whether the page has sent its first request. */
let isThere = false;

const shell: Shell = {
  ...real,
  systemLanguages: async () => ['en-US'],
  async openWindow(options) {
    const answer: AnswerRequest = (channel, request) => {
      if (!isThere) tell({ kind: 'page' });
      isThere = true;
      return options.answer(channel, request);
    };
    const opened = await real.openWindow({ ...options, answer, hidden: true });
    window = Object.assign(opened, {
      ask,
      chooseFile: () => choose('file'),
      chooseSavePath: () => choose('save'),
      copyText: async (text: string) => tell({ kind: 'copied', text }),
      bringForward: async () => tell({ kind: 'forward' }),
    });
    return window;
  },
  showErrorBox: async ({ title, content }) => {
    tell({ kind: 'box', title, content });
  },
  ask,
};

/** The test answers with the label of a button, or closes the box. */
async function ask(question: Question): Promise<number> {
  const { title, message: content, buttons } = question;
  if (buttons.length === 1) {
    tell({ kind: 'box', title, content });
    return 0;
  }
  tell({ kind: 'question', question });
  const chosen = await reply('answer');
  const index = buttons.findIndex((words) => plain(words) === chosen);
  return index < 0 ? question.cancel : index;
}

function plain(words: Words): string {
  if (typeof words === 'string') return words;
  return words.map((part) => (typeof part === 'string' ? part : part.text)).join('');
}

async function choose(what: string): Promise<string | null> {
  tell({ kind: what });
  return (await reply('path')) as string | null;
}

const replies = new EventEmitter();

async function reply(kind: string): Promise<unknown> {
  const [value] = await once(replies, kind);
  return value;
}

process.on('message', async ({ kind, id, value }: { kind: string; id: number; value: string }) => {
  replies.emit(kind, value);
  if (kind === 'close') await window?.close();
  if (kind === 'fault') throw new Error(value);
  if (kind !== 'evaluate') return;
  try {
    tell({ kind: 'value', id, value: await window?.page.evaluate(value) });
  } catch (error) {
    tell({ kind: 'value', id, error: String(error) });
  }
});

const code = await start({ args: process.argv.slice(2), shell, packaged: false, page: servePage() });
await endProcess(code);
