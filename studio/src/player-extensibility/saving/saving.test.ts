/*
 * Runs the save of compiled extensions against folders in memory and checks the open work, the log
 * and the written files. A stubbed desktop bridge takes the place of the disk and the local state.
 * `project`, `installed` and `written` are shared by the stub, the helpers and the tests, and are
 * new for each test. `compile` only prepares a request and `persistRuntimeArtifact` saves it, so a
 * test can change the sources or the work between the two. The second group covers installed
 * extensions: their media, their release and the limits on their folder.
 */
import { toast } from 'sonner';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { PloqRuntimeExtension, PloqSnapshot } from '#schema';
import { clearLogs, getRecentLogs } from '#studio/diagnostics/consoleLog.ts';
import { compileRuntimeExtension } from '#studio/extensibility/compile/runtimeBundle.ts';
import {
  readDevExtensionsState,
  setDevExtensionEnabled,
  setDevExtensionOrder,
} from '#studio/extensibility/workspace/devState.ts';
import {
  getRuntimeExtensionWorkspaceContext,
  persistRuntimeArtifact,
  type RuntimeArtifactRequest,
} from '#studio/extensibility/workspace/registry.ts';
import { uint8ToBase64 } from '#studio/platform/base64.ts';
import { openDocument } from '#studio/state/document/openWork.ts';
import { choice, story } from '#studio/state/edits/testStory.ts';
import { extensionReleaseFor } from '#studio/state/export/extensionRelease.ts';
import { digestHex, jsonDigest } from '#studio/state/files/assetFiles.ts';
import { restoreRuntimeExtensionSources } from '#studio/state/files/extensionSources.ts';
import { readRuntimeManifest } from '#studio/state/files/runtimeManifest.ts';
import { editHistory } from '#studio/state/history/editHistory.ts';
import { type Files, folderInMemory } from '#studio/state/operations/testFolder.ts';
import { forgetEntryBaseline } from '#studio/state/saving/entryBaseline.ts';
import { collectInstalledRuntimeArtifactSources } from './installedSources.ts';
import { starterFiles } from './testStarter.ts';
import { startRuntimeArtifactWorkspace } from './workspace.ts';

const ROOT = '/works/rain';
const ID = 'ext.dev.game';

let project: Files;
let installed: Files;
let written: Record<string, string>;
let endWorkspace: () => void;

beforeEach(() => {
  // Must come before `folderInMemory(installed)`, which would otherwise get the previous test's
  // object.
  [project, installed, written] = [{}, {}, {}];
  const store = folderInMemory(installed);
  let localState = {};
  vi.stubGlobal('vantoroDesktop', {
    project: {
      // Commits are merged, so a file that a later commit leaves out keeps its last text in
      // `written`.
      commitSnapshot: async (_root: string, changed: object) => {
        Object.assign(written, changed);
        return { originals: null };
      },
      readLocalState: async () => localState,
      // Merges only the top level: a patch replaces a member it names as a whole, so a change
      // computed from an outdated state would lose the other one.
      patchLocalState: async (_root: string, patch: object) => void (localState = { ...localState, ...patch }),
    },
    extensions: {
      list: async () => [{ manifest: { id: ID } }],
      // Each size is listed as 1, whatever the file's length, so the real size shows only once the
      // file is read.
      readDir: async (_id: string, path: string) =>
        (await store.listDirectory(path)).map((entry) => ({ ...entry, size: 1 })),
      readBinaryFile: async (_id: string, path: string) => uint8ToBase64((await store.readBinaryFileIfExists!(path))!),
    },
  });
  // `ask` is the interaction node on which tests mount views.
  openDocument.open(story({ interactions: [choice('ask', ['yes'])] }), ROOT);
  endWorkspace = startRuntimeArtifactWorkspace();
});

// Test files share the page, and so its console.
beforeEach(clearLogs);
afterEach(() => {
  endWorkspace();
  openDocument.close();
  // The tests open the work under the same path, so a baseline left for it would reach the next
  // test.
  forgetEntryBaseline(ROOT);
  clearLogs();
});

const work = () => openDocument.current!;
/**
 * The `!` checks nothing at run time: for a missing record this returns undefined.
 */
const recordOf = (id = ID) => work().runtimeExtensions!.find((record) => record.id === id)!;
const logs = () => getRecentLogs(10).map(({ msg }) => msg);

/**
 * Replaces the whole list with the one changed record, so it only suits tests in which `ID` is the
 * work's single extension. It is an ordinary edit that can be undone.
 */
