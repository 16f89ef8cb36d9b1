// Reads the options that a capture file gives for an interface, and prepares them for a new file.
import { viewOf } from './bytes.ts';
import { DEFAULT_TS_RESOLUTION, OPTION_END, OPTION_TS_RESOLUTION } from './constants.ts';
import type { InterfaceDescription } from './types.ts';

/** The option records before the end mark. A record that would run past the end of the bytes ends the list too. */
function* optionRecords(
  options: Uint8Array,
  little: boolean,
): Generator<{ code: number; value: Uint8Array }> {
  const view = viewOf(options);
  for (let at = 0; at + 4 <= options.length; ) {
    const code = view.getUint16(at, little);
    const length = view.getUint16(at + 2, little);
    if (code === OPTION_END || at + 4 + length > options.length) return;
    yield { code, value: options.subarray(at + 4, at + 4 + length) };
    at += 4 + paddedLength(length);
  }
}

/** The length rounded up to a multiple of four, which blocks and options in a file must have. */
export function paddedLength(length: number): number {
  return Math.ceil(length / 4) * 4;
}

/** Ticks per second as the interface declares them. */
export function readTsResolution(options: Uint8Array, little: boolean): number {
  for (const { code, value } of optionRecords(options, little)) {
    if (code !== OPTION_TS_RESOLUTION || value.length === 0) continue;
    const exponent = value[0]! & 0x7f;
    return (value[0]! & 0x80 ? 2 : 10) ** exponent;
  }
  return DEFAULT_TS_RESOLUTION;
}

/** The options by which a pcapng file says that an interface counts nanoseconds. */
export function classicNanosecondOptions(little: boolean): Uint8Array {
  const options = new Uint8Array(12);
  const view = viewOf(options);
  view.setUint16(0, OPTION_TS_RESOLUTION, little);
  view.setUint16(2, 1, little);
  options[4] = 9;
  return options;
}

/** The interface's name, description, system and hardware are texts, which read the same in either byte order. */
function isTextOption(code: number): boolean {
  return code === 2 || code === 3 || code === 12 || code === 15;
}

/**
 * The interface's options for a little-endian file. Of a big-endian interface only texts and the time resolution are
 * kept: the bytes of other values would have to be reversed.
 */
export function interfaceOptions({ endian, options }: InterfaceDescription): Uint8Array {
  if (endian === '<') return options;
  // Eight more bytes are enough for the last option's padding and the end mark, which `options` may lack.
  const written = new Uint8Array(options.length + 8);
  const view = viewOf(written);
  let at = 0;
  for (const { code, value } of optionRecords(options, false)) {
    if (code !== OPTION_TS_RESOLUTION && !isTextOption(code)) continue;
    view.setUint16(at, code, true);
    view.setUint16(at + 2, value.length, true);
    written.set(value, at + 4);
    at += 4 + paddedLength(value.length);
  }
  return written.subarray(0, at === 0 ? 0 : at + 4);
}
