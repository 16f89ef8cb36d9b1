// What the main process asks of the window's own document, and the plain data that goes with it.
import type { MenuRole } from '../bridge/json-channel.ts';

/** Words with their language: Chinese and Japanese share characters, but draw them differently. */
interface MarkedWords {
  lang: string;
  text: string;
}

export type Words = string | readonly (string | MarkedWords)[];

/** A question or a message, with one to several buttons. */
export interface Question {
  title: string;
  message: Words;
  /** More lines below the message; line breaks are kept. */
  detail?: Words;
  buttons: readonly Words[];
  /** The index of the button that has the focus at first; none has it when there is no such button. */
  default: number;
  /** The index that is answered when the box is dismissed, or the window goes away. */
  cancel: number;
}

/** One folder as the box for saving shows it. */
export interface SaveStep {
  title: string;
  folder: string;
  folders: readonly string[];
  /** The files that are already there, for the player to see and to pick the name of. */
  files: readonly string[];
  name: string;
  /** What this kind of file is called, with its ending. */
  kind: string;
  /** Why the last choice could not be followed, or null. */
  problem: string | null;
  words: { name: string; save: string; cancel: string };
}

/**
 * The name to save under. With `folder`, which is relative to the folder shown, the player looks into that folder
 * first. Null when they cancel.
 */
export type SaveChoice = { folder?: string; name: string } | null;

/** An entry of a menu as the window draws it. */
export type DrawnItem = { label: string; role: MenuRole; shortcut: string } | 'separator';

export interface DrawnMenu {
  label: string;
  items: readonly DrawnItem[];
}

export interface Place {
  x: number;
  y: number;
  width: number;
  height: number;
  /** How many pixels of the window one pixel of the page takes. */
  zoom: number;
}

/** A point in the window's document or, with `inPage`, in the page, whose pixels may be larger. */
export interface PressedAt {
  x: number;
  y: number;
  inPage: boolean;
}

/** The functions of the window's own document that the main process calls. */
export interface WindowCalls {
  /** The language is that of the menus and of all boxes. */
  setMenus(menus: readonly DrawnMenu[], language: string): void;
  /** Moves the focus into the menu bar, or from there back to the page. */
  toggleMenuFocus(): void;
  openTextMenu(items: readonly DrawnItem[], at: PressedAt): void;
  focusPage(): void;
  reloadPage(): void;
  zoomPage(step: -1 | 0 | 1): void;
  pagePlace(): Place;
  ask(question: Question): Promise<number>;
  chooseFile(title: string, kind: string, extensions: readonly string[]): Promise<File | null>;
  chooseSave(step: SaveStep): Promise<SaveChoice>;
  endSave(): void;
  copyText(text: string): Promise<void>;
}