function changeRecord(changes: Partial<PloqRuntimeExtension>): void {
  openDocument.work.edit((latest) => ({ ...latest, runtimeExtensions: [{ ...recordOf(), ...changes }] }));
}

/** Compiles a folder, and answers the request for its save. */
async function compile(files: Files, source: RuntimeArtifactRequest['source'] = 'dev') {
  const manifest = readRuntimeManifest(JSON.parse(files['manifest.json'] as string));
  // Puts the sources where the save collects them again. An installed extension's files go to the
  // bridge's folder, the others into the project.
  for (const [path, content] of Object.entries(files)) {
    if (source === 'installed') installed[path] = content;
    else project[`extensions-dev/${manifest.id}/${path}`] = content;
  }
  // Compiles from `files` and not from the folders filled above, so later changes to those folders
  // leave the artifact as it is.
  const artifact = await compileRuntimeExtension('index.ts', folderInMemory(files).readTextFileIfExists);
  // The folder works on the `project` object itself, so the save sees files that a test changes
  // after compiling.
  const context = { ...getRuntimeExtensionWorkspaceContext()!, fs: folderInMemory(project) };
  // The root ends in a slash here, unlike `ROOT`, and must still count as the same work.
  return { projectRoot: `${ROOT}/`, extensionId: manifest.id, manifest, artifact, source, context };
}

const save = async (...what: Parameters<typeof compile>) => persistRuntimeArtifact(await compile(...what));

/**
 * `views` maps ids to slots: `{ hud: 'overlay' }` declares one view `hud` in the slot `overlay`.
 * `runtime` is spread last and can replace the entry, and `head` is code placed before the export.
 */
const folderWith = (views: Record<string, string>, runtime = {}, head = '') => ({
  'manifest.json': JSON.stringify({ id: ID, runtime: { entry: 'index.ts', ...runtime } }),
  'index.ts': `${head} export default ${JSON.stringify({
    id: ID,
    views: Object.entries(views).map(([id, slot]) => ({ id, slot })),
  })};`,
});

