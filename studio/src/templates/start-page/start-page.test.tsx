import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react/pure';
import { page, userEvent } from 'vitest/browser';
import { DialogHost, DialogProvider, useDialog } from '#studio/components/dialog/dialogs.tsx';
import { Notices } from '#studio/components/notice.tsx';
import type { RecentProject, TrashedProject } from '#studio/platform/desktopBridge.ts';
import { setDialogPush } from '#studio/registries/dialogs.ts';
import { setCloudDraftManifest } from '#studio/state/downloads/cloudDrafts.ts';
import { changeDraftsDirectory, type OpenedProject } from '#studio/state/saving/projectFolder.ts';
import { WelcomeCorvellinaSection } from './CorvellinaSection.tsx';
import { WelcomeTrashSection } from './TrashSection.tsx';
import { WelcomeScreen } from './WelcomeScreen.tsx';

/**
 * Replaced and not changed in place by the fake methods, so an array that was handed out earlier
 * keeps its old content.
 */
let recent: RecentProject[];
let trashed: TrashedProject[];
/**
 * The stubbed global holds this same object, so a method that a test assigns here is what the page
 * finds at its next call.
 */
let project: ReturnType<typeof mainProcess>;
const onReady = vi.fn<(project: OpenedProject) => void>();

/** Keeps the lists as the main process does. */
function mainProcess() {
  const without = <Entry extends RecentProject>(entries: Entry[], path: string) =>
    entries.filter((entry) => entry.path !== path);
  return {
    getRecent: async () => recent,
    getTrashed: async () => trashed,
    // With null a folder does not count as a work, so opening a card fails unless a test answers
    // differently.
    readMeta: async (): Promise<object | null> => null,
    removeRecent: async (path: string) => void (recent = without(recent, path)),
    // Moves the entry from one list to the front of the other. The path must be in `recent`, as
    // the `!` claims.
    async trashProject(path: string) {
      const entry = recent.find((one) => one.path === path)!;
      recent = without(recent, path);
      trashed = [{ ...entry, deletedAt: 0, expireAt: 0 }, ...trashed];
    },
    // Gives null for a path that is no longer in the trash, which is how a test plays a restore
    // that comes too late.
    async restoreTrashedProject(path: string) {
      const entry = trashed.find((one) => one.path === path) ?? null;
      trashed = without(trashed, path);
      if (entry) recent = [entry, ...recent];
      return entry;
    },
    // True means that the work was deleted. One test exchanges this for a method that rejects,
    // then for one that first answers false.
    hardDeleteTrashedProject: async (_path: string, _forGood?: boolean): Promise<boolean> => true,
    getDraftsDirectory: async () => '/drafts',
    createFolder: async () => '/drafts/new',
    commitSnapshot: async () => ({ originals: null }),
    touchRecent: vi.fn<(path: string) => Promise<void>>(),
    // Null is the answer for a folder choice that was cancelled.
    pickExistingFolder: async () => null,
    readTextFileIfExists: async () => null,
  };
}

/**
 * Hands the `push` of the surrounding provider to the dialog registry, whose dialogs are opened
 * from outside React. It has to be rendered inside `DialogProvider`, and it stands before the page
 * so that `push` is set first.
 */
function LentDialogs() {
  setDialogPush(useDialog().push);
  return null;
}

/**
 * A promise that the test settles itself, to decide the order of answers. The executor runs at
 * once, so `resolve` is assigned before the function returns.
 */
function deferred<T>() {
  let resolve!: (value: T) => void;
  const promise = new Promise<T>((settle) => (resolve = settle));
  return { promise, resolve };
}

const openStartPage = () =>
  render(
    <DialogProvider>
      <LentDialogs />
      <WelcomeScreen onReady={onReady} />
      <DialogHost />
      <Notices />
    </DialogProvider>,
  );

/**
 * The names must match exactly, because '恢复' is also a part of '撤销恢复'.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true });
/**
 * Searches by a part of the text, as an entry may carry its count, for example '本地草稿2'.
 */
const navigateTo = (name: string) => page.getByRole('navigation').getByText(name).click();
const cards = () => [...document.querySelectorAll('article h3')].map((title) => title.textContent);
const heading = () => document.querySelector('main header')?.textContent;
/**
 * Undefined while the focus is outside the cards.
 */
