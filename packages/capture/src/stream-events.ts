// The events by which TCP reassembly tells of a flow: data, warnings and its end.
import type { FlowNames } from './flow-names.ts';
import type {
  CapturedPacket,
  ExpiryReason,
  Sighting,
  StreamData,
  StreamExpired,
  StreamWarning,
  StreamWarningCode,
} from './types.ts';

/**
 * The event holds `bytes` itself, not a copy, so whoever overwrites that memory later also changes
 * the event.
 */
export function streamData(
  names: FlowNames,
  packet: CapturedPacket,
  bytes: Uint8Array,
  streamOffset: number,
  sequence: number,
): StreamData {
  const packetIndex = packet.index;
  return { ...seen(names, packet), kind: 'data', bytes, streamOffset, sequence, packetIndex };
}

/**
 * `missingBytes` stays null for warnings that concern no hole, such as a reused connection or the
 * flow limit.
 */
export function streamWarning(
  names: FlowNames,
  packet: CapturedPacket,
  code: StreamWarningCode,
  message: string,
  streamOffset: number,
  missingBytes: number | null = null,
): StreamWarning {
  const packetIndex = packet.index;
  return { ...seen(names, packet), kind: 'warning', code, message, streamOffset, missingBytes, packetIndex };
}

/** The end of a flow, last seen in `packet`. */
export function streamExpired(
  names: FlowNames,
  packet: CapturedPacket,
  reason: ExpiryReason,
  arrivalTicks: bigint,
  streamOffset: number,
): StreamExpired {
  // `arrivalTicks` must come after the spread, to replace the last packet's time with the time at
  // which the flow ended. A flow last seen at tick 100 and expired at tick 900 reports 900.
  return { ...seen(names, packet), arrivalTicks, kind: 'expired', reason, streamOffset };
}

/**
 * The flow's identity comes from `names`, the clock and place in the capture from `packet`.
 */
function seen(names: FlowNames, packet: CapturedPacket): Sighting {
  return {
    flow: names.flow,
    flowKey: names.key,
    direction: names.direction,
    arrivalTicks: packet.timestampTicks,
    interfaceId: packet.interfaceId,
    tsResolution: packet.tsResolution,
    sectionIndex: packet.sectionIndex,
  };
}
