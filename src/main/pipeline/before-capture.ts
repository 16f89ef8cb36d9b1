// Makes ready for a live capture: checks this computer, and finds the adapter to capture on.
import { type CodedMessage, coded } from '@orvane/shared';
import { adviceCoded, captureCoded, captureText, SelectionError } from '../capture/errors.ts';
import { findCandidate, findDefaultRouteInterface, selectInterface } from '../capture/select.ts';
import type {
  CaptureFactory,
  DumpcapInterface,
  InterfaceSelection,
  PreflightReport,
  ProbeOutcome,
} from '../capture/types.ts';
import type { Log } from '../log/json-lines.ts';

/** Ends the start of a live capture in a chosen state. */
export class StartError extends Error {
  override name = 'StartError';
  readonly state: 'idle' | 'unavailable' | 'failed';
  readonly words: CodedMessage;

  constructor(state: StartError['state'], words: CodedMessage) {
    super(words.text);
    this.state = state;
    this.words = words;
  }
}

/** Waits for the work or for a stop, whichever comes first: a program that hangs must not hold up the stop. */
export function unlessStopped<T>(work: Promise<T>, signal: AbortSignal): Promise<T> {
  const { promise: stopped, reject } = Promise.withResolvers<never>();
  const stop = () => reject(new StartError('idle', unworded('Capture was stopped before it started.')));
  if (signal.aborted) stop();
  signal.addEventListener('abort', stop);
  return Promise.race([work, stopped]).finally(() => signal.removeEventListener('abort', stop));
}

/** What the player is told of a failure. */
export function failureOf(error: unknown): CodedMessage {
  const words = captureText(error);
  return typeof words === 'string' ? unworded(words) : captureCoded(words);
}

/** For failures that have no words in the message catalogs. */
function unworded(detail: string): CodedMessage {
  return coded('pipeline.unexpected', { detail });
}

// ---- This computer. ----

/** The path of the capture program. Fails with a `StartError` when something stands in a capture's way. */
export async function checkPreflight(factory: CaptureFactory, log: Log): Promise<string> {
  const report = await factory.preflight();
  const { ok, dumpcap, failures } = report;
  log(ok ? 'info' : 'warn', 'capture.preflight', {
    ok,
    dumpcap: dumpcap.path,
    version: dumpcap.version,
    failures,
  });
  const advice = preflightAdvice(report);
  if (dumpcap.path === null)
    throw new StartError('unavailable', advice[0] ?? coded('pipeline.dumpcap-not-found'));
  if (!ok) {
    // Each message has room for one advice and one more message. The second one holds the rest in the same way.
    const words = advice.reduceRight((rest, first) => coded('pipeline.preflight-failed', { first, rest }));
    throw new StartError('failed', words);
  }
  return dumpcap.path;
}

/** What each failed check advises. A check without an advice says that capture is off in this run. */
function preflightAdvice({ checks }: PreflightReport): CodedMessage[] {
  return checks.flatMap(({ message, advice }) =>
    message === null ? [] : [advice === null ? unworded(message) : adviceCoded(advice)],
  );
}

// ---- The adapter. ----

/** The adapter that was asked for, or the one that carries the game. */
export async function chooseInterface(
  factory: CaptureFactory,
  log: Log,
  dumpcapPath: string,
  manual: string | null,
  signal: AbortSignal,
): Promise<DumpcapInterface> {
  const adapters = await factory.listInterfaces(dumpcapPath);
  if (manual !== null) {
    const chosen = findCandidate(adapters, manual);
    if (chosen === null)
      throw new StartError('failed', coded('pipeline.no-adapter-named', { adapter: manual }));
    log('info', 'capture.adapter', { chosen: chosen.name, reason: 'manual', kind: chosen.kind });
    return chosen;
  }

  const defaultRoute = await factory.defaultRouteHint();
  const probe = factory.createProbe(dumpcapPath);
  const selection = await selectInterface(adapters, probe, { defaultRoute, signal }).catch((error) => {
    if (error instanceof SelectionError) logSelection(log, error.result, defaultRoute);
    throw error;
  });
  logSelection(log, selection, defaultRoute);
  // The network may have come up while the adapters were watched, as after the computer's start.
  const found = selection.selected ?? findDefaultRouteInterface(adapters, await factory.defaultRouteHint());
  if (found === null) throw new StartError('failed', coded('pipeline.no-adapter-found'));
  return found;
}

function logSelection(
  log: Log,
  { selected, reason, order, probes }: InterfaceSelection,
  defaultRoute: string | null,
): void {
  log(reason === 'probe-failed' ? 'warn' : 'info', 'capture.adapter', {
    chosen: selected?.name ?? null,
    reason,
    defaultRoute,
    order,
    probes: probes.map((probe) => `${probe.name}: ${outcomeText(probe)}`),
  });
}

function outcomeText({ sawPacket, error, aborted }: ProbeOutcome): string {
  return sawPacket ? 'packet' : (error ?? (aborted ? 'aborted' : 'silent'));
}
