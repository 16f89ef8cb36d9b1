// The settings in a real browser: a refused value stands beside its field, and nothing typed is lost.
import { coded, type SettingsPatch } from '@orvane/shared';
import { afterAll, expect, test } from 'vitest';
import type { OpenedPage } from '../../tools/page/opened-page.ts';
import { sampleAnswers } from '../../tools/page/sample-answers.ts';
import { openPage, withBrowser } from './browser.ts';

const sample = sampleAnswers();
afterAll(sample.close);
/**
 * The tests share this window and build on each other in order. The second starts from the 30 days
 * that the first has saved, and the third has to stay last, since it leaves the page in Japanese,
 * where the English names used above find nothing.
 */
let window: OpenedPage;
/**
 * A patch is added once its wait is over and before it is checked, so refused ones are in here
 * too.
 */
const patches: SettingsPatch[] = [];
/** The next save waits for this. */
let saving: Promise<void> | undefined;

withBrowser(async () => {
  window = await openPage({
    answer: async (channel, request) => {
      if (channel === 'settings.set') {
        // Undefined until the second test sets it, and then nothing is held back. While the
        // promise is pending, the patch is not in the list yet.
        await saving;
        const patch = request as SettingsPatch;
        patches.push(patch);
        // Only 0 days are refused here. The first test gets there by clearing the field, so an
        // empty field has to arrive as 0.
        if (patch.evidenceRetention?.days === 0) {
          const refusal = coded('error.settings.retention-days', { min: 1, max: 3650 });
          // The code and its bounds travel as JSON behind the prefix. The page has to turn min 1
          // and max 3650 into "from 1 to 3,650".
          throw new Error(`orvane-error:${JSON.stringify(refusal)}`);
        }
      }
      return sample.answer(channel, request);
    },
  });
  await window.page.click('[data-rail] [data-screen="settings"]');
  await window.page.getByText('Evidence retention').first().waitFor();
  await window.settled();
});

test('a refused number is told beside its field, stays as typed, and can be mended', async () => {
  const { page } = window;
  const save = page.getByRole('button', { name: 'Save changes' });
  expect(await save.isDisabled()).toBe(true);
  await page.getByLabel('Start capture when Orvane opens').check();
  await page.getByLabel('Keep slices for a number of days').check();
  const days = page.getByLabel('Days to keep');
  await days.fill('');
  await save.click();
  const words = 'Days to keep must be a whole number from 1 to 3,650.';
  await page.getByText(`Settings were not saved: ${words}`).waitFor();
  expect(await page.locator('.field', { has: days }).getByText(words).isVisible()).toBe(true);
  expect([await days.inputValue(), await days.getAttribute('aria-invalid')]).toEqual(['', 'true']);

  // The refused number stays in sight when another choice is selected, even in a small window.
  await page.setViewportSize({ width: 427, height: 287 });
  await page.getByLabel('Keep every evidence slice').check({ timeout: 5_000 });
  await page.setViewportSize({ width: 1280, height: 860 });
  await save.click();
  await page.locator('.field', { has: days }).getByText(words).waitFor();
  await page.getByLabel('Keep slices for a number of days').check();
  await days.fill('30');
  await save.click();
  await page.getByText('Settings saved.').waitFor();
  // The box for capture was ticked before the refusal and has to be in this patch still: a refused
  // save drops no other change.
  expect(patches.at(-1)).toMatchObject({
    evidenceRetention: { mode: 'keep-days', days: 30 },
    launchCaptureOnStart: true,
  });
  expect(await save.isDisabled()).toBe(true);

  // The button is in sight even at the last setting, and is disabled again when the change is taken back.
  const lookForData = page.getByLabel('Check for newer game data when Orvane opens');
  await lookForData.check();
  expect([await save.isDisabled(), (await save.boundingBox())!.y > 0]).toEqual([false, true]);
  await lookForData.uncheck();
  expect(await save.isDisabled()).toBe(true);
});

test('what is changed while a save runs is kept for the next one', async () => {
  const { page } = window;
  const save = page.getByRole('button', { name: 'Save changes' });
  const days = page.getByLabel('Days to keep');
  const hold = Promise.withResolvers<void>();
  // This must be set before the click, or the save would run through before 32 is typed.
  saving = hold.promise;
  await days.fill('31');
  await save.click();
  await days.fill('32');
  hold.resolve();
  await save.waitFor();
  // The patch has the 31 of the moment of the click, while the field keeps the 32 that was typed
  // during the wait. As 32 is not saved, the button has to be enabled again.
  expect([patches.at(-1)?.evidenceRetention?.days, await days.inputValue()]).toEqual([31, '32']);
  expect(await save.isDisabled()).toBe(false);
});

test('a saved language is the language of everything at once, and leaves the keyboard on its screen', async () => {
  const { page } = window;
  // Passes the events of the sample on to the page until end is called.
  const end = sample.subscribe((event, payload) => void window.push(event, payload));
  await page.locator('.field', { hasText: 'Names and descriptions' }).locator('select').selectOption('ja');
  await page.getByLabel('Use the machine translation preview').check();
  await page.getByRole('button', { name: 'Save changes' }).click();
  await page.getByText('設定を保存しました。').first().waitFor();
  expect(await page.getByText('Settings saved.').count()).toBe(0);
  expect(await page.locator('[data-rail] [data-screen="settings"]').textContent()).toBe('設定');
  expect(await page.locator('.pane:focus', { hasText: '設定' }).count()).toBe(1);
  end();
});
