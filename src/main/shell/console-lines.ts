// The error-level lines of the page's console: what scripts write, what nobody caught, what the browser refused.
import type { RemoteObject } from './devtools-protocol.ts';
import type { ConsoleLine } from './shell.ts';
import type { Tab } from './tab.ts';

export function followConsole(tab: Tab, onLine: (line: ConsoleLine) => void): void {
  tab.on('Runtime.consoleAPICalled', ({ type, args, stackTrace }) => {
    if (type !== 'error' && type !== 'assert') return;
    const place = stackTrace?.callFrames[0];
    onLine(lineOf(args.map(wordsOf).join(' '), place?.url, place?.lineNumber));
  });
  tab.on('Runtime.exceptionThrown', ({ exceptionDetails: { text, exception, url, lineNumber } }) => {
    onLine(lineOf(exception ? `${text} ${wordsOf(exception)}` : text, url, lineNumber));
  });
  tab.on('Log.entryAdded', ({ entry: { level, text, url, lineNumber } }) => {
    if (level === 'error') onLine(lineOf(text, url, lineNumber));
  });
}

function wordsOf({ value, description }: RemoteObject): string {
  return description ?? String(value);
}

/** The browser counts lines from 0. */
function lineOf(message: string, url: string | undefined, line: number | undefined): ConsoleLine {
  return { message, source: url || null, line: line === undefined ? null : line + 1 };
}