describe('saving', () => {
  test('a first save mounts what needs no node, displaces nobody, and is on the disk', async () => {
    expect(await save(starterFiles('runtime-minigame', ID))).toEqual({ persisted: true, bindingId: `runtime:${ID}` });
    const { code, css, digest, bindings, viewResultVariables } = recordOf();
    expect(digest).toBe(await jsonDigest({ code, css }));
    // The first mount has the extension's bare id, and the later ones add their view's id.
    expect(bindings.map(({ id }) => id)).toEqual([`runtime:${ID}`, `runtime:${ID}:hud`, `runtime:${ID}:shop`]);
    expect(viewResultVariables).toMatchObject({ minigame: [{ name: 'score' }] });
    expect(work().main.controlLayout!.hudItems.join()).toContain(ID);
    expect(JSON.parse(written['runtime-extensions.json']!)).toEqual([recordOf()]);

    // Its start page wants a slot that the first extension holds, so the binding is saved but off,
    // and the log says why.
    await save(starterFiles('runtime-entry', 'ext.dev.second'));
    expect(recordOf('ext.dev.second').bindings).toMatchObject([{ enabled: false }]);
    expect(logs()).toEqual([expect.stringContaining(`已由 ${ID} 占用，已停用绑定 runtime:ext.dev.second`)]);

    // Changes the sources but not the code. The new record must take the old one's position
    // instead of moving to the end.
    await save({ ...starterFiles('runtime-minigame', ID), 'README.md': 'new' });
    expect(work().runtimeExtensions!.map(({ id }) => id)).toEqual([ID, 'ext.dev.second']);
  });

  test('who wants only the game of a new extension keeps their start page with a click', async () => {
    const told = vi.spyOn(toast, 'info');
    await save(starterFiles('runtime-minigame', ID));
    // Takes the button's handler from the options passed to the toast and calls it directly.
    const { action } = told.mock.lastCall![1] as unknown as { action: { onClick: () => void } };
    action.onClick();
    expect(recordOf()).toMatchObject({
      enabled: true,
      bindings: [{ enabled: false }, { enabled: false }, { enabled: false }],
    });
    // A second save finds an earlier record, so the extension is no longer new and nothing is
    // announced.
    await save({ ...starterFiles('runtime-minigame', ID), 'README.md': 'new' });
    expect(told).toHaveBeenCalledOnce();
  });

  test('compiling the same sources after reopening leaves the work alone', async () => {
    const files = starterFiles('runtime-minigame', ID);
    await save(files, 'agent');
    // Reopens with the record as parsed from the written JSON, which has no undefined members. The
    // comparison with a fresh record must still find them equal.
    openDocument.open({ ...work(), runtimeExtensions: JSON.parse(written['runtime-extensions.json']!) }, ROOT);
    const before = work();
    // The channel is now `dev` although the agent saved these sources, as when the folder's
    // watcher compiles them again. `toBe` compares identity, so even an equal copy of the work
    // would fail.
    await save(files);
    expect(work()).toBe(before);
  });

  test('undoing an edit of the work brings back no older code', async () => {
    const withText = (text: string) => folderWith({ hud: 'overlay' }, {}, `alert('${text}');`);
    await save(withText('1'));
    const off = { enabled: false, viewConfigs: { hud: { size: 2 } } };
    changeRecord(off);
    // These compiles add no undo steps of their own. The next undo takes back `off` and leaves the
    // code at 3.
    for (const text of ['2', '3']) await save(withText(text));
    editHistory.undo();
    expect(recordOf()).toMatchObject({ enabled: true, code: expect.stringMatching(/alert..3/) });
    editHistory.redo();
    expect(recordOf()).toMatchObject({ ...off, code: expect.stringMatching(/alert..3/) });

    // The author's choice of another version is an edit like any other.
    await save(withText('package'), 'installed');
    editHistory.undo();
    expect(recordOf().code).toMatch(/alert..3/);
    // This undo takes back `off`, and the one after it the first save, which leaves an empty list.
    editHistory.undo();
    editHistory.undo();
    expect(work().runtimeExtensions).toEqual([]);
  });

  test('mounts and settings outlast a compile, as far as their views do', async () => {
    // `gone` will be deleted, `moved` will change its slot, and `same` stays. `game` needs a node,
    // so the first save doesn't mount it.
    const views = { gone: 'overlay', moved: 'overlay', same: 'overlay', game: 'interaction' };
    const picture = 'assets/ext/a-0123456789abcdef.png';
    await save(folderWith(views, { assets: { 'a.png': picture } }));
    const onNode = (nodeId: string) => ({ id: nodeId, viewId: 'game', nodeId, enabled: true, config: {} });
    const config = { 'a.png': [{ picture: 'a.png' }, 'see a.png'] };
    // Adds three bindings of `game`: one on an existing node, one on a missing node, and one that
    // is off without a node and so only stores settings.
    changeRecord({
      enabled: false,
      bindings: [
        ...recordOf().bindings,
        { ...onNode('ask'), config },
        onNode('deleted'),
        { id: 'placeholder', viewId: 'game', enabled: false, config },
      ],
    });

    const { gone: _gone, ...left } = views;
    // Saves the picture under another name with the same digits in its path, which makes it a
    // renamed file and not a new one.
    await save(folderWith({ ...left, moved: 'entry' }, { assets: { 'b.png': picture.replace('/a-', '/b-') } }));
    const migrated = { 'a.png': [{ picture: 'b.png' }, 'see a.png'] };
    // The bindings are, in order, those of `gone`, `moved`, `same`, `ask` and `deleted`. The
    // placeholder is no longer among them, since its settings went to `viewConfigs`.
    expect(recordOf()).toMatchObject({
      enabled: false,
      viewConfigs: { game: migrated },
      bindings: [
        { enabled: false },
        { enabled: false },
        { enabled: true },
        { enabled: true, config: migrated },
        { enabled: false },
      ],
    });
    // Cuts the reason out of each log line, between the first full-width colon and the next
    // full-width comma.
    expect(logs().map((line) => /：(.*?)，/.exec(line)![1])).toEqual([
      '素材改名 a.png → b.png',
      '绑定视图已删除',
      '绑定视图已删除、槽位或默认目标已改变',
      '绑定节点不存在或与视图槽位不兼容',
    ]);
  });

  test('an extension that gets another id keeps its place in the work, also after an undo', async () => {
    const views = { pay: 'hudItem', game: 'interaction' };
    await save(folderWith(views));
    const mount = { id: 'mount', viewId: 'game', nodeId: 'ask', enabled: true, config: { tries: 3 } };
    openDocument.work.edit((latest) => ({ ...latest, markdown: 'before' }));
    changeRecord({ bindings: [...recordOf().bindings, mount] });

    const id = 'ext.me.game';
    const files = Object.entries(folderWith(views)).map(([name, text]) => [name, text.replaceAll(ID, id)] as const);
    const request = await compile(Object.fromEntries(files));
    // `compile` stored the files in a folder named after the new id. They move to the old folder,
    // as if only the id in the manifest had been edited.
    for (const [name, text] of files) {
      delete project[`extensions-dev/${id}/${name}`];
      project[`extensions-dev/${ID}/${name}`] = text;
    }
    // Of a copy that keeps the old id.
    project['extensions-dev/copy/manifest.json'] = JSON.stringify({ id: ID });
    await persistRuntimeArtifact(request);
    // While the copy still has the old id, the new one counts as a separate extension and doesn't
    // get the author's mount.
    expect(recordOf(id).bindings).not.toContainEqual(mount);
    // Removes the separate record, since an id that is already in the work isn't followed.
    editHistory.undo();

    delete project['extensions-dev/copy/manifest.json'];
    await persistRuntimeArtifact(request);
    // The id of the first mount contains the extension's id and changes with it, while the
    // author's `mount` keeps its own.
    expect(work().runtimeExtensions).toMatchObject([{ id, bindings: [{ id: `runtime:${id}` }, mount] }]);
    expect(work().main.controlLayout!.hudItems).toContain(`ext:${id}:pay`);
    // Takes back the author's mount but not the new id, because the manifest on the disk still has
    // that id.
    editHistory.undo();
    expect(work().runtimeExtensions).toMatchObject([{ id, bindings: [{ id: `runtime:${id}` }] }]);
    expect(recordOf(id).code).toContain(id);
  });

  test.each([
    ['index.ts', folderWith({ other: 'overlay' })['index.ts'], '源码与编译产物不一致'],
    ['manifest.json', folderWith({}, { entry: 'main.ts' })['manifest.json'], '清单已变化'],
    ['manifest.json', folderWith({}, { capabilities: ['story.jump'] })['manifest.json'], '能力声明已变化'],
  ])('a change of %s during the compile fails this save and not the next', async (path, text, message) => {
    const request = await compile(folderWith({ hud: 'overlay' }));
    // The artifact is compiled by now, so the save collects sources that no longer match it.
    project[`extensions-dev/${ID}/${path}`] = text;
    const next = await compile(starterFiles('runtime-overlay', 'ext.dev.next'));
    // Both saves start before either is awaited, so the second is already requested when the first
    // fails.
    const [failing, following] = [persistRuntimeArtifact(request), persistRuntimeArtifact(next)];
    await expect(failing).rejects.toThrow(message);
    await following;
    expect(work().runtimeExtensions!.map(({ id }) => id)).toEqual(['ext.dev.next']);
  });

  test("the author's edit during a save stays, and another work gets nothing", async () => {
    const whileCollecting = async (action: () => void) => {
      const request = await compile(folderWith({ hud: 'overlay' }));
      const { listDirectory } = request.context.fs;
      // Runs `action` whenever a folder is listed, which is after the save has begun and before
      // the record is in the work. It may run more than once, so it must bear repetition.
      request.context.fs.listDirectory = (path) => (action(), listDirectory(path));
      return persistRuntimeArtifact(request);
    };
    const retitled = ({ main, ...rest }: PloqSnapshot) => ({
      ...rest,
      main: { ...main, meta: { ...main.meta, title: '雨' } },
    });
    await whileCollecting(() => openDocument.work.edit(retitled));
    expect([work().main.meta.title, recordOf().id]).toEqual(['雨', ID]);

    const other = story({});
    // The request belongs to the work that was open when it was compiled, so its record must not
    // land in the one opened meanwhile.
    await expect(whileCollecting(() => openDocument.open(other, '/works/other'))).rejects.toThrow('作品已切换');
    expect(work().runtimeExtensions ?? []).toEqual([]);
    // The other work is still open here, while `compile` names `ROOT`, so this save is refused as
    // well.
    await expect(save(folderWith({}))).rejects.toThrow('没有可写的当前作品上下文');
  });

  test('a declaration that the work cannot take is refused in plain words', async () => {
    const files = folderWith({ game: 'entry' });
    // Adds `opens` to the view's declaration, which `folderWith` can't express. The view is in the
    // slot `entry`, where `opens` isn't allowed.
    files['index.ts'] = files['index.ts'].replace('"slot"', '"opens":"shop","slot"');
    await expect(save(files)).rejects.toThrow(/^views\.0\.opens: OPENS_SLOT_MISMATCH: opens 只能用于 hudItem/);
  });

  test('two quick changes of the local state both hold', async () => {
    // Started together, so if both read the state before either wrote it, one change would be
    // lost.
    await Promise.all([setDevExtensionEnabled(ROOT, 'a', false), setDevExtensionOrder(ROOT, 'b', 2)]);
    expect(await readDevExtensionsState(ROOT)).toEqual({ enabled: { a: false }, order: { b: 2 } });
  });
});

