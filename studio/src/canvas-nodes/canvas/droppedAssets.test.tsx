/*
 * Drops four files on a canvas with a stubbed desktop bridge and follows them through dropOnCanvas
 * to the added scenes and the notices. Between them the files cover a renamed copy, a failed copy,
 * a plain success and a type that the canvas doesn't take.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react/pure';
import { createMinimalPloqSnapshot } from '#schema';
import { Notices } from '#studio/components/notice.tsx';
import type { ChapterEditor } from '#studio/state/edits/chapterEditor.ts';
import { dropOnCanvas } from './droppedAssets.ts';
import { createLiveCanvas } from './liveCanvas.ts';
import type { CanvasProps } from './props.ts';

afterEach(() => vi.unstubAllGlobals());

test('each file that arrived becomes a scene, and all others are named', async () => {
  // The copy of rain.png comes back as rain-2.png, so the scenes must take their names from the
  // import's result and not from the dropped files.
  const imported = {
    paths: ['/work/rain-2.png', '/work/port.jpg'],
    failures: [{ path: '/home/lost.png', error: 'EACCES' }],
    cancelled: false,
  };
  const project = {
    getPathForFile: ({ name }: File) => `/home/${name}`,
    importPaths: vi.fn<(paths: string[], folder: string) => Promise<typeof imported>>().mockResolvedValue(imported),
  };
  vi.stubGlobal('vantoroDesktop', { apiRequest: () => undefined, project });
  // Returns an id because makeScenes counts a scene only when addNode gives one.
  const addNode = vi.fn<ChapterEditor['addNode']>(() => 'made');
  const editor = { addNode } as unknown as ChapterEditor;
  const snapshot = createMinimalPloqSnapshot();
  const canvas = createLiveCanvas(() => ({ projectRoot: '/work', editor, snapshot }) as CanvasProps);
  const screen = await render(<Notices />);

  const files = ['rain.png', 'lost.png', 'port.jpg', 'notes.txt'].map((name) => new File([''], name));
  const nothing = { assetId: '', name: '', duration: 0, kind: null, assetIds: [], cloudAsset: '' };
  await dropOnCanvas(canvas, { ...nothing, files }, { x: 0, y: 0 });

  // lost.png is still passed on, as only the import can find out that it fails, while notes.txt is
  // sorted out beforehand.
  expect(project.importPaths).toHaveBeenCalledWith(['/home/rain.png', '/home/lost.png', '/home/port.jpg'], '/work');
  // The row starts at the fallback position, not at the pointer. The second scene lies one
  // FILE_STEP further: 200 + 290 = 490 across and 200 + 20 = 220 down.
  expect(addNode.mock.calls.map(([{ position, fields }]) => [position, fields])).toEqual([
    [
      { x: 200, y: 200 },
      { coverAssetId: 'rain-2.png', videoAssetName: 'rain-2.png' },
    ],
    [
      { x: 490, y: 220 },
      { coverAssetId: 'port.jpg', videoAssetName: 'port.jpg' },
    ],
  ]);
  // The author may have gone to another chapter while the files were copied.
  const { unitId } = snapshot.chapters[0]!;
  expect(addNode.mock.calls.map(([{ chapterUnitId }]) => chapterUnitId)).toEqual([unitId, unitId]);
  await expect.element(screen.getByText('已导入 2 个素材并生成场景节点')).toBeVisible();
  await expect.element(screen.getByText('导入素材失败: lost.png')).toBeVisible();
  await expect.element(screen.getByText('画布只接受视频和图片，已跳过：notes.txt')).toBeVisible();
});
