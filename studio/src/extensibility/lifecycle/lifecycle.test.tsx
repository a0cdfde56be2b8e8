import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { clearLogs, getRecentLogs } from '#studio/diagnostics/consoleLog.ts';
import { commandRegistry, panelRegistry } from '#studio/registries/registries.ts';
import { MANIFEST_FILE } from '#studio/platform/desktopBridge.ts';
import { openDocument } from '#studio/state/document/openWork.ts';
import { story } from '#studio/state/edits/testStory.ts';
import { agreementsInMemory, type Files, folderInMemory } from '#studio/state/operations/testFolder.ts';
import { createStudioExecutionContext } from '#studio/state/operations/workContext.ts';
import { writeByHand } from '#studio/state/saving/handWrites.ts';
import {
  registerRuntimeArtifactSink,
  registerRuntimeExtensionWorkspace,
  type RuntimeArtifactSink,
} from '../workspace/registry.ts';
import { HAS_HUNG } from '../host/hangs.ts';
import { AWAITING_YES, getExtensionActivationError } from '../host/status.ts';
import { awaitsYes, whileToolRuns, whileToolWrites } from '../workspace/consent.ts';
import { createDevExtension, listDevExtensions, patchRuntimeManifest } from './devExtensions.ts';
import * as lifecycle from './lifecycle.ts';

const ROOT = 'rain';
let files: Files;
let installed: string[];
let releases: (() => void)[];
const sink = vi.fn<RuntimeArtifactSink>();

beforeEach(() => {
  [files, installed] = [{}, []];
  const disk = folderInMemory(files);
  vi.stubGlobal('vantoroDesktop', {
    project: {
      ...disk,
      readDirTreeIfExists: disk.readTree,
      readSourceVersions: async () => versionsOf(files),
      ...agreementsInMemory(),
      createSubfolder: async (parent: string, name: string) => `${parent}/${name}`,
      // What a received folder says of itself.
      readLocalState: async () => ({ devExtensions: { enabled: { 'ext.dev.a': true } } }),
      patchLocalState: async () => {},
    },
    extensions: { list: async () => installed.map((id) => ({ manifest: { id } })) },
  });
  openDocument.open(story({}), ROOT);
  sink.mockReset().mockResolvedValue({ persisted: true, bindingId: 'b' });
  releases = [
    registerRuntimeArtifactSink(sink),
    registerRuntimeExtensionWorkspace(() =>
      createStudioExecutionContext(openDocument.work, { caller: { source: 'ui' } }),
    ),
  ];
});

afterEach(() => {
  lifecycle.retireDevExtensions(ROOT);
  for (const release of releases) release();
  openDocument.close();
  localStorage.clear();
  clearLogs();
});

const FOLDER = `${ROOT}/extensions-dev/a`;

function versionsOf(all: Files): Record<string, string> {
  const versions: Record<string, string> = {};
  for (const [path, text] of Object.entries(all)) {
    const [, , folder = '', ...file] = path.split('/');
    versions[folder] = `${versions[folder] ?? ''}${file.join('/')}: ${String(text)}\n`;
  }
  return versions;
}

function receiveEditorExtension(body = `host.commandRegistry.register({ id: 'ext.dev.a.go', run() {} })`) {
  files[`${FOLDER}/manifest.json`] = '{"id": "ext.dev.a", "name": {}, "main": "./index.ts"}';
  files[`${FOLDER}/index.ts`] = `export function activate(host) { ${body} }`;
}

test('the studio adds to a manifest, whatever its author writes there meanwhile', async () => {
  files['manifest.json'] = '{"name":"old","runtime":{"entry":"a.ts"}}';
  const disk = folderInMemory(files);
  const readTextFileIfExists = async (path: string) => {
    const text = await disk.readTextFileIfExists(path);
    files[path] = '{"name":"new","runtime":{"entry":"a.ts"}}';
    return text;
  };
  await patchRuntimeManifest({ ...disk, readTextFileIfExists }, 'manifest.json', { assets: { 'a.mp3': '1' } });
  expect(JSON.parse(files['manifest.json'] as string)).toEqual({
    name: 'new',
    runtime: { entry: 'a.ts', assets: { 'a.mp3': '1' } },
  });
});

