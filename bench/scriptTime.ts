import type { Frame, Page } from '@playwright/test';

/** Counts the processor's milliseconds on the thread of a page or of a foreign frame in it: in scripts, or in all its tasks. */
export async function startThreadClock(target: Page | Frame, metric: 'ScriptDuration' | 'TaskDuration') {
  const page = 'page' in target ? target.page() : target;
  const devtools = await page.context().newCDPSession(target);
  await devtools.send('Performance.enable', { timeDomain: 'threadTicks' });
  return {
    async read() {
      const { metrics } = await devtools.send('Performance.getMetrics');
      return metrics.find(({ name }) => name === metric)!.value * 1000;
    },
    stop: () => devtools.detach(),
  };
}

/** Milliseconds that the page's own scripts run because of an action, until half a second after it. */
export async function scriptTime(page: Page, action: () => Promise<unknown>): Promise<number> {
  const clock = await startThreadClock(page, 'ScriptDuration');
  const before = await clock.read();
  await action();
  await page.waitForTimeout(500);
  const time = (await clock.read()) - before;
  await clock.stop();
  return time;
}
