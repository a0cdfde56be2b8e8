/*
 * Copies nodes in one work and pastes them first there, then in a second work with another root
 * folder, and reads the warnings that appear on the page. The desktop bridge is replaced by stubs
 * that decide which files exist and how large they are, so both expected counts follow from the
 * data set up here.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react/pure';
import { page } from 'vitest/browser';
import { ingestPloqEntries } from '#schema';
import { buildChapter, buildInteraction, buildScene, buildWork } from '#schema/testing/work-builder.ts';
import { Notices } from '#studio/components/notice.tsx';
import { openDocument } from '../document/openWork.ts';
import { openTestWork } from '../saving/testWork.ts';
import { chapterEditorOf } from './useChapterEditor.ts';

afterEach(() => {
  vi.unstubAllGlobals();
});

test('nodes pasted into another work tell how many of their files, variables and props are missing there', async () => {
  const pathExists = vi.fn<(path: string) => Promise<boolean>>(async (path) => /\/snow\/[bd].mp4/.test(path));
  // Both works have a "d.mp4", but not the same one.
  const sizes: Record<string, number> = { '/rain/b.mp4': 2, '/snow/b.mp4': 2, '/rain/d.mp4': 3, '/snow/d.mp4': 4 };
  // A path without a listed size gives null and can't count as a namesake. So "d.mp4" counts for
  // its sizes 3 and 4, "b.mp4" doesn't, and "a.mp4" counts because it doesn't exist under /snow.
  const readDirTreeIfExists = async (path: string) => (path in sizes ? { isDir: false, size: sizes[path] } : null);
  vi.stubGlobal('vantoroDesktop', { project: { pathExists, readDirTreeIfExists } });
  await render(<Notices />);
  const films = ['a.mp4', 'b.mp4', 'd.mp4', 'https://cdn/c.mp4'];
  const scenes = films.map((videoAssetId, index) => buildScene(`s${index}`, { videoAssetId }));
  const requiredConditions = ['coins', 'key', 'seen'].map((variableName) => ({
    variableName,
    operator: '>=',
    value: 1,
  }));
  // The scope prefix is dropped before counting, so this is the same "coins" as in the conditions.
  // As "seen" is local to the stage, "coins" and "key" make 2.
  const variableEffects = [{ variableName: 'global:coins', operator: '+', value: 1 }];
  const stage = {
    localVariables: [{ name: 'seen' }],
    outputs: [{ id: 'buy', name: '买', requiredConditions, variableEffects }],
  };
  const interactions = [buildInteraction('shop', { stage })];
  const work = ingestPloqEntries(buildWork({ chapters: [buildChapter({ scenes, interactions })] }));
  openTestWork(work, '/rain');
  const editor = chapterEditorOf(openDocument.work);
  editor.copyNodes(['s0', 's1', 's2', 's3', 'shop'], new Map());
  editor.pasteNodes();
  // Pasting into the work that the nodes come from must not look for files.
  expect(pathExists).not.toHaveBeenCalled();

  openTestWork(work, '/snow');
  chapterEditorOf(openDocument.work).pasteNodes();
  await expect.element(page.getByText('副本用到的 2 个素材文件不在本作品中')).toBeVisible();
  await expect.element(page.getByText('副本的分支用到的 2 个变量或道具不在本作品中')).toBeVisible();
});
