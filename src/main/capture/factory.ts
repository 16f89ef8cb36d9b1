// The only way to the capture program, and a stand-in that never starts it.
import { detectDefaultRouteHint, listInterfaces } from './adapters.ts';
import { discoverDumpcap } from './discover.ts';
import { preflight } from './preflight.ts';
import { createDumpcapProbe } from './probe.ts';
import { DumpcapSupervisor, type StopTimeouts } from './supervisor.ts';
import type { CaptureFactory, PreflightReport } from './types.ts';

/** Short enough that quitting does not seem to hang. */
const DESKTOP_STOP_TIMEOUTS: StopTimeouts = { sigintMs: 1_500, sigtermMs: 1_500, sigkillMs: 1_000 };

export const OFFLINE_CAPTURE_SENTENCE = 'Capture is off in a smoke or screenshot run; Dumpcap is never run.';

/**
 * Replacements are spread last, so a given member wins over the real one, even when it is given as
 * undefined.
 */
export function createCaptureFactory(replacements: Partial<CaptureFactory> = {}): CaptureFactory {
  return {
    discover: async () => (await discoverDumpcap()).found,
    preflight,
    listInterfaces,
    defaultRouteHint: detectDefaultRouteHint,
    createProbe: (dumpcapPath) => createDumpcapProbe({ dumpcapPath }),
    // The timeouts stand after the spread, so a spec cannot bring its own. Together they come to
    // 4,000 ms.
    createSupervisor: (spec) => new DumpcapSupervisor({ ...spec, stopTimeouts: DESKTOP_STOP_TIMEOUTS }),
    ...replacements,
  };
}

/** For smoke and screenshot runs, which must not start the capture program. */
export function createOfflineCaptureFactory(): CaptureFactory {
  // Returning `never` lets this one function stand in for members of different result types.
  const refuse = (): never => {
    throw new Error(OFFLINE_CAPTURE_SENTENCE);
  };
  return {
    // Null is also what a real search gives when it finds nothing, so callers need no extra case.
    discover: async () => null,
    preflight: async () => offlineReport(),
    // The async wrapper turns the throw into a rejection, as a caller of a promise expects.
    listInterfaces: async () => refuse(),
    defaultRouteHint: async () => null,
    createProbe: refuse,
    createSupervisor: refuse,
  };
}

/**
 * Resolves as a failed check instead of throwing, so the reason reaches whoever shows the report.
 * `tried` is empty because no place was looked at.
 */
function offlineReport(): PreflightReport {
  const message = OFFLINE_CAPTURE_SENTENCE;
  return {
    platform: process.platform,
    ok: false,
    dumpcap: { path: null, source: null, version: null, tried: [] },
    macos: null,
    windows: null,
    checks: [{ id: 'dumpcap', ok: false, detail: 'not looked for', message, advice: null }],
    failures: [message],
  };
}
