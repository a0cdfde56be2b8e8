/*
 * Checks what happens to the open work when its author closes it, opens another, loads a newer
 * version or renames it. The bridge is stubbed, and saves, folder questions and changes of the
 * open work are logged into one shared list, so a single comparison proves their order. Tests then
 * replace single bridge methods to make the folder fail, hang or answer late. Each test has to
 * open its work through the local helper, which also starts the watching that teardown stops.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { createMinimalPloqSnapshot } from '#schema';
import type { ConfirmDialogProps } from '#studio/components/dialog/ConfirmDialog.tsx';
import type { PresetFile } from '#studio/layout/stage/session/presetFile.ts';
import { unwrittenPresets } from '#studio/layout/stage/session/presetWrites.ts';
import type { SavedSnapshot } from '#studio/platform/desktopBridge.ts';
import { dialogRegistry } from '#studio/registries/registries.ts';
import { packPloqEntries } from '#studio/state/bundle/pack.ts';
import { openDocument } from '#studio/state/document/openWork.ts';
import { addChapterToSnapshot, reorderChaptersInSnapshot } from '#studio/state/edits/chapters.ts';
import { lastWrites } from '#studio/state/saving/lastWrites.ts';
import { openTestWork } from '#studio/state/saving/testWork.ts';
import { projectSaveController } from '#studio/state/saving/saveController.ts';
import { getSaveStatus } from '#studio/state/saving/saveStatus.ts';
import { TextFileDraft, unwrittenTexts } from '#studio/state/saving/TextFileDraft.ts';
import { getView } from '#studio/state/view/viewState.ts';
import { closeOpenWork, switchTo } from './switchWork.ts';
import { handleCloseProject, handleOpenProjectFolder, handleRenameProject } from './projectOperations.ts';

const RAIN = '/works/rain';
const SNOW = '/works/snow';

/**
 * The packed files of the work in the other folder, keyed by their path relative to its root.
 */
const snowFiles = packPloqEntries(createMinimalPloqSnapshot({ title: '雪' }));
/**
 * What the folder picker answers; null means that no folder was picked.
 */
let chosen: string | null;
let commitSnapshot: ReturnType<typeof vi.fn<(root: string, entries: Record<string, string>) => Promise<SavedSnapshot>>>;
/** What became of the open work, in order. */
let steps: unknown[];

let stopWatching: () => void;

function openWork(title = '雨'): void {
  openTestWork(createMinimalPloqSnapshot({ title }), RAIN);
  // The edit leaves something unsaved, so leaving the work has a reason to commit.
  openDocument.work.edit((work) => ({ ...work, markdown: '雨一直下。' }));
  let shown = openDocument.work;
  stopWatching = openDocument.subscribe(() => {
    // Subscribers may also be told of changes within the same work; only a new work object is
    // logged. Closing therefore adds null, null, and opening adds a title and a root.
    if (shown === openDocument.work) return;
    shown = openDocument.work;
    steps.push(shown.current?.main.meta.title ?? null, shown.projectRoot);
  });
}

// A test that skipped the opening helper would call the stop function of an earlier test, or fail
// here if it ran first.
afterEach(() => stopWatching());

/** Lets seconds pass on the fake clock until the check holds, however long the machine takes for its own work. */
const afterSeconds = (check: () => void) => vi.waitFor(() => vi.advanceTimersByTimeAsync(1000).then(check));

beforeEach(() => {
  steps = [];
  commitSnapshot = vi.fn(async (root) => {
    steps.push(`saved ${root}`);
    return { originals: null };
  });
  vi.stubGlobal('vantoroDesktop', {
    apiRequest: () => undefined,
    project: {
      commitSnapshot,
      markOutsideChanges: async () => null,
      pickExistingFolder: async () => {
        steps.push('asked');
        return chosen && { path: chosen, meta: { title: '雪' } };
      },
      // Cuts off the root and its slash: "/works/snow" has 11 characters, so the key starts at
      // index 12.
      readTextFile: async (path: string) => snowFiles.get(path.slice(SNOW.length + 1)),
      readTextFileIfExists: async () => null,
      recoverSnapshot: async (projectRoot: string) => ({ projectRoot, action: 'none' }),
      touchRecent: async () => undefined,
    },
  });
});

// Each row holds a label, the picked path and the steps expected after "asked". The open work is
// closed before it is read again, hence the two nulls, while a different work replaces it
// directly.
test.each([
  ['none', null, []],
  // What is edited while it is read again would be saved over what somebody else has written.
  ['the open one', RAIN, [`saved ${RAIN}`, null, null, '雪', RAIN]],
  ['another', SNOW, [`saved ${RAIN}`, '雪', SNOW]],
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
    await vi.waitFor(() => expect(steps).toEqual(['asked', ...after]));
  },
);

