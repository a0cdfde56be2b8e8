import { beforeEach, expect, test, vi } from 'vitest';
import { createMinimalPloqSnapshot, type PloqSnapshot } from '#schema';
import { EditHistoryManager } from '../history/EditHistoryManager.ts';
import { listProjects, persistPloq } from './browserStore.ts';
import { BrowserWorks } from './browserWorks.ts';
import { OpenDocument } from './OpenDocument.ts';

// Without a page storage the works are held in memory, which behaves alike.

let userId = '';
let users = 0;
let work = new OpenDocument(new EditHistoryManager());
const page = {
  loadPloqBundle: vi.fn<(file: File) => Promise<PloqSnapshot>>(),
  clearSidecars: vi.fn<() => void>(),
  warnOfMemory: vi.fn<() => void>(),
  setSaveStatus: vi.fn<(status: string, message?: string) => void>(),
};
let works = new BrowserWorks(work, page);

beforeEach(() => {
  vi.clearAllMocks();
  vi.useFakeTimers({ now: 1_000_000 });
  vi.spyOn(console, 'warn').mockReturnValue();
  userId = `user-${++users}`;
  work = new OpenDocument(new EditHistoryManager());
  works = new BrowserWorks(work, page);
});

function edit(changes: { markdown?: string; bundleId?: string }): void {
  const { main, ...rest } = work.current!;
  const { markdown = rest.markdown, bundleId = main.meta.bundleId } = changes;
  work.work.edit(() => ({ ...rest, markdown, main: { ...main, meta: { ...main.meta, bundleId } } }));
}

const settle = (ms = 0) => vi.advanceTimersByTimeAsync(ms);
const stored = async () =>
  Object.fromEntries((await listProjects(userId)).map(({ bundleId, snapshot }) => [bundleId, snapshot.markdown]));

async function storeWork(bundleId: string): Promise<void> {
  await persistPloq(userId, createMinimalPloqSnapshot({ bundleId }));
  await settle(1);
}

test('the latest work opens, or a new one, and a burst of edits is stored once it is over', async () => {
  const signOut = works.signIn(userId);
  await settle(2000);
  const { bundleId } = work.current!.main.meta;
  expect(await stored()).toEqual({ [bundleId]: '' });
  edit({ markdown: 'a' });
  await settle(900);
  edit({ markdown: 'ab' });
  await settle(900);
  expect(await stored()).toEqual({ [bundleId]: '' });
  await settle(300);
  expect(await stored()).toEqual({ [bundleId]: 'ab' });
  expect(page.setSaveStatus.mock.lastCall).toEqual(['saved', undefined]);
  // The second one is stored before it is drawn.
  for (const markdown of ['abc', 'abcd']) edit({ markdown });
  await works.flush();
  await settle(2000);
  expect(page.setSaveStatus.mock.lastCall).toEqual(['saved', undefined]);

  expect(page.warnOfMemory).toHaveBeenCalledOnce();

  edit({ markdown: 'abcde' });
  signOut();
  works.signIn(userId);
  await settle();
  expect([work.current!.markdown, works.state.get().loading]).toEqual(['abcde', false]);
});

test('leaving a work right after an edit stores it, and later edits of the next one are its own', async () => {
  await storeWork('rain');
  await storeWork('harbour');
  works.signIn(userId);
  await settle();
  edit({ markdown: 'last words' });
  await works.loadFromRecent('rain');
  expect([work.current!.main.meta.bundleId, await stored()]).toEqual(['rain', { rain: '', harbour: 'last words' }]);
  edit({ markdown: 'drops' });
  await settle(2000);
  expect(await stored()).toEqual({ rain: 'drops', harbour: 'last words' });

  await works.loadFromRecent('gone');
  expect([works.state.get().loadError, work.current!.markdown]).toEqual(['项目 gone 已不在数据库中', 'drops']);
});

