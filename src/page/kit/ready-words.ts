// Prepares the messages of a match and its fight while the player still looks at the list of matches. Each takes a
// moment at its first use, so the first match would open slowly.
import { readyMessages } from './messages.tsx';

const NAMESPACES = ['match', 'unit', 'format', 'enum', 'coverage', 'battle', 'board', 'opening'];

export function readyWords(): void {
  for (const namespace of NAMESPACES) requestIdleCallback(() => readyMessages(namespace));
}
