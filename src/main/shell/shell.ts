// What the main process needs of a desktop shell, and nothing about how one is made.
import type { AnswerOf, Channel, EventContract, EventName } from '@orvane/shared';
import type { MenuRole } from '../../bridge/json-channel.ts';
import type { Question, Words } from '../../window/window-calls.ts';

export type { MenuRole, Question, Words };

export interface Shell {
  /** The folder in which this user's applications keep their data; an application adds its name. */
  applicationData(): string;
  /** The languages that the user prefers, the first choice first, by their tags: "zh-TW", or "zh_TW" on some systems. */
  systemLanguages(): Promise<string[]>;
  /** Makes this process the only one on a data directory, until it ends. */
  claimInstance(dataDir: string, onSecondLaunch: () => void): InstanceClaim;
  /** Hears the system's requests to end; returns what ends the hearing. */
  onEnding(listener: (ending: Ending) => void): () => void;
  /** Opens the application's window. Rejects with a `ShellError` when no browser can show it. */
  openWindow(options: WindowOptions): Promise<AppWindow>;
  /** Shows a message before there is a window, if anything can, and waits until it is read. */
  showErrorBox(message: BoxMessage): Promise<void>;
  /** Asks once there is no window any more; null when nothing can ask, or the signal took the question back. */
  ask(question: Question, language: string, signal: AbortSignal): Promise<number | null>;
}

export interface BoxMessage {
  title: string;
  content: string;
  /** The language of both texts, as "zh-TW". */
  language: string;
}

/**
 * `session`: the user logs off or the computer shuts down. The system ends the process within seconds,
 * so what must be kept is written before the listener returns.
 */
export type Ending = 'signal' | 'session';

export type InstanceClaim =
  /** `leave` tells later launches that this one is about to release the directory. */
  | { state: 'first'; leave(): void; release(): void }
  /** Another process has the directory; `summon` asks it to come forward. */
  | { state: 'second'; isLeaving: boolean; summon(): void }
  /** The directory cannot hold the lock. */
  | { state: 'refused'; cause: unknown };

/** What is answered to a request of the page for one of its files. */
export interface ServedFile {
  /** The media type, as "text/html". */
  type: string;
  body: Uint8Array | string;
}

/** The path comes with its query, as "/app.css?t=5"; null when there is no such file. */
export type Serve = (path: string) => ServedFile | null | Promise<ServedFile | null>;

/** Answers a request through the bridge. What the page sent is not checked yet. */
export type AnswerRequest = <C extends Channel>(
  channel: C,
  request?: unknown,
) => AnswerOf<C> | Promise<AnswerOf<C>>;

/** An error-level line of the page's console. */
export interface ConsoleLine {
  message: string;
  /** The address of the script, or null when the browser names none. */
  source: string | null;
  line: number | null;
}

export interface WindowOptions {
  title: string;
  /** What the menu's "About" tells; the title when it is left out. */
  about?: string;
  width: number;
  height: number;
  /** The folder for the browser's files; those of a window that the player sees lie in the user's caches instead. */
  profile: string;
  /** The page's own files by path; "/" is the page. */
  page: Serve;
  /** The pictures of the scheme "orvane-asset", by host and path: "icons/a.svg". */
  assets: Serve;
  answer: AnswerRequest;
  onConsoleError(line: ConsoleLine): void;
  /** The browser, or the page in it, has failed by itself. A new window follows, or the end as `failed`. */
  onFailure(problem: string): void;
  /** Without a window on the screen, for smoke and screenshot runs. */
  hidden?: boolean;
}

/**
 * `closed`: the player closed the window, chose Quit, or their session ended.
 * `failed`: the browser ended by itself, and again soon after a new window was opened.
 */
export type WindowEnd = 'closed' | 'failed';

export interface AppWindow {
  readonly browser: { name: string; version: string };
  /** Settles once the window is gone for good: the main process has nothing to show itself with any more. */
  readonly ended: Promise<WindowEnd>;
  /** Sends an event to the page. */
  push<E extends EventName>(event: E, payload: EventContract[E]): void;
  /** The language, as "zh-TW", is that of the menu's words and of the boxes. */
  setMenu(menu: readonly Menu[], language: string): void;
  /** Brings the window before all others, also from the task bar. */
  bringForward(): Promise<void>;
  /** Asks over the page; the answer is the index of the chosen button. */
  ask(question: Question): Promise<number>;
  /** Lets the player choose a file; null when they choose none. */
  chooseFile(options: FileOptions): Promise<string | null>;
  /** Lets the player choose where to save, and asks before a file is replaced; null when they cancel. */
  chooseSavePath(options: SaveOptions): Promise<string | null>;
  copyText(text: string): Promise<void>;
  readonly page: PageDriver;
  /** Closes the window and waits until the browser has ended. */
  close(): Promise<void>;
}

export interface FileOptions {
  title: string;
  /** What the files that are offered first are called. */
  kind: string;
  /** Their endings, without the dots; the dialog always offers all files as well. */
  extensions: readonly string[];
}

export interface SaveOptions {
  title: string;
  /** What such a file is called. */
  kind: string;
  /** The suggested file name; its extension is added to a name without one. */
  name: string;
  /** Where to begin in place of the user's documents, as tests do. */
  folder?: string;
  words: SaveWords;
}

/** The words of the box in which a place to save is chosen. */
export interface SaveWords {
  /** The label of the name field. */
  name: string;
  save: string;
  cancel: string;
  /** Says that a name has one of these characters, which Windows takes in none. */
  characters: (characters: string) => string;
  /** The question before a file of this name is replaced, and the button that agrees. */
  exists: (name: string) => string;
  replace: string;
}

export interface Menu {
  label: string;
  items: readonly MenuItem[];
}

export type MenuItem = { label: string; role: MenuRole } | SystemItem | 'separator';

/** What macOS offers in its own menu bar above every window; a menu inside the window leaves it out. */
export interface SystemItem {
  label: string;
  /** The entries of the submenu that this entry opens, if any. */
  items: readonly SystemItem[];
}

/** Drives the page as a player would, for screenshot runs and tests. A selector that matches nothing rejects. */
export interface PageDriver {
  /** Runs an expression in the page and answers its value, which must be plain data. */
  evaluate(expression: string): Promise<unknown>;
  /** The page as it is seen, as a PNG file. */
  picture(): Promise<Uint8Array>;
  click(selector: string): Promise<void>;
  hover(selector: string): Promise<void>;
  /** Types text where the focus is. */
  type(text: string): Promise<void>;
  press(key: 'Tab' | 'Enter' | 'Escape' | 'End'): Promise<void>;
}

/** A message that asks for nothing. Its button says the same in every language. */
export function notice(title: string, message: Words): Question {
  return { title, message, buttons: ['OK'], default: 0, cancel: 0 };
}

/** Why no window can be shown, with what to do about it in the message. */
export class ShellError extends Error {
  override readonly name = 'ShellError';
}
