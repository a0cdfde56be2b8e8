/*
 * Checks the node cards in a real browser, on a canvas built from small test stories. showCards
 * renders the graph and returns a way to show changed nodes, plus the mock that receives node
 * updates. The later tests dispatch drag events on a card or pick a file, and then read from that
 * mock what was bound. The desktop bridge is replaced by a stub where a test needs one.
 */
import { ReactFlow } from '@xyflow/react';
import { afterEach, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react/pure';
import { page, userEvent } from 'vitest/browser';
import { Notices } from '#studio/components/notice.tsx';
import { setCanvasCommandHandlers } from '#studio/registries/handlers.ts';
import { choice, scene, story } from '#studio/state/edits/testStory.ts';
import { ProjectRootContext } from '#studio/state/files/projectRoot.tsx';
import { type CanvasNodeUpdate, CanvasNodeUpdateContext } from '../canvas/nodeUpdate.ts';
import { CanvasCullingScope } from '../culling/softCulling.tsx';
import { buildGraph } from '../graph/model.ts';
import { MapViewContext } from './mapView.ts';
import { canvasNodeTypes } from './StoryNode.tsx';

type Nodes = ReturnType<typeof buildGraph>['nodes'];

// Handlers are registered globally, so one left by a test would answer clicks in the next.
afterEach(() => setCanvasCommandHandlers({}));

/** With a project open and its folder at /rain. */
async function showCards(work: ReturnType<typeof story>) {
  // Stands in for the canvas's own update, so the nodes on screen do not change after a drop;
  // tests look at the calls.
  const onUpdateNode = vi.fn<CanvasNodeUpdate>();
  const { nodes } = buildGraph(work, null);
  const canvas = (shown: Nodes, isMapView = false) => (
    <ProjectRootContext value="/rain">
      <CanvasNodeUpdateContext value={onUpdateNode}>
        <CanvasCullingScope>
          <div style={{ width: 400, height: 500 }}>
            <MapViewContext value={isMapView}>
              <ReactFlow nodes={shown} nodeTypes={canvasNodeTypes} defaultViewport={{ x: 60, y: 60, zoom: 1 }} />
            </MapViewContext>
          </div>
        </CanvasCullingScope>
      </CanvasNodeUpdateContext>
    </ProjectRootContext>
  );
  const screen = await render(canvas(nodes));
  return {
    onUpdateNode,
    nodes,
    // Renders the same tree again, so the cards get new props as they would during editing.
    show: (shown: Nodes, isMapView?: boolean) => screen.rerender(canvas(shown, isMapView)),
  };
}

const card = (id: string) => document.querySelector<HTMLElement>(`[data-id="${id}"] .story-node`)!;
const at = { canvasPosition: { x: 0, y: 0 } };

// Each expected text joins the timeline and then the exit times without a space: '片长
// 12.35s3.46s播完' is a clip of 12.35s, an exit at 3.46s and one at the end.
test.each([
  ['nothing to go by', { totalDuration: 0 }, [], '未设停留 · 在节点属性中设置时长或关联视频'],
  ['a still', { totalDuration: 8 }, [], '静帧场景停留 8s'],
  ['the opening of a new work', { totalDuration: 0 }, [0], '停留 5s播完'],
  ['a video with exits', { totalDuration: 12.345, videoAssetId: 'a.mp4' }, [3.456, 12.345], '片长 12.35s3.46s播完'],
])('the times of a scene: %s', async (_, fields, exits, expected) => {
  const { nodes, show } = await showCards(story({ scenes: [scene('s', exits, { ...at, ...fields })] }));
  // Given in reverse, so the expected order comes out only if the card sorts them.
  const handles = exits.map((timestamp) => ({ id: `at-${timestamp}`, timestamp, label: '' })).toReversed();
  await show(nodes.map((node) => ({ ...node, data: { ...node.data, handles } as never })));
  const times = () => [...card('s').querySelectorAll('.sn-timeline, .sn-exit-time')].map((part) => part.textContent);
  await expect.poll(() => times().join('')).toBe(expected);
});

test('a far card keeps its size and its handles where they were', async () => {
  const outputs = [
    { id: 'a', name: '跳', requiredConditions: [{ variableName: 'hp', operator: '>=', value: 1 }] },
    { id: 'b', name: '走' },
  ];
  const work = story({
    scenes: [scene('s', [4, 10], { canvasPosition: { x: 0, y: 450 } })],
    interactions: [
      choice('c', [], { ...at, choicePrompt: '要不要下水？'.repeat(8), timeoutSeconds: 0, stage: { outputs } }),
    ],
  });
  const { nodes, show } = await showCards(work);
  // Handle places are taken relative to the card's own corner, so they can be compared after the
  // card has moved.
  const layout = (id: string) => {
    const { left, top, height } = card(id).getBoundingClientRect();
    const handles = [...card(id).querySelectorAll('.react-flow__handle')].map((handle) => {
      const box = handle.getBoundingClientRect();
      return [handle.getAttribute('data-handleid'), { x: box.left - left, y: box.top - top }] as const;
    });
    return { height, handles: new Map(handles) };
  };
  const isShell = () => document.querySelectorAll('[data-node-shell]').length;
  await expect.poll(isShell).toBe(0);
  const drawn = ['s', 'c'].map(layout);
  // Pins the height in pixels, so a change of style that makes scene cards taller or shorter shows
  // up here.
  expect(drawn[0]!.height).toBe(165);
  await show(nodes, true);
  // The missing title proves that the tiles are drawn, and the next check does not just measure
  // the full cards again.
  expect(document.querySelector('.sn-title')).toBeNull();
  expect(['s', 'c'].map(layout)).toEqual(drawn);
  // Far to the right of the 400 pixel wide frame, which turns both cards into shells.
  await show(nodes.map((node) => ({ ...node, position: { x: 2000, y: node.position.y } })));
  await expect.poll(isShell).toBe(2);
  expect(['s', 'c'].map(layout)).toEqual(drawn);
});

test('an interaction lists its exits, and adds one', async () => {
  const { nodes, show } = await showCards(story({ interactions: [choice('c', ['跳下去', '离开'], at)] }));
  await expect.element(page.getByText('2. 离开')).toBeVisible();
  // The timeout handle appears only once the data report a connection from it.
  expect(card('c').querySelector('.sn-timeout-handle')).toBeNull();
  await show(nodes.map((node) => ({ ...node, data: { ...node.data, hasTimeoutConnection: true } })));
  await expect.element(page.getByTitle('超时自动连接')).toBeVisible();

  // No handler is registered for this click, and it must pass without an error. The single call
  // expected below also shows that the handler is looked up at the time of the click.
  await userEvent.click(page.getByText('添加分支'));
  const onAddBranch = vi.fn<(nodeId: string) => void>();
  setCanvasCommandHandlers({ onAddBranch });
  await userEvent.click(page.getByText('添加分支'));
  expect(onAddBranch.mock.calls).toEqual([['c']]);
});

// Dropped media

function drop(id: string, data: Record<string, string>, files: File[] = []): void {
  // An entry in data becomes a typed string of the drag, while files are added as items, as in a
  // drag from the disk.
  const dataTransfer = new DataTransfer();
  for (const [type, value] of Object.entries(data)) dataTransfer.setData(type, value);
  for (const file of files) dataTransfer.items.add(file);
  // The events must bubble to reach React's listener at the root, and be cancelable so that a
  // handler can accept the drop.
  const init = { dataTransfer, bubbles: true, cancelable: true };
  card(id).dispatchEvent(new DragEvent('dragover', init));
  card(id).dispatchEvent(new DragEvent('drop', init));
}

const SCENE_AND_CHOICE = story({
  scenes: [scene('s', [10], at)],
  interactions: [choice('c', [], { canvasPosition: { x: 0, y: 230 } })],
});
/**
 * Waits for both full cards. A scene's shell lacks this attribute and has no drop handlers, so a
 * drop on it would be lost.
 */
const isDrawn = () => expect.poll(() => document.querySelectorAll('[data-asset-drop-node]').length).toBe(2);

test('media of the work go where the node has use for them', async () => {
  const { onUpdateNode } = await showCards(SCENE_AND_CHOICE);
  await isDrawn();
  // Six drops lead to four updates: the scene has no use for audio, nor the interaction for an
  // image.
  for (const id of ['s', 'c']) {
    for (const kind of ['videos', 'images', 'audios']) {
      drop(id, { 'text/vts-asset-id': `${kind}/a`, [`text/vts-asset-kind-${kind}`]: '1' });
    }
  }
  // Music on an interaction also switches off the inherited theme music in the same update.
  expect(onUpdateNode.mock.calls).toEqual([
    ['s', { videoAssetId: 'videos/a' }],
    ['s', { coverAssetId: 'images/a' }],
    ['c', { videoAssetId: 'videos/a' }],
    ['c', { inheritThemeBgm: false, bgm: { audioAssetId: 'audios/a' } }],
  ]);
  // The refused audio marks the scene for a moment only, hence the short polling interval, and the
  // mark has to go away by itself.
  const isRefusing = () => card('s').classList.contains('drop-invalid');
  await expect.poll(isRefusing, { interval: 20 }).toBe(true);
  await expect.poll(isRefusing).toBe(false);
});

test('of files from the disk only the first one is bound, and only if it could be copied', async () => {
  // The copy of a.mp4 comes back under another name, and it is this name, relative to the project
  // folder, that the node must get.
  const importPaths = vi.fn<() => Promise<object>>(async () => ({
    paths: ['/rain/a-2.mp4', '/rain/b.png'],
    failures: [],
  }));
  const getPathForFile = (file: File) => `/disk/${file.name}`;
  vi.stubGlobal('vantoroDesktop', { apiRequest: () => undefined, project: { importPaths, getPathForFile } });
  const { onUpdateNode } = await showCards(SCENE_AND_CHOICE);
  await isDrawn();
  const files = ['a.mp4', 'b.png'].map((name) => new File([], name));
  drop('s', {}, files);
  await expect.poll(() => onUpdateNode.mock.calls).toEqual([['s', { videoAssetId: 'a-2.mp4' }]]);
  expect(importPaths).toHaveBeenCalledWith(['/disk/a.mp4', '/disk/b.png'], '/rain');

  // Now the first file fails and the second is copied. The image must not be bound in place of the
  // video.
  importPaths.mockResolvedValue({ paths: ['/rain/b.png'], failures: [{ path: '/disk/a.mp4', message: 'full' }] });
  drop('s', {}, files);
  await expect.poll(() => importPaths.mock.calls.length).toBe(2);
  // Lets the pending import settle first, since an unwanted update would come after the call
  // itself.
  await new Promise((resolve) => setTimeout(resolve));
  expect(onUpdateNode).toHaveBeenCalledTimes(1);
});

test('a chosen video of an unlisted type is refused with a word', async () => {
  vi.stubGlobal('vantoroDesktop', { apiRequest: () => undefined, project: {} });
  await render(<Notices />);
  const { onUpdateNode } = await showCards(SCENE_AND_CHOICE);
  await isDrawn();
  // The scene has no video yet, so its card still offers the file input.
  await userEvent.upload(card('s').querySelector('input[type=file]')!, new File(['film'], 'rain.wmv'));
  await expect.element(page.getByText(/不支持「rain.wmv」的格式/)).toBeVisible();
  expect(onUpdateNode).not.toHaveBeenCalled();
});

test('a cloud asset comes into the open project before the node has it', async () => {
  let finish!: (result: object) => void;
  // Stays pending until the test calls finish, which leaves time to look at the progress.
  const download = vi.fn<(request: object) => Promise<object>>(() => new Promise((resolve) => (finish = resolve)));
  let report!: (progress: object) => void;
  const onDownloadProgress = (listener: typeof report) => void (report = listener);
  vi.stubGlobal('vantoroDesktop', { canvasAssetKeys: { download, onDownloadProgress } });
  const { onUpdateNode } = await showCards(SCENE_AND_CHOICE);
  await isDrawn();
  const item = { keyId: 'k', downloadPath: '/f', baseName: 'rain', ext: '.ogg', destFolder: 'music', label: '雨声' };
  // The dragged data name another project root, and the download must go to the open project all
  // the same.
  const asset = { 'text/vts-cloud-asset': JSON.stringify({ ...item, projectRoot: '/elsewhere' }) };
  // The asset is music, so the scene refuses it and only the drop on the interaction starts a
  // download.
  drop('s', asset);
  drop('c', asset);
  await expect.poll(() => download.mock.lastCall?.[0]).toMatchObject({ projectRoot: '/rain', path: '/f' });
  const { requestId } = download.mock.lastCall![0] as { requestId: string };
  // Progress is matched by the request's id, which the app made; 42 of 100 bytes show as 42.
  report({ requestId, completedBytes: 42, totalBytes: 100 });
  await expect
    .element(page.getByRole('progressbar', { name: '云素材下载中：雨声' }))
    .toHaveAttribute('aria-valuenow', '42');

  // Only now may the node be updated, with the path that the download reports.
  finish({ bytes: 100, relativePath: 'assets/music/rain.ogg' });
  await expect
    .poll(() => onUpdateNode.mock.calls)
    .toEqual([['c', { inheritThemeBgm: false, bgm: { audioAssetId: 'assets/music/rain.ogg' } }]]);
  await expect.element(page.getByRole('progressbar')).not.toBeInTheDocument();
  expect(download).toHaveBeenCalledTimes(1);
});
