import { expect, onTestFinished, test } from 'vitest';
import { ChatScroller } from './ChatScroller.ts';

test('the list stays where the author has opened something, and follows again when asked to', async () => {
  const list = document.createElement('div');
  list.style.cssText = 'height: 100px; overflow: auto';
  list.innerHTML = '<button aria-expanded="false">步骤</button><div style="height: 300px"></div>';
  document.body.append(list);
  const scroller = new ChatScroller();
  const detach = scroller.attach(list);
  onTestFinished(() => {
    detach();
    list.remove();
  });
  const messages = [{ role: 'user' }, { role: 'assistant' }];
  const draw = () => scroller.drawn(ChatScroller.pageOf(scroller.getPage(), 's', messages), messages, false);
  draw();
  const top = list.scrollTop;
  expect(top).toBeGreaterThan(0);

  list.querySelector('button')!.click();
  list.querySelector('div')!.style.height = '600px';
  await expect.poll(scroller.isAwayFromLatest.get).toBe(true);
  draw();
  expect(list.scrollTop).toBe(top);
  scroller.follow();
  draw();
  expect(list.scrollTop).toBeGreaterThan(top);
});