describe('an installed extension', () => {
  async function install() {
    // These bytes aren't valid UTF-8, so the picture survives only if it is handled as binary.
    const picture = new Uint8Array([137, 80, 255]);
    // The path in the pool contains the first 16 hex digits of the content's digest.
    const assetId = `assets/ext/a-${(await digestHex(picture)).slice(0, 16)}.png`;
    const head = `import a from './a.png'; import lib from 'lib'; lib(a);`;
    // The byte order mark in the README must outlast the collection, and `lib` is a package that
    // the entry imports.
    const files = { 'a.png': picture, 'README.md': '\ufeff# 雨', 'node_modules/lib/index.js': 'export default alert;' };
    await save({ ...folderWith({ hud: 'overlay' }, { assets: { 'a.png': assetId } }, head), ...files }, 'installed');
    return assetId;
  }
  // The reader finds no packages, so the release has to make do with what the snapshot holds.
  const release = (snapshot: PloqSnapshot) =>
    extensionReleaseFor(snapshot)!.prepareStandaloneRuntimeExtensions(snapshot, { dependencyReader: async () => null });

  test('brings its media into the pool, and gets no copy in the project', async () => {
    const assetId = await install();
    // Only the picture reaches the project. The sources stay in the record and get no folder under
    // `extensions-dev`.
    expect(project).toEqual({ [assetId]: installed['a.png'] });
    expect(recordOf().source.files['README.md']).toEqual({ encoding: 'utf8', content: '\ufeff# 雨' });
    // Each file operation rejects, so a restore that waits for one of them fails the test.
    const refuse = () => Promise.reject(new Error('touched the folder'));
    await restoreRuntimeExtensionSources(ROOT, [recordOf()], {
      pathExists: refuse,
      readDirTreeIfExists: refuse,
      readTextFileIfExists: refuse,
      writeTextFile: refuse,
      writeBinaryFile: refuse,
    });
  });

  test('is released with its packages and without its sources, unless its media are missing', async () => {
    const assetId = await install();
    // It is off and its file is missing, so the release succeeds only if it leaves the extension
    // out and doesn't ask for that file.
    const switchedOff = { ...recordOf(), id: 'ext.dev.off', enabled: false, assets: { 'b.png': 'lost' } };
    const { runtimeExtensions } = await release({ ...work(), runtimeExtensions: [recordOf(), switchedOff] });
    expect(runtimeExtensions).toHaveLength(1);
    const { code, css, digest, source } = runtimeExtensions![0]!;
    expect(code).toContain(`"game-asset://local/${assetId}"`);
    expect(code).not.toContain('sourceMappingURL');
    expect(Object.keys(source.files)).toEqual(['manifest.json']);
    // Code and sources change for the release, so both digests must be those of the released
    // content.
    expect([digest, source.digest]).toEqual([await jsonDigest({ code, css }), await jsonDigest(source.files)]);

    // With neither a pool nor asset paths the picture can't be found, and the message must name
    // the extension, the file and the expected path.
    const withoutPool = { ...work(), resources: undefined, runtimeExtensions: [{ ...recordOf(), assets: {} }] };
    await expect(release(withoutPool)).rejects.toThrow(`资源池）：${ID}: a.png → ${assetId}`);
  });

  const file = (name: string, size = 1) => ({ name, size, isDirectory: false });
  // Each row breaks one rule. The first uses `.bin` names, which aren't read as text, so that the
  // count fails and not the decoding.
  test.each([
    [Array.from({ length: 4097 }, (_, index) => file(`${index}.bin`)), '条目超过 4096'],
    [[file('a.bin', 8 * 1024 * 1024 + 1)], '大小限制'],
    [[{ ...file('a'), isDirectory: true }], '层级过深'],
    [[file('..')], '非法扩展源码文件名'],
    [[file('a.ts')], 'UTF-8 文本：a.ts'],
  ])('is refused beyond the limits (%#)', async (entries, message) => {
    // The listing is the same for each folder, so the folder `a` contains itself until the depth
    // limit ends the walk. The content isn't valid UTF-8, which matters only for `a.ts`.
    const bridge = { readDir: async () => entries, readBinaryFile: async () => '/w==' };
    await expect(collectInstalledRuntimeArtifactSources(ID, bridge)).rejects.toThrow(message);
  });
});
