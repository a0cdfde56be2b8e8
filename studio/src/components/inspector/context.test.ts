/*
 * Checks when an earlier write may still serve as the base for the next one. Both tests write one
 * part of an object field, then another part, and look at the last record handed to the owner to
 * see whether the first edit was carried over.
 */
import { expect, test, vi } from 'vitest';
import { createInspectorContext } from './context.ts';
import { RecentWrites } from './recentWrites.ts';

test('a value written after an undo keeps what the undo brought back', () => {
  const recentWrites = new RecentWrites();
  const onUpdateNode = vi.fn<(fields: Record<string, unknown>) => void>();
  const draw = (data: Record<string, unknown>, nodeId = 'rain') =>
    createInspectorContext({ data, nodeId, onUpdateNode, recentWrites, t: (_, text) => text ?? '' });
  const before = { look: { text: '雨' } };

  draw(before).setValue('look.text', '雨夜');
  // This record holds a different `look` object, so the remembered write is dropped. Otherwise the
  // next write would start from 雨夜 again.
  draw({ look: { text: '雨夜' } });
  draw(before).setValue('look.bold', true);
  expect(onUpdateNode).toHaveBeenLastCalledWith({ look: { text: '雨', bold: true } });

  // Another node was looked at in between, and this one never drawn with its new value.
  draw(before).setValue('look.text', '雪夜');
  // Drawing under another node id drops the write as well, although `look` was never seen to
  // change.
  draw({}, 'snow');
  draw(before).setValue('look.bold', false);
  expect(onUpdateNode).toHaveBeenLastCalledWith({ look: { text: '雨', bold: false } });
});

test('a value that its owner has refused is not written again with the next one', () => {
  const onUpdateNode = vi.fn<(fields: Record<string, unknown>) => void>();
  const data = { size: { w: 60, h: 40 } };
  const { setValue } = createInspectorContext({ data, onUpdateNode, t: (_, text) => text ?? '' });
  setValue('size.w', 500);
  const now = performance.now();
  // 11,000 ms is past the 10,000 ms for which a write counts, so `size.h` starts from the given
  // width of 60. Within that time it would start from 500.
  vi.spyOn(performance, 'now').mockReturnValue(now + 11_000);
  setValue('size.h', 41);
  expect(onUpdateNode).toHaveBeenLastCalledWith({ size: { w: 60, h: 41 } });
});
