import { expect, it } from 'vitest';
import { closeAll } from './quit.ts';

it('what is slow is closed at once, what others use after them, and a failure holds up neither', async () => {
  const steps: string[] = [];
  const lines: unknown[][] = [];
  const closing = {
    together: {
      window: async () => {
        await new Promise(setImmediate);
        steps.push('window');
      },
      upload: () => Promise.reject(new Error('no answer')),
      pipeline: () => steps.push('pipeline'),
    },
    inTurn: {
      source: () => {
        throw new Error('closed already');
      },
      store: () => steps.push('store'),
    },
  };
  expect(await closeAll(closing, (...line) => lines.push(line))).toBe(true);
  expect(steps).toEqual(['pipeline', 'window', 'store']);
  expect(lines).toEqual([
    ['warn', 'app.closing-failed', { name: 'upload', error: 'Error: no answer' }],
    ['warn', 'app.closing-failed', { name: 'source', error: 'Error: closed already' }],
  ]);
});

it('what never closes is left behind', async () => {
  const closing = { together: { capture: () => new Promise(() => {}) }, inTurn: {} };
  expect(await closeAll(closing, () => {}, 5)).toBe(false);
});
