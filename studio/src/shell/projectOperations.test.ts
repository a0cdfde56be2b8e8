import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createMinimalPloqSnapshot } from '#schema';
import { packPloqEntries } from '#studio/state/bundle/pack.ts';
import { openDocument } from '#studio/state/document/openWork.ts';
import { handleCloseProject, handleOpenProjectFolder, handleRenameProject } from './projectOperations.ts';

const RAIN = '/works/rain';
const SNOW = '/works/snow';

const snowFiles = packPloqEntries(createMinimalPloqSnapshot({ title: '雪' }));
let chosen: string | null;
let commitSnapshot: ReturnType<typeof vi.fn<(root: string, entries: Record<string, string>) => Promise<void>>>;
/** What became of the open work, in order. */
let steps: unknown[];

let stopWatching: () => void;

function openWork(title = '雨'): void {
  openDocument.open(createMinimalPloqSnapshot({ title }), RAIN);
  let shown = openDocument.work;
  stopWatching = openDocument.subscribe(() => {
    if (shown === openDocument.work) return;
    shown = openDocument.work;
    steps.push(shown.current?.main.meta.title ?? null, shown.projectRoot);
  });
}

afterEach(() => {
  stopWatching();
  openDocument.close();
});

beforeEach(() => {
  steps = [];
  commitSnapshot = vi.fn(async (root) => void steps.push(`saved ${root}`));
  vi.stubGlobal('vantoroDesktop', {
    apiRequest: () => undefined,
    project: {
      commitSnapshot,
      pickExistingFolder: async () => {
        steps.push('asked');
        return chosen && { path: chosen, meta: { title: '雪' } };
      },
      readTextFile: async (path: string) => snowFiles.get(path.slice(SNOW.length + 1)),
      readTextFileIfExists: async () => null,
      recoverSnapshot: async () => ({ action: 'none' }),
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
    if (path === RAIN)
      vi.stubGlobal('vantoroDesktop', {
        project: {
          ...vantoroDesktop!.project,
          readTextFile: async (file: string) => snowFiles.get(file.slice(RAIN.length + 1)),
        },
      });
    openWork();
    handleOpenProjectFolder();
    await vi.waitFor(() => expect(steps).toEqual([`saved ${RAIN}`, 'asked', ...after]));
  },
);

test('a work that cannot be saved is neither closed nor left for another', async () => {
  chosen = SNOW;
  openWork();
  commitSnapshot.mockRejectedValue(new Error('磁盘已满'));
  handleCloseProject();
  handleOpenProjectFolder();
  await vi.waitFor(() => expect(commitSnapshot).toHaveBeenCalledTimes(2));
  await new Promise((resolve) => setTimeout(resolve));
  expect(steps).toEqual([]);

  commitSnapshot.mockResolvedValue();
  handleCloseProject();
  await vi.waitFor(() => expect(steps).toEqual([null, null]));
});

test.each([
  ['雨', ' 雪 ', '雪'],
  ['雨', ' 雨 ', undefined],
  ['雨', '  ', '未命名作品'],
  ['', '  ', undefined],
  ['', '未命名作品', undefined],
])('"%s" renamed to "%s"', (title, typed, stored) => {
  openWork(title);
  handleRenameProject(typed);
  expect(openDocument.current?.main.meta.title).toBe(stored ?? title);
});
