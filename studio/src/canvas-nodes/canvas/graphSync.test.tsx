/*
 * Checks that storing the first places of a chapter's nodes keeps the redo history: it makes and
 * undoes an edit, lets the sync hook store a place, then redoes the edit.
 */
import { expect, onTestFinished, test } from 'vitest';
import { renderHook } from 'vitest-browser-react/pure';
import { openDocument } from '#studio/state/document/openWork.ts';
import { scene, story } from '#studio/state/edits/testStory.ts';
import { chapterEditorOf } from '#studio/state/edits/useChapterEditor.ts';
import { editHistory } from '#studio/state/history/editHistory.ts';
import type { StoryCanvasNode } from '../graph/model.ts';
import { useCanvasGraphSync } from './graphSync.ts';
import { createLiveCanvas } from './liveCanvas.ts';
import type { CanvasProps } from './props.ts';

test('a look at a chapter that nobody has laid out leaves what can be redone', async () => {
  onTestFinished(() => openDocument.close());
  openDocument.open(story({ scenes: [scene('a')] }), null);
  const { work } = openDocument;
  // Edit and undo leave exactly one thing to redo, the text 'rain'.
  work.edit((latest) => ({ ...latest, markdown: 'rain' }));
  editHistory.undo();

  const canvas = createLiveCanvas(() => ({ editor: chapterEditorOf(work) }) as CanvasProps);
  // The empty data has no canvasPosition, so the hook takes (5, 6) for a place that still has to
  // be stored.
  const built = { nodes: [{ id: 'a', position: { x: 5, y: 6 }, data: {} } as StoryCanvasNode], edges: [] };
  await renderHook(() => useCanvasGraphSync(canvas, built));
  expect(work.current?.chapters[0]?.scenes[0]?.canvasPosition).toEqual({ x: 5, y: 6 });
  editHistory.redo();
  // An ordinary undo step for the new place would have cleared the redo, and the text would not
  // come back.
  expect(work.current?.markdown).toBe('rain');
});