test('a received editor extension is off until the author reloads it, and goes with its folder’s name', async () => {
  receiveEditorExtension();
  files[`${ROOT}/extensions-dev/0/manifest.json`] = '{"id": "ext.dev.b",}';
  await lifecycle.activateDevExtensions(ROOT);
  expect(getRecentLogs(9).map(({ msg }) => msg)).toContainEqual(expect.stringContaining('0/manifest.json'));
  const [item] = await listDevExtensions(ROOT);
  expect(item).toEqual({
    folderPath: FOLDER,
    manifest: { id: 'ext.dev.a', main: './index.ts' },
    enabled: false,
    isFollowed: false,
    order: 0,
  });
  expect(commandRegistry.has('ext.dev.a.go')).toBe(false);

  await lifecycle.reloadDevExtension(item!);
  files[`${FOLDER}/index.ts`] = 'export {';
  await lifecycle.reloadAllEnabledDevExtensions(ROOT);
  expect(commandRegistry.has('ext.dev.a.go')).toBe(true);
  for (const name of ['manifest.json', 'index.ts']) {
    files[`${ROOT}/extensions-dev/renamed/${name}`] = files[`${FOLDER}/${name}`]!;
    delete files[`${FOLDER}/${name}`];
  }
  await lifecycle.reloadAllEnabledDevExtensions(ROOT);
  expect(commandRegistry.has('ext.dev.a.go')).toBe(false);
  delete files[`${ROOT}/extensions-dev/renamed/manifest.json`];

  receiveEditorExtension('throw new Error("坏了")');
  await expect(lifecycle.reloadDevExtension(item!)).rejects.toThrow('坏了');
});

test('an editor extension in whose start a page ended stays off, and says why, until the author reloads it', async () => {
  // The note lies there a moment longer than the start takes.
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  receiveEditorExtension();
  const [item] = await listDevExtensions(ROOT);
  await lifecycle.reloadDevExtension(item!);
  const isOn = async () => (await listDevExtensions(ROOT))[0]!.enabled;
  expect(await isOn()).toBe(true);

  lifecycle.retireDevExtensions(ROOT);
  const nextPage = vi.spyOn(Performance.prototype, 'timeOrigin', 'get').mockReturnValue(Date.now() + 1);
  await lifecycle.activateDevExtensions(ROOT);
  expect([await isOn(), commandRegistry.has('ext.dev.a.go')]).toEqual([false, false]);
  expect(getExtensionActivationError('ext.dev.a')).toBe(HAS_HUNG);
  nextPage.mockRestore();
  await lifecycle.reloadDevExtension(item!);
  expect([await isOn(), commandRegistry.has('ext.dev.a.go')]).toEqual([true, true]);
});

