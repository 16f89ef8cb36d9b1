// Measures for how long the page's own thread works. Time that other programs take does not count.
import type { Page } from 'playwright-core';

/** Gives a function that runs an action, and then tells for how many ms the thread worked meanwhile. */
export async function watchWork(page: Page): Promise<(act: () => Promise<unknown>) => Promise<number>> {
  const devtools = await page.context().newCDPSession(page);
  await devtools.send('Performance.enable', { timeDomain: 'threadTicks' });
  const worked = async () => {
    const { metrics } = await devtools.send('Performance.getMetrics');
    return metrics.find(({ name }) => name === 'TaskDuration')!.value * 1000;
  };
  return async (act) => {
    const before = await worked();
    await act();
    return (await worked()) - before;
  };
}

/** Runs in the page: clicks on the element `click`, and ends when the element `until` has been painted. */
export async function painted({ click, until }: { click: string; until: string }): Promise<void> {
  document.querySelector<HTMLElement>(click)!.click();
  await new Promise<void>((resolve) => {
    const watcher = new MutationObserver(() => {
      if (document.querySelector(until) === null) return;
      watcher.disconnect();
      resolve();
    });
    watcher.observe(document.body, { childList: true, subtree: true });
  });
  await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
}

/** Runs in the page: ends when `count` elements of the kind `what` have been painted. */
export async function shown({ what, count }: { what: string; count: number }): Promise<void> {
  const frame = () => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
  while (document.querySelectorAll(what).length < count) await frame();
  await frame();
}
