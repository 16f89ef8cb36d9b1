// The Share screen: what it asks the player, and what it says of matches that have left this computer.
import type { ShareLogEntry, UploadStatus } from '@orvane/shared';
import { afterAll, expect, onTestFinished, test } from 'vitest';
import { sampleAnswers } from '../../tools/page/sample-answers.ts';
import { goToScreen } from '../../tools/page/ways.ts';
import { openPage, withBrowser } from './browser.ts';

/**
 * The 5 contributions match the 5 refused in the status that the second test pushes. The hash is
 * filled up to 64 characters.
 */
const REFUSED: ShareLogEntry = {
  id: '1',
  kind: 'upload-unconfirmed',
  exportedAt: '2026-12-30T03:04:05.678Z',
  destination: 'https://intake.example',
  contributions: 5,
  bytes: 82_100,
  sha256: 'e71860f0b530'.padEnd(64, '0'),
  appVersion: '0.1.0+a3f0c2d',
  publicKey: 'key',
};

const sample = sampleAnswers();
afterAll(sample.close);

withBrowser();

test('a player who has answered where they live can turn sharing on, and off again, also without a service', async () => {
  const window = await openPage({ answer: sample.answer });
  // Registered right after opening, so the window is closed even when an expectation fails.
  onTestFinished(() => window.close());
  const { page } = window;
  const sharing = page.getByLabel('Share my ranked matches');

  await goToScreen(window, 'share');
  await page.getByText('Answer where you live above to share.').waitFor();
  expect(await sharing.isDisabled()).toBe(true);
  await page.getByLabel('Where you live').selectOption('Somewhere else');
  await page.getByLabel('I am 16 or older').click();
  for (const isOn of [true, false]) {
    await sharing.click();
    // Polled, because the box may change only some time after the click.
    await expect.poll(() => sharing.isChecked()).toBe(isOn);
  }
});

test('the share log shows a bundle as soon as its upload or sharing has ended, with all that is known of it', async () => {
  // The answer below reads this array anew at each request, so an added entry shows only if the
  // page asks for the log again.
  const entries: ShareLogEntry[] = [];
  const waiting: UploadStatus = {
    ...(await sample.answer('upload.status')),
    state: 'waiting-for-batch',
    sharing: true,
  };
  const window = await openPage({
    width: 960,
    answer: (channel, request) => {
      if (channel === 'share.log') return { entries, total: entries.length } as never;
      // This answer stays the same throughout. Only the pushed events tell the page that an upload
      // has moved on.
      if (channel === 'upload.status') return waiting as never;
      return sample.answer(channel, request);
    },
  });
  onTestFinished(() => window.close());
  const { page, push } = window;
  await goToScreen(window, 'share');
  // The empty log has to be on screen before an entry is added. Otherwise the first reading could
  // already hold it, and nothing would be proved about the second.
  await page.getByText('Nothing has left this machine yet').waitFor();
  await push('upload:status', { ...waiting, state: 'uploading' });
  entries.push(REFUSED);
  await push('upload:status', { ...waiting, state: 'up-to-date', refused: 5 });
  await page.getByText('may have reached').waitFor();
  entries.push({ ...REFUSED, id: '2' });
  await push('upload:status', { ...waiting, state: 'off', sharing: false });
  // One row with these words is there from before, so waiting for the text would prove nothing.
  // The count has to reach 2, which shows that turning sharing off also reads the log again.
  await expect.poll(() => page.getByText('may have reached').count()).toBe(2);
  await window.settled();
  // The Tab key stops at a table only when its columns need to be scrolled.
  expect(await page.locator('.table-frame[tabindex]').count()).toBe(0);
});
