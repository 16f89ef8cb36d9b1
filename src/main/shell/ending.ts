// Hears the system's requests to end this process.
import type { Ending } from './shell.ts';

/** Windows sends the hang-up signal when the user's session or the console ends, and ends the process after it. */
function endingOf(signal: NodeJS.Signals): Ending {
  return process.platform === 'win32' && signal === 'SIGHUP' ? 'session' : 'signal';
}

export function onEnding(listener: (ending: Ending) => void): () => void {
  const heard = (signal: NodeJS.Signals) => listener(endingOf(signal));
  const signals: NodeJS.Signals[] = ['SIGINT', 'SIGTERM', 'SIGHUP'];
  for (const signal of signals) process.on(signal, heard);
  return () => {
    for (const signal of signals) process.off(signal, heard);
  };
}