const focusedCard = () => document.activeElement?.closest('article')?.querySelector('h3')?.textContent;

beforeAll(async () => {
  // Vitest runs the returned function after the last test. 414 by 896 is its default size.
  await page.viewport(1024, 700);
  return () => page.viewport(414, 896);
});

beforeEach(() => {
  recent = ['雨夜', 'Lighthouse', '回声'].map((title) => ({ title, path: `/films/${title}`, lastOpenedAt: 0 }));
  trashed = [];
  // A new object also discards the methods that the previous test exchanged.
  project = mainProcess();
  onReady.mockReset();
  const update = { onUpdateStatus: () => () => undefined, checkForUpdate: async () => undefined };
  vi.stubGlobal('vantoroDesktop', { project, ...update });
});

// The search ignores case and surrounding spaces: ' LIGHT ' finds 'Lighthouse', and spaces alone
// find everything. 'archive' matches the folder, not the title. The heading keeps saying 3,
// because it counts all works and not the found ones.
test('works are found by title or folder', async () => {
  // Must happen before the page opens, since the path is read with the list.
  recent[2]!.path = '/Archive/2024';
  await openStartPage();
  const search = page.getByRole('textbox');
  for (const [query, found] of [
    [' LIGHT ', ['Lighthouse']],
    ['archive', ['回声']],
    ['   ', ['雨夜', 'Lighthouse', '回声']],
    ['x', []],
  ] as const) {
    await search.fill(query);
    await expect.poll(() => [cards(), heading()]).toEqual([found, '本地草稿3']);
  }
  // Clearing puts the focus back into the field, so the author can go on typing.
  await button('清空').click();
  await expect.poll(cards).toHaveLength(3);
  await expect.element(search).toHaveFocus();
});

test('the folder for new works is the one that was chosen last, wherever that was', async () => {
  await openStartPage();
  await expect.element(page.getByText('草稿保存位置：/drafts')).toBeVisible();
  Object.assign(project, { pickDraftsDirectory: async () => '/films', setDraftsDirectory: async () => '/films' });
  // Called directly and not through the page, which has to follow a change made elsewhere.
  await changeDraftsDirectory();
  await expect.element(page.getByText('草稿保存位置：/films')).toBeVisible();
});

test('by keyboard a work goes into the trash and comes back', async () => {
  await openStartPage();
  await expect.poll(cards).toHaveLength(3);
  // The second button belongs to 'Lighthouse'.
  button('移至回收站').nth(1).element().focus();
  await userEvent.keyboard('{Enter}');
  // The dialog starts on the cancel button, so a second Enter by mistake deletes nothing. Tab
  // leads to the confirming button.
  await expect.element(button('取消')).toHaveFocus();
  await userEvent.keyboard('{Tab}{Enter}');
  await expect.poll(cards).toEqual(['雨夜', '回声']);
  // The focus goes to the card that follows the removed one instead of being lost with it.
  await expect.poll(focusedCard).toBe('回声');
  // Enter on the remove button must not open the work as well.
  expect(onReady).not.toHaveBeenCalled();

  button('撤销恢复').element().focus();
  await userEvent.keyboard('{Enter}');
  // The restored work comes first, because the fake method puts it at the front.
  await expect.poll(cards).toEqual(['Lighthouse', '雨夜', '回声']);
  await expect.element(page.getByText('已恢复作品「Lighthouse」')).toBeVisible();
  await expect.element(button('撤销恢复')).not.toBeInTheDocument();
});