test('a work that cannot be saved is left only by an author who gives its edits up', async () => {
  chosen = SNOW;
  const asked: ConfirmDialogProps[] = [];
  // Catches the questions instead of showing them, so the test can answer through their callbacks.
  vi.spyOn(dialogRegistry, 'open').mockImplementation((_, props) =>
    String(asked.push(props as unknown as ConfirmDialogProps)),
  );
  openWork();
  commitSnapshot.mockRejectedValue(new Error('磁盘已满'));
  handleCloseProject();
  await vi.waitFor(() => expect(asked).toHaveLength(1));
  // Taking the first question out lets the next check for length 1 wait for the second.
  asked.pop()!.onCancel();
  handleOpenProjectFolder();
  await vi.waitFor(() => expect(asked).toHaveLength(1));
  // The folder was picked, yet no title or root follows: the work stays open while the question is
  // unanswered.
  expect([steps, asked[0]!.message]).toEqual([['asked'], '磁盘已满']);

  asked[0]!.onConfirm();
  await vi.waitFor(() => expect(steps).toEqual(['asked', '雪', SNOW]));
  await projectSaveController.flush();
  // Two commits were tried, one for closing and one for opening the folder. The flush adds no
  // third, so the abandoned edits are not written after the switch.
  expect([commitSnapshot.mock.calls.length, getSaveStatus().status]).toEqual([2, 'idle']);
});

test('who leaves a work whose folder hangs is asked after a while, and the story is kept here until the folder has it', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const answers = {
    keepUnwritten: vi.fn<(projectRoot: string, edits: object) => Promise<void>>(async () => {}),
    dropUnwritten: vi.fn<() => Promise<void>>(async () => {}),
  };
  Object.assign(vantoroDesktop!.project, answers);
  const asked = vi.spyOn(dialogRegistry, 'open').mockReturnValue('');
  const questions = () => asked.mock.calls.map(([, props]) => props as unknown as ConfirmDialogProps);
  openWork();
  let write = () => {};
  // Each commit hangs until the test calls the latest write function, which plays the folder
  // answering at last.
  commitSnapshot.mockImplementation(() => new Promise((resolve) => (write = () => resolve({ originals: null }))));
  // Not awaited, since closing cannot finish before the question is answered; the array lets the
  // test await it later.
  const closing = [closeOpenWork()];
  await vi.advanceTimersByTimeAsync(4900);
  expect(questions()).toEqual([]);
  // With fake timers, waitFor moves the clock on between its checks, so the question appears
  // shortly after the 4.9 seconds that passed in silence.
  await vi.waitFor(() => expect(questions()).toHaveLength(1));
  expect(answers.keepUnwritten).toHaveBeenCalledOnce();
  questions()[0]!.onCancel();
  await Promise.all(closing);
  // Cancelling keeps the work open and the kept copy in place. That copy is dropped once the
  // folder has answered the write.
  expect([openDocument.work.projectRoot, answers.dropUnwritten.mock.calls]).toEqual([RAIN, []]);
  write();
  await vi.waitFor(() => expect(answers.dropUnwritten).toHaveBeenCalledOnce());

  openDocument.work.edit((work) => ({ ...work, markdown: '雨停了。' }));
  const state = { get: () => ({ content: '雨' }) };
  for (const projectRoot of [RAIN, SNOW]) {
    // Only the fields needed here are given, hence the casts. One text belongs to the open work
    // and one to another folder.
    const notes = { projectRoot, relativePath: 'notes.md', state, isInPlace: true, flush: async () => {} };
    unwrittenTexts.set(projectRoot, notes as unknown as TextFileDraft);
  }
  const ofEarlierWork = { work: {}, edited: ['button.json', '{}'], saveEdits: async () => {} };
  unwrittenPresets.add(ofEarlierWork as unknown as PresetFile);
  onTestFinished(() => (unwrittenTexts.clear(), unwrittenPresets.clear()));
  closing.push(closeOpenWork());
  await afterSeconds(() => expect(questions()).toHaveLength(2));
  // The text of another work is lost with the window.
  expect(questions().map(({ danger }) => danger)).toEqual([false, true]);
  const others = { 'notes.md': '雨' };
  // Only the text of the open work goes along with the kept edits; the one filed under the other
  // root is left out.
  expect(answers.keepUnwritten.mock.lastCall).toEqual([RAIN, { files: expect.anything(), others }]);
  questions()[1]!.onConfirm();
  await Promise.all(closing);
  // The next work closes without a word.
  openDocument.open(createMinimalPloqSnapshot(), SNOW);
  await closeOpenWork();
  // The hung commit answers after its work has been left. The count of dropped copies stays at the
  // 1 from the first round.
  write();
  await vi.advanceTimersByTimeAsync(0);
  expect([openDocument.work.projectRoot, answers.dropUnwritten.mock.calls.length]).toEqual([null, 1]);
});

