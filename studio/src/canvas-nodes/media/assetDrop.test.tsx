/*
 * Drops a file on a scene's card and expects a notice that explains why the card can't use it.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react/pure';
import { Notices } from '#studio/components/notice.tsx';
import { ProjectRootContext } from '#studio/state/files/projectRoot.tsx';
import { useAssetDropOnNode } from './assetDrop.ts';

afterEach(() => vi.unstubAllGlobals());

function Card() {
  return <div {...useAssetDropOnNode('scene').handlers}>card</div>;
}

test.each([
  ['photo.HEIC', /HEIC、TIFF 等图片存为 JPEG/],
  ['song.mp3', /已放入作品，但这张卡片不能使用：song\.mp3/],
])('a scene that can do nothing with %s says so', async (name, text) => {
  // The import reports success, so the notice has to come from the card's own check and not from a
  // failed import.
  const importPaths = async () => ({ paths: [`/work/${name}`], failures: [] });
  const project = { getPathForFile: (file: File) => `/home/${file.name}`, importPaths };
  vi.stubGlobal('vantoroDesktop', { apiRequest: () => undefined, project });
  const screen = await render(
    <ProjectRootContext value="/work">
      <Card />
      <Notices />
    </ProjectRootContext>,
  );
  const dataTransfer = new DataTransfer();
  dataTransfer.items.add(new File([''], name));
  // The event must bubble, because React listens at the root of the tree and not on the card's
  // element.
  screen
    .getByText('card')
    .element()
    .dispatchEvent(new DragEvent('drop', { bubbles: true, dataTransfer }));
  await expect.element(screen.getByText(text)).toBeVisible();
  await screen.unmount();
});