test('a new id moves the stored work, but never over another', async () => {
  await storeWork('harbour');
  await storeWork('rain');
  works.signIn(userId);
  await settle();
  edit({ bundleId: 'storm' });
  await settle(1000);
  edit({ markdown: 'thunder' });
  await settle(2000);
  expect(await stored()).toEqual({ harbour: '', storm: 'thunder' });

  edit({ bundleId: 'harbour' });
  await expect(works.flush()).rejects.toThrow('项目 ID harbour 已存在，不能覆盖其他本地项目');
  expect(page.setSaveStatus.mock.lastCall?.[0]).toBe('error');
  await works.loadFromRecent('storm');
  expect(work.current!.main.meta.bundleId).toBe('harbour');
  edit({ bundleId: 'wind' });
  await works.flush();
  expect(await stored()).toEqual({ harbour: '', wind: 'thunder' });
});

test('a tab never writes over what another one has made of the same work', async () => {
  await storeWork('rain');
  const other = new OpenDocument(new EditHistoryManager());
  works.signIn(userId);
  new BrowserWorks(other, page).signIn(userId);
  // Both store the work once more, which is no edit.
  await settle(2000);
  expect(page.setSaveStatus.mock.lastCall?.[0]).toBe('saved');
  edit({ markdown: 'mine' });
  await settle(2000);
  expect([await stored(), page.setSaveStatus.mock.lastCall?.[0]]).toEqual([{ rain: 'mine' }, 'saved']);

  other.work.edit((latest) => ({ ...latest, markdown: 'theirs' }));
  await settle(2000);
  expect(page.setSaveStatus.mock.lastCall).toEqual(['error', expect.stringContaining('另一个标签页改过这部作品')]);
  edit({ markdown: 'mine too' });
  await settle(2000);
  expect(await stored()).toEqual({ rain: 'mine too' });

  const { main } = other.current!;
  other.work.edit((latest) => ({ ...latest, main: { ...main, meta: { ...main.meta, bundleId: 'storm' } } }));
  await settle(2000);
  expect(await stored()).toEqual({ rain: 'mine too', storm: 'theirs' });
});

test('a bundle becomes a stored work; an unreadable one leaves nothing open and everything stored', async () => {
  await storeWork('harbour');
  works.signIn(userId);
  await settle();
  page.loadPloqBundle.mockResolvedValueOnce(createMinimalPloqSnapshot({ bundleId: 'rain' }));
  await works.loadBundleFromBrowser(new File([], 'rain.ploq'));
  expect([work.current!.main.meta.bundleId, await stored()]).toEqual(['rain', { rain: '', harbour: '' }]);

  edit({ markdown: 'drops' });
  page.loadPloqBundle.mockResolvedValueOnce(createMinimalPloqSnapshot({ bundleId: 'rain' }));
  await works.loadBundleFromBrowser(new File([], 'rain of yesterday.ploq'));
  const { bundleId } = work.current!.main.meta;
  expect(await stored()).toEqual({ rain: 'drops', harbour: '', [bundleId]: '' });

  edit({ markdown: 'snow' });
  page.loadPloqBundle.mockRejectedValueOnce(new Error('不是 PLOQ 包'));
  await works.loadBundleFromBrowser(new File([], 'notes.txt'));
  expect(works.state.get()).toMatchObject({ loadError: '不是 PLOQ 包', loading: false });
  expect([work.current, await stored()]).toEqual([null, { rain: 'drops', harbour: '', [bundleId]: 'snow' }]);
});

test('a bundle that is read while another user signs in stays with its own user', async () => {
  let finish: (read: PloqSnapshot) => void = () => {};
  page.loadPloqBundle.mockReturnValueOnce(new Promise((resolve) => (finish = resolve)));
  const signOut = works.signIn(userId);
  await settle();
  const loading = works.loadBundleFromBrowser(new File([], 'rain.ploq'));
  await settle();
  signOut();
  works.signIn(`${userId}-other`);
  await settle();
  const { bundleId } = work.current!.main.meta;
  finish(createMinimalPloqSnapshot({ bundleId: 'rain' }));
  await loading;
  expect([work.current!.main.meta.bundleId, 'rain' in (await stored())]).toEqual([bundleId, true]);
});

test('clearing puts a new work in the place of the open one alone, even while that is being stored', async () => {
  await storeWork('rain');
  await storeWork('harbour');
  works.signIn(userId);
  await settle();
  edit({ markdown: 'a' });
  const storing = works.flush();
  works.clearProject();
  await storing;
  await settle(3000);
  expect(await stored()).toEqual({ rain: '', [work.current!.main.meta.bundleId]: '' });
  expect(work.current!.main.meta.bundleId).not.toBe('harbour');
});
