import { expect, test } from 'vitest';
import { powerShellQuote, regReadScript } from './windows-registry.ts';

test('a registry script holds names as literals that cannot end early', () => {
  expect(powerShellQuote("it's ’here’")).toBe("'it''s ’’here’’'");
  expect(regReadScript('hkcu\\A', 'B')).toContain("-LiteralPath 'Registry::HKEY_CURRENT_USER\\A' -Name 'B'");
});
