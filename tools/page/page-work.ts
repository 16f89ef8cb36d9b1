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

interface Painted {
  click: string;
  until: string;
  count: number;
}

/** Runs in the page: clicks on the element `click`, and ends when `count` elements `until` have been painted. */
export async function painted({ click, until, count }: Painted): Promise<void> {
  const frame = () => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
  document.querySelector<HTMLElement>(click)!.click();
  while (document.querySelectorAll(until).length < count) await frame();
  await frame();
}
