/*
 * Checks that the shown chapter, the selected ids and the node read from the work stay in
 * agreement while the author navigates, edits and undoes. Each test starts with nodes a and b in
 * the first chapter, c in the second, and a selected. `keepSelectionInStep` runs during each test
 * and is stopped after it. Edits are mostly followed by `showLatest`, so that the assertions see
 * the drawn work catch up.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { openDocument } from '../document/openWork.ts';
import { openTestWork } from '../saving/testWork.ts';
import { scene, story } from '../edits/testStory.ts';
import { chapterEditorOf, keepSelectionInStep } from '../edits/useChapterEditor.ts';
import { editHistory } from '../history/editHistory.ts';
import * as navigation from './navigation.ts';
import { workContextOfPanels } from './panelContext.ts';
import { findSelectedNode } from './selectedNode.ts';
import { getView, selectChapter, selectNodes } from './viewState.ts';

let stopKeeping = () => undefined as void;
const editor = () => chapterEditorOf(openDocument.work);
const shown = () => [getView().selectedChapterIndex, getView().selectedNodeIds, findSelectedNode()?.id];

beforeEach(() => {
  openTestWork(story({ scenes: [scene('a'), scene('b')] }, { scenes: [scene('c')] }));
  stopKeeping = keepSelectionInStep();
  selectNodes(['a']);
});
afterEach(() => stopKeeping());

/**
 * Only sets up the way back: the cases that use it then leave the stage for the blueprint tab.
 */
function openStageOf(targetId: string): void {
  navigation.showStage({ targetType: 'ending', targetId });
  navigation.handleViewportTabChange('stage');
}

// Each way must end in the second chapter. Without a `nodeId`, the selection must be empty there.
test.each<[way: string, go: () => void, nodeId?: string]>([
  ['by its number', () => selectChapter(1)],
  ['by the chapter list', () => navigation.showChapter(1)],
  ['by a link to a node', () => navigation.showNode({ nodeId: 'c', chapterIndex: 1 }), 'c'],
  [
    'by such a link beside the stage of the first chapter',
    () => {
      openStageOf('a');
      navigation.showNode({ nodeId: 'c', chapterIndex: 1 });
      navigation.handleViewportTabChange('blueprint');
    },
    'c',
  ],
  [
    'back from a stage of the other chapter',
    () => {
      openStageOf('c');
      navigation.handleViewportTabChange('blueprint');
    },
  ],
])('nothing of the last chapter stays selected when the author goes to another %s', (_way, go, nodeId) => {
  go();
  expect(shown()).toEqual([1, nodeId ? [nodeId] : [], nodeId]);
  // As a panel does that is late, or that lists all chapters.
  selectNodes(['a', 'c']);
  // The late call names a node of each chapter. Since a isn't in the shown chapter, only c is
  // kept.
  expect(shown()).toEqual([1, ['c'], 'c']);
});

test('a selected node stays so while its chapter moves, and goes with either', () => {
  editor().reorderChapters(0, 1);
  openDocument.showLatest();
  // The chapter moved from index 0 to 1, and the shown index must follow it, or a would fall out
  // of the selection.
  expect(shown()).toEqual([1, ['a'], 'a']);
  editHistory.undo();
  openDocument.showLatest();
  expect(shown()).toEqual([0, ['a'], 'a']);
  selectNodes(['a', 'b']);
  // Both ids are selected, but there is no single selected node to return. Deleting a then leaves
  // b as the only one.
  expect(findSelectedNode()).toBeUndefined();
  editor().deleteNode('a');
  openDocument.showLatest();
  expect(shown()).toEqual([0, ['b'], 'b']);
  editor().deleteChapter(0);
  // The chapter with c moves up to index 0, so the index stays the same while b must go.
  expect(shown()).toEqual([0, [], undefined]);
});

test('panels of extensions get the selected node as the work has it, and the same record until that changes', () => {
  const { selectedNode } = workContextOfPanels();
  expect(selectedNode).toMatchObject({ id: 'a', kind: 'scene', data: { id: 'a', kind: 'scene', duration: 10 } });
  editor().updateNodeData('b', { label: '灯塔' });
  openDocument.showLatest();
  // Compares identity, not content: an edit to b must not give panels a new record for a.
  expect(workContextOfPanels().selectedNode).toBe(selectedNode);
  editor().updateNodeData('a', { label: '雨夜' });
  openDocument.showLatest();
  expect(workContextOfPanels().selectedNode?.data.label).toBe('雨夜');
});
