import type { CDPSession, KeyInput, Page } from 'puppeteer-core';
import { median } from './times';

const keys = 60;

/** Waits until the page has drawn the last change. */
export const settle = (page: Page) =>
  page.evaluate(() => new Promise((done) => requestAnimationFrame(() => setTimeout(done, 5))));

/** The time for which the page's main thread has worked so far, in milliseconds. */
export async function busyTime(session: CDPSession): Promise<number> {
  const { metrics } = await session.send('Performance.getMetrics');
  return metrics.find(({ name }) => name === 'TaskDuration')!.value * 1000;
}

/**
 * Measures the time that one key takes on the page's main thread, in milliseconds, with all work that follows from it.
 * The keys go to the focused text.
 */
export async function costOfKey(page: Page): Promise<number> {
  const session = await page.createCDPSession();
  await session.send('Performance.enable', { timeDomain: 'threadTicks' });
  const measure = async (times: number, act: (time: number) => unknown) => {
    const costs: number[] = [];
    let before = await busyTime(session);
    for (let time = 0; time < times; time += 1) {
      await act(time);
      await settle(page);
      const after = await busyTime(session);
      costs.push(after - before);
      before = after;
    }
    return costs;
  };
  const idle = await measure(20, () => {});
  const typing = await measure(keys, (time) => page.keyboard.press('the rain fell '[time % 14] as KeyInput));
  await session.detach();
  // The first keys are slower.
  return median(typing.slice(10)) - median(idle);
}
