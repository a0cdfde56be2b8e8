/*
 * Checks in a real browser that `SafeImage` with `keepsFormer` does not hide itself while its
 * address changes.
 */
import { expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react/pure';
import { page } from 'vitest/browser';
import { testPicture } from '../testEditor.ts';
import { SafeImage } from './SafeImage.tsx';

test('a dropped picture stays in sight while it becomes a file of the project', async () => {
  const onLoad = vi.fn();
  const layerOf = async (width: number) => (
    <SafeImage keepsFormer alt="层" src={URL.createObjectURL(await testPicture(width))} onLoad={onLoad} />
  );
  const { rerender } = await render(await layerOf(40));
  await expect.element(page.getByAltText('层')).toBeVisible();
  // Visibility is set through the style attribute, so even a brief hiding during the swap would be
  // recorded here.
  const hidden = vi.fn();
  new MutationObserver(hidden).observe(page.getByAltText('层').element(), { attributeFilter: ['style'] });
  await rerender(await layerOf(50));
  // The second load marks the end of the swap.
  await expect.poll(() => onLoad.mock.calls.length).toBe(2);
  expect(hidden).not.toHaveBeenCalled();
});
