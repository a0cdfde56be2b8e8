/*
 * Checks in which order the open work is saved, left and replaced, and which titles a rename
 * stores. The stubbed desktop bridge and the callbacks push onto one shared list, `steps`, so a
 * single comparison covers both what happened and in what order.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { createMinimalPloqSnapshot, type PloqMeta, type PloqSnapshot } from '#schema';
import { translate } from '#studio/auth/language.tsx';
import { packPloqEntries } from '#studio/state/bundle/pack.ts';
import { bindSnapshotToRoot } from '#studio/state/document/snapshotRoots.ts';
import { createProjectOperations } from './projectOperations.ts';

const RAIN = '/works/rain';
const SNOW = '/works/snow';

const snowFiles = packPloqEntries(createMinimalPloqSnapshot({ title: '雪' }));
/**
 * The folder that the stubbed picker returns; null stands for a cancelled choice.
 */
let chosen: string | null;
let commitSnapshot: ReturnType<typeof vi.fn<(root: string, entries: Record<string, string>) => Promise<void>>>;
/** What became of the open work, in order. */
let steps: unknown[];

function openWork(title = '雨') {
  const snapshot = createMinimalPloqSnapshot({ title });
  bindSnapshotToRoot(snapshot, RAIN);
  const work = { current: snapshot as PloqSnapshot | null };
  const renamed = vi.fn<(meta: PloqMeta) => void>();
  const operations = createProjectOperations(
    {
      desktopMode: true,
      projectRoot: RAIN,
      snapshotRef: work,
      // Records the new work's title, or null when the work is closed.
      updateSnapshot: (next) => void steps.push(next && next.main.meta.title),
      setProjectRoot: (root) => void steps.push(root),
      handleUpdateMeta: renamed,
      downloadPloq: async () => undefined,
      loadBundleFromBrowser: async () => undefined,
      onNavigateToPackagingConfig: () => undefined,
    },
    translate,
  );
  return { work, operations, renamed };
}

beforeEach(() => {
  steps = [];
  commitSnapshot = vi.fn(async (root) => void steps.push(`saved ${root}`));
  vi.stubGlobal('vantoroDesktop', {
    project: {
      commitSnapshot,
      pickExistingFolder: async () => {
        steps.push('asked');
        return chosen && { path: chosen, meta: { title: '雪' } };
      },
      // Cuts off the folder and the slash, as the packed files are keyed by their path inside the
      // work.
      readTextFile: async (path: string) => snowFiles.get(path.slice(SNOW.length + 1)),
      readTextFileIfExists: async () => null,
      touchRecent: async () => undefined,
    },
  });
});

test.each([
  ['none', null, []],
  ['the open one', RAIN, []],
  ['another', SNOW, ['雪', SNOW]],
])(
  'opening a work saves the open one first, and leaves it alone until there is another: %s',
  async (_, path, after) => {
    chosen = path;
    // Here the open folder holds readable files with the other title, so that title would show up
    // in `steps` if the work were replaced.
    if (path === RAIN)
      vi.stubGlobal('vantoroDesktop', {
        project: {
          ...vantoroDesktop!.project,
          readTextFile: async (file: string) => snowFiles.get(file.slice(RAIN.length + 1)),
        },
      });
    openWork().operations.handleOpenProjectFolder();
    // The handler returns nothing to await, hence the polling. One save is expected even for
    // another work, though `switchTo` saves twice: nothing was edited in between.
    await vi.waitFor(() => expect(steps).toEqual([`saved ${RAIN}`, 'asked', ...after]));
  },
);

test('a work that cannot be saved is neither closed nor left for another', async () => {
  chosen = SNOW;
  const { operations } = openWork();
  commitSnapshot.mockRejectedValue(new Error('磁盘已满'));
  operations.handleCloseProject();
  operations.handleOpenProjectFolder();
  await vi.waitFor(() => expect(commitSnapshot).toHaveBeenCalledTimes(2));
  // Lets the pending promise callbacks run first, so that an empty list really means that nothing
  // followed the failed saves.
  await new Promise((resolve) => setTimeout(resolve));
  expect(steps).toEqual([]);

  commitSnapshot.mockResolvedValue();
  operations.handleCloseProject();
  // One null for the snapshot, one for the folder. The replaced mock no longer records the save.
  await vi.waitFor(() => expect(steps).toEqual([null, null]));
});

// Undefined means that no update may be sent, because the title would read the same as before.
test.each([
  ['雨', ' 雪 ', '雪'],
  ['雨', ' 雨 ', undefined],
  ['雨', '  ', '未命名作品'],
  ['', '  ', undefined],
  ['', '未命名作品', undefined],
])('"%s" renamed to "%s"', (title, typed, stored) => {
  const { operations, renamed } = openWork(title);
  operations.handleRenameProject(typed);
  expect(renamed.mock.calls.map(([meta]) => meta.title)).toEqual(stored ? [stored] : []);
});
