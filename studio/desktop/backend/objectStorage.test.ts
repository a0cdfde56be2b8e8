/*
 * Puts and gets an object through signed addresses that an unpackaged studio leads to the
 * development backend, then checks that a packaged one passes the address on unchanged.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { startDevBackend } from '../../../tools/dev-backend/server.ts';
import { storageFetch } from './objectStorage.ts';

test('only a studio that runs from its sources leads signed addresses to the stand-in', async () => {
  const backend = await startDevBackend();
  onTestFinished(() => backend.close());
  const { storage } = backend;
  const led = storageFetch({ isPackaged: false }, backend.url);
  expect((await led(storage.sign('PUT', '包/a.zip'), { method: 'PUT', body: 'bytes' })).status).toBe(200);
  expect(await (await led(storage.sign('GET', '包/a.zip'))).text()).toBe('bytes');
  expect((await led(storage.sign('GET', '包/a.zip', -5))).status).toBe(403);

  // Replaced only now, since the requests above must really reach the backend.
  const platform = vi.spyOn(globalThis, 'fetch').mockResolvedValue(new Response());
  const address = storage.sign('GET', '包/a.zip');
  await storageFetch({ isPackaged: true }, backend.url)(address);
  expect(platform).toHaveBeenCalledWith(address, undefined);
});