test('what a tool writes waits for the next yes, wherever it goes; what the author writes runs at once', async () => {
  const hello = (text: string) => `export const activate = () => void (document.title = '${text}')`;
  const main = `${FOLDER}/index.ts`;
  receiveEditorExtension();
  const save = async (text: string) => {
    files[main] = hello(text);
    await lifecycle.reloadAllEnabledDevExtensions(ROOT);
    return document.title;
  };
  const byTool = (change: () => unknown) => whileToolWrites(ROOT, async () => change());
  const [item] = await listDevExtensions(ROOT);
  await lifecycle.reloadDevExtension(item!);
  expect(await save('by hand')).toBe('by hand');

  await byTool(() => (files[main] = hello('by a tool')));
  await lifecycle.reloadAllEnabledDevExtensions(ROOT);
  expect([document.title, getExtensionActivationError('ext.dev.a')]).toEqual(['by hand', AWAITING_YES]);
  expect(await save('on top of it')).toBe('by hand');
  await lifecycle.reloadDevExtension(item!);
  expect([document.title, await save('on and on')]).toEqual(['on top of it', 'on and on']);

  // What the author writes in the studio while a command runs is no tool's, unless the tool has written there first.
  const meanwhile = (text: string, written = () => {}) =>
    writeByHand(ROOT, main.slice(ROOT.length + 1), async () => {
      files[main] = hello(text);
      await vi.waitFor(written, { timeout: 100 }).catch(() => {});
    });
  await whileToolRuns(ROOT, () => meanwhile('meanwhile'));
  await lifecycle.reloadAllEnabledDevExtensions(ROOT);
  expect(document.title).toBe('meanwhile');
  await whileToolRuns(ROOT, () => ((files[main] = hello('by a tool first')), meanwhile('then by hand')));
  await lifecycle.reloadAllEnabledDevExtensions(ROOT);
  expect(document.title).toBe('meanwhile');
  await lifecycle.reloadDevExtension(item!);

  // Nor does a write by hand cover for a tool that writes at the same moment.
  let byHand: Promise<void> | undefined;
  await byTool(async () => {
    byHand = meanwhile('with a stowaway', () => expect(files).toHaveProperty([`${FOLDER}/tool.ts`]));
    await new Promise((resolve) => setTimeout(resolve, 20));
    files[`${FOLDER}/tool.ts`] = '';
  });
  await byHand;
  await lifecycle.reloadAllEnabledDevExtensions(ROOT);
  expect(document.title).toBe('then by hand');
  delete files[`${FOLDER}/tool.ts`];
  await lifecycle.reloadDevExtension(item!);

  // Reverts: to a version that has run, and to one that never may.
  await byTool(() => (files[main] = hello('by hand')));
  expect([await save('by hand'), await save('and on')]).toEqual(['by hand', 'and on']);
  await byTool(() => (files[main] = hello('by a tool')));
  expect(await save('by a tool')).toBe('and on');

  const { folderPath } = await createDevExtension(ROOT, 'hud', '', 'runtime-overlay');
  await byTool(() => (files[`${folderPath}/OverlayView.vue`] = '<template>!</template>'));
  for (const path of Object.keys(files).filter((file) => file.startsWith(`${folderPath}/`))) {
    files[path.replace(folderPath, `${ROOT}/extensions-dev/renamed`)] = files[path]!;
    delete files[path];
  }
  await lifecycle.reloadAllEnabledDevExtensions(ROOT);
  expect(sink).not.toHaveBeenCalled();
  // The project itself may be renamed, or opened by a link.
  expect(await awaitsYes('moved', 'moved/extensions-dev/renamed')).toBe(true);
  await lifecycle.reloadDevExtension((await listDevExtensions(ROOT)).find(({ manifest }) => manifest.runtime)!);
  expect(sink).toHaveBeenCalledOnce();
});

test('a yes reaches no other folder of the same id or path, and no editor code in place of a runtime extension', async () => {
  await createDevExtension(ROOT, 'a', '');
  receiveEditorExtension();
  const hud = await createDevExtension(ROOT, 'hud', '', 'runtime-overlay');
  await lifecycle.reloadDevExtension(hud);
  files[`${hud.folderPath}/manifest.json`] = '{"id": "ext.dev.hud"}';
  const running = (await listDevExtensions(ROOT)).filter(({ enabled }) => enabled);
  expect(running.map(({ folderPath }) => folderPath)).toEqual([`${ROOT}/extensions-dev/ext.dev.a`]);

  // The work is deleted, and a bundle of the same title is imported in its place.
  const tree = await vantoroDesktop!.project.readDirTreeIfExists(`${ROOT}/extensions-dev`);
  for (const folder of tree?.isDir ? tree.children : []) Object.assign(folder, { createdMs: 2 });
  vi.spyOn(vantoroDesktop!.project, 'readDirTreeIfExists').mockResolvedValue(tree);
  expect((await listDevExtensions(ROOT)).filter(({ enabled }) => enabled)).toEqual([]);
});

test('a created extension runs, its id is taken, and a work that closes during its compile activates nothing', async () => {
  const panels = panelRegistry.getAll().length;
  const { folderPath } = await createDevExtension(ROOT, 'side', '侧栏', 'panel');
  await expect(createDevExtension(ROOT, 'side', '')).rejects.toThrow('已存在');
  await lifecycle.activateDevExtensions(ROOT);
  expect(panelRegistry.getAll()).toHaveLength(panels + 1);

  vi.spyOn(vantoroDesktop!.project, 'readTextFileIfExists').mockImplementation(async (path) => {
    if (path === `${folderPath}/index.tsx`) lifecycle.retireDevExtensions(ROOT);
    return (files[path] as string | undefined) ?? null;
  });
  await lifecycle.reloadAllEnabledDevExtensions(ROOT);
  expect(panelRegistry.getAll()).toHaveLength(panels);
});

