export { type CaptureFrames, collectCaptureFrames } from './src/capture-frames.ts';
export * from './src/constants.ts';
export {
  cutsWithin,
  encodeEvidenceSlice,
  evidencePacketIndexes,
  selectEvidencePackets,
  uncutBytes,
} from './src/cut-slice.ts';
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
} from './src/decoded-fields.ts';
export { ChainFeedError, FeederChain } from './src/feeder-chain.ts';
export {
  connectionKey,
  flowDirection,
  flowKeyString,
  isGamePacket,
  isServerPort,
  reverseFlow,
  streamKey,
} from './src/headers.ts';
export { decodeSchemaPacket } from './src/packet-decoder.ts';
export { PcapngFeeder } from './src/pcapng-reader.ts';
export { encodePcapng } from './src/pcapng-writer.ts';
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
  pyTimes,
  pyTruthy,
  pyTypeName,
} from './src/python-text.ts';
export {
  generationNamed,
  loadSchema,
  SCHEMA_GENERATION_FILES,
  schemaSet,
  schemaVersionOf,
} from './src/schema.ts';
export { ticksBetween, ticksToIsoString, ticksToMilliseconds } from './src/time.ts';
export { decodeTransportBody, xorTransform } from './src/transport.ts';
export { elementType, enumValues } from './src/type-text.ts';
export type * from './src/types.ts';
export { DecodeError } from './src/types.ts';
export { readVaruint } from './src/varint.ts';
export { Reader } from './src/wire-reader.ts';
