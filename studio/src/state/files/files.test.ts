import { beforeEach, expect, test } from 'vitest';
import { createMinimalPloqSnapshot, type PloqRuntimeExtension } from '#schema';
import { ownFilesFirst } from './assetKinds.ts';
import { classifyProjectAssetKind, isIgnoredExtensionEntry, stemOf } from './assetFiles.ts';
import { resolveRequiresConfirm, StudioApiError } from '../operations/studioApi.ts';
import type { StudioFsBridge } from '../operations/executionContext.ts';
import type { TreeNode } from '#studio/platform/desktopBridge.ts';
import {
  collectRuntimeArtifactSources,
  findDevExtensionDirectory,
  restoreRuntimeExtensionSources,
  syncRuntimeExtensionAssets,
} from './extensionSources.ts';
import {
  assertAgentWritablePath,
  assertReadableProjectPath,
  joinProjectRelativePath,
  normalizeNativePath,
} from './projectPaths.ts';
import { normalizeRuntimePath, readRuntimeManifest } from './runtimeManifest.ts';

/** The path, or the code of the refusal. */
function outcome(check: () => string): string {
  try {
    return check();
  } catch (error) {
    return error instanceof StudioApiError ? error.errorCode : (error as Error).message;
  }
}

test('what the studio and the assistant have made comes last', () => {
  const files = ['assets/ext/a.png', 'assets/images/covers/b.jpg', 'assets/images/c.jpg', 'video/d.mp4'];
  expect(ownFilesFirst(files, String)).toEqual([files[2], files[3], files[0], files[1]]);
});

test.for([
  ['\\scripts/./a.ts', 'scripts/a.ts'],
  ['/', ''],
  ['a..b.png', 'INVALID_PATH'],
  ['/C:/Windows', 'INVALID_PATH'],
  ['docs/.HV/project.json', 'INVALID_PATH'],
  ['Node_Modules/x', 'INVALID_PATH'],
  ['lib/node_modules/x', 'lib/node_modules/x'],
])('tools read %s as %s', ([path, expected]) => {
  expect(outcome(() => assertReadableProjectPath(path))).toBe(expected);
});

test.for([
  ['extensions-dev/piano/main.ts', 'extensions-dev/piano/main.ts'],
  ['', 'INVALID_PATH'],
  ['main.json', 'PATH_NOT_WRITABLE'],
  ['extensions-devx/a.ts', 'PATH_NOT_WRITABLE'],
  ['extensions-dev/piano/Dist/a.ts', 'PATH_NOT_WRITABLE'],
  ['extensions-dev/piano/key.PNG', 'UNSUPPORTED_OPERATION'],
  ['extensions-dev/piano/a.tmp-1-1700000000000-1', 'PATH_NOT_WRITABLE'],
])('the agent writes %s: %s', ([path, expected]) => {
  expect(outcome(() => assertAgentWritablePath(path))).toBe(expected);
});

test('paths join the project root, on shares of the network too', () => {
  expect(joinProjectRelativePath('C:\\Works\\Rain\\', 'a//b')).toBe('C:/Works/Rain/a/b');
  expect(joinProjectRelativePath('\\\\nas\\works', 'a')).toBe('//nas/works/a');
  expect(outcome(() => joinProjectRelativePath('/', 'a'))).toBe('INVALID_PATH');
  expect(normalizeNativePath('//nas\\works//rain')).toBe('\\\\nas\\works\\rain');
  expect(['./src/../entry.ts', 'a/../..', '.'].map((path) => outcome(() => normalizeRuntimePath(path)))).toEqual([
    'entry.ts',
    '不能引用扩展目录之外的文件：a/../..',
    '扩展入口不能为空',
  ]);
});

test('which calls of the agent the author confirms', () => {
  const confirms = (writeClass: 'read' | 'workspace' | 'destructive', requiresConfirmation?: boolean) =>
    (['never', 'on-request', 'untrusted'] as const).map((policy) =>
      resolveRequiresConfirm({ access: 'mutation', writeClass, requiresConfirmation }, policy),
    );
  expect(confirms('read', true)).toEqual([false, false, false]);
  expect(confirms('workspace')).toEqual([false, false, true]);
  expect(confirms('destructive')).toEqual([false, true, true]);
  expect(confirms('destructive', false)).toEqual([false, false, true]);
});

test('a manifest of an extension is read strictly', () => {
  const read = (runtime: object) =>
    readRuntimeManifest({ id: 'ext.rain.piano', runtime: { entry: 'a.ts', ...runtime } });
  expect(read({ assets: { './key.png': 'assets/ext/key' } }).runtime).toEqual({
    entry: 'a.ts',
    assets: { 'key.png': 'assets/ext/key' },
    dependencies: {},
    configSchema: {},
  });
  expect(() => read({ capabilities: ['disk.format'] })).toThrow('runtime.capabilities 包含不支持的能力');
  expect(() => read({ dependencies: { vue: ' ' } })).toThrow('runtime.dependencies["vue"] 必须是非空字符串');
  expect(() => read({ engineRange: '>=9' })).toThrow('ENGINE_RANGE_MISMATCH');
});

test('names of files that enter the asset pool', () => {
  expect(['folder/我的 图片(1).png', '素材.png', '.png'].map(stemOf)).toEqual(['1', 'asset', 'png']);
  expect(['clip.MOV', 'fx.pag', 'README'].map(classifyProjectAssetKind)).toEqual(['videos', 'effects', 'effects']);
  const names = ['.DS_Store', 'main.ts.bak-2', 'index.ts~', '#notes#', '#', 'a#b', 'backup.ts'];
  expect(names.filter(isIgnoredExtensionEntry)).toEqual(names.slice(0, 4));
});