test('what can no longer be restored or deleted is not reported as done', async () => {
  // `splice` takes the first two works out of `recent`, so no work is in both lists.
  trashed = recent.splice(0, 2).map((entry) => ({ ...entry, deletedAt: 0, expireAt: 0 }));
  const [first] = trashed;
  // Electron puts such a prefix before errors from the main process. The exact match below shows
  // that the page displays just the reason.
  project.hardDeleteTrashedProject = () =>
    Promise.reject(new Error("Error invoking remote method 'project:hard-delete-trashed': Error: 文件被占用"));
  await openStartPage();
  await navigateTo('回收站');
  await button('彻底删除').first().click();
  await page.getByRole('dialog').getByRole('button', { name: '彻底删除' }).click();
  await expect.element(page.getByText('文件被占用', { exact: true })).toBeVisible();
  expect(cards()).toHaveLength(2);

  // Answers false unless the second argument is true, as if the system's trash had refused the
  // work. The first call must pass the path alone, and only the button for permanent deletion may
  // ask for more.
  const hardDelete = vi.fn<typeof project.hardDeleteTrashedProject>(async (_, forGood = false) => forGood);
  project.hardDeleteTrashedProject = hardDelete;
  await button('彻底删除').first().click();
  await page.getByRole('dialog').getByRole('button', { name: '彻底删除' }).click();
  await expect.element(page.getByText('系统废纸篓没有收下')).toBeVisible();
  expect(hardDelete.mock.calls).toEqual([[first!.path]]);
  await button('永久删除').click();
  await expect.element(page.getByText('已彻底删除作品')).toBeVisible();

  // Another window has emptied the trash.
  trashed = [];
  await button('恢复').first().click();
  await expect.element(page.getByText(`「${first!.title}」已不在回收站中，无法恢复`)).toBeVisible();
  await expect.element(page.getByText('回收站是空的')).toBeVisible();
});

// Two requests overlap: the first waits in `old`, the second answers with two works. When the
// first then delivers its three, the count in the sidebar must still be 2.
test('a list that was asked for earlier does not bring a trashed work back', async () => {
  await openStartPage();
  await expect.poll(cards).toHaveLength(3);
  const old = deferred<RecentProject[]>();
  // Applies to one call only, so the second click reads the list in the usual way.
  vi.spyOn(project, 'getRecent').mockReturnValueOnce(old.promise);
  await navigateTo('本地草稿');
  const before = recent;
  recent = recent.slice(1);
  await navigateTo('本地草稿');
  await expect.poll(cards).toHaveLength(2);
  old.resolve(before);
  // Going to another tab gives the late answer time to arrive before the count is checked.
  await navigateTo('回收站');
  await expect.element(page.getByRole('navigation')).toHaveTextContent('本地草稿2');
});

test('a work whose folder is no longer one leaves the list; a cancelled choice says nothing', async () => {
  await openStartPage();
  await page.getByRole('button', { name: 'Lighthouse' }).click();
  // `readMeta` answers null, so the page reports the folder and removes its entry.
  await expect.element(page.getByRole('alert')).toHaveTextContent('「Lighthouse」所在文件夹已不存在或不再合法');
  await expect.poll(cards).toEqual(['雨夜', '回声']);
  await page.getByRole('button', { name: '打开工程' }).click();
  // The cancelled choice takes away the earlier message without adding one, and the button can be
  // used again.
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument();
  await expect.element(page.getByRole('button', { name: '打开工程' })).toBeEnabled();
});

test('a new work opens, unless the author has gone on to another meanwhile', async () => {
  const screen = await openStartPage();
  await page.getByRole('button', { name: '开始创作' }).click();
  await expect.poll(() => onReady.mock.calls).toMatchObject([[{ projectRoot: '/drafts/new' }]]);

  // Holds the creation of the folder back, so that the page is unmounted in the middle of it.
  // `onReady` is a mock and closes nothing, so the same page can start a second work.
  const folder = deferred<string>();
  project.createFolder = () => folder.promise;
  await page.getByRole('button', { name: '开始创作' }).click();
  await expect.element(page.getByRole('button', { name: '雨夜' })).toBeDisabled();
  await screen.unmount();
  folder.resolve('/drafts/late');
  // The late work is still recorded as recent. Waiting for that ensures the creation got this far
  // before the calls of `onReady` are counted: still one, from the first work.
  await expect.poll(() => project.touchRecent.mock.lastCall?.[0]).toBe('/drafts/late');
  expect(onReady).toHaveBeenCalledOnce();
});

test('the card that was clicked tells that its work is being opened', async () => {
  await openStartPage();
  const meta = deferred<null>();
  // Keeps the opening unfinished while the card is looked at.
  vi.spyOn(project, 'readMeta').mockReturnValueOnce(meta.promise);
  await page.getByRole('button', { name: '雨夜' }).click();
  await expect.element(page.getByRole('button', { name: '雨夜' })).toHaveTextContent('正在打开作品…');
  // Exactly one card may show the text, although all of them are disabled.
  expect(page.getByText('正在打开作品…').elements()).toHaveLength(1);
  meta.resolve(null);
  await expect.element(page.getByText('正在打开作品…')).not.toBeInTheDocument();
});

