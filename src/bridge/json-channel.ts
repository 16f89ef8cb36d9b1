// What the browser's documents and the main process say to each other, each message as JSON text.

/** The bridge script's way to the main process. The script finds it under the name `channel`. */
export interface JsonChannel {
  /** Sends one `PageRequest` as JSON text. */
  tell(text: string): void;
  /**
   * The secret name of the event that brings each `ToPage` as JSON text. A long text comes in pieces; the last piece
   * ends with a line break.
   */
  event: string;
}

/** All that the page can say. */
export interface PageRequest {
  id: number;
  channel: string;
  request?: unknown;
}

/** What happens in the window, told by scripts that nothing in the page can reach. */
export type WindowEvent =
  | { kind: 'key'; key: string }
  /** A right click in a text field. */
  | { kind: 'textMenu'; x: number; y: number }
  | { kind: 'menu'; role: MenuRole }
  | { kind: 'ready' };

/** What an entry of the application menu does. */
export type MenuRole = WindowRole | EditRole;

/** What the window does itself. */
export type WindowRole =
  | 'about'
  | 'quit'
  | 'close'
  | 'reload'
  | 'forceReload'
  | 'toggleDevTools'
  | 'resetZoom'
  | 'zoomIn'
  | 'zoomOut'
  | 'toggleFullScreen'
  | 'minimize'
  | 'zoom'
  | 'front';

/** What is done to the text that has the focus. */
export type EditRole =
  'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'pasteAndMatchStyle' | 'delete' | 'selectAll';

export type ToPage =
  | { kind: 'answer'; id: number; answer?: unknown }
  | { kind: 'refusal'; id: number; message: string }
  | { kind: 'event'; event: string; payload: unknown };