const PIANO = 'extensions-dev/piano';
const encode = (text: string) => new TextEncoder().encode(text);
let files: Map<string, Uint8Array>;
let snapshot: ReturnType<typeof createMinimalPloqSnapshot>;
let context: Parameters<typeof syncRuntimeExtensionAssets>[0];

beforeEach(() => {
  files = new Map();
  snapshot = createMinimalPloqSnapshot();
  const fs: StudioFsBridge = {
    readTree: async () => null,
    readTextFile: async (path) => new TextDecoder().decode(files.get(path)),
    readTextFileIfExists: async (path) => (files.has(path) ? fs.readTextFile(path) : null),
    readBinaryFileIfExists: async (path) => files.get(path) ?? null,
    writeTextFile: async (path, text) => void files.set(path, encode(text)),
    writeTextIfUnchanged: async (path, text) => fs.writeTextFile(path, text).then(() => true),
    writeBinaryFile: async (path, bytes) => void files.set(path, bytes),
    deletePath: async (path) => void files.delete(path),
    listDirectory: async (folder) => {
      const inside = [...files.keys()].filter((path) => path.startsWith(`${folder}/`));
      const names = inside.map((path) => path.slice(folder.length + 1).split('/'));
      return [...new Map(names.map(([name = '', ...rest]) => [name, { name, isDirectory: rest.length > 0 }])).values()];
    },
  };
  context = {
    fs,
    getSnapshot: () => snapshot,
    commitSnapshotPatch: (update) => {
      const next = structuredClone(snapshot);
      update(next);
      snapshot = next;
    },
  };
});

test("an extension's media join the pool once, follow a new name, and let sources be collected", async () => {
  const put = (path: string, text: string) => files.set(`${PIANO}/${path}`, encode(text));
  put('manifest.json', '{"id":"ext.rain.piano"}');
  put('main.ts', 'play()');
  put('art/logo.png', '♪');
  put('node_modules/vue/logo.pdf', '');
  const first = await syncRuntimeExtensionAssets(context, PIANO);
  const logo = first.assets['art/logo.png']!;
  expect(logo).toMatch(/^assets\/ext\/logo-[0-9a-f]{16}\.png$/);
  expect(snapshot.resources?.images.assets).toMatchObject([{ id: logo, url: `game-asset://local/${logo}` }]);

  const registered = snapshot;
  await syncRuntimeExtensionAssets(context, PIANO, first.assets);
  expect(snapshot).toBe(registered);

  files.delete(`${PIANO}/art/logo.png`);
  put('art/brand.png', '♪');
  const declared = { ...first.assets, 'gone.png': logo.replace('logo', 'gone'), './kept.png': logo };
  const renamed = await syncRuntimeExtensionAssets(context, PIANO, { ...declared, 'kept.png': logo });
  expect(Object.keys(renamed.assets)).toEqual(['art/brand.png']);

  await expect(collectRuntimeArtifactSources(context, 'ext.rain.piano')).rejects.toThrow(
    '扩展素材未登记入作品资源池：art/brand.png',
  );
  put('manifest.json', JSON.stringify({ id: 'ext.rain.piano', runtime: renamed }));
  const sources = await collectRuntimeArtifactSources(context, 'ext.rain.piano');
  expect([sources.directory, Object.keys(sources.files)]).toEqual([PIANO, ['main.ts', 'manifest.json']]);

  files.set('extensions-dev/copy/manifest.json', encode('{"id":"ext.rain.piano"}'));
  await expect(findDevExtensionDirectory(context, 'ext.rain.piano')).rejects.toThrow(
    '找到 2 个：extensions-dev/piano、extensions-dev/copy',
  );
  files.set('extensions-dev/雨 声/manifest.json', encode('{"id":"ext.rain.sound"}'));
  await expect(findDevExtensionDirectory(context, 'ext.rain.sound')).rejects.toThrow('文件夹改名');
});

test('restoring sources writes the missing files alone, only into folders of extensions, and none of a renamed one', async () => {
  const folder = (path: string, children: TreeNode[] = []) =>
    ({ name: '', path, relativePath: '', isDir: true, children }) as const;
  const restore = (id: string, paths: string[], directory?: string) => {
    const sources = Object.fromEntries(paths.map((path) => [path, { encoding: 'utf8' as const, content: 'new' }]));
    const source = { directory, files: sources } as PloqRuntimeExtension['source'];
    return restoreRuntimeExtensionSources('/works/rain', [{ id, source }], {
      pathExists: async (path) => files.has(path),
      readDirTreeIfExists: async (path) => folder(path, [folder(`${path}/drums`)]),
      readTextFileIfExists: async (path) => (files.has(path) ? new TextDecoder().decode(files.get(path)) : null),
      writeTextFile: async (path, text) => void files.set(path, encode(text)),
      writeBinaryFile: () => Promise.reject(new Error('not binary')),
    });
  };
  files.set('/works/rain/extensions-dev/my_piano/a.ts', encode('edited'));
  await restore('my piano', ['a.ts', 'b.ts']);
  expect([...files].map(([path, bytes]) => [path.slice(-4), new TextDecoder().decode(bytes)])).toEqual([
    ['a.ts', 'edited'],
    ['b.ts', 'new'],
  ]);
  files.set('/works/rain/extensions-dev/drums/manifest.json', encode('{"id":"drum"}'));
  await restore('drum', ['manifest.json', 'c.ts'], 'extensions-dev/drum');
  expect(files.size).toBe(3);
  await expect(restore('piano', ['a.ts'], '../elsewhere')).rejects.toThrow('运行扩展源码恢复目录非法');
  await expect(restore('piano', ['../../main.json'])).rejects.toThrow('不能引用扩展目录之外的文件');
});
