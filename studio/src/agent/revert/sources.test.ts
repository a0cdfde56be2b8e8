import { expect, onTestFinished, test, vi } from 'vitest';
import { createTestExtension } from '#studio/player-extensibility/mounts/testExtension.ts';
import { openDocument } from '#studio/state/document/openWork.ts';
import { story } from '#studio/state/edits/testStory.ts';
import { folderInMemory } from '#studio/state/operations/testFolder.ts';
import { restoreSources } from './sources.ts';

test('an extension leaves the work with the folder that a revert removes, and only then', async () => {
  const manifestOf = (id: string) => [`rain/extensions-dev/${id}/manifest.json`, JSON.stringify({ id, runtime: {} })];
  const disk = folderInMemory(Object.fromEntries(['old', 'new'].map(manifestOf)) as Record<string, string>);
  vi.stubGlobal('localStorage', { getItem: () => null, setItem() {} });
  vi.stubGlobal('vantoroDesktop', {
    project: {
      ...disk,
      readDirTreeIfExists: disk.readTree,
      readLocalState: async () => ({}),
      readSourceVersions: async () => ({}),
      restoreCodeCheckpoint: () => disk.deletePath('rain/extensions-dev/new').then(() => ({ ok: true })),
    },
  });
  const runtimeExtensions = ['old', 'new', 'folderless'].map((id) => createTestExtension(id, ['roll']));
  openDocument.open({ ...story({}), runtimeExtensions }, 'rain');
  onTestFinished(() => openDocument.close());

  (await restoreSources(openDocument.work, 'abcdef0'))();
  expect(openDocument.current?.runtimeExtensions?.map(({ id }) => id)).toEqual(['old', 'folderless']);
});
