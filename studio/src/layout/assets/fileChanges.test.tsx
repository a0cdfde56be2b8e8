import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react/pure';
import { page } from 'vitest/browser';
import { ingestPloqEntries } from '#schema';
import { buildChapter, buildInteraction, buildScene, buildWork } from '#schema/testing/work-builder.ts';
import { Notices } from '#studio/components/notice.tsx';
import { translate } from '#studio/i18n/language.tsx';
import { dialogRegistry } from '#studio/registries/registries.ts';
import { openDocument } from '#studio/state/document/openWork.ts';
import { setCloudDraftManifest } from '#studio/state/downloads/cloudDrafts.ts';
import { changeRecycleBinIn } from '#studio/state/edits/testRecycleBin.ts';
import { chapterEditorOf } from '#studio/state/edits/useChapterEditor.ts';
import { findInterruptedMoves } from '#studio/state/files/moveLog.ts';
import { editHistory } from '#studio/state/history/editHistory.ts';
import { projectSaveController } from '#studio/state/saving/saveController.ts';
import { getStickerFormatClipboard, setStickerFormatClipboard } from '../stage-inspector/entities/styleClipboard.ts';
import {
  type AssetPool,
  confirmDelete,
  followMove,
  movableEntries,
  moveEntries,
  pasteEntries,
  renameEntry,
} from './fileChanges.ts';
import type { FsTreeNode } from './fsTree.ts';

const texts = new Map<string, string>();
const project = {
  movePaths: vi.fn<(paths: string[]) => Promise<string[]>>(),
  copyPaths: vi.fn<(paths: string[], folder: string) => Promise<void>>(),
  renamePath: vi.fn<(path: string, name: string) => Promise<string>>(),
  pathExists: vi.fn<(path: string) => Promise<boolean>>(),
  readTextFileIfExists: async (path: string) => texts.get(path) ?? null,
  writeTextFile: async (path: string, text: string) => void texts.set(path, text),
  writeTextIfUnchanged: async (path: string, text: string) => Boolean(texts.set(path, text)),
  changeRecycleBin: changeRecycleBinIn(texts),
  getOrGenerateThumbnail: async () => null,
};
const bin = () => texts.get('/rain/.HV/recycle-bin.json') ?? '';
const fileOf = (name: string): FsTreeNode => ({
  name,
  path: `/rain/${name}`,
  relativePath: name,
  isDir: false,
  size: 1,
});
let pool: AssetPool;
const films = () => pool.work.current!.chapters[0]!.scenes.map(({ videoAssetId }) => videoAssetId);

beforeEach(async () => {
  const scenes = ['a.mp4', 'b.mp4'].map((videoAssetId, index) => buildScene(`s${index}`, { videoAssetId }));
  openDocument.open(ingestPloqEntries(buildWork({ chapters: [buildChapter({ scenes })] })), '/rain');
  pool = { projectRoot: '/rain', refresh: vi.fn<() => Promise<void>>(), work: openDocument.work };
  texts.clear();
  vi.clearAllMocks();
  project.pathExists.mockResolvedValue(false);
  vi.stubGlobal('vantoroDesktop', { project });
  vi.spyOn(projectSaveController, 'schedule').mockReturnValue();
  await render(<Notices />);
});
afterEach(() => {
  openDocument.close();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  setCloudDraftManifest('/rain', null);
});

test('a drop moves only what would get another place, and a folder takes its files along', () => {
  const dragged = ['img\\a.png', 'img', 'to/here.png', 'to', 'img2/b.png'].map((path) => `C:\\rain\\${path}`);
  expect(movableEntries('c:/rain', [...dragged, 'C:\\rainbow\\x.png'], 'to')).toEqual(['img', 'img2/b.png']);
});

test('a folder that is copied and still selected gets its copy beside it', async () => {
  await pasteEntries(pool, ['films/night'], 'films/night');
  await pasteEntries(pool, ['films/night'], 'sounds');
  expect(project.copyPaths.mock.calls).toEqual([
    [['/rain/films/night'], '/rain/films'],
    [['/rain/films/night'], '/rain/sounds'],
  ]);
});

