// Chooses the adapter to capture on: the one that carries game traffic now, else the one of the default route.
import { errorMessage } from '@orvane/base';
import { isPlausibleCaptureInterface } from './adapters.ts';
import { captureFailure, captureText, SelectionError } from './errors.ts';
import type { AdapterProbe, DumpcapInterface, InterfaceSelection, ProbeOutcome } from './types.ts';

interface SelectionOptions {
  /**
   * An adapter to prefer, if it is there. Nobody asks for one yet: a live capture that is told an adapter must have that
   * one, and selects nothing.
   */
  manual?: string | null;
  /** What the operating system calls the adapter of the default route. */
  defaultRoute: string | null;
  signal?: AbortSignal;
  /** How many adapters are watched at once. */
  concurrency?: number;
}

/** Fails with a `SelectionError` when the probes that would decide could not run. */
export async function selectInterface(
  candidates: readonly DumpcapInterface[],
  probe: AdapterProbe,
  { manual = null, defaultRoute, signal, concurrency = 4 }: SelectionOptions,
): Promise<InterfaceSelection> {
  const chosen = manual === null ? null : findCandidate(candidates, manual);
  if (chosen) return { selected: chosen, reason: 'manual', manual: 'applied', order: [], probes: [] };

  const ordered = orderCandidates(candidates, defaultRoute);
  const { probes, failures } = await probeAll(ordered, probe, concurrency, signal);
  const result = (
    selected: DumpcapInterface | null,
    reason: InterfaceSelection['reason'],
  ): InterfaceSelection => ({
    selected,
    reason,
    manual: manual === null ? null : 'missing',
    order: ordered.map(({ name }) => name),
    probes,
  });

  const [first] = ordered;
  if (!first) return result(null, 'no-candidates');
  if (signal?.aborted) return result(null, 'aborted');
  const winner = ordered[probes.findIndex(({ sawPacket }) => sawPacket)];
  if (winner) return result(winner, 'probe');

  const routed = findDefaultRouteInterface(candidates, defaultRoute);
  if (routed && !failures.has(routed)) return result(routed, 'default-route');
  const failed = result(null, 'probe-failed');
  if (routed) throw selectionFailure(failures.get(routed), 0, failed);
  if (failures.size === ordered.length)
    throw selectionFailure(failures.get(first), ordered.length - 1, failed);
  return result(null, 'none');
}

interface ProbeRound {
  /** One for each adapter, in the same order. */
  probes: ProbeOutcome[];
  failures: Map<DumpcapInterface, unknown>;
}

/** Probes the adapters in order, some at a time, until one sees a packet. */
async function probeAll(
  adapters: readonly DumpcapInterface[],
  probe: AdapterProbe,
  concurrency: number,
  signal: AbortSignal | undefined,
): Promise<ProbeRound> {
  const found = new AbortController();
  const cancel = signal ? AbortSignal.any([signal, found.signal]) : found.signal;
  const failures = new Map<DumpcapInterface, unknown>();
  const probes = adapters.map(
    ({ name, id }): ProbeOutcome => ({ name, id, sawPacket: false, aborted: false, error: null }),
  );

  // All workers take from this one iterator, so none takes an adapter twice.
  const waiting = adapters.entries();
  const work = async () => {
    for (const [place, adapter] of waiting) {
      const outcome = probes[place]!;
      if (!cancel.aborted) {
        try {
          outcome.sawPacket = await probe(adapter, cancel);
        } catch (error) {
          failures.set(adapter, error);
          outcome.error = errorMessage(error);
        }
      }
      if (outcome.sawPacket) found.abort();
      else outcome.aborted = cancel.aborted;
    }
  };
  await Promise.all(Array.from({ length: Math.max(1, concurrency) }, work));
  return { probes, failures };
}

/** `failure` is that of the adapter that decides, `others` how many more adapters failed. */
function selectionFailure(failure: unknown, others: number, result: InterfaceSelection): SelectionError {
  if (others === 0) return new SelectionError(failure, result);
  const words = captureText(failure);
  const sentence = typeof words === 'string' ? words : words.text;
  const first = /[.!?]$/.test(sentence) ? words : `${sentence}.`;
  const all = captureFailure('probe-failed', 'probe-failed-others', { first, n: others });
  return new SelectionError(all, result);
}

/**
 * The adapters to try, in this order: the one of the default route, whatever its kind, then the real network cards.
 * Without any such card, all others that can carry traffic.
 */
export function orderCandidates(
  candidates: readonly DumpcapInterface[],
  defaultRoute: string | null,
): DumpcapInterface[] {
  const plausible = candidates.filter(isPlausibleCaptureInterface);
  const pool = plausible.length > 0 ? plausible : candidates.filter(carriesTraffic);
  const leader = findDefaultRouteInterface(candidates, defaultRoute);
  return leader ? [leader, ...pool.filter((adapter) => adapter !== leader)] : pool;
}

export function findDefaultRouteInterface(
  candidates: readonly DumpcapInterface[],
  hint: string | null,
): DumpcapInterface | null {
  const able = candidates.filter(carriesTraffic);
  const matching = (match: 'exact' | 'partial') =>
    able.find((adapter) => defaultRouteMatch(adapter, hint) === match);
  return matching('exact') ?? matching('partial') ?? null;
}

function carriesTraffic({ kind }: DumpcapInterface): boolean {
  return kind !== 'loopback' && kind !== 'extcap';
}

/** How well an adapter fits `hint`, the operating system's name for the one of the default route. */
export function defaultRouteMatch(
  { name, id, description }: DumpcapInterface,
  hint: string | null,
): 'exact' | 'partial' | null {
  const wanted = hint?.trim().toLowerCase();
  if (!wanted) return null;
  const words = description?.toLowerCase();
  if (wanted === name.toLowerCase() || wanted === id || wanted === words) return 'exact';
  return wanted.length >= 3 && words?.includes(wanted) ? 'partial' : null;
}

/** The adapter that a choice names, by its name, its number or its line in the listing. */
export function findCandidate(
  candidates: readonly DumpcapInterface[],
  choice: string,
): DumpcapInterface | null {
  const wanted = choice.trim();
  if (wanted === '') return null;
  const same = (text: string) => text.toLowerCase() === wanted.toLowerCase();
  return candidates.find(({ name, id, raw }) => same(name) || id === wanted || same(raw)) ?? null;
}
