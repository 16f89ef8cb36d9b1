import { mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { StoreError } from '@orvane/store';
import { expect, onTestFinished, test } from 'vitest';
import { startupFailureText } from './start-failures.ts';

test('a history that cannot be copied before it is migrated tells what to do', () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'orvane-start-'));
  onTestFinished(() => rmSync(dataDir, { recursive: true }));
  writeFileSync(join(dataDir, 'orvane.sqlite'), '');
  truncateSync(join(dataDir, 'orvane.sqlite'), 111.5 * 2 ** 20);
  const reasonOf = (errcode: number) => {
    const cause = Object.assign(new Error('what SQLite says'), { errcode });
    const refusal = new StoreError(
      'Could not',
      'pre-migration-copy',
      { migration: 19, reason: cause.message },
      { cause },
    );
    return startupFailureText(refusal, dataDir);
  };
  expect(reasonOf(13)).toMatchObject({ text: expect.stringContaining('112 MB of free space') });
  expect(reasonOf(5)).toMatchObject({ params: { reason: { code: 'error.record.locked' } } });
  expect(reasonOf(1)).toMatchObject({ params: { reason: { code: 'dialog.store.pre-migration-copy' } } });
});
