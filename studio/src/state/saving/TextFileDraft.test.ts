import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createMinimalPloqSnapshot } from '#schema';
import { withMeta } from '../document/metaEdits.ts';
import { openDocument } from '../document/openWork.ts';
import { versionOf } from '../files/changeText.ts';
import { finishLastWrites } from './lastWrites.ts';
import { openTestWork } from './testWork.ts';
import { saveUnwrittenTexts, TextFileDraft, unwrittenTexts } from './TextFileDraft.ts';

const writeTextFile = vi.fn<(path: string, text: string) => Promise<void>>();
const written = () => writeTextFile.mock.calls.map(([, text]) => text);

async function open(answer: Response): Promise<TextFileDraft> {
  vi.stubGlobal('fetch', () => Promise.resolve(answer));
  const draft = TextFileDraft.of('/rain', 'a.txt');
  await draft.reloadFromDisk();
  vi.useFakeTimers();
  return draft;
}

beforeEach(() => {
  writeTextFile.mockReset().mockResolvedValue();
  vi.stubGlobal('vantoroDesktop', { project: { writeTextFile, pathExists: async () => false } });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  unwrittenTexts.clear();
});

test('a burst of edits is one write, and an edit back to the old text during it is written after it', async () => {
  const draft = await open(new Response('old'));
  let finish = () => {};
  writeTextFile.mockReturnValueOnce(new Promise((resolve) => (finish = resolve)));
  for (const text of ['n', 'ne', 'new']) {
    draft.setContent(text);
    await vi.advanceTimersByTimeAsync(700);
  }
  await vi.advanceTimersByTimeAsync(100);
  draft.setContent('old');
  await vi.advanceTimersByTimeAsync(800);
  expect(written()).toEqual(['new']);
  finish();
  await saveUnwrittenTexts();
  expect([written(), draft.state.get().saveStatus, unwrittenTexts.size]).toEqual([['new', 'old'], 'saved', 0]);
});

test('a text that cannot be written stops the closing, and is there again when its file is opened in the same work', async () => {
  const openWork = (bundleId: string) => openTestWork(createMinimalPloqSnapshot({ bundleId }), '/rain');
  openWork('rain');
  const draft = await open(new Response('old'));
  writeTextFile.mockRejectedValue(new Error('ENOSPC: no space'));
  draft.setContent('last words');
  // The view that is left meanwhile has it written too.
  for (const end of await Promise.allSettled([finishLastWrites(), draft.flush()]))
    expect(end).toMatchObject({ reason: { message: expect.stringContaining('磁盘空间不足') } });
  writeTextFile.mockReset().mockResolvedValue();
  // The author may give the work another id.
  openDocument.work.edit((latest) => withMeta(latest, { ...latest.main.meta, bundleId: 'storm' }));
  openDocument.showLatest();
  openWork('storm');
  expect(TextFileDraft.of('/rain', 'a.txt').state.get().content).toBe('last words');
  openWork('another');
  const namesake = await open(new Response('other'));
  namesake.setContent('other words');
  await saveUnwrittenTexts();
  openWork('rain');
  expect([TextFileDraft.of('/rain', 'a.txt').state.get().content, written()]).toEqual(['last words', ['other words']]);
  await saveUnwrittenTexts();
  expect(written()).toEqual(['other words', 'last words']);
});

test('what somebody else has written is shown, unless there are edits already: their text names the version that it was made from', async () => {
  const draft = await open(new Response('old'));
  const onDisk = (text: string) => vi.stubGlobal('fetch', async () => new Response(text));
  onDisk('theirs');
  await draft.followDisk();
  expect(draft.state.get().content).toBe('theirs');

  draft.setContent('mine');
  onDisk('theirs too');
  await draft.followDisk();
  await draft.flush();
  // The main process keeps what the file holds, unless it is this.
  expect(writeTextFile.mock.calls).toEqual([['/rain/a.txt', 'mine', undefined, versionOf('theirs')]]);
});

test.each([
  ['missing', new Response('', { status: 404 }), { loadError: expect.stringContaining('无法读取文件内容') }],
  ['in GBK', new Response(new Uint8Array([0xc4, 0xe3, 0xba, 0xc3])), { content: '你好', encoding: 'GB18030' }],
  ['in UTF-16', new Response(new Uint8Array([0xff, 0xfe, 0x60, 0x4f])), { content: '\uFEFF你', encoding: 'UTF-16LE' }],
  ['no text', new Response(new Uint8Array([0x61, 0xff])), { content: 'a\uFFFD', encoding: null }],
  ['huge', new Response('x', { headers: { 'Content-Length': String(2 ** 30) } }), { isTooLarge: true }],
])('nothing is written over a file that is %s', async (_, answer, state) => {
  const draft = await open(answer);
  draft.setContent('x');
  await draft.saveNow();
  expect(draft.state.get()).toMatchObject(state);
  expect(written()).toEqual([]);
});
