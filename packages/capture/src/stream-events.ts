// The events by which TCP reassembly tells of a flow: data, warnings and its end.
import type { FlowNames } from './flow-names.ts';
import type {
  CapturedPacket,
  ExpiryReason,
  StreamData,
  StreamExpired,
  StreamWarning,
  StreamWarningCode,
} from './types.ts';

/** The interface that a flow was last seen on. */
interface SeenOn {
  interfaceId: number;
  tsResolution: number;
  sectionIndex: number;
}

export function streamData(
  names: FlowNames,
  packet: CapturedPacket,
  bytes: Uint8Array,
  streamOffset: number,
): StreamData {
  return {
    flow: names.flow,
    flowKey: names.key,
    direction: names.direction,
    arrivalTicks: packet.timestampTicks,
    interfaceId: packet.interfaceId,
    tsResolution: packet.tsResolution,
    sectionIndex: packet.sectionIndex,
    kind: 'data',
    bytes,
    streamOffset,
    packetIndex: packet.index,
  };
}

export function streamWarning(
  names: FlowNames,
  packet: CapturedPacket,
  code: StreamWarningCode,
  message: string,
  streamOffset: number,
  missingBytes: number | null = null,
): StreamWarning {
  return {
    flow: names.flow,
    flowKey: names.key,
    direction: names.direction,
    arrivalTicks: packet.timestampTicks,
    interfaceId: packet.interfaceId,
    tsResolution: packet.tsResolution,
    sectionIndex: packet.sectionIndex,
    kind: 'warning',
    code,
    message,
    streamOffset,
    missingBytes,
    packetIndex: packet.index,
  };
}

export function streamExpired(
  names: FlowNames,
  seen: SeenOn,
  reason: ExpiryReason,
  arrivalTicks: bigint,
  streamOffset: number,
): StreamExpired {
  return {
    flow: names.flow,
    flowKey: names.key,
    direction: names.direction,
    arrivalTicks,
    interfaceId: seen.interfaceId,
    tsResolution: seen.tsResolution,
    sectionIndex: seen.sectionIndex,
    kind: 'expired',
    reason,
    streamOffset,
  };
}
