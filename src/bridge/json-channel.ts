// The channel between the browser's documents and the main process: JSON text in both directions.

/** What a document is given to speak with, by name around its script. */
export interface JsonChannel {
  /** Sends one `FromPage` as JSON text. */
  tell(text: string): void;
  /** The name of the event that carries each `ToPage` as JSON text, and that nobody else knows. */
  event: string;
}

export type FromPage =
  | { kind: 'request'; id: number; channel: string; request: [unknown?] }
  | { kind: 'key'; key: string }
  /** A right click in a text field. */
  | { kind: 'textMenu'; x: number; y: number }
  | { kind: 'menu'; id: number }
  | { kind: 'ready' };

export type ToPage =
  | { kind: 'answer'; id: number; answer?: unknown }
  /** A long answer comes in parts: the JSON text of a `PackedAnswer`, packed with gzip, each part written in base64. */
  | { kind: 'part'; id: number; packed: string; isLast: boolean }
  | { kind: 'refusal'; id: number; message: string }
  | { kind: 'event'; event: string; payload: unknown };