test('references follow the moves that happened before one failed, under the names they really got', async () => {
  project.movePaths.mockResolvedValueOnce(['/rain/to/a-2.mp4']).mockRejectedValueOnce(new Error('磁盘已拔出'));
  expect(await moveEntries(pool, ['a.mp4', 'b.mp4'], 'to')).toBeNull();
  expect(films()).toEqual(['to/a-2.mp4', 'b.mp4']);
  expect(pool.refresh).toHaveBeenCalled();
  await expect.element(page.getByText('移动失败：磁盘已拔出')).toBeVisible();
});

test.each([
  ['own', '?.hidden', '名称不能以「.」开头'],
  ['own', 'build', '「build」是工程保留的名称'],
  ['remote', 'other', '「remote/v.mp4」还在云端'],
])('the folder %s is not renamed to %s', async (name, typed, reason) => {
  const assets = { 'remote/v.mp4': { sha256: '', size: 1, downloadUrl: 'https://cdn/v', downloaded: false } };
  setCloudDraftManifest('/rain', { version: 1, templateId: 't', title: '', review: false, assets });
  const folder: FsTreeNode = { name, path: `/rain/${name}`, relativePath: name, isDir: true, children: [] };
  expect(await renameEntry(pool, folder, typed)).toBeNull();
  expect(project.renamePath).not.toHaveBeenCalled();
  await expect.element(page.getByText(reason)).toBeVisible();
});

test('a film stays one, whatever its author types', async () => {
  const rename = async (name: string, typed: string) => {
    await renameEntry(pool, fileOf(name), typed);
    return project.renamePath.mock.lastCall?.[1];
  };
  project.renamePath.mockImplementation(async (path, name) => path.replace(/[^/]+$/, name));
  expect(await rename('a.mp4', '开场 雨夜')).toBe('开场 雨夜.mp4');
  expect(films()).toEqual(['开场 雨夜.mp4', 'b.mp4']);
  expect(await rename('a.mp4', '第1.5集. ')).toBe('第1.5集.mp4');
  expect(await rename('a.mp4', 'rain.MOV')).toBe('rain.MOV');
  expect(await rename('plan.md', 'plan')).toBe('plan.md');
  expect(await rename('雨.stage-preset.json', '风 1.0')).toBe('风 1.0.stage-preset.json');
  expect(await rename('大纲.md', '大纲 v1.2')).toBe('大纲 v1.2.md');
  expect(await rename('雨.zip', '雨 v1.2')).toBe('雨 v1.2.zip');
  expect(await rename('plan.md', 'plan.txt')).toBe('plan.txt');
});

test('the question before a deletion says how many files go, and names all that uses them', async () => {
  const scene = buildScene('s0', { videoAssetId: 'art/a.mp4', coverAssetId: 'art/a.jpg' });
  const chapter = buildChapter({ title: '雨夜', coverImageAssetId: 'art/a.jpg', scenes: [scene] });
  const variables = {
    importantInfo: [],
    props: [{ id: 'lamp', name: '油灯', defaultValue: 0, iconAssetId: 'art/b.png' }],
  };
  const meta = { gameCoverAssetId: 'art/a.jpg' };
  openDocument.open(ingestPloqEntries(buildWork({ meta, chapters: [chapter], variables })), '/rain');
  texts.set('/rain/.HV/packaging.json', JSON.stringify({ desktop: { appIconAssetId: 'art/b.png' } }));
  const ask = vi.spyOn(dialogRegistry, 'open').mockReturnValue('');
  const children = ['a.mp4', 'a.jpg', 'b.png'].map((name) => ({ ...fileOf(name), relativePath: `art/${name}` }));
  const art: FsTreeNode = { name: 'art', path: '/rain/art', relativePath: 'art', isDir: true, children };
  const question = async (...nodes: FsTreeNode[]) => {
    await confirmDelete({ ...pool, work: openDocument.work }, nodes, translate, () => {});
    return ask.mock.lastCall![1];
  };
  expect(await question(art)).toMatchObject({
    message: '确定删除文件夹「art」和其中的 3 个文件？',
    note: expect.stringMatching(/^5 处正在使用：作品封面、「.*雨夜」的封面、s0、油灯、打包设置$/) as string,
  });
  expect(await question(children[2]!)).toMatchObject({ note: '2 处正在使用：油灯、打包设置' });
  expect(await question(fileOf('c.mp4'))).toMatchObject({ message: '确定删除素材「c.mp4」？', note: false });
});

