// A capture program that writes what a test says, in place of the real one.
import { createCaptureFactory } from '../capture/factory.ts';
import type {
  CaptureFactory,
  CaptureSupervisor,
  DumpcapInterface,
  ExitInfo,
  PreflightReport,
  SupervisorEvents,
  SupervisorListener,
  SupervisorStatus,
} from '../capture/types.ts';
import { Listeners } from '../contracts/listeners.ts';

export const exit: ExitInfo = {
  code: 1,
  signal: null,
  error: null,
  failure: null,
  at: '',
  ranMs: 0,
  stderrTail: 'You may not capture on eth0.',
};

export class ScriptedCapture implements CaptureSupervisor {
  deliveringGeneration = 0;
  restarts = 0;
  stopped = false;
  readonly movedTo: string[] = [];
  readonly #listeners = new Listeners<SupervisorEvents>(() => {});
  readonly #chunks: [number, Uint8Array][] = [];
  #failure: Error | null = null;
  #wake = () => {};

  write(chunk: Uint8Array, generation = 1): void {
    this.#chunks.push([generation, chunk]);
    this.#wake();
  }

  /** Ends as a program that is given up. */
  fail(error: Error): void {
    this.#failure = error;
    this.#wake();
  }

  async start(): Promise<void> {}

  async *bytes(): AsyncGenerator<Uint8Array> {
    try {
      for (;;) {
        const next = this.#chunks.shift();
        if (next !== undefined) {
          this.deliveringGeneration = next[0];
          yield next[1];
        } else if (this.#failure !== null) {
          throw this.#failure;
        } else if (this.stopped) {
          return;
        } else {
          await new Promise<void>((resolve) => {
            this.#wake = resolve;
          });
        }
      }
    } finally {
      this.stopped = true;
    }
  }

  moveTo(interfaceId: string): void {
    this.movedTo.push(interfaceId);
  }

  async stop() {
    this.stopped = true;
    this.#wake();
    return { graceful: true, escalation: 'sigint' as const, exit: { ...exit, code: 0 } };
  }

  status(): SupervisorStatus {
    return { restarts: this.restarts } as SupervisorStatus;
  }

  on<Event extends keyof SupervisorEvents>(event: Event, listener: SupervisorListener<Event>) {
    return this.#listeners.on(event, listener);
  }

  emit<Event extends keyof SupervisorEvents>(event: Event, payload: SupervisorEvents[Event]): void {
    this.#listeners.emit(event, payload);
  }
}

const adapter = (name: string, kind: DumpcapInterface['kind'] = 'ethernet'): DumpcapInterface => ({
  index: 1,
  id: '1',
  name,
  description: null,
  kind,
  raw: `1. ${name}`,
});

export const passed: PreflightReport = {
  platform: 'linux',
  ok: true,
  dumpcap: { path: '/usr/bin/dumpcap', source: 'path', version: '4.0.17', tried: [] },
  macos: null,
  windows: null,
  checks: [],
  failures: [],
};

export function scripted(replacements: Partial<CaptureFactory> = {}) {
  const capture = new ScriptedCapture();
  const factory = createCaptureFactory({
    preflight: async () => passed,
    listInterfaces: async () => [adapter('eth0'), adapter('lo', 'loopback')],
    defaultRouteHint: async () => null,
    createProbe: () => async () => false,
    // One that has ended is used up.
    createSupervisor: () => (capture.stopped ? new ScriptedCapture() : capture),
    ...replacements,
  });
  return { capture, factory };
}