test('a card tells how much of its work is still online', async () => {
  await openStartPage();
  // One file that is not downloaded gives the count 1. Marking it as downloaded gives the other
  // text, and removing the manifest removes the tag, each time without reading the list again.
  const asset = { sha256: '', size: 1, downloadUrl: 'https://a.example/', downloaded: false };
  const manifest = { version: 1, templateId: 't', title: '', review: false, assets: { 'a.mp4': asset } } as const;
  setCloudDraftManifest('/films/雨夜', manifest);
  await expect.element(page.getByTitle('云端草稿：1 个素材在云端')).toBeVisible();
  setCloudDraftManifest('/films/雨夜', { ...manifest, assets: { 'a.mp4': { ...asset, downloaded: true } } });
  await expect.element(page.getByTitle('素材已全部下载到本地')).toBeVisible();
  setCloudDraftManifest('/films/雨夜', null);
  await expect.element(page.getByText('云端')).not.toBeInTheDocument();
});

test('begun days count until a work is deleted for good', async () => {
  const now = new Date('2030-01-01').getTime();
  // Replaces `Date` alone. Timers stay real, since rendering waits for them.
  vi.useFakeTimers({ now, toFake: ['Date'] });
  const nothing = () => undefined;
  // Hours until deletion, rounded up to days: 168 is 7 days, 145 is a little over 6 and shows 7,
  // 24.1 shows 2. Exactly 24 is one day and shows today, as does a time that has passed.
  const entries = [7 * 24, 6 * 24 + 1, 24.1, 24, -5].map((hours, i) => ({
    path: `${i}`,
    title: '',
    lastOpenedAt: 0,
    deletedAt: 0,
    expireAt: now + hours * 3_600_000,
  }));
  const actions = { onRestore: nothing, onHardDelete: nothing, onClearAll: nothing };
  await render(<WelcomeTrashSection trashed={entries} loading={false} {...actions} />);
  vi.useRealTimers();
  const tags = [...document.querySelectorAll('article')].map((card) => /还有 \d|今日/.exec(card.textContent)?.[0]);
  expect(tags).toEqual(['还有 7', '还有 7', '还有 2', '今日', '今日']);
});

test('the sibling product: newer links and version count only for the chosen platform', async () => {
  // Keeps the requests of each kind in the order in which they were made, so the test can answer
  // any of them later.
  const answers: Record<string, ReturnType<typeof deferred<Response>>[]> = { links: [], latest: [] };
  vi.stubGlobal('fetch', (url: string) => {
    const answer = deferred<Response>();
    answers[url.endsWith('links') ? 'links' : 'latest']!.push(answer);
    return answer.promise;
  });
  const open = vi.spyOn(window, 'open').mockReturnValue(null);
  await render(<WelcomeCorvellinaSection />);
  await page.getByRole('tab', { name: 'Intel' }).click();
  // The answer to the first request arrives first, but it belongs to the platform selected before,
  // so 1.5.0 must be shown.
  answers.latest![0]!.resolve(Response.json({ version: '9.9.9' }));
  answers.latest![1]!.resolve(Response.json({ version: '1.5.0' }));
  answers.links![1]!.resolve(
    Response.json({ canvasWin: 'https://a.example/win.zip', canvasMacIntel: 'javascript:alert(1)' }),
  );
  await expect.element(page.getByText('v1.5.0')).toBeVisible();
  await page.getByRole('button', { name: '下载 macOS 版 (Intel 芯片)' }).click();
  await page.getByRole('tab', { name: 'Windows' }).click();
  await page.getByRole('button', { name: '下载 Windows' }).click();
  // The 'javascript:' address is refused, so the Intel button opens the built-in link, while
  // Windows gets the new one from the same answer.
  expect(open.mock.calls).toEqual([[expect.stringMatching(/^https:.*mac-x64\.zip$/)], ['https://a.example/win.zip']]);
});
