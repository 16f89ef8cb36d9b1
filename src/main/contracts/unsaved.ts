// What waits in memory for a full disk or a locked database, and would end with this process.
import type { CodedMessage } from '@orvane/shared';

export interface Unsaved {
  what: 'matches' | 'attempts';
  count: number;
  reason: CodedMessage;
}
