/*
 * Checks how stages, tabs, selection and undo steps move the view between two chapters of a test
 * work. The tests call the navigation handlers directly and then read the shared view state.
 * `showStage` only asks for the stage tab, so the tests follow it with
 * `handleViewportTabChange('stage')`, as if the tab had opened. Leaving the stage is a second tab
 * change, and that is where the chapter may be selected.
 */
import { beforeEach, expect, test } from 'vitest';
import { createMinimalPloqSnapshot, type PloqSnapshot } from '#schema';
import { addChapterToSnapshot, deleteChapterFromSnapshot } from '../edits/chapters.ts';
import { editHistory } from '../history/editHistory.ts';
import { openDocument } from '../document/openWork.ts';
import { openTestWork } from '../saving/testWork.ts';
import * as navigation from './navigation.ts';
import { findPreset } from './preview.ts';
import { getView, toggleFocusMode } from './viewState.ts';

const work = createMinimalPloqSnapshot({ title: '雨夜' });
const [chapter] = work.chapters as [PloqSnapshot['chapters'][number]];
const scene = { ...chapter.scenes[0]!, id: 's3', endingType: 'victory' } as (typeof chapter.scenes)[number];
/**
 * The second chapter needs its own `unitId`, because chapters are followed by that id through
 * undo. Node s3 exists only there, so finding it means chapter index 1.
 */
const snapshot = {
  ...work,
  chapters: [chapter, { ...chapter, unitId: 'second', title: '第二章', scenes: [scene], interactions: [] }],
};

// The work and view state are shared by the whole module, so each test opens the work anew. The
// test about revealed places needs focus mode to be on.
beforeEach(() => {
  openTestWork(snapshot);
  toggleFocusMode();
});

test('the stage of another chapter changes the chapter only when its editor is left, and never for a picture', () => {
  navigation.showStage({ targetType: 'ending', targetId: 's3', isForPicture: true });
  navigation.handleViewportTabChange('stage');
  navigation.handleViewportTabChange('play');
  expect(getView()).toMatchObject({ stageContext: null, selectedChapterIndex: 0 });

  // The request names no ending variant, so the stage gets "failure" even though the scene itself
  // is a victory.
  navigation.showStage({ targetType: 'ending', targetId: 's3', targetLabel: '逃出' });
  expect(getView()).toMatchObject({
    forceViewportTab: 'stage',
    selectedChapterIndex: 0,
    stageContext: { chapterIndex: 1, chapterTitle: '第二章', endingVariant: 'failure' },
  });
  navigation.handleViewportTabChange('stage');
  navigation.handleViewportTabChange('preview');
  expect(getView()).toMatchObject({ viewportTab: 'preview', stageContext: null, selectedChapterIndex: 1 });

  // This stage belongs to the work and not to a chapter, so leaving it keeps chapter 1 selected.
  navigation.showStage({ targetType: 'ending-default', targetId: 'victory' });
  navigation.handleViewportTabChange('stage');
  navigation.handleLeftActiveTabChange('builtin.panel.outline');
  expect(getView()).toMatchObject({ viewportTab: 'blueprint', forceViewportTab: 'blueprint', selectedChapterIndex: 1 });

  navigation.showStage({ targetType: 'ending', targetId: 's3' });
  navigation.handleViewportTabChange('stage');
  // With the first chapter gone, s3 has moved from index 1 to 0. The index kept in the stage
  // context is out of date, so the chapter must be looked up again on leaving.
  openDocument.work.edit((latest) => ({ ...latest, chapters: latest.chapters.slice(1) }));
  navigation.handleViewportTabChange('blueprint');
  expect(getView().selectedChapterIndex).toBe(0);
});

test('each request for an output is a new one; the start screen has its own label', () => {
  // The counter belongs to the module and isn't reset between tests. The numbers 1 and 2 hold only
  // while no earlier test here asks for an output.
  const requestIds = ['a', 'a', undefined].map((focusOutputId) => {
    navigation.showStage({ targetType: 'interaction', targetId: 'i1', focusOutputId });
    return getView().stageContext?.focusRequestId;
  });
  expect(requestIds).toEqual([1, 2, undefined]);
  navigation.showStage({ targetType: 'loading', targetId: 'x', targetLabel: '加载' });
  expect(getView().stageContext).toMatchObject({ targetId: 'loading', targetLabel: '开始画面', chapterTitle: '雨夜' });
});

test('the left sidebar follows the play tab', () => {
  navigation.handleViewportTabChange('play');
  expect(getView().forceLeftTab).toBe('builtin.panel.inspector');
  navigation.handleViewportTabChange('blueprint');
  expect(getView().forceLeftTab).toBe('builtin.panel.outline');
});

