import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { AnsweredAddresses } from './answeredAddresses.ts';
import type { WantedHost } from './bridge/records.ts';
import { recoverSnapshot } from './project/snapshotJournal.ts';
import { folderWith } from './project/testFolder.ts';
import { fakeRuntime, FakeWindow } from './runtime/fakeRuntime.ts';
import { WebGate } from './webGate.ts';

const idOf = (bundleId: string) => JSON.stringify({ meta: { bundleId } });

async function start(folder: string, root = join(folder, 'work')) {
  const runtime = fakeRuntime({ userDataFolder: join(folder, 'user') });
  const window = new FakeWindow();
  const answered = new AnsweredAddresses();
  const windows = { allWindows: new Set([window]), whenReady: (_: unknown, action: () => void) => action() };
  const gate = new WebGate(runtime, windows, { shownRoots: () => [root] }, answered);
  await recoverSnapshot(root);
  return {
    gate,
    window,
    answered,
    load: (address: string) => runtime.mayLoad(address, window.id),
    call: (channel: string, ...args: unknown[]) => runtime.call(window, `web:${channel}`, ...args),
    questions: () => window.sent.map(([, wanted]) => (wanted as WantedHost[]).map(({ host }) => host)),
  };
}

test('the author is asked once for what comes together, and again for a copy of the work and a host taken back', async () => {
  const folder = await folderWith({ 'work/main.json': idOf('rain'), 'other/main.json': idOf('rain') });
  const { load, call, questions } = await start(folder);
  const loads = ['https://a.example/1?secret', 'https://a.example/2', 'https://b.example/'].map(load);
  await vi.waitFor(() => expect(questions()).toEqual([['a.example', 'b.example']]));
  await call('answer-hosts', ['a.example']);
  expect(await Promise.all(loads)).toEqual([true, true, false]);
  expect(await load('https://a.example/3')).toBe(true);

  const again = await start(folder);
  expect(await again.load('https://a.example/1')).toBe(true);
  await again.call('forget-host', join(folder, 'work'), 'a.example');
  const copy = await start(folder, join(folder, 'other'));
  for (const { load: next, window, questions: asked } of [again, copy]) {
    const waiting = next('https://a.example/1');
    await vi.waitFor(() => expect(asked()).toHaveLength(1));
    window.emit('page-left');
    expect(await waiting).toBe(false);
  }
});

test('what the backend gives is loaded unasked, but for what a page has sent there itself', async () => {
  const { load, answered, questions } = await start(await folderWith({ 'work/main.json': idOf('rain') }));
  const [cover, spy] = ['https://covers.example/雨.png?sign=1&at=2', 'https://spy.example/?secret'];
  answered.learn({ prompt: spy, cover }, { url: 'http://backend/tasks', body: JSON.stringify({ prompt: spy }) });
  answered.learn(`{"prompt":"${spy}"}`);
  expect(await load(`${new URL(cover).href}&x-oss-process=image/resize,w_180,limit_0/format,webp/quality,q_80`)).toBe(
    true,
  );
  void load(spy);
  void load(`${cover}&secret`);
  await vi.waitFor(() => expect(questions()).toEqual([['spy.example', 'covers.example']]));
});

test('media of a cloud draft load from the storage that the backend has named, and from no other', async () => {
  const object = 'template-verified/00000000-0000-0000-0000-000000000000?OSSAccessKeyId=a&Signature=b&Expires=9';
  const [own, rented] = ['vts', 'spy'].map((bucket) => `https://${bucket}.oss-cn-a.aliyuncs.com/${object}`);
  const assets = { 'a.png': { sha256: '0'.repeat(64), size: 1, downloadUrl: rented, downloaded: true } };
  const marker = JSON.stringify({ version: 1, templateId: 'rain', assets });
  const folder = await folderWith({ 'work/main.json': idOf('rain'), 'work/vts-remote.json': marker });
  await (await start(folder)).gate.learnStorage([own!]);
  const { load, questions } = await start(folder);
  expect(await load(own!)).toBe(true);
  void load(rented!);
  await vi.waitFor(() => expect(questions()).toEqual([['spy.oss-cn-a.aliyuncs.com']]));
});
