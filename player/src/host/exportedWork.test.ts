/*
 * Checks how `isOutdated` compares the loaded export with what the server holds, with page, script
 * tag and network replaced by stubs. A changed script name or a changed index counts as a newer
 * export, while a failed or silent request counts as none.
 */
import { expect, test, vi } from 'vitest';
import { isOutdated } from './exportedWork.ts';

const PAGE = '<script type="module" src="./assets/index-1.js"></script>';
const INDEX = { 'rain.mp4': { relativePath: 'rain.mp4', fileName: '1.mp4', size: 1 } };
const RENAMED = { 'rain.mp4': { ...INDEX['rain.mp4'], fileName: '2.mp4' } };

test.each([
  ['the same export', PAGE, INDEX, false],
  ['renamed media', PAGE, RENAMED, true],
  ['a newer player', PAGE.replace('index-1', 'index-2'), INDEX, true],
  ['a page that is just being replaced', undefined, RENAMED, false],
])('only another export outdates the page: %s', async (_, page, index, isNew) => {
  vi.stubGlobal('location', { href: 'http://works.test/' });
  vi.stubGlobal('document', { querySelector: () => ({ getAttribute: () => './assets/index-1.js' }) });
  vi.stubGlobal('fetch', async (address: string) => {
    // An undefined page becomes a 404, which makes `isOutdated` answer false although the index
    // beside it has changed from 1.mp4 to 2.mp4.
    const text = address.endsWith('.json') ? JSON.stringify(index) : page;
    return new Response(text, { status: text === undefined ? 404 : 200 });
  });
  expect(await isOutdated(INDEX)).toBe(isNew);
});

test('on a line that has fallen silent nobody waits for a newer export', async () => {
  vi.useFakeTimers();
  vi.stubGlobal('location', { href: 'http://works.test/' });
  // Fake timers don't drive the native `AbortSignal.timeout`, so this one counts with the faked
  // `setTimeout`.
  vi.spyOn(AbortSignal, 'timeout').mockImplementation((ms) => {
    const end = new AbortController();
    setTimeout(() => end.abort(), ms);
    return end.signal;
  });
  vi.stubGlobal('fetch', (address: string, { signal }: RequestInit) =>
    address.endsWith('.json')
      ? new Promise((_, reject) => signal?.addEventListener('abort', reject))
      : Promise.resolve(new Response(PAGE)),
  );
  const onAnswer = vi.fn();
  void isOutdated({}).then(onAnswer);
  // Goes past the 5 s limit of `isOutdated`.
  await vi.advanceTimersByTimeAsync(6000);
  expect(onAnswer).toHaveBeenCalledWith(false);
});