test('a revealed place ends focus mode, and one that needs a node waits for none', () => {
  const before = getView();
  const place = { id: 'ending', label: '', hint: '', viewportTab: 'stage' as const, requiresSelectedNode: true };
  navigation.revealLocation(place);
  navigation.showNode({ nodeId: 'gone', chapterIndex: 1 });
  // Both calls must return before they touch the view, so it is still the same object and focus
  // mode stays on.
  expect(getView()).toBe(before);

  navigation.showNode({ nodeId: 's3', chapterIndex: 1 });
  expect(getView()).toMatchObject({ focusMode: false, selectedChapterIndex: 1, selectedNodeIds: ['s3'] });
  navigation.revealLocation(place);
  expect(getView().stageContext).toMatchObject({ targetType: 'ending', endingVariant: 'victory' });
});

test('an undone step shows the chapter that it changed', () => {
  const rename = (index: number, title: string) =>
    openDocument.work.edit(({ chapters, ...rest }) => ({
      ...rest,
      chapters: chapters.with(index, { ...chapters[index]!, title }),
    }));
  rename(1, '天台');
  openDocument.work.edit(({ chapters, ...rest }) => {
    const { connections, ...chapter } = chapters[1]!;
    // The link has no id, so the node to focus is found through its source, s3.
    const link = { source: 's3', sourceHandle: '', target: 's3' };
    return { ...rest, chapters: chapters.with(1, { ...chapter, connections: [...connections, link] }) };
  });
  rename(0, '雨夜');
  // The first undo reverts the title of chapter 0, the second removes the link in chapter 1.
  const shown = [1, 2].map(() => {
    navigation.followChange(() => editHistory.undo());
    return getView().selectedChapterIndex;
  });
  expect(shown).toEqual([0, 1]);
  expect(getView().focusNodeId).toBe('s3');
  navigation.followChange(() => editHistory.undo());
  expect(getView().selectedChapterIndex).toBe(1);

  openDocument.work.edit((latest) => deleteChapterFromSnapshot(latest, 0));
  // The second chapter now sits at index 0. After the undo it is back at 1, so a result of 0 means
  // that the restored chapter is shown, not the one that was open.
  navigation.showChapter(0);
  navigation.followChange(() => editHistory.undo());
  expect(getView().selectedChapterIndex).toBe(0);

  // Deleted once more, it leaves the author at its place.
  openDocument.work.edit(addChapterToSnapshot);
  // Three chapters are needed: after the redo two remain, so index 1 still exists. The deleted
  // chapter's id can't be found then, and the selection stays as it is.
  openDocument.work.edit((latest) => deleteChapterFromSnapshot(latest, 1));
  navigation.followChange(() => editHistory.undo());
  navigation.followChange(() => editHistory.redo());
  expect(getView().selectedChapterIndex).toBe(1);
});

test('the shown chapter stays where an undone step changes no other, and a file that was renamed is no such change', () => {
  const edit = (change: (chapters: PloqSnapshot['chapters']) => PloqSnapshot['chapters'], undo?: 'lasting') =>
    openDocument.work.edit((latest) => ({ ...latest, chapters: change(latest.chapters) }), { undo });
  const titled = (title: string) => (each: PloqSnapshot['chapters'][number]) => ({ ...each, title });
  // Reversing puts the second chapter at index 0, where it is shown. The undo changes no chapter
  // object, so the view follows it back to index 1.
  edit((chapters) => chapters.toReversed());
  navigation.followChange(() => editHistory.undo());
  expect(getView().selectedChapterIndex).toBe(1);

  edit(([first, ...rest]) => [first!, ...rest.map(titled('天台'))]);
  // A lasting edit stays when the step before it is undone. Were the labels reverted too, chapter
  // 0 would count as changed and the view would stay there.
  edit((chapters) => chapters.map((each) => ({ ...each, label: '改名' })), 'lasting');
  navigation.showChapter(0);
  navigation.followChange(() => editHistory.undo());
  expect(getView().selectedChapterIndex).toBe(1);
});

test('preset files open as stages', () => {
  // Backslashes become forward slashes, and the separators where the two paths meet collapse into
  // one.
  expect(findPreset('C:\\films\\rain\\', '\\presets\\胜利.ending-preset.json')).toMatchObject({
    targetId: 'C:/films/rain/presets/胜利.ending-preset.json',
    targetLabel: '胜利',
    presetKind: 'ending',
  });
  // Nothing stands before the suffix, so there is no preset name.
  expect(findPreset('/rain', 'ending-preset.json')).toBeNull();
});
