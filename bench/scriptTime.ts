import type { Page } from '@playwright/test';

/** Milliseconds that the page's own scripts run because of an action, until half a second after it. */
export async function scriptTime(page: Page, action: () => Promise<unknown>): Promise<number> {
  const devtools = await page.context().newCDPSession(page);
  await devtools.send('Performance.enable');
  const total = async () => {
    const { metrics } = await devtools.send('Performance.getMetrics');
    return metrics.find(({ name }) => name === 'ScriptDuration')!.value * 1000;
  };
  const before = await total();
  await action();
  await page.waitForTimeout(500);
  const time = (await total()) - before;
  await devtools.detach();
  return time;
}
