import { DatabaseSync } from 'node:sqlite';
import { CodedError, coded, IPC_ERROR_PREFIX } from '@orvane/shared';
import { expect, it } from 'vitest';
import { CosmoUnavailableError } from '../cosmo/source.ts';
import { createAnswer, type Dispatch } from './dispatch.ts';

const lines: unknown[][] = [];
const cosmoLines: unknown[][] = [];
let failure: unknown = null;

/** Every handler answers with what it was asked. */
const answer = createAnswer({
  handlers: new Proxy({} as Dispatch['handlers'], {
    get: () => (request: unknown) => {
      if (failure !== null) throw failure;
      return { request };
    },
  }),
  log: (...line) => lines.push(line),
  cosmoLog: (...line) => cosmoLines.push(line),
}) as (channel: string, payload?: unknown) => Promise<unknown>;

/** The English text with which a request is refused; null when it is answered. */
async function refusal(channel: string, payload?: unknown): Promise<string | null> {
  try {
    await answer(channel, payload);
    return null;
  } catch (error) {
    return JSON.parse((error as Error).message.slice(IPC_ERROR_PREFIX.length)).text;
  }
}

const SETTINGS = 'settings.set';
const RETENTION = { mode: 'keep-all', days: 1, count: 1 };

const REQUESTS: [channel: string, payload: unknown, refusal: string | null][] = [
  ['app.info', undefined, null],
  ['app.info', null, 'app.info: takes no payload'],
  ['matches.list', undefined, null],
  ['matches.list', {}, null],
  ['matches.list', { limit: 500, before: '9223372036854775807' }, null],
  ['matches.list', null, 'matches.list: payload must be an object'],
  ['matches.list', [], 'matches.list: payload must be an object'],
  ['matches.list', { limit: 501 }, 'matches.list: limit must be a whole number from 1 to 500'],
  ['matches.list', { limit: null }, 'matches.list: limit must be a whole number from 1 to 500'],
  ['matches.list', JSON.parse('{"__proto__":1}'), 'matches.list: unexpected field "__proto__"'],
  ['matches.get', undefined, 'matches.get: payload must be an object'],
  ['matches.get', {}, 'matches.get: matchId is missing'],
  [
    'matches.get',
    { matchId: '9223372036854775808' },
    'matches.get: matchId must be a decimal string below 2^63',
  ],
  ['matches.get', { matchId: 12 }, 'matches.get: matchId must be a decimal string below 2^63'],
  ['matches.compareBuild', { matchId: '1', side: 'self', templateId: 2 ** 31 - 1 }, null],
  ['stats.get', { weekOf: null }, null],
  ['stats.get', { weekOf: '2026-09-27T19:00:00.000Z' }, null],
  [
    'stats.get',
    { weekOf: '2026-09-27T19:00:00Z' },
    'stats.get: weekOf must be a week start, a Sunday at 19:00 UTC as "2026-09-27T19:00:00.000Z", or null',
  ],
  ['opponents.setNote', { pseudonym: 'a'.repeat(64), text: 'x'.repeat(2000), tags: [] }, null],
  [
    'opponents.setNote',
    { pseudonym: 'a'.repeat(64), text: '', tags: ['x'.repeat(25)] },
    'opponents.setNote: tags must be at most 8 strings of at most 24 characters',
  ],
  ['capture.start', { interfaceId: '\\Device\\NPF_{1-2}' }, null],
  [
    'capture.start',
    { interfaceId: 'eth0\n' },
    'capture.start: interfaceId must be printable text of 1 to 256 characters',
  ],
  [SETTINGS, { evidenceRetention: RETENTION, locale: 'th', playRegion: null, updateFeedUrl: null }, null],
  [
    SETTINGS,
    { evidenceRetention: { ...RETENTION, days: 1.5 } },
    'Days to keep must be a whole number from 1 to 3,650.',
  ],
  [SETTINGS, { evidenceRetention: { ...RETENTION, count: '7' } }, 'settings.set: count must be a number'],
  [SETTINGS, { evidenceRetention: { mode: 'keep-all' } }, 'settings.set: days is missing'],
  [
    SETTINGS,
    { updateFeedUrl: `https://a/${'x'.repeat(2048)}` },
    'The update feed address is longer than 2,048 characters.',
  ],
  [SETTINGS, { dataDir: '/' }, 'settings.set: unexpected field "dataDir"'],
  ['cosmo.erase', { scope: 'boss' }, 'cosmo.erase: raidGroup is missing'],
  ['cosmo.erase', { scope: 'all', token: 'a'.repeat(32) }, null],
  ['cosmo.settings.set', { retention: { kind: 'keep-days', days: 3650 } }, null],
  [
    'cosmo.settings.set',
    { retention: { kind: 'keep-all', days: 1 } },
    'cosmo.settings.set: unexpected field "days"',
  ],
  ['cosmo.attempt', { battleUid: '0' }, 'cosmo.attempt: battleUid must not be 0'],
];

it('a request that differs in anything from what its channel takes is refused', async () => {
  for (const [channel, payload, text] of REQUESTS)
    expect(await refusal(channel, payload), `${channel} ${JSON.stringify(payload)}`).toBe(text);
});

/** SQLite's failure to read a file that is no database. */
function damagedDatabase(): unknown {
  const database = new DatabaseSync(import.meta.filename, { readOnly: true });
  try {
    database.exec('PRAGMA user_version');
    return null;
  } catch (error) {
    return error;
  } finally {
    database.close();
  }
}

it('a failure reaches the page in its own words, and the boss fights keep theirs', async () => {
  lines.length = 0;
  cosmoLines.length = 0;
  failure = new CodedError(coded('error.feed-not-confirmed'));
  expect(await refusal('settings.get')).toBe('The new update feed was not confirmed.');
  failure = new TypeError('');
  expect(await refusal('catalog.info')).toBe('TypeError');
  failure = damagedDatabase();
  expect(await refusal('matches.list')).toMatch(/^orvane\.sqlite is damaged\. Put back a copy/);
  failure = new CosmoUnavailableError();
  expect(await refusal('cosmo.bosses')).toContain('not open');
  failure = new Error('attempt 77 of Ann');
  expect(await refusal('cosmo.bosses')).toBe('Something went wrong with the Cosmo Gate records.');
  failure = Object.assign(new Error('attempt 77 of Ann'), { errcode: 13 });
  expect(await refusal('cosmo.bosses')).toBe('the disk is full');
  failure = null;
  expect(lines).toEqual([
    ['info', 'ipc.rejected', { channel: 'settings.get', code: 'error.feed-not-confirmed' }],
    ['warn', 'ipc.rejected', { channel: 'catalog.info', code: 'error.unexpected', error: 'TypeError' }],
    [
      'warn',
      'ipc.rejected',
      { channel: 'matches.list', code: 'error.record.damaged', error: 'file is not a database' },
    ],
  ]);
  expect(cosmoLines).toEqual([
    ['warn', 'cosmo.ipc-rejected', { channel: 'cosmo.bosses', code: 'store-unavailable' }],
    ['error', 'cosmo.ipc-rejected', { channel: 'cosmo.bosses', code: 'unexpected' }],
    ['error', 'cosmo.ipc-rejected', { channel: 'cosmo.bosses', code: 'unexpected' }],
  ]);
});
