/*
 * Tests pop-out windows with real browser windows. The first tests drive the window registry
 * directly: reference counts, closing by the user and mirrored styles. The later ones render the
 * portal and check that a panel survives the moves between windows. After each test all windows
 * are closed and the storage is emptied, so no test inherits a window or its saved size.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react/pure';
import { page } from 'vitest/browser';
import { useWindowDocument } from '../windowDocument.ts';
import { DetachedWindowPortal } from './DetachedWindowPortal.tsx';
import {
  acquireDetachedWindow,
  closeAllDetachedWindows,
  getDetachedWindows,
  releaseDetachedWindow,
  subscribeDetachedWindows,
} from './windows.ts';

const SIZE = { width: 400, height: 500 };
const acquire = (id: string) => acquireDetachedWindow(id, SIZE)!;

afterEach(() => {
  // Closing a window stores its size, so the storage has to be cleared afterwards, or the next
  // test would open with that size instead of its own.
  closeAllDetachedWindows();
  localStorage.clear();
});

test('a window is open as long as somebody holds it, also while a panel changes hands', async () => {
  const counts: number[] = [];
  const unsubscribe = subscribeDetachedWindows(({ length }) => void counts.push(length));
  const { window: win } = acquire('chat');
  expect(acquire('chat').window).toBe(win);
  // Two holders release, which brings the count from 2 to 0 and schedules the close. The acquire
  // that follows in the same task cancels it.
  releaseDetachedWindow('chat');
  releaseDetachedWindow('chat');
  acquire('chat');
  // The wait is long enough for a close that was not cancelled to run.
  await new Promise((resolve) => void setTimeout(resolve, 20));
  expect(win.closed).toBe(false);

  releaseDetachedWindow('chat');
  await vi.waitFor(() => expect(win.closed).toBe(true));
  // The 0 comes from subscribing, the 1 from opening and the last 0 from closing. Acquiring an
  // open window again notifies nobody.
  expect(counts).toEqual([0, 1, 0]);
  expect(localStorage.getItem('hv-detached-win:chat')).toContain('"width"');
  unsubscribe();
});

test('who held a window that the user closed does not close the next one', async () => {
  const first = acquire('chat');
  const onUserClose = vi.fn<() => void>();
  first.onUserClose(onUserClose);
  first.window.close();
  await vi.waitFor(() => expect(onUserClose).toHaveBeenCalledTimes(1));

  const second = acquire('chat');
  // This late release names the old window, so it is ignored. Without that check it would lower
  // the new window's count from 1 to 0 and close it.
  releaseDetachedWindow('chat', first.window);
  await new Promise((resolve) => void setTimeout(resolve, 20));
  expect(getDetachedWindows()).toEqual([second.window]);
  expect(onUserClose).toHaveBeenCalledTimes(1);
});

test('a pop-out looks like the main window, also after it has changed', async () => {
  const { document: child } = acquire('chat');
  const style = document.head.appendChild(document.createElement('style'));
  style.textContent = 'p { color: rgb(1, 2, 3) }';
  document.body.classList.add('is-dimmed');
  const text = child.body.appendChild(child.createElement('p'));
  const colour = () => child.defaultView!.getComputedStyle(text).color;
  // The styles are copied by a mutation observer after the current code has run, so the colour is
  // polled.
  await expect.poll(colour).toBe('rgb(1, 2, 3)');
  // The pop-out takes over the main body's classes and then adds its own, which is why its own
  // comes last.
  expect([...child.body.classList]).toEqual(['is-dimmed', 'hv-detached-body']);
  style.textContent = 'p { color: rgb(4, 5, 6) }';
  await expect.poll(colour).toBe('rgb(4, 5, 6)');
  style.remove();
  await expect.poll(colour).not.toBe('rgb(4, 5, 6)');
  document.body.classList.remove('is-dimmed');
});

/**
 * The blank blocks give the box room to scroll, and the long paragraph wraps differently when the
 * width changes.
 */
function Chat() {
  const { document: shownIn } = useWindowDocument();
  return (
    <div data-testid="chat" data-detached={shownIn !== document} style={{ height: 100, overflow: 'auto' }}>
      <input aria-label="消息" />
      <div style={{ height: 1000 }} />
      <p>{'雨一直下。'.repeat(400)}</p>
      <p>灯亮了。</p>
      <div style={{ height: 1000 }} />
    </div>
  );
}

test('a panel moves out and back as it is, with its text and its place', async () => {
  const slot = document.body.appendChild(document.createElement('div'));
  const onRequestClose = vi.fn<() => void>();
  const view = (detached: boolean) => (
    <DetachedWindowPortal windowId="chat" title="助手" {...{ detached, onRequestClose }} inlineSlot={slot}>
      <Chat />
    </DetachedWindowPortal>
  );
  const { rerender } = await render(view(false));
  await page.getByLabelText('消息').fill('雨夜');
  // The test keeps this one element throughout. If the panel were rebuilt, the later checks on it
  // would fail.
  const chat = slot.querySelector<HTMLElement>('[data-testid=chat]')!;
  chat.scrollTop = 250;

  await rerender(view(true));
  const [win] = getDetachedWindows();
  expect([win?.document.title, chat.ownerDocument, chat.scrollTop]).toEqual(['助手', win?.document, 250]);
  expect(chat.dataset.detached).toBe('true');
  expect(chat.querySelector('input')?.value).toBe('雨夜');

  // Closing the window only asks the owner to take the panel back, so the test plays the owner and
  // renders it as not detached.
  win!.close();
  await vi.waitFor(() => expect(onRequestClose).toHaveBeenCalledTimes(1));
  await rerender(view(false));
  expect([slot.contains(chat), chat.scrollTop, chat.dataset.detached]).toEqual([true, 250, 'false']);

  // The pop-out has another width, so the text before this line is longer or shorter there.
  slot.style.width = '200px';
  // The last paragraph follows the long one, so its offset depends on how that text wraps.
  const line = chat.querySelector('p:last-of-type')!;
  const placeOfLine = () => Math.round(line.getBoundingClientRect().top - chat.getBoundingClientRect().top);
  line.scrollIntoView();
  const [offset, place] = [chat.scrollTop, placeOfLine()];
  await rerender(view(true));
  expect(placeOfLine()).toBe(place);
  // The changed offset proves that the text did wrap differently. Restoring the old number would
  // have shown another passage.
  expect(chat.scrollTop).not.toBe(offset);
  slot.remove();
});

test('a window that cannot be opened leaves the panel where it is', async () => {
  // Browsers return null when they block a pop-up.
  vi.spyOn(window, 'open').mockReturnValue(null);
  const onRequestClose = vi.fn<() => void>();
  await render(
    <DetachedWindowPortal windowId="chat" title="助手" detached onRequestClose={onRequestClose}>
      对话
    </DetachedWindowPortal>,
  );
  expect(onRequestClose).toHaveBeenCalledTimes(1);
});
