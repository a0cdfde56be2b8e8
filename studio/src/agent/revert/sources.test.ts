/*
 * Checks how extension sources go back, from the plan to its effect on the open work. The first
 * test runs `restoreSources` against an in-memory folder behind a stubbed desktop global. The
 * second passes plain task objects to `sourcesBefore`, which needs no disk.
 */
import { expect, test, vi } from 'vitest';
import { createTestExtension } from '#studio/player-extensibility/mounts/testExtension.ts';
import { openDocument } from '#studio/state/document/openWork.ts';
import { openTestWork } from '#studio/state/saving/testWork.ts';
import { story } from '#studio/state/edits/testStory.ts';
import { agreementsInMemory, folderInMemory } from '#studio/state/operations/testFolder.ts';
import { sourcesBefore } from './marks.ts';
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
      ...agreementsInMemory(),
      // Deletes the folder of `new`, as if the checkpoint were older than that extension.
      restoreCodeCheckpoint: () => disk.deletePath('rain/extensions-dev/new').then(() => ({ ok: true })),
    },
  });
  // `folderless` has no manifest on the disk even before the restore, so a missing folder alone
  // must not remove an extension.
  const runtimeExtensions = ['old', 'new', 'folderless'].map((id) => createTestExtension(id, ['roll']));
  openTestWork({ ...story({}), runtimeExtensions }, 'rain');

  // The awaited result is a function, and the work is compared after calling it.
  (await restoreSources(openDocument.work, [{ checkpoint: 'abcdef0', takenAt: 0 }]))();
  expect(openDocument.current?.runtimeExtensions?.map(({ id }) => id)).toEqual(['old', 'folderless']);
});

test('each extension goes back to before the first task that wrote there, and no other does', () => {
  const task = (startedAt: number, codeCheckpoint: string | null, codeFolders?: string[]) =>
    ({ role: 'assistant', text: '', startedAt, codeCheckpoint, codeFolders }) as const;
  // The later tasks are passed first, so the plan has to sort by time. `dice` is then covered by
  // `a`, which leaves `c` only `hud` and `d` nothing; `lost` has no checkpoint and is skipped.
  const later = { tasks: [task(3, 'c', ['dice', 'hud']), task(4, 'd', ['hud'])] };
  const first = { tasks: [task(1, 'a', ['dice']), task(2, null, ['lost'])] };
  expect(sourcesBefore([later, first])).toEqual([
    { checkpoint: 'a', takenAt: 1, folders: ['dice'] },
    { checkpoint: 'c', takenAt: 3, folders: ['hud'] },
  ]);
  // Earlier versions did not note the folders.
  expect(sourcesBefore([later, { tasks: [task(1, 'a')] }])).toEqual([{ checkpoint: 'a', takenAt: 1 }]);
});
