/*
 * Drives a `ChatScroller` with a real scrolling list, whose content is resized by hand between
 * drawings.
 */
import { expect, onTestFinished, test } from 'vitest';
import { ChatScroller } from './ChatScroller.ts';

test('the list stays where the author has opened something, and follows again once they are back at its end', async () => {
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

  const fold = async (height: number) => {
    list.querySelector('button')!.click();
    list.querySelector('div')!.style.height = `${height}px`;
    // The scroller reads the distance to the end one frame after the click, so the next drawing
    // has to wait for that.
    for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame);
    draw();
  };
  await fold(340);
  expect([list.scrollTop, scroller.isAwayFromLatest.get()]).toEqual([top, false]);
  // Folding back brings the view to the end again, which restarts the following, so the next 40px
  // of growth are followed.
  await fold(300);
  list.querySelector('div')!.style.height = '340px';
  draw();
  expect(list.scrollTop).toBe(top + 40);

  // Growing from 340px to 640px leaves 300px below the view, over the limit of 60px. Scrolling
  // 250px down leaves 50px, and the following starts again.
  await fold(640);
  expect([list.scrollTop, scroller.isAwayFromLatest.get()]).toEqual([top + 40, true]);
  list.scrollTop += 250;
  scroller.scrolled();
  draw();
  expect(list.scrollTop).toBe(top + 340);
});
