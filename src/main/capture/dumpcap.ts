// The command lines on which the capture program records the game's traffic.

export const CAPTURE_FILTER = 'tcp portrange 9300-9400';

/**
 * Records whole packets of one adapter to standard output. The pcapng format is the default and not asked for: older
 * versions refuse the option that would.
 */
export function dumpcapArgv(adapter: string, filter: string): string[] {
  return [...recording(adapter, filter), '-w', '-'];
}

/** The same, but ends at the first packet or after some seconds. */
export function dumpcapProbeArgv(adapter: string, filter: string, seconds: number): string[] {
  const duration = `duration:${Math.max(1, Math.ceil(seconds))}`;
  return [...recording(adapter, filter), '-c', '1', '-a', duration, '-w', '-'];
}

/** No promiscuous mode, no packet counts, no packet cut short, a buffer of 32 MiB. */
function recording(adapter: string, filter: string): string[] {
  return ['-i', adapter, '-f', filter, '-p', '-q', '-s', '0', '-B', '32'];
}
