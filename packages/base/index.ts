export { isCalendarInstant } from './src/calendar-instant.ts';
export { canonicalText, sha256Hex } from './src/canonical-json.ts';
export { makeFolder, syncFile, syncFolder } from './src/durable-files.ts';
export { errorCode, errorMessage, fileErrorText } from './src/error-text.ts';
export { firstPast } from './src/halving-search.ts';
export { languageOfTag } from './src/language-tag.ts';
export { unlessMissing } from './src/missing-file.ts';
export { oneAfterAnother } from './src/one-after-another.ts';
export { isPlainObject } from './src/plain-object.ts';
export { plausibleNow } from './src/plausible-now.ts';
export { type CommandResult, type CommandRunner, runCommand } from './src/run-program.ts';
export { textAsc } from './src/text-order.ts';
export { INT32_MAX, INT32_MIN, inRange, integer, number } from './src/usable-numbers.ts';
export {
  POWERSHELL_EXE,
  powerShellArgs,
  REG_EXE,
  regKeyExists,
  regQuery,
  regQueryValue,
  regReadString,
} from './src/windows-registry.ts';
export { renameRetrying, sleepBlocking, writeFileAtomic } from './src/write-file.ts';
