export { bytesEqual, concatBytes, toHex, viewOf } from './src/bytes.ts';
export { type CaptureFrames, collectCaptureFrames } from './src/capture-frames.ts';
export { ChainFeedError, FeederChain, type FeederChainOptions } from './src/chain.ts';
export * from './src/constants.ts';
export {
  at,
  dictGet,
  enumName,
  findEnumName,
  genericNumbered,
  isDict,
  NUMBERED_DEPTH,
  type Numbered,
  orderedValues,
  pyIndex,
} from './src/decoded.ts';
export { errorMessage } from './src/error-message.ts';
export {
  connectionKey,
  emptyPlace,
  flowDirection,
  flowKeyString,
  flowOf,
  isGamePacket,
  isServerPort,
  locateTcp,
  parseTcp,
  reverseFlow,
  type SegmentPlace,
  streamKey,
} from './src/headers.ts';
export { decodeSchemaPacket } from './src/packet-decoder.ts';
export {
  type FeedResult,
  PcapngFeeder,
  type PcapngFeederOptions,
  type PcapngStats,
} from './src/pcapng-reader.ts';
export { type EncodeOptions, encodePcapng } from './src/pcapng-writer.ts';
export {
  PythonError,
  pyEq,
  pyFloatRepr,
  pyIsInstanceInt,
  pyIsInt,
  pyOrEmptyList,
  pyRepr,
  pyRound2,
  pyStr,
  pyStrRepr,
  pyTimes,
  pyTruthy,
  pyTypeName,
} from './src/python.ts';
export { TcpFeeder, type TcpFeederOptions, type TcpRetained, type TcpStats } from './src/reassembly.ts';
export { loadSchema, SCHEMA_GENERATION_FILES, schemaSet } from './src/schema.ts';
export {
  cutsWithin,
  encodeEvidenceSlice,
  evidencePacketIndexes,
  type SelectedPackets,
  selectEvidencePackets,
  uncutBytes,
} from './src/slice.ts';
export { ticksBetween, ticksToIsoString, ticksToMilliseconds, ticksToWholeMilliseconds } from './src/time.ts';
export { decodeTransportBody, xorTransform } from './src/transport.ts';
export { elementType, enumValues, isEnumType } from './src/type-text.ts';
export type * from './src/types.ts';
export { DecodeError } from './src/types.ts';
export { Reader } from './src/wire-reader.ts';
