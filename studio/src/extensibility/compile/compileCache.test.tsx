/*
 * Tests when a cached compile is used again, by counting the calls of a fake compiler. The steps
 * build on each other, since they share the files and the browser's cache.
 */
import { expect, test, vi } from 'vitest';
import { compileUnlessKept } from './compileCache.ts';

test('an extension is compiled again only when something that its compile has read is different, or the compiler', async () => {
  const files: Record<string, string> = { 'index.ts': 'first' };
  const compile = vi.fn(async (read: (path: string) => Promise<string | null>) => ({
    code: `${await read('index.ts')} ${await read('style.css')}`,
  }));
  const run = async (compiler = 'v1') =>
    (await compileUnlessKept([compiler, 'index.ts'], async (path) => files[path] ?? null, compile)).code;

  await caches.delete('compiled-extensions');
  // The missing `style.css` is recorded as an input too, so creating it later causes a new
  // compile.
  expect([await run(), await run()]).toEqual(['first null', 'first null']);
  files['README.md'] = 'not read';
  await run();
  expect(compile).toHaveBeenCalledTimes(1);

  files['style.css'] = 'red';
  expect(await run()).toBe('first red');
  files['index.ts'] = 'second';
  expect(await run()).toBe('second red');
  await run('v2');
  // The four are the first compile, two after changed files, and one for `v2`.
  expect(compile).toHaveBeenCalledTimes(4);

  const store = await caches.open('compiled-extensions');
  // The first text isn't complete JSON, and the second has no list of inputs. Both make the lookup
  // throw, which leads to a new compile.
  for (const damaged of ['{"inputs": [["ind', '{"inputs": 1}']) {
    for (const kept of await store.keys()) await store.put(kept, new Response(damaged));
    expect(await run()).toBe('second red');
  }
  await caches.delete('compiled-extensions');
});
