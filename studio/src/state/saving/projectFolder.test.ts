import { beforeEach, expect, test, vi } from 'vitest';
import {
  createMinimalPloqSnapshot,
  type PloqChapter,
  PloqChapterSchema,
  PloqRuntimeExtensionSchema,
  type PloqSnapshot,
  resolveAssetUrl,
  setLocalPathResolver,
  sha256Hex,
} from '#schema';
import { buildChapter } from '#schema/testing/work-builder.ts';
import type { SavedSnapshot } from '#studio/platform/desktopBridge.ts';
import { packPloqEntries } from '../bundle/pack.ts';
import { isCloudDraft, setCloudDraftManifest } from '../downloads/cloudDrafts.ts';
import { registerProjectResolver, setActiveProjectRoot, unregisterProjectResolver } from '../files/assetResolvers.ts';
import { toProjectFileUrl } from './projectFileUrl.ts';
import {
  createNewProjectFolder,
  openProjectFolderAtPath,
  parsePloqIntoNewProjectFolder,
  preloadCloudDraftManifest,
  renameOpenedProject,
  saveSnapshotToProjectFolder,
} from './projectFolder.ts';

type Entries = Record<string, string>;

/** The main process, with its disk in memory. */
function createDesktop() {
  const files = new Map<string, string>();
  const read = vi.fn<(path: string) => Promise<string>>(async (path) => {
    const text = files.get(path);
    if (text === undefined) throw new Error(`ENOENT: ${path}`);
    return text;
  });
  const write = vi.fn<(path: string, text: string) => Promise<void>>(async (path, text) => void files.set(path, text));
  type Commit = (root: string, changed: Entries, paths: string[]) => Promise<SavedSnapshot>;
  const commit = vi.fn<Commit>(async (root, changed) => {
    for (const [path, text] of Object.entries(changed)) files.set(`${root}/${path}`, text);
    return { originals: null };
  });
  const project = {
    commitSnapshot: commit,
    recoverSnapshot: async (projectRoot: string) => ({
      projectRoot,
      action: 'none',
      checksums: Object.fromEntries(
        [...files].map(([path, text]) => [path.slice(projectRoot.length + 1), sha256Hex(text)]),
      ),
    }),
    readTextFile: read,
    readTextFileIfExists: async (path: string) => files.get(path) ?? null,
    writeTextFile: write,
    writeBinaryFile: write,
    pathExists: async (path: string) => files.has(path),
    getDraftsDirectory: async () => '/drafts',
    createFolder: async (parent: string, title: string) => `${parent}/${title}`,
    readMeta: async () => null,
    writeMeta: vi.fn<() => Promise<void>>(async () => {}),
    touchRecent: vi.fn<() => Promise<void>>(async () => {}),
  };
  vi.stubGlobal('vantoroDesktop', { project });
  /** What the saves have sent, by the names of the files. */
  const sent = () => commit.mock.calls.map(([, changed]) => Object.keys(changed));
  return { files, read, write, commit, project, sent };
}

let desktop: ReturnType<typeof createDesktop>;
let works = 0;
let root: string;

beforeEach(() => {
  desktop = createDesktop();
  root = `/works/${++works}`;
});

function putWork(changeFiles: (entries: Map<string, string>) => void = () => {}): Map<string, string> {
  const entries = new Map(packPloqEntries(createMinimalPloqSnapshot({ title: '雨夜' })));
  changeFiles(entries);
  for (const [path, text] of entries) desktop.files.set(`${root}/${path}`, text);
  return entries;
}

const withTitle = (snapshot: PloqSnapshot, title: string): PloqSnapshot => ({
  ...snapshot,
  chapters: snapshot.chapters.map((chapter) => ({ ...chapter, title })),
});

