/*
 * Renders the performance settings against the real shared state and walks through one session:
 * hardware found, a knob changed, a mode chosen, the custom values cleared. That state outlives a
 * test, so it is put back afterwards.
 */
import { afterEach, expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { getPerfState, type HardwareDimensions, setPerfState } from '#studio/state/performance/knobs.ts';
import { pushToConsumers, resetPerfProfile } from '#studio/state/performance/profile.ts';
import { PerformanceSettingsDialog } from './PerformanceSettingsDialog.tsx';

/**
 * Taken on loading, before the test changes anything.
 */
const initial = getPerfState();
afterEach(() => {
  resetPerfProfile();
  setPerfState(initial);
  pushToConsumers(initial.knobs);
  // Comes last, so that whatever the calls above may store is removed too.
  localStorage.clear();
});

test('the settings show the machine and what is in force, and change it', async () => {
  const screen = await render(<PerformanceSettingsDialog open onCancel={() => undefined} />);
  // No hardware is known yet. Setting dims below must update the open dialog.
  await expect.element(page.getByText('探测中…')).toBeVisible();
  const dims: HardwareDimensions = {
    gpuClass: 'dedicated',
    cpuClass: 'strong',
    ramClass: 'ample',
    gpuModel: 'GeForce RTX 4070',
    vramMb: 12288,
    cpuCores: 12,
    ramGb: 32,
    source: 'desktop',
  };
  setPerfState({ dims });
  for (const text of ['GeForce RTX 4070 · 12288MB', '12 逻辑核心', '充沛', '32 GB', '充足']) {
    await expect.element(page.getByText(text, { exact: true })).toBeVisible();
  }
  await page.getByRole('button', { name: '自动保存节奏' }).click();
  await page.getByRole('menuitemradio', { name: '省力（8 秒）' }).click();
  expect(getPerfState().knobs.saveDelayMs).toBe(8000);
  // Changing a single knob switches the mode to custom.
  await expect
    .element(page.getByRole('button', { name: '自定义', exact: true }))
    .toHaveAttribute('aria-pressed', 'true');
  await page.getByRole('button', { name: '低耗' }).click();
  // The button is still there after another mode was chosen, so choosing one does not discard the
  // custom values. Clearing them also returns to the automatic mode.
  await page.getByRole('button', { name: '清除自定义设置' }).click();
  await expect.element(page.getByRole('button', { name: '自动（推荐）' })).toHaveAttribute('aria-pressed', 'true');
  await expect.element(page.getByRole('button', { name: '清除自定义设置' })).not.toBeInTheDocument();
  await screen.unmount();
});
