// Launches the real application, as application.ts beside this file runs it, and speaks with it from outside.
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { setTimeout as wait } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';

const PROGRAM = fileURLToPath(new URL('./application.ts', import.meta.url));
/** Long, because other tests may keep the computer busy. */
const PATIENCE_MS = 60_000;

interface Message {
  kind: string;
  [field: string]: unknown;
}

export interface LaunchPlan {
  args?: string[];
  /** The buttons to press when it asks a question, one for each. */
  answers?: string[];
  /** A program that starts it, with arguments of its own. */
  through?: { execPath: string; execArgv: string[] };
  env?: NodeJS.ProcessEnv;
}

export type LaunchedApplication = ReturnType<typeof launchApplication>;

export function launchApplication(
  dataDir: string,
  { args = [], answers = [], through, env = process.env }: LaunchPlan = {},
) {
  const child = fork(PROGRAM, [`--data-dir=${dataDir}`, ...args], {
    ...through,
    env,
    stdio: ['ignore', 'ignore', 'pipe', 'ipc'],
  });
  const ended = once(child, 'exit').then(([code]) => code as number | null);
  let errors = '';
  child.stderr?.setEncoding('utf8').on('data', (text: string) => {
    errors += text;
  });
  const told: Message[] = [];
  child.on('message', (message: Message) => {
    told.push(message);
    if (message.kind === 'question') child.send({ kind: 'answer', value: answers.shift() ?? null });
  });

  /** Waits for the first message of this kind. The value of an evaluation has the id of its request. */
  async function hear(kind: string, id?: number): Promise<Message> {
    for (const end = Date.now() + PATIENCE_MS; Date.now() < end; await wait(50)) {
      const at = told.findIndex((message) => message.kind === kind && message.id === id);
      if (at >= 0) return told.splice(at, 1)[0]!;
      if (!child.connected) break;
    }
    throw new Error(`The application told nothing of "${kind}"; ${errors}`);
  }

  let evaluations = 0;
  return {
    child,
    ended,
    hear,
    /** Runs an expression in the page. */
    async evaluate<T>(value: string): Promise<T> {
      evaluations += 1;
      const id = evaluations;
      child.send({ kind: 'evaluate', id, value });
      const answer = await hear('value', id);
      if (answer.error) throw new Error(String(answer.error));
      return answer.value as T;
    },
    async close(): Promise<number | null> {
      child.send({ kind: 'close' });
      return ended;
    },
    questions: () => told.filter(({ kind }) => kind === 'question'),
  };
}