test('an editor extension follows what another window does with it in the store', async () => {
  let enabled = true;
  const code = `export const activate = (host) => host.commandRegistry.register({ id: 'ext.me.b.go', run() {} })`;
  Object.assign(vantoroDesktop!.extensions, {
    list: async () => [{ manifest: { id: 'ext.me.b', main: 'index.js' }, enabled }],
    readFile: async () => code,
  });
  await lifecycle.followInstalledExtensions();
  const command = commandRegistry.get('ext.me.b.go');
  expect(command).toBeDefined();
  await lifecycle.followInstalledExtensions();
  expect(commandRegistry.get('ext.me.b.go')).toBe(command);
  enabled = false;
  await lifecycle.followInstalledExtensions();
  expect(commandRegistry.has('ext.me.b.go')).toBe(false);
});

test('an extension under development runs again once the package made from it is gone', async () => {
  const { manifest } = await createDevExtension(ROOT, 'side', '侧栏', 'panel');
  const find = (id: string) => panelRegistry.getAll().some((panel) => panel.id === id);
  let packages = [{ manifest: { ...manifest, main: 'index.js' }, enabled: true }];
  const code = `export const activate = (host) => host.panelRegistry.register({ id: 'packed', side: 'left' })`;
  Object.assign(vantoroDesktop!.extensions, { list: async () => packages, readFile: async () => code });
  await lifecycle.activateInstalledExtensions([manifest.id]);
  expect(find('packed')).toBe(true);

  packages = [];
  await lifecycle.stopExtension(manifest.id);
  expect([find('packed'), find(`${manifest.id}.panel.hello`)]).toEqual([false, true]);
});

test("a runtime extension settles its manifest once, and is compiled while the work's record plays this version of it", async () => {
  const { manifest, folderPath } = await createDevExtension(ROOT, 'hud', '', 'runtime-overlay');
  await lifecycle.activateDevExtensions(ROOT);
  const write = vi.spyOn(vantoroDesktop!.project, 'writeTextFile');
  await lifecycle.reloadAllEnabledDevExtensions(ROOT);
  expect(write).not.toHaveBeenCalled();
  expect(sink).toHaveBeenCalledTimes(2);

  const written = files[`${folderPath}/${MANIFEST_FILE}`];
  for (const [enabled, isInstalled, content, isPlayed, compiles] of [
    [false, false, written, false, 0],
    // The package that was made from it plays in its place.
    [true, true, '{}', false, 0],
    // Received with the work, as it came and after a change.
    [true, false, written, true, 0],
    [true, false, '{}', true, 1],
  ] as const) {
    installed = isInstalled ? [manifest.id] : [];
    const source = { channel: 'installed', files: { [MANIFEST_FILE]: { encoding: 'utf8', content } } };
    const runtimeExtensions = [{ id: manifest.id, enabled, source }] as never;
    vi.spyOn(openDocument.work, 'current', 'get').mockReturnValue({ ...story({}), runtimeExtensions });
    sink.mockClear();
    await lifecycle.reloadAllEnabledDevExtensions(ROOT);
    expect(await listDevExtensions(ROOT)).toMatchObject([{ enabled: isPlayed }]);
    expect(sink).toHaveBeenCalledTimes(compiles);
    // Another window may have uninstalled the package, or an undo has switched on what was edited while it was off.
    await lifecycle.followInstalledExtensions();
    expect(sink).toHaveBeenCalledTimes(2 * compiles);
  }
});

test('what the author writes is not taken for that of a tool which begins or ends at that moment', async () => {
  receiveEditorExtension();
  for (let delay = 0; delay < 40; delay++) {
    const onWritten = vi.fn();
    const byTool = whileToolWrites(
      ROOT,
      async () => void (files[`${ROOT}/extensions-dev/b/a.ts`] = `${delay}`),
      onWritten,
    );
    for (let turn = 0; turn < delay; turn++) await Promise.resolve();
    await writeByHand(ROOT, 'extensions-dev/a/index.ts', async () => void (files[`${FOLDER}/index.ts`] = `${delay}`));
    await byTool;
    expect([onWritten.mock.lastCall, await awaitsYes(ROOT, FOLDER)]).toEqual([[['b']], false]);
  }
});