test('on a full disk nothing moves, for the story could not follow', async () => {
  vi.spyOn(project, 'writeTextFile').mockRejectedValueOnce(new Error('磁盘空间不足'));
  expect(await renameEntry(pool, fileOf('a.mp4'), 'b')).toBeNull();
  expect(project.renamePath).not.toHaveBeenCalled();
  await expect.element(page.getByText('重命名失败：磁盘空间不足')).toBeVisible();
});

test('a move that the studio did not outlive is followed at the next opening, as far as it came', async () => {
  project.movePaths.mockReturnValue(new Promise(() => {}));
  void moveEntries(pool, ['a.mp4', 'b.mp4', 'old/a.mp4'], 'to');
  await expect.poll(() => findInterruptedMoves('/rain')).toHaveLength(1);
  project.pathExists.mockImplementation(async (path) => ['/rain/to/a.mp4', '/rain/b.mp4'].includes(path));
  const [interrupted] = await findInterruptedMoves('/rain');
  // The other film of that name has got another, which nobody has noted.
  expect(interrupted!.changes).toEqual([{ oldRelPath: 'a.mp4', newRelPath: 'to/a.mp4' }]);
  followMove(pool, interrupted!.at, interrupted!.changes);
  expect(films()).toEqual(['to/a.mp4', 'b.mp4']);
  await expect.poll(() => findInterruptedMoves('/rain')).toEqual([]);
});

test('nothing that comes back names a file as it was called before', async () => {
  const editor = chapterEditorOf(pool.work);
  editor.updateNodeData('s0', { videoAssetId: 'c.mp4' });
  editor.deleteNodes(['s1']);
  project.movePaths.mockImplementation(async ([path]) => [path!.replace('rain', 'rain/to')]);
  await moveEntries(pool, ['a.mp4', 'b.mp4'], 'to');
  await expect.poll(bin).toContain('"to/b.mp4"');
  // Another film may have the old name by now.
  editor.updateNodeData('s0', { videoAssetId: 'a.mp4' });

  editHistory.undo();
  expect(films()).toEqual(['c.mp4']);
  editHistory.undo();
  expect(films()).toEqual(['c.mp4', 'to/b.mp4']);
  editHistory.undo();
  expect(films()).toEqual(['to/a.mp4', 'to/b.mp4']);
  for (let step = 0; step < 3; step++) editHistory.redo();
  expect(films()).toEqual(['a.mp4']);
});

test('what was deleted or copied follows too, also where a stage takes its film from a variable of its own', async () => {
  const stage = {
    localVariables: ['film', 'note'].map((name) => ({ name, type: 'string', defaultValue: 'rain.mp4' })),
    entities: [{ id: 'v', type: 'video', video: { sourceType: 'variable', variableName: 'local:film' } }],
  };
  const interactions = [buildInteraction('n1', { stage })];
  openDocument.open(ingestPloqEntries(buildWork({ chapters: [buildChapter({ interactions })] })), '/rain');
  pool = { ...pool, work: openDocument.work };
  const editor = chapterEditorOf(pool.work);
  editor.copyNodes(['n1'], new Map());
  editor.deleteNodes(['n1']);
  const size = { w: 1, h: 1, rotation: 0, lockAspectRatio: true };
  setStickerFormatClipboard({ sourceType: 'video', visual: { backgroundAssetId: 'rain.mp4' }, size });

  project.movePaths.mockResolvedValueOnce(['/rain/to/rain.mp4']);
  await moveEntries(pool, ['rain.mp4'], 'to');
  const values = [{ defaultValue: 'to/rain.mp4' }, { defaultValue: 'rain.mp4' }];
  await expect.poll(() => JSON.parse(bin())).toMatchObject([{ interactions: [{ stage: { localVariables: values } }] }]);
  expect(getStickerFormatClipboard()!.visual.backgroundAssetId).toBe('to/rain.mp4');
  editor.pasteNodes();
  expect(pool.work.current!.chapters[0]!.interactions[0]!.stage!.localVariables).toMatchObject(values);
});
