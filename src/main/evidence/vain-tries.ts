// Remembers from start to start which slices were read in vain, until something changes that may make them useful.
import type { Store } from '@orvane/store';

export class VainTries {
  readonly #store: Store;
  readonly #setting: string;
  readonly #marks: Readonly<Record<string, string | number>>;
  readonly #keys: Set<string>;
  /** All that was kept under the setting, whatever its marks. */
  readonly stored: Readonly<Record<string, unknown>>;

  /** What was kept counts only while every mark is the same. */
  constructor(store: Store, setting: string, marks: Readonly<Record<string, string | number>>) {
    this.#store = store;
    this.#setting = setting;
    this.#marks = marks;
    this.stored = storedObject(store, setting);
    const { tried } = this.stored;
    const holds = Object.entries(marks).every(([name, value]) => this.stored[name] === value);
    this.#keys = new Set(holds && Array.isArray(tried) ? tried.filter((key) => typeof key === 'string') : []);
  }

  has(key: string): boolean {
    return this.#keys.has(key);
  }

  add(key: string): void {
    this.#keys.add(key);
  }

  /** Keeps what is still listed, and what the pass wants to know next time. */
  save(listed: readonly { key: string }[], more: Readonly<Record<string, number | undefined>> = {}): void {
    const tried = [...this.#keys.intersection(new Set(listed.map(({ key }) => key)))];
    const text = JSON.stringify({ ...this.#marks, tried, ...more });
    if (text !== this.#store.getSetting(this.#setting)) this.#store.setSetting(this.#setting, text);
  }
}

function storedObject(store: Store, setting: string): Record<string, unknown> {
  try {
    const stored = JSON.parse(store.getSetting(setting) ?? 'null');
    return typeof stored === 'object' && stored !== null ? stored : {};
  } catch {
    // Without a memory everything is tried again.
    return {};
  }
}
