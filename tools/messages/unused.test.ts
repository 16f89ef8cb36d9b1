import { expect, test } from 'vitest';
import { unusedMessages } from './unused.ts';

/**
 * Texts that nothing shows today, each with the reason. They stay translated, since another way to import or to update
 * would need them.
 */
const KEPT: Readonly<Record<string, string>> = {
  'import.missing': 'the player chooses among files that exist; one that has gone since is unreadable',
  'updater.check.noResult': 'a check always ends with an answer or a failure',
  'updater.disabled.unguarded': 'the updater itself refuses every address that is not https',
  'updater.download.noResult': 'a download always ends with a file or a failure',
};

test('every message is asked for somewhere', () => {
  expect(unusedMessages()).toEqual(Object.keys(KEPT));
});
