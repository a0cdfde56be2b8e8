/** Opens editors in tests, for pictures of a project in memory. */
import { onTestFinished, vi } from 'vitest';
import { registerProjectResolver, unregisterProjectResolver } from '#studio/state/files/assetResolvers.ts';
import { createPen, encodeCanvas, loadBlobImage, shrinkPicture } from '#studio/state/images/pictures.ts';
import { stubProject } from '#studio/state/images/testProject.ts';
import { endSession, openSession } from './core/session.ts';

/** A test picture: red on the left, blue on the right, with a white top left quarter. */
export function testPicture(width = 101, height = 60): Promise<Blob> {
  const pen = createPen(width, height);
  const [x, y] = [Math.round(width / 2), Math.round(height / 2)];
  Object.assign(pen, { fillStyle: 'blue' }).fillRect(0, 0, width, height);
  Object.assign(pen, { fillStyle: 'red' }).fillRect(0, 0, x, height);
  Object.assign(pen, { fillStyle: 'white' }).fillRect(0, 0, x, y);
  return encodeCanvas(pen.canvas);
}

/** Reads the colours at places in percent, rounded to pure ones such as "f00". "-" is transparent. */
export async function coloursAt(picture: Blob, ...places: [number, number][]): Promise<string[]> {
  const canvas = shrinkPicture(await loadBlobImage(picture));
  return places.map(([x, y]) => {
    const { data } = canvas.getContext('2d')!.getImageData((canvas.width * x) / 100, (canvas.height * y) / 100, 1, 1);
    return data[3] ? Array.from(data.slice(0, 3), (level) => (level > 127 ? 'f' : '0')).join('') : '-';
  });
}

export function stubEditors() {
  const stub = stubProject();
  async function open(relativePath = 'a.png', projectRoot = '/film') {
    const path = `${projectRoot}/${relativePath}`;
    if (!stub.files.has(path)) stub.files.set(path, await testPicture());
    // The test page can't load the desktop's own addresses.
    registerProjectResolver(projectRoot, () => URL.createObjectURL(stub.files.get(path)!));
    const session = await openSession({ projectRoot, relativePath }, vi.fn()).finally(() =>
      unregisterProjectResolver(projectRoot),
    );
    onTestFinished(async () => {
      // Unsaved layers would else be written into the project of the next test.
      await endSession(session);
      localStorage.removeItem(`kestrion.image-editor.lastTab.${relativePath}`);
    });
    return { ...session, close: () => endSession(session) };
  }
  /** Keeps layers from being copied into the project, so that the test page can load their addresses. */
  const holdUploads = () => stub.project.writeBinaryFile.mockReturnValue(new Promise(() => {}));
  return { ...stub, open, holdUploads };
}
