/*
 * Checks the words of the main process's menu, dialogs and boxes against exact texts, so a changed
 * catalog entry can fail here too. The interface language is state shared by all tests: they
 * switch it with `use`, and a hook puts English back after each one. Questions about updates get
 * the closest look, since their language and the values in them follow stricter rules than other
 * words.
 */
import { ENGLISH_STATE, type InterfaceLocale, setActiveLocale } from '@orvane/shared';
import { afterEach, expect, it } from 'vitest';
import {
  english,
  feedHost,
  formatCoded,
  importDialogText,
  saveDialogText,
  startFailureBox,
  t,
  updateQuestionText,
  verbatimLine,
} from './words.ts';

const use = (ui: InterfaceLocale) => setActiveLocale({ ...ENGLISH_STATE, ui });
afterEach(() => use('en'));

it('the menu and file dialogs follow the interface language', () => {
  use('ko');
  expect(t('menu.quit', { platform: 'darwin', app: 'Orvane' })).toBe('Orvane 종료');
  // `english` ignores the Korean set above, and the platform in the parameters chooses the
  // wording.
  expect(english('menu.quit', { platform: 'win32', app: 'Orvane' })).toBe('Exit');
  expect(importDialogText()).toEqual({
    title: '캡처 가져오기',
    captures: '캡처 파일 (PCAPNG, pcap)',
    allFiles: '모든 파일',
  });
  use('en');
  expect(saveDialogText()).toMatchObject({ title: 'Save the contribution bundle', words: { save: 'Save' } });
  expect(saveDialogText().words.exists('a.json')).toBe('a.json is already there. Replace it?');
});

it('a message that cannot be had shows its key', () => {
  expect(t('menu.app.about')).toBe('menu.app.about');
});

it('update questions stay English while the language is a draft', () => {
  const question = { step: 'download', feedUrl: 'https://feed.example:8443/x', version: '1.2.3' } as const;
  const inEnglish = {
    title: 'Orvane update',
    message: 'Download Orvane 1.2.3 from feed.example:8443?',
    detail:
      'The installer comes from the feed at https://feed.example:8443/x. The new version installs when you close Orvane.',
    accept: 'Download',
    cancel: 'Cancel',
  };
  expect(updateQuestionText(question)).toEqual(inEnglish);
  use('ko');
  expect(updateQuestionText(question)).toEqual(inEnglish);
  // The pseudo language is let through although it is no released translation. It decorates the
  // letters but leaves version and host intact, so `verbatimLine` keeps the line.
  use('en-XA');
  expect(updateQuestionText(question).message).toBe('⟦Đóŵñļóáđ Óŕṽáñé 1.2.3 ƒŕóɱ feed.example:8443?⟧');
});

it('the feed question says whether this build will use the feed', () => {
  const question = { step: 'feed', feedUrl: 'https://feed.example/x' } as const;
  expect(updateQuestionText({ ...question, updaterDisabled: true }).accept).toBe('Save this feed');
  expect(updateQuestionText({ ...question, updaterDisabled: false }).accept).toBe('Use this feed');
  // Text that does not parse as an address comes back unchanged.
  expect(feedHost('no address')).toBe('no address');
});

it('a line that alters a value is given in English', () => {
  // The version has turned into `1,2,3`, so the line no longer contains `1.2.3` and is replaced by
  // the English one.
  const mangled = () => 'Orvane 1,2,3 aus dem Netz laden?';
  const line = verbatimLine(mangled, 'dialog.update.install.message', { version: '1.2.3' });
  expect(line).toBe('Install Orvane 1.2.3 now?');
});

it('the start-up failure box words a coded reason and leaves a plain one as it is', () => {
  expect(startFailureBox('disk full')).toEqual({ title: 'Orvane could not start', content: 'disk full' });
  expect(formatCoded({ code: 'updater.disabled.build', text: '' })).toBe(
    'Updates are disabled in this build.',
  );
});
