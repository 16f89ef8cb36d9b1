// What the main process knows of the outside capture program: its adapters, its checks, its runs and how they end. No
// screen shows all of it: the rest is for tests, and for whoever looks into a capture that fails.
import type { ChildProcess, SpawnOptions } from 'node:child_process';
import type { KeyWithin } from '@orvane/shared';

/** Starts an outside program and leaves it running. */
export type ProcessStarter = (
  program: string,
  args: readonly string[],
  options: SpawnOptions,
) => ChildProcess;

/**
 * The words of a failure or of an advice, in the form that this folder's interface gives them. `captureCoded` and
 * `adviceCoded` make messages for the player of them.
 */
export interface CaptureWords {
  /** Without its message namespace: the key of an advice is the id of its check. */
  key: string;
  params?: CaptureParams;
  /** In English. */
  text: string;
}

/** Nested words are always those of a failure. */
export type CaptureParams = Readonly<Record<string, string | number | CaptureWords>>;

export interface DumpcapLocation {
  path: string;
  source: 'bundle' | 'home-bundle' | 'program-files' | 'registry' | 'path';
}

export interface DiscoveryResult {
  platform: NodeJS.Platform;
  found: DumpcapLocation | null;
  /** Every path tried, and every registry key that named no folder, in order. */
  tried: string[];
}

export interface PreflightCheck {
  id: KeyWithin<'capture.preflight'>;
  ok: boolean;
  /** What was seen, in English. */
  detail: string;
  /** The advice in English when the check failed. */
  message: string | null;
  advice: CaptureWords | null;
}

export interface MacosAccess {
  bpfDevice: string;
  bpfReadable: boolean;
  bpfGroup: string | null;
  groups: string[];
  inAccessBpfGroup: boolean;
}

export interface WindowsAccess {
  npcapInstalled: boolean;
  npcapRegistryKey: string | null;
  npcapDll: string | null;
  /** Null when it is set nowhere or cannot be read. */
  adminOnly: boolean | null;
}

export interface PreflightReport {
  platform: NodeJS.Platform;
  ok: boolean;
  dumpcap: {
    path: string | null;
    source: DumpcapLocation['source'] | null;
    version: string | null;
    tried: string[];
  };
  macos: MacosAccess | null;
  windows: WindowsAccess | null;
  checks: PreflightCheck[];
  /** The messages of the failed checks. */
  failures: string[];
}

export type InterfaceKind = 'ethernet' | 'wifi' | 'virtual' | 'tunnel' | 'loopback' | 'extcap' | 'other';

export interface DumpcapInterface {
  index: number;
  /** The index as text. */
  id: string;
  /** How captures and probes address the adapter. */
  name: string;
  description: string | null;
  kind: InterfaceKind;
  /** The line of the listing. */
  raw: string;
}

/** Answers whether the adapter carries game traffic now; false when cancelled. Fails with a `CaptureError`. */
export type AdapterProbe = (adapter: DumpcapInterface, cancel: AbortSignal) => Promise<boolean>;

export interface ProbeOutcome {
  name: string;
  id: string;
  sawPacket: boolean;
  /** Not probed or cut short: the selection was cancelled, or another adapter won. */
  aborted: boolean;
  error: string | null;
}

export interface InterfaceSelection {
  selected: DumpcapInterface | null;
  reason: 'manual' | 'probe' | 'default-route' | 'no-candidates' | 'aborted' | 'none' | 'probe-failed';
  /** What became of the player's own choice; null without one. */
  manual: 'applied' | 'missing' | null;
  /** The names of the candidates in probing order. */
  order: string[];
  probes: ProbeOutcome[];
}

/** How a capture child ended, or why none came to be. */
export interface ExitInfo {
  code: number | null;
  signal: string | null;
  /** The English sentence of a child that could not be started, and its words. */
  error: string | null;
  failure: CaptureWords | null;
  at: string;
  ranMs: number;
  /** The end of the capture log. */
  stderrTail: string;
}

export interface LeftoverResult {
  pid: number;
  command: string;
  ended: boolean;
  error: string | null;
}

export type SupervisorState =
  'idle' | 'starting' | 'running' | 'restarting' | 'stopping' | 'stopped' | 'failed';

export interface SupervisorSpec {
  dumpcapPath: string;
  /** The adapter's name in the listing. */
  interfaceId: string;
  logPath: string;
}

export interface SupervisorStatus extends SupervisorSpec {
  state: SupervisorState;
  pid: number | null;
  argv: string[];
  startedAt: string | null;
  /** Bytes and chunks handed over. */
  bytes: number;
  chunks: number;
  restarts: number;
  consecutiveFailures: number;
  lastExit: ExitInfo | null;
  nextRestartInMs: number | null;
  error: string | null;
}

export interface StopResult {
  graceful: boolean;
  /** The last means that was needed. */
  escalation: 'none' | 'sigint' | 'sigterm' | 'sigkill' | 'kill';
  exit: ExitInfo | null;
}

export interface SupervisorEvents {
  /** A capture that an earlier process left running was found. */
  leftover: LeftoverResult;
  started: { pid: number | null; argv: string[]; attempt: number; restart: boolean };
  exited: { exit: ExitInfo; expected: boolean; willRestart: boolean };
  restarting: { attempt: number; delayMs: number; consecutiveFailures: number; exit: ExitInfo };
  failed: { message: string; consecutiveFailures: number; exit: ExitInfo };
}

export type SupervisorListener<Event extends keyof SupervisorEvents> = (
  payload: SupervisorEvents[Event],
) => void;

/** Keeps the capture program running on one adapter for one live run. */
export interface CaptureSupervisor {
  /** Which child the chunk handed over last came from: 1 for the first child, 0 before the first chunk. */
  readonly deliveringGeneration: number;
  /** Resolves once the first child runs, or when a stop came before it. */
  start(): Promise<void>;
  /** The output of all children, one after the other, for one consumer. Leaving it stops the capture. */
  bytes(): AsyncIterable<Uint8Array>;
  /** Goes on with another adapter, in a new child that starts at once. */
  moveTo(interfaceId: string): void;
  /** Every call answers what the first one did. It never fails. */
  stop(): Promise<StopResult>;
  status(): SupervisorStatus;
  /** Adds a listener and returns what removes it. */
  on<Event extends keyof SupervisorEvents>(event: Event, listener: SupervisorListener<Event>): () => void;
}

/** Everything the main process does with the capture program. */
export interface CaptureFactory {
  discover(): Promise<DumpcapLocation | null>;
  preflight(): Promise<PreflightReport>;
  /** Fails with a `CaptureError`. */
  listInterfaces(dumpcapPath: string): Promise<DumpcapInterface[]>;
  /** The name, description or alias of the adapter that carries the default route. Never fails. */
  defaultRouteHint(): Promise<string | null>;
  createProbe(dumpcapPath: string): AdapterProbe;
  createSupervisor(spec: SupervisorSpec): CaptureSupervisor;
}
