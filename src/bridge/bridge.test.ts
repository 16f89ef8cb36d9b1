import { COSMO_IPC_CHANNELS, IPC_CHANNELS } from '@orvane/shared';
import { expect, test } from 'vitest';
import { createBridge, type OrvaneBridge } from './bridge.ts';

/** A shell that notes every call and lets the test push events. */
function fakeShell() {
  const calls: unknown[][] = [];
  const listeners = new Set<{ event: string; listener: (payload: unknown) => void }>();
  const orvane = createBridge({
    invoke: (...args) => {
      calls.push(args);
      return Promise.resolve(args[0]);
    },
    listen: (event, listener) => {
      const heard = { event, listener };
      listeners.add(heard);
      return () => void listeners.delete(heard);
    },
  });
  const push = (event: string, payload: unknown) => {
    for (const heard of listeners) if (heard.event === event) heard.listener(payload);
  };
  return { orvane, calls, push };
}

/** Every method of the bridge but `on`, as a plain function. */
function methods(part: object): ((...args: unknown[]) => unknown)[] {
  return Object.entries(part).flatMap(([name, value]) =>
    typeof value === 'function' ? (name === 'on' ? [] : [value]) : methods(value),
  );
}

test('the methods reach every request channel, each once', () => {
  const { orvane, calls } = fakeShell();
  for (const method of methods(orvane)) method('x');
  expect(calls.map(([channel]) => channel).sort()).toEqual([...IPC_CHANNELS, ...COSMO_IPC_CHANNELS].sort());
});

test('a request is shaped as its channel expects it', () => {
  const cases: [(orvane: OrvaneBridge) => unknown, unknown[]][] = [
    [(o) => o.app.info(), ['app.info', undefined]],
    [(o) => o.matches.list(), ['matches.list', {}]],
    [(o) => o.matches.list({ before: '9' }), ['matches.list', { before: '9' }]],
    [(o) => o.matches.get('7'), ['matches.get', { matchId: '7' }]],
    [(o) => o.stats.get(), ['stats.get', undefined]],
    [(o) => o.share.exportBundle(), ['share.export', undefined]],
    [(o) => o.capture.start(), ['capture.start', {}]],
    [(o) => o.capture.start('lo'), ['capture.start', { interfaceId: 'lo' }]],
    [
      (o) => o.opponents.setNote('p', 't', ['a']),
      ['opponents.setNote', { pseudonym: 'p', text: 't', tags: ['a'] }],
    ],
    [(o) => o.cosmo.attempt('5'), ['cosmo.attempt', { battleUid: '5' }]],
  ];
  const { orvane, calls } = fakeShell();
  for (const [call] of cases) call(orvane);
  expect(calls).toEqual(cases.map(([, sent]) => sent));
});

test('subscriptions to one event live side by side and end one by one', () => {
  const { orvane, push } = fakeShell();
  const heard: string[] = [];
  const first = orvane.on('drift', (drift) => heard.push(`first ${drift.active}`));
  orvane.on('drift', (drift) => heard.push(`second ${drift.active}`));
  push('drift', { active: true });
  first();
  first();
  push('drift', { active: false });
  push('matches:changed', {});
  expect(heard).toEqual(['first true', 'second true', 'second false']);
});

test('only the known events can be heard', () => {
  const { orvane } = fakeShell();
  expect(() => orvane.on('matches-changed' as 'drift', () => undefined)).toThrow(
    'orvane.on: unknown event "matches-changed"',
  );
});
