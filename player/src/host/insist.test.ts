/*
 * Plays broken connections to `fetchWhole` and `isCutOff` through a stubbed `fetch`. One download
 * dies midway and its successor crawls, on a fake clock that shows when `usePatience` reports
 * being stuck; later, several requests hang before one succeeds.
 */
import { expect, test, vi } from 'vitest';
import { effectScope } from 'vue';
import { usePatience } from '../shell/patience.ts';
import { fetchWhole, isCutOff } from './insist.ts';

const SECOND = 1000;

test('a file whose line falls silent is given up and asked for by another address; a slow one is awaited without a word', async () => {
  vi.useFakeTimers();
  vi.stubGlobal('window', new EventTarget());
  vi.stubGlobal('location', { href: 'http://works.test/' });
  const asked: { address: string; signal: AbortSignal }[] = [];
  vi.stubGlobal('fetch', async (address: string, { method, signal }: { method?: string; signal: AbortSignal }) => {
    // HEAD requests stay out of `asked`, so its first entry is the first download.
    if (method === 'HEAD') return new Response();
    asked.push({ address, signal });
    const isDead = asked.length === 1;
    let part = 0;
    const body = new ReadableStream({
      async pull(controller) {
        // After its first part at 5 s, the dead body stays silent and fails only once its signal
        // aborts.
        if (isDead && part > 0)
          return new Promise<void>((_, reject) => signal.addEventListener('abort', () => reject(signal.reason)));
        await new Promise((resolve) => setTimeout(resolve, 5 * SECOND));
        // Six parts and the close, each after 5 s, make the slow body last 35 s.
        if (part === 6) controller.close();
        else controller.enqueue(new TextEncoder().encode(`${part++}`));
      },
    });
    return new Response(body);
  });
  const file = fetchWhole('./bundle.json');
  const { isStuck } = effectScope().run(() => usePatience(() => true))!;
  await vi.advanceTimersByTimeAsync(50 * SECOND);
  expect(isStuck.value).toBe(false);
  await vi.advanceTimersByTimeAsync(10 * SECOND);
  expect(isStuck.value).toBe(true);
  // The part that the dead download did deliver is dropped; keeping it would give 0012345.
  expect(await (await file).body.text()).toBe('012345');
  expect(asked.map(({ address }) => address)).toEqual(['./bundle.json', './bundle.json?again=1']);
  expect(asked.map(({ signal }) => signal.aborted)).toEqual([true, false]);
});

test('dead connections that a break has left don’t hide that the server is back', async () => {
  vi.stubGlobal('location', { href: 'http://works.test/' });
  let dead = 5;
  // The first five calls stay pending forever, and the sixth gets an answer.
  vi.stubGlobal('fetch', () => (dead-- > 0 ? new Promise(() => undefined) : Promise.resolve(new Response())));
  expect(await isCutOff()).toBe(false);
});
