// Messages and questions to the player while there is no window of the application to show them in.
import { spawnSync } from 'node:child_process';
import { mkdtemp, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { profileFolder } from './browser-process.ts';
import { type BoxMessage, notice, type Question } from './shell.ts';
import { passingFolder, thisUser } from './user-system.ts';
import { openWindow } from './window.ts';

const SIZE = { width: 560, height: 300 };

/** Shows a message in a small browser window, or else with a program of the system. */
export async function showErrorBox(programs: readonly string[], message: BoxMessage): Promise<void> {
  const { title, content, language } = message;
  const answer = await askInBrowser(programs, notice(title, content), language);
  if (answer === null) showBySystem(message);
}

/** The answer is null when no browser could ask, or the signal took the question back. */
export async function askInBrowser(
  programs: readonly string[],
  question: Question,
  language: string,
  signal?: AbortSignal,
  open = openWindow,
): Promise<number | null> {
  if (programs.length === 0) return null;
  const profile = await mkdtemp(join(passingFolder(thisUser), 'orvane-message-')).catch(() => null);
  if (profile === null) return null;
  const nothing = {
    page: null,
    assets: () => null,
    answer: () => Promise.reject(new Error('There is no page')),
    onConsoleError: () => undefined,
    onFailure: () => undefined,
  };
  try {
    const window = await open({ title: question.title, ...SIZE, profile, ...nothing }, programs);
    window.setMenu([], language);
    const takeBack = () => void window.close();
    signal?.addEventListener('abort', takeBack);
    if (signal?.aborted) takeBack();
    const answer = await window.ask(question);
    await window.close();
    return signal?.aborted ? null : answer;
  } catch {
    return null;
  } finally {
    // A browser from a snap had its folder elsewhere, and its last processes may still write there. A folder that
    // cannot be removed is no failure: the message was shown.
    for (const folder of [...programs.map((program) => profileFolder(profile, program, thisUser)), profile])
      await rm(folder, { recursive: true, force: true, maxRetries: 5 }).catch(() => undefined);
  }
}

interface SystemBox {
  program: string;
  args: string[];
  env?: Record<string, string>;
}

/** The programs that may show a message, by system. Texts go in as values and are never part of a script. */
export function systemBoxes(platform: string, title: string, content: string): SystemBox[] {
  if (platform === 'win32') {
    const show = '[void][Windows.Forms.MessageBox]::Show($env:BOX_CONTENT, $env:BOX_TITLE)';
    const args = ['-NoProfile', '-Command', `Add-Type -AssemblyName System.Windows.Forms; ${show}`];
    return [{ program: 'powershell', args, env: { BOX_TITLE: title, BOX_CONTENT: content } }];
  }
  if (platform === 'darwin') {
    const script = [
      'on run {heading, content}',
      'display alert heading message content as critical',
      'end run',
    ];
    return [{ program: 'osascript', args: [...script.flatMap((line) => ['-e', line]), title, content] }];
  }
  return [
    { program: 'zenity', args: ['--error', '--no-markup', `--title=${title}`, `--text=${content}`] },
    { program: 'kdialog', args: ['--title', title, '--error', content] },
    { program: 'xmessage', args: ['-center', `${title}\n\n${content}`] },
  ];
}

function showBySystem({ title, content }: BoxMessage): void {
  for (const { program, args, env } of systemBoxes(process.platform, title, content)) {
    const { error } = spawnSync(program, args, { env: { ...process.env, ...env }, windowsHide: true });
    // The exit code does not tell whether the message was shown, so a program that could be started is enough.
    if (error === undefined) return;
  }
}
