/*
 * Drives the extension operations through a studio held in memory, from creating a folder to
 * compiling it and binding its view to a node. openStudio replaces the browser storage and desktop
 * globals and opens a small story; each test then uses call for operations that must succeed and
 * refusal for those that must fail. Results are read back from the returned files, work and
 * context. The last test acts as an outside client and answers the approval dialog itself.
 */
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { getExtensionMutationTrust } from '#studio/extensibility/mutationTrust.ts';
import { hasDevExtensionConsent } from '#studio/extensibility/workspace/consent.ts';
import { startRuntimeArtifactWorkspace } from '#studio/player-extensibility/saving/workspace.ts';
import { dialogRegistry } from '#studio/registries/registries.ts';
import { openDocument } from '#studio/state/document/openWork.ts';
import { choice, story } from '#studio/state/edits/testStory.ts';
import { agreementsInMemory } from '#studio/state/operations/testFolder.ts';
import { forgetEntryBaseline } from '#studio/state/saving/entryBaseline.ts';
import { openTestStudio } from '../testStudio.ts';

// The last test switches to fake timers, which would otherwise stay on for a test added after it.
// The void keeps the hook from returning a value.
afterEach(() => void vi.useRealTimers());

/**
 * Each call makes a new Map, so a choice stored by one test can't be read by the next through
 * localStorage.
 */
function openStudio(files: Record<string, string> = {}) {
  const stored = new Map<string, string>();
  vi.stubGlobal('localStorage', {
    // Map.get gives undefined for a missing key, while the real localStorage gives null.
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: stored.set.bind(stored),
  });
  vi.stubGlobal('vantoroDesktop', {
    project: {
      commitSnapshot: async () => ({ originals: null }),
      readDirTreeIfExists: async () => null,
      readSourceVersions: async () => ({}),
      ...agreementsInMemory(),
      writeTextFile: async () => {},
    },
  });
  // The node 'q' is the real interaction that the first test binds its view to.
  const studio = openTestStudio(story({ interactions: [choice('q', ['go'])] }), files);
  // The workspace starts here at once; what the call returns is run when the test ends.
  onTestFinished(startRuntimeArtifactWorkspace());
  onTestFinished(() => forgetEntryBaseline(studio.context.projectRoot));
  return studio;
}

test('a runtime extension is created, compiled into the work and mounted; a broken edit leaves the last good version', async () => {
  const { call, refusal, files, work } = openStudio();
  const wanted = { folderSlug: ' My Game ', name: '', templateType: 'runtime-minigame' };
  expect(await call('extensions.createDev', wanted)).toMatchObject({ folderSlug: 'my-game' });
  // The same input is normalised to 'my-game' again, so the second attempt meets the folder that
  // the first one made.
  expect(await refusal('extensions.createDev', wanted)).toMatch(/^EXTENSION_ALREADY_EXISTS/);

  const [folderSlug, extensionId] = ['my-game', 'ext.author.my-game'];
  // The path resolves to the type declarations at the folder's root. Compiling must replace the
  // text 'old' there, as the check for 'declare module' shows.
  await call('extensions.writeFile', { folderSlug, fileName: 'a/../vts-runtime-sdk.d.ts', content: 'old' });
  const compiled = await call('extensions.compile', { folderSlug });
  expect(compiled.shownToViewers).toMatchObject([{ viewId: 'home' }, { viewId: 'hud' }, { viewId: 'shop' }]);
  expect(files['extensions-dev/my-game/vts-runtime-sdk.d.ts']).toContain('declare module');
  const { runtime } = JSON.parse(files['extensions-dev/my-game/manifest.json'] as string) as { runtime: object };
  expect(runtime).toMatchObject({ engineRange: '^1.0.0', viewResultVariables: compiled.viewResultVariables });

  const viewId = work().runtimeExtensions![0]!.views.find(({ slot }) => slot === 'interaction')!.id;
  await call('extensions.configureRuntime', { extensionId, bindings: [{ id: 'game', viewId, nodeId: 'q' }] });
  const before = work();
  await call('extensions.writeFile', { folderSlug, fileName: 'index.ts', content: '\nexport default {' });
  expect(await refusal('extensions.compile', { folderSlug })).toMatch(/index\.ts 第 2 行/);
  // Compares identity, not content: a failed compile mustn't even store an equal copy of the work.
  expect(work()).toBe(before);
  expect(before.runtimeExtensions).toMatchObject([{ id: extensionId, bindings: [{ nodeId: 'q', enabled: true }] }]);
});

test('creating keeps the sources that a folder has, and gives no leave to run', async () => {
  const { call, refusal, files, context } = openStudio({
    'extensions-dev/found/index.tsx': 'foreign',
    'extensions-dev/other/manifest.json': '{"id": "ext.author.twin"}',
  });
  // No folder is called twin; the clash comes from the id in the manifest of the folder other.
  expect(await refusal('extensions.createDev', { folderSlug: 'twin', name: '' })).toMatch(/^EXTENSION_ALREADY_EXISTS/);
  for (const folderSlug of ['found', 'fresh']) await call('extensions.createDev', { folderSlug, name: '甲' });
  expect(files['extensions-dev/found/index.tsx']).toBe('foreign');
  const mayRun = (name: string) => {
    const path = `${context.projectRoot}/extensions-dev/${name}`;
    return hasDevExtensionConsent({ name, path, relativePath: name, isDir: true, children: [] }, `ext.author.${name}`);
  };
  expect([await mayRun('found'), await mayRun('fresh')]).toEqual([false, false]);
});

test('an outside client is refused without the author’s yes, in time, and for the work that it asked about', async () => {
  const { call, refusal, context } = openStudio();
  await call('extensions.listOfficial');
  context.caller.id = 'mcp-external';
  vi.useFakeTimers();
  const open = vi.spyOn(dialogRegistry, 'open').mockReturnValue('');
  const press = (button: string) => (open.mock.lastCall![1]![button] as () => void)();
  // The outcome isn't awaited before the answer, since the operation waits for the dialog and
  // would never settle. Advancing by 0 ms lets the pending promises run until the dialog is open.
  const ask = async (answer: () => unknown) => {
    const outcome = refusal('extensions.compile', { folderSlug: 'none' });
    await vi.advanceTimersByTimeAsync(0);
    answer();
    return (await outcome).split(' ')[0];
  };
  expect(await ask(() => press('onCancel'))).toBe('EXTENSION_APPROVAL_REQUIRED');
  expect(await ask(() => vi.advanceTimersByTime(45_000))).toBe('EXTENSION_APPROVAL_REQUIRED');
  expect(open.mock.lastCall![2]?.signal?.aborted).toBe(true);
  // The folder doesn't exist, so this code shows that the call got past the approval.
  expect(await ask(() => press('onConfirm'))).toBe('EXTENSION_NOT_FOUND');
  // The array runs in order: the work closes first, then the approval arrives for a work that is
  // no longer open.
  expect(await ask(() => [openDocument.close(), press('onAlwaysAllow')])).toBe('RUNTIME_PROJECT_MISMATCH');
  // The choice to always allow is kept, although the call that asked for it was refused.
  expect(getExtensionMutationTrust()).toBe('trusted');
});