test('a text that was just edited is written before its work closes', async () => {
  openWork();
  vi.stubGlobal('fetch', async () => new Response('old'));
  const draft = TextFileDraft.of(RAIN, 'a.txt');
  // Reads "old" first, so that "new" is a change to a loaded text.
  await draft.reloadFromDisk();
  Object.assign(vantoroDesktop!.project, { writeTextFile: async () => void steps.push('text') });
  draft.setContent('new');
  await closeOpenWork();
  // The text goes first, then the snapshot, and only then is the work closed.
  expect(steps).toEqual(['text', `saved ${RAIN}`, null, null]);
});

test('what is edited while the next work is read is saved too', async () => {
  openWork();
  await switchTo(async () => {
    openDocument.work.edit((work) => ({ ...work, markdown: '雨停了。' }));
    return { projectRoot: SNOW, snapshot: createMinimalPloqSnapshot() };
  });
  // The edit was made inside the read, so the last commit must come after the read has finished.
  // The markdown is stored as interactive.md.
  expect(commitSnapshot.mock.lastCall).toMatchObject([RAIN, { 'interactive.md': '雨停了。' }, {}, true]);
});

test('a newer version is loaded as it is, though moving edits aside takes long, and the author goes on meanwhile', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  openWork();
  const writeTextFile = vi.fn<(path: string, text: string) => Promise<void>>(async () => {});
  // The first write takes four seconds of the fake clock, and the author edits before it ends. The
  // copy set aside must therefore be written again, which is why the last write of interactive.md
  // is checked.
  writeTextFile.mockImplementationOnce(async () => {
    await vi.advanceTimersByTimeAsync(4000);
    openDocument.work.edit((work) => ({ ...work, markdown: '雨停了。' }));
  });
  Object.assign(vantoroDesktop!.project, { writeTextFile, markOutsideChanges: async () => 'newer' });
  await switchTo(async () => ({ projectRoot: RAIN, snapshot: createMinimalPloqSnapshot() }), RAIN);
  expect(writeTextFile.mock.calls.findLast(([path]) => path.endsWith('interactive.md'))?.[1]).toBe('雨停了。');
  // A commit would overwrite the newer version in the folder.
  expect(commitSnapshot).not.toHaveBeenCalled();
});

test.each(['markOutsideChanges', 'writeTextFile'])(
  'who loads a newer version from a folder that hangs in %s is asked after a while, and goes on in the open one',
  async (silent) => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const asked = vi.spyOn(dialogRegistry, 'open').mockReturnValue('');
    openWork();
    let answer = () => {};
    const project = {
      markOutsideChanges: async () => 'newer',
      writeTextFile: async () => {},
      keepUnwritten: async () => {},
    };
    const hanging = () => new Promise((resolve) => (answer = () => resolve('newer')));
    // The hanging method is spread in last, so it replaces the working one of the same name.
    Object.assign(vantoroDesktop!.project, project, { dropUnwritten: async () => {}, [silent]: hanging });
    const loading = switchTo(async () => null, RAIN);
    await afterSeconds(() => expect(asked).toHaveBeenCalledOnce());
    (asked.mock.calls[0]![1] as unknown as ConfirmDialogProps).onCancel();
    await loading;
    // Working methods are put back before the hung call is answered, so the calls that follow do
    // not hang as well.
    Object.assign(vantoroDesktop!.project, project);
    answer();
    // No title or root was logged, so the same work stayed open, and its edits are saved once the
    // folder answers.
    await vi.waitFor(() => expect(steps).toEqual([`saved ${RAIN}`]));
  },
);

test('the open work, opened again, shows the chapter in which the author was, though a note could not be written', async () => {
  const write = () => Promise.reject(new Error('只读'));
  lastWrites.add(write);
  onTestFinished(() => void lastWrites.delete(write));
  openWork();
  // The first chapter moves behind an added one, from index 0 to 1. The selection has to follow
  // the chapter, not keep its index.
  const moved = reorderChaptersInSnapshot(addChapterToSnapshot(openDocument.current!), 0, 1)!;
  // The trailing slash still has to count as the same folder.
  await switchTo(async () => ({ projectRoot: RAIN, snapshot: moved }), `${RAIN}/`);
  expect(getView().selectedChapterIndex).toBe(1);
});

test('who opens another work from the start page, while the new version of the last one is read, stays there', async () => {
  openWork();
  const next = openDocument.current!;
  await switchTo(async () => {
    // Another work opens before the read returns, so the result for the first folder must be
    // discarded.
    openDocument.open(createMinimalPloqSnapshot(), SNOW);
    return { projectRoot: RAIN, snapshot: next };
  }, RAIN);
  expect(openDocument.work.projectRoot).toBe(SNOW);
});

// An undefined last column means that the title stays as it was. Typed names are trimmed; a blank
// one gives a titled work the placeholder title, while an untitled work keeps its empty title even
// if the placeholder itself is typed.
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
