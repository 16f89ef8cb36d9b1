// Watches one adapter with a short run of the capture program, until game traffic passes or the time is up.

import { type ChildProcess, spawn } from 'node:child_process';
import { errorMessage } from '@orvane/base';
import {
  BYTE_ORDER_MAGIC,
  ENHANCED_PACKET_BLOCK,
  SECTION_HEADER_BLOCK,
  SIMPLE_PACKET_BLOCK,
} from '@orvane/capture';
import { CAPTURE_FILTER, dumpcapProbeArgv } from './dumpcap.ts';
import { type CaptureError, captureFailure, complaintOf } from './errors.ts';
import type { AdapterProbe, ProcessStarter } from './types.ts';

/** The application only names the program; tests set the rest. */
export interface ProbeOptions {
  dumpcapPath: string;
  startProcess?: ProcessStarter;
  timeoutMs?: number;
  /** How much longer than asked the program may take to end by itself. */
  graceMs?: number;
  platform?: NodeJS.Platform;
  captureFilter?: string;
}

/** How much output without a packet is looked through. */
const PROBE_BUFFER_CAP = 1024 * 1024;
const ERROR_OUTPUT_KEPT = 2048;
const KILL_AFTER_MS = 2_000;

export function createDumpcapProbe(options: ProbeOptions): AdapterProbe {
  const {
    dumpcapPath,
    startProcess = spawn,
    timeoutMs = 20_000,
    graceMs = 2_000,
    platform = process.platform,
    captureFilter = CAPTURE_FILTER,
  } = options;
  const unstartable = (error: unknown) =>
    captureFailure('spawn-failed', 'unstartable-at', { path: dumpcapPath, error: errorMessage(error) });

  return async ({ name }, cancel) => {
    if (cancel.aborted) return false;
    const args = dumpcapProbeArgv(name, captureFilter, timeoutMs / 1000);
    let child: ChildProcess;
    try {
      child = startProcess(dumpcapPath, args, { stdio: ['ignore', 'pipe', 'pipe'], windowsHide: true });
    } catch (error) {
      throw unstartable(error);
    }

    const { promise, resolve, reject } = Promise.withResolvers<boolean>();
    let output = Buffer.alloc(0);
    let complaint = '';
    let settled = false;
    const silent = () => resolve(false);
    const timer = setTimeout(silent, timeoutMs + graceMs);
    cancel.addEventListener('abort', silent);
    // The program may take its time to end after its packet, so what it writes is looked through as it comes.
    // Once settled, what still comes is read and dropped, so that the child can end.
    child.stdout?.on('data', (chunk: Buffer) => {
      if (settled) return;
      output = Buffer.concat([output, chunk]);
      if (countPacketBlocks(output) > 0) resolve(true);
      else if (output.length > PROBE_BUFFER_CAP) resolve(false);
    });
    child.stderr?.setEncoding('utf8').on('data', (text: string) => {
      complaint = (complaint + text).slice(-ERROR_OUTPUT_KEPT);
    });
    child.on('error', (error) => reject(unstartable(error)));
    child.on('close', (code, signal) =>
      code === 0 ? resolve(false) : reject(probeFailure(name, code, signal, complaint)),
    );

    try {
      return await promise;
    } finally {
      settled = true;
      clearTimeout(timer);
      cancel.removeEventListener('abort', silent);
      terminate(child, platform);
    }
  };
}

/** Asks the program to end, and kills it if it does not. On Windows it can only be killed. */
function terminate(child: ChildProcess, platform: NodeJS.Platform): void {
  if (child.pid === undefined || child.exitCode !== null || child.signalCode !== null) return;
  if (platform === 'win32') {
    child.kill();
    return;
  }
  child.kill('SIGINT');
  const timer = setTimeout(() => child.kill('SIGKILL'), KILL_AFTER_MS);
  child.once('exit', () => clearTimeout(timer));
}

/** The failure of a probe whose program ended badly, with the first error line that is more than an announcement. */
export function probeFailure(
  adapter: string,
  code: number | null,
  signal: string | null,
  errorOutput: string,
): CaptureError {
  const complaint = complaintOf(errorOutput);
  const ending = code === null ? `signal ${signal ?? 'unknown'}` : `exit ${code}`;
  const status = complaint ? `${ending}: ${complaint}` : ending;
  return captureFailure('probe-failed', 'probe-failed', { adapter, status });
}

/**
 * How many whole packet blocks stand at the start of a pcapng stream. Those that the capture reader would refuse count as
 * well: they tell where the game's traffic passes. Any pcapng stream can be counted, though the probe only asks whether
 * there is a packet, and `dumpcap` writes one section in this computer's byte order.
 */
export function countPacketBlocks(bytes: Uint8Array): number {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  let little = true;
  let packets = 0;
  for (let at = 0; at + 12 <= bytes.length; ) {
    if (view.getUint32(at, true) === SECTION_HEADER_BLOCK) {
      little = view.getUint32(at + 8, true) === BYTE_ORDER_MAGIC;
    }
    const type = view.getUint32(at, little);
    const length = view.getUint32(at + 4, little);
    if (length < 12 || length % 4 !== 0 || at + length > bytes.length) break;
    if (type === ENHANCED_PACKET_BLOCK || type === SIMPLE_PACKET_BLOCK) packets += 1;
    at += length;
  }
  return packets;
}
