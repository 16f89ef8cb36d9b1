// What the Share screen says of matches that have left this computer.
import type { ShareLogEntry, UploadStatus } from '@orvane/shared';
import { onTestFinished, test } from 'vitest';
import { openPage, startBrowser } from '../../tools/page/opened-page.ts';
import { sampleAnswers } from '../../tools/page/sample-answers.ts';
import { goToScreen } from '../../tools/page/ways.ts';

const REFUSED: ShareLogEntry = {
  id: '1',
  kind: 'upload-unconfirmed',
  exportedAt: '2027-01-02T03:04:05.678Z',
  destination: 'https://intake.example',
  contributions: 5,
  bytes: 82_100,
  sha256: 'e71860f0b530'.padEnd(64, '0'),
  appVersion: '0.1.0',
  publicKey: 'key',
};

test('the share log shows a refused bundle as soon as its upload has ended', async () => {
  const sample = sampleAnswers();
  const browser = await startBrowser();
  onTestFinished(async () => {
    await browser.close();
    sample.close();
  });
  const entries: ShareLogEntry[] = [];
  const waiting: UploadStatus = { ...(await sample.answer('upload.status')), state: 'waiting-for-batch' };
  const window = await openPage(browser, {
    answer: (channel, request) => {
      if (channel === 'share.log') return { entries, total: entries.length } as never;
      if (channel === 'upload.status') return waiting as never;
      return sample.answer(channel, request as never);
    },
  });
  const { page, push } = window;
  await goToScreen(window, 'share');
  await page.getByText('Nothing has left this machine yet').waitFor();
  await push('upload:status', { ...waiting, state: 'uploading' });
  entries.push(REFUSED);
  await push('upload:status', { ...waiting, state: 'up-to-date', refused: 5 });
  await page.getByText('may have reached').waitFor();
});