test('a save sends what changed since the last one, and everything after a failure', async () => {
  const { projectRoot, snapshot } = await createNewProjectFolder(`港口${works}`);
  const reopened = await openProjectFolderAtPath(projectRoot, '港口');
  expect(reopened.snapshot.main.meta).toEqual(snapshot.main.meta);

  const edited = withTitle(reopened.snapshot, '第一夜');
  await saveSnapshotToProjectFolder(projectRoot, edited);
  const [all, changed] = desktop.sent();
  expect(changed).toEqual(['main.json', expect.stringMatching(/^chapters\//)]);
  expect(desktop.commit.mock.lastCall?.[2]).toEqual(all);

  desktop.commit.mockRejectedValueOnce(new Error('磁盘已满'));
  await expect(saveSnapshotToProjectFolder(projectRoot, withTitle(edited, '第二夜'))).rejects.toThrow('磁盘已满');
  await saveSnapshotToProjectFolder(projectRoot, edited);
  expect(desktop.sent().at(-1)).toEqual(all);
});

test('what was changed here is saved again when somebody else has written into the work since, and so are extensions', async () => {
  putWork();
  const { snapshot } = await openProjectFolderAtPath(root, '');
  const edited = withTitle(snapshot, '雪国');
  await saveSnapshotToProjectFolder(root, edited);
  const [, ...chapters] = desktop.sent()[0]!;
  desktop.commit.mockResolvedValueOnce({ originals: '.HV/originals/theirs' });
  await saveSnapshotToProjectFolder(root, { ...edited, markdown: 'new' });
  const again = ['runtime-extensions.json', ...chapters];
  expect(desktop.sent().slice(1)).toEqual([['main.json', 'interactive.md'], again]);
});

test('after a save that had to wait for the author, the next one still leaves alone what was changed elsewhere', async () => {
  putWork();
  const { snapshot } = await openProjectFolderAtPath(root, '');
  desktop.commit.mockResolvedValueOnce({ originals: null, isRefused: true });
  await saveSnapshotToProjectFolder(root, { ...snapshot, markdown: 'compiled' }, false);
  await saveSnapshotToProjectFolder(root, { ...snapshot, markdown: 'typed' });
  expect(desktop.sent()).toEqual([
    ['main.json', 'interactive.md'],
    ['main.json', 'interactive.md'],
  ]);
});

test('a chapter that was changed elsewhere before the opening gets its true checksum with the next save', async () => {
  const [path, text] = [...putWork()].find(([name]) => name.startsWith('chapters/'))!;
  const changed = text.replace('"title": "', '"title": "雪');
  desktop.files.set(`${root}/${path}`, changed);
  const { snapshot } = await openProjectFolderAtPath(root, '');
  await saveSnapshotToProjectFolder(root, { ...snapshot, markdown: 'new' });
  const { checksums } = JSON.parse(desktop.files.get(`${root}/main.json`)!) as { checksums: Entries };
  expect(desktop.sent()).toEqual([['main.json', 'interactive.md']]);
  expect(checksums[path]).toBe(sha256Hex(changed));
});

test('saves of one project wait for each other, so that each leaves files that fit together', async () => {
  putWork();
  const { snapshot } = await openProjectFolderAtPath(root, '雨夜');
  const later = withTitle(snapshot, '二');
  await Promise.all([
    saveSnapshotToProjectFolder(root, withTitle(snapshot, '一')),
    saveSnapshotToProjectFolder(root, later),
    saveSnapshotToProjectFolder(root, later),
  ]);
  expect(desktop.sent().map((paths) => paths.length)).toEqual([2, 2, 0]);
});

test('what could not be read of a work is kept aside before a save replaces it', async () => {
  const sources = '[{"id":"ext.rain.piano"}]';
  const { files, write } = desktop;
  putWork((entries) => entries.set('runtime-extensions.json', sources));
  const { snapshot } = await openProjectFolderAtPath(root, '雨夜');
  expect(snapshot.runtimeExtensions).toEqual([]);

  write.mockRejectedValueOnce(new Error('磁盘已满'));
  await expect(saveSnapshotToProjectFolder(root, snapshot)).rejects.toThrow('磁盘已满');
  expect(files.get(`${root}/runtime-extensions.json`)).toBe(sources);

  await saveSnapshotToProjectFolder(root, snapshot);
  await saveSnapshotToProjectFolder(root, withTitle(snapshot, '二'));
  const kept = [...files].filter(([path]) => path.startsWith(`${root}/.HV/originals/`));
  expect(kept).toEqual([[expect.stringMatching(/\/runtime-extensions\.json$/), sources]]);
  expect(files.get(`${root}/runtime-extensions.json`)).toBe('[]');
});

test('extensions whose file is damaged come from the last good copy, and stay with the next save', async () => {
  const digest = '0'.repeat(64);
  const source = { channel: 'dev', entry: 'main.ts', files: {}, digest };
  const piano = { id: 'ext.rain.piano', version: '1.0.0', code: 'export {};', digest, views: [], source };
  const runtimeExtensions = [PloqRuntimeExtensionSchema.parse(piano)];
  const work = { ...createMinimalPloqSnapshot({ title: '雨夜' }), runtimeExtensions };
  for (const [path, text] of packPloqEntries(work)) desktop.files.set(`${root}/${path}`, text);
  desktop.files.set(`${root}/extensions-dev/ext.rain.piano/manifest.json`, '{}');
  const file = `${root}/runtime-extensions.json`;
  const stored = desktop.files.get(file)!;
  desktop.files.set(`${root}/.HV/last-good/runtime-extensions.json`, stored).set(file, '\0\0');

  const { snapshot } = await openProjectFolderAtPath(root, '雨夜');
  expect(snapshot.runtimeExtensions).toEqual(runtimeExtensions);
  await saveSnapshotToProjectFolder(root, snapshot);
  expect(desktop.files.get(file)).toBe(stored);
});

test("a chapter's file that comes back from a history takes no other chapter's place", async () => {
  const chapters = ['甲', '乙', '丙'].map((title, index) =>
    PloqChapterSchema.parse({ ...buildChapter(), index, unitId: title, label: `${index + 1}`, title }),
  );
  const write = (kept: PloqChapter[], folder: string) => {
    const fresh = createMinimalPloqSnapshot();
    const entries = packPloqEntries({ ...fresh, chapters: kept.map((chapter, index) => ({ ...chapter, index })) });
    for (const [path, text] of entries) desktop.files.set(`${folder}/${path}`, text);
    return [...entries.keys()].filter((path) => path.startsWith('chapters/'));
  };
  const [, place] = write(chapters, '/yesterday');
  const labelled = chapters.with(2, { ...chapters[2]!, label: '2' }).toSpliced(1, 1);
  for (const folder of [root, `${root}/.HV/last-good`]) expect(write(labelled, folder)).toContain(place);
  desktop.files.set(`${root}/${place}`, desktop.files.get(`/yesterday/${place}`)!);

  const { snapshot } = await openProjectFolderAtPath(root, '');
  expect(snapshot.chapters.map(({ title }) => title)).toEqual(['甲', '丙', '乙']);
  expect(snapshot.main.chapters.map(({ unitId }) => unitId)).toEqual(['甲', '丙', '乙']);
  await saveSnapshotToProjectFolder(root, snapshot);
  const again = await openProjectFolderAtPath(root, '');
  expect(again.snapshot.chapters).toEqual(snapshot.chapters);
});

test('a file that is cut off is named in plain words, with the way to its good copy', async () => {
  const chapter = [...putWork().keys()].find((path) => path.startsWith('chapters/'))!;
  desktop.files.set(`${root}/${chapter}`, '{"id":');
  await expect(openProjectFolderAtPath(root, '雨夜')).rejects.toThrow(`作品文件 ${chapter} 已损坏，无法读取。`);
  desktop.files.set(`${root}/.HV/last-good/${chapter}`, '{}');
  await expect(openProjectFolderAtPath(root, '雨夜')).rejects.toThrow('把它移出作品文件夹后再打开');
});

test('a folder from elsewhere cannot have other files read into the work, and opens without its extensions', async () => {
  putWork((entries) => {
    const main = JSON.parse(entries.get('main.json')!) as { markdown: { path: string } };
    entries.set('main.json', JSON.stringify({ ...main, markdown: { ...main.markdown, path: '../../secret' } }));
  });
  await expect(openProjectFolderAtPath(root, '雨夜')).rejects.toThrow('包内缺少 ../../secret');
  expect(desktop.read.mock.calls.flat().filter((path) => path.includes('secret'))).toEqual([]);

  putWork((entries) => entries.delete('runtime-extensions.json'));
  desktop.files.delete(`${root}/runtime-extensions.json`);
  const { snapshot } = await openProjectFolderAtPath(root, '雨夜');
  expect(snapshot.main.meta.title).toBe('雨夜');
});

test('an imported bundle is opened like any other work, named after its title or else its id', async () => {
  const snapshot = createMinimalPloqSnapshot({ bundleId: `rain-${works}`, title: ' ' });
  const { project, files } = desktop;
  Object.assign(project, {
    getPathForFile: ({ name }: File) => `/downloads/${name}`,
    readBundle: async () => ({ texts: Object.fromEntries(packPloqEntries(snapshot)), lost: [] }),
    importBundle: async (archive: string, { title, story }: { title: string; story: Entries }) => {
      expect([archive, title]).toEqual(['/downloads/rain.ploq', `rain-${works}`]);
      for (const [path, text] of Object.entries(story)) files.set(`${root}/${path}`, text);
      return { projectRoot: root, lost: [] };
    },
  });
  // The list of recent works may lie on another disk, which is full.
  project.touchRecent.mockRejectedValueOnce(new Error('磁盘空间不足'));
  const opened = await parsePloqIntoNewProjectFolder(new File([], 'rain.ploq'));
  expect([opened.projectRoot, opened.snapshot.main.meta]).toEqual([root, snapshot.main.meta]);
  expect(project.touchRecent).toHaveBeenCalledWith(root, `rain-${works}`);
});

test('cloud drafts in the list of works leave the pictures of the open work alone', async () => {
  const asset = { sha256: '', size: 1, downloadUrl: 'https://store/rain.png', downloaded: false };
  const marker = { version: 1, templateId: 't', title: '', review: false, assets: { 'rain.png': asset } };
  desktop.files.set(`${root}/vts-remote.json`, JSON.stringify(marker));
  desktop.files.set('/works/newer/vts-remote.json', JSON.stringify({ ...marker, version: 2 }));
  registerProjectResolver('/works/open', (path) => `open:${path}`);
  setActiveProjectRoot('/works/open');

  await preloadCloudDraftManifest([root, '/works/newer', '/works/plain']);
  expect([root, '/works/newer', '/works/plain'].map(isCloudDraft)).toEqual([true, false, false]);
  expect(resolveAssetUrl(undefined, 'images', 'rain.png')).toBe('open:rain.png');

  setActiveProjectRoot(root);
  expect(resolveAssetUrl(undefined, 'images', 'rain.png')).toBe('https://store/rain.png');
  setCloudDraftManifest(root, null);
  expect(resolveAssetUrl(undefined, 'images', 'rain.png')).toBe(`vantoro-local://local${root}/rain.png`);
  unregisterProjectResolver(root);
  unregisterProjectResolver('/works/open');
  expect(resolveAssetUrl(undefined, 'images', 'rain.png')).toBe('');
  setLocalPathResolver();
});

test('a blank title becomes "未命名作品"', async () => {
  await expect(renameOpenedProject(root, '  ')).resolves.toBe('未命名作品');
  expect(desktop.project.writeMeta).toHaveBeenCalledWith(root, expect.objectContaining({ title: '未命名作品' }));
});

test.for([
  ['/Users/a/Work', 'assets/x y.png', '/Users/a/Work/assets/x%20y.png'],
  ['C:\\Works\\A\\', 'game-asset://local/assets/a#1?.png', '/C:/Works/A/assets/a%231%3F.png'],
  ['C:/Works/A', 'D:\\media\\b.mp4', '/D:/media/b.mp4'],
  ['/r', '/assets//c.png', '/r/assets/c.png'],
  ['\\\\NAS\\films\\A', 'assets/c.png', '//NAS/films/A/assets/c.png'],
  ['', '//NAS/films/d.psd', '//NAS/films/d.psd'],
])('the address of %s, %s', ([projectRoot, path, address]) => {
  expect(toProjectFileUrl(projectRoot!, path!)).toBe(`vantoro-local://local${address}`);
});
