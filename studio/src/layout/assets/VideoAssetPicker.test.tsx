/*
 * Drives the picker in a real browser through its three sources: the work's asset list, a project
 * folder behind a stubbed desktop bridge, and the files of a bundle imported in the browser. A
 * small wrapper holds the value, so each choice flows back into the picker as it would in a form,
 * while `onChange` records the order of the choices. The notice that the linked asset is gone
 * serves as the sign of whether a value was resolved.
 */
import { useState } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react/pure';
import type { PloqAssetFolder } from '#schema';
import type { ImportResult } from '#studio/platform/desktopBridge.ts';
import { replaceBrowserPloqSidecars } from '#studio/state/bundle/sidecars.ts';
import { ProjectRootContext } from '#studio/state/files/projectRoot.tsx';
import { VideoAssetPicker, type VideoAssetPickerProps } from './VideoAssetPicker.tsx';

/**
 * The name doubles as the id, so names must be unique within a test tree. The assets carry only an
 * id and a name, hence the cast.
 */
const folder = (name: string, assets: [string, string][], children: PloqAssetFolder[] = []): PloqAssetFolder => ({
  id: name,
  name,
  assets: assets.map(([id, assetName]) => ({ id, name: assetName })) as PloqAssetFolder['assets'],
  children,
});
/**
 * One asset lies at the root and one in a subfolder, so that the label of the second has to
 * include its folder.
 */
const root = folder('Videos', [['v1', '序幕.mp4']], [folder('雨', [['v2', '码头.mp4']])]);

const onChange = vi.fn<(value: string) => void>();
beforeEach(() => onChange.mockReset());
afterEach(() => vi.unstubAllGlobals());

/**
 * The project root reaches the picker through the context, not as a prop, and is null unless a
 * test sets it.
 */
function Picker({ start, projectRoot = null, ...props }: Partial<VideoAssetPickerProps> & Start) {
  const [value, setValue] = useState(start);
  const change = (next: string) => {
    onChange(next);
    setValue(next);
  };
  return (
    <ProjectRootContext value={projectRoot}>
      <VideoAssetPicker root={root} value={value} onChange={change} {...props} />
    </ProjectRootContext>
  );
}
interface Start {
  start: string;
  projectRoot?: string | null;
}

/**
 * The picker's own button comes first on the page, also while the list is open below it.
 */
const trigger = () => page.getByRole('button').first();

test('without a project folder it links the entries of the work', async () => {
  await render(<Picker start="gone" />);
  await expect.element(page.getByText('关联的资源已不存在')).toBeVisible();
  await trigger().click();
  await page.getByPlaceholder('搜索视频资源...').fill('码');
  await page.getByRole('button', { name: '码头.mp4' }).click();
  await expect.element(trigger()).toHaveTextContent('雨/码头.mp4');
  await trigger().click();
  // The row for no link is shown only without a query, so the search has to be cleared before it
  // can be clicked.
  await page.getByRole('button', { name: '清除' }).click();
  await page.getByRole('button', { name: '— 未关联 —' }).click();
  expect(onChange.mock.calls.flat()).toEqual(['v2', '']);
});

test('with one it links files of the wanted kind, also dropped ones under the name they were given', async () => {
  const file = (relativePath: string) => ({
    name: relativePath.split('/').at(-1)!,
    path: `/film/${relativePath}`,
    relativePath,
    isDir: false,
    size: 1,
    mtimeMs: 1,
  });
  const tree = {
    name: 'film',
    path: '/film',
    relativePath: '',
    isDir: true,
    children: [file('雨.png'), file('雨.mp4')],
  };
  // The returned names differ from the dropped ones, so the test can tell that the new value comes
  // from the result of the import.
  const importPaths = vi.fn<(paths: string[], folder: string) => Promise<ImportResult>>(async () => ({
    paths: ['/film/雨 2.png', '/film/雨 3.mp4'],
    failures: [],
    cancelled: false,
  }));
  vi.stubGlobal('vantoroDesktop', {
    apiRequest: () => undefined,
    project: {
      readDirTree: async () => tree,
      onDirChanged: () => () => undefined,
      getPathForFile: ({ name }: File) => `/home/${name}`,
      importPaths,
    },
  });
  // "雪.png" is neither in the tree nor among the known references, so the picker must report it as
  // gone.
  await render(<Picker start="雪.png" kind="images" projectRoot="/film" scope={{ knownRefs: ['徽章.png'] }} />);
  await expect.element(page.getByText('关联的资源已不存在')).toBeVisible();
  await trigger().click();
  await expect.element(page.getByRole('button', { name: '雨.mp4' })).not.toBeInTheDocument();
  await page.getByRole('button', { name: '雨.png' }).click();
  await expect.element(page.getByText('关联的资源已不存在')).not.toBeInTheDocument();

  await trigger().click();
  // This reference isn't on the disk, but as the scope knows it, it must not be reported as gone.
  await page.getByRole('button', { name: '徽章.png 扩展自带' }).click();
  await expect.element(page.getByText('关联的资源已不存在')).not.toBeInTheDocument();

  const drop = (...names: string[]) => {
    const dataTransfer = new DataTransfer();
    for (const name of names) dataTransfer.items.add(new File(['x'], name));
    trigger()
      .element()
      .dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true }));
  };
  // A film alone doesn't fit the kind "images", so this drop must neither import nor change
  // anything.
  drop('雨.mp4');
  // Here both files are imported, the picture first although it was dropped second, and the value
  // becomes the new name of the picture, "雨 2.png".
  drop('雨.mp4', '雨.png');
  // The import is asynchronous, so the list of changes is polled. The single call expected below
  // also proves that the first drop imported nothing.
  await vi.waitFor(() => expect(onChange.mock.calls.flat()).toEqual(['雨.png', '徽章.png', '雨 2.png']));
  expect(importPaths.mock.calls).toEqual([[['/home/雨.png', '/home/雨.mp4'], '/film']]);
});

test('in a plain browser a file of the imported bundle counts as there', async () => {
  await render(<Picker start="films/港口.mp4" />);
  await expect.element(page.getByText('关联的资源已不存在')).toBeVisible();
  // The file arrives after the picker is drawn, so the notice goes away only if the picker follows
  // changes to the bundle's files.
  replaceBrowserPloqSidecars(new Map([['films/港口.mp4', new Uint8Array(1)]]));
  await expect.element(page.getByText('关联的资源已不存在')).not.toBeInTheDocument();
  await expect.element(trigger()).toHaveTextContent('films/港口.mp4');
});
