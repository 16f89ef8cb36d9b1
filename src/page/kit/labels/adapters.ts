// How a network adapter is named.
import type { CaptureInterface } from '@orvane/shared';
import { formatList } from '../formatters.ts';

export function adapterText({ name, description }: CaptureInterface): string {
  return description === null ? name : formatList([name, description], 'plain');
}
