import { expect, test, vi } from 'vitest';
import { ingestPloqEntries } from '#schema';
import { buildChapter, buildScene, buildWork } from '#schema/testing/work-builder.ts';
import { openDocument } from '../document/openWork.ts';
import { withoutChapter } from '../edits/chapters.ts';
import { editHistory } from '../history/editHistory.ts';
import { finishLastWrites } from './lastWrites.ts';
import { projectSaveController } from './saveController.ts';

test('a chapter that is deleted is kept as it was last, also when undo is what takes it away; moved and empty ones are not', async () => {
  vi.spyOn(projectSaveController, 'schedule').mockReturnValue();
  const kept: string[] = [];
  const writeTextFile = async (path: string, text: string) =>
    void kept.push(`${path.replace(/originals\/[^/]+/, 'originals')} ${(JSON.parse(text) as { title: string }).title}`);
  vi.stubGlobal('vantoroDesktop', { project: { writeTextFile } });
  const chapter = (title: string, scenes: object[]) => buildChapter({ unitId: title, label: title, title, scenes });
  const chapters = [chapter('rain', []), chapter('night', [buildScene('a')]), chapter('dawn', [])];
  openDocument.open(ingestPloqEntries(buildWork({ chapters })), '/rain');
  const { work } = openDocument;

  work.edit((latest) => ({ ...latest, chapters: latest.chapters.toReversed() }));
  work.edit((latest) => withoutChapter(latest, 0));
  expect(await finishLastWrites().then(() => kept)).toEqual([]);
  work.edit((latest) => withoutChapter(latest, 0));
  editHistory.undo();
  editHistory.redo();
  await finishLastWrites();
  expect(kept).toEqual(Array(2).fill('/rain/.HV/originals/chapters/01-night.json night'));
  openDocument.close();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});
