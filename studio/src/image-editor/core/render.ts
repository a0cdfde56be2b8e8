import { lengthUnitOf } from '#studio/state/images/adjustments.ts';
import { bakeEffects } from '#studio/state/images/bake.ts';
import { cropPicture, encodeCanvas, loadBlobImage, shrinkPicture } from '#studio/state/images/pictures.ts';
import { isWebUrl, persistImageBlob } from '#studio/state/images/projectImages.ts';
import { flattenLayers } from '../layers/flatten.ts';
import { type Frame, reframed } from '../layers/reframe.ts';
import { applyCrop } from './cropping.ts';
import type { ImageEditor, ImageFile } from './ImageEditor.ts';
import { croppedPart, currentImage, type EditorState, frameOf, hasPendingCrop, hasUnsavedChanges } from './state.ts';

/** Whether the picture has neither layers nor other edits. */
export const isUnchanged = (state: EditorState): boolean =>
  state.edit.stickerLayers.length === 0 && !hasUnsavedChanges(state);

/** Renders the edit. Without changes, returns the original picture, or a PNG of an SVG. */
export async function renderEdit(editor: ImageEditor): Promise<Blob> {
  const { state, signal } = editor;
  const original = await editor.fetchImageAsBlob(state.opened.url);
  if (isUnchanged(state)) return asRaster(original);
  const image = await editor.loadPicture(currentImage(state).url);
  const isCropPending = hasPendingCrop(state);
  const frame = frameOf(state);
  const edit = isCropPending ? reframed(state.edit, frame, { ...frame, part: croppedPart(state) }) : state.edit;
  // Drawings store sizes in screen pixels, so they need the picture's size on the screen.
  return bakeEffects(isCropPending ? cropPicture(image, state.cropRect) : image, edit, {
    type: original.type,
    lengthUnit: lengthUnitOf(state.opened),
    drawLayers: (pen) =>
      flattenLayers(pen, edit, { width: pen.canvas.width * frame.scale, height: pen.canvas.height * frame.scale }),
    signal,
  });
}

export const isVectorPicture = ({ type }: Blob): boolean => type === 'image/svg+xml';

/** Turns an SVG into a PNG. As an SVG it would be stored with the extension .png, and then not load. */
export const asRaster = async (blob: Blob): Promise<Blob> =>
  isVectorPicture(blob) ? encodeCanvas(shrinkPicture(await loadBlobImage(blob))) : blob;

/** The picture for the AI tools, as the author sees it. Their results are placed in the returned frame. */
export async function resolveAiSourceImage(editor: ImageEditor): Promise<{ url: string; frame: Frame }> {
  if (hasPendingCrop(editor.state)) {
    await applyCrop(editor);
    if (editor.state.cropError) throw new Error(editor.state.cropError);
  }
  const { state, file } = editor;
  const frame = frameOf(state);
  if (isUnchanged(state) && !isVectorFile(file)) return { url: state.opened.url, frame };
  const stored = await persistImageBlob(await renderEdit(editor), {
    projectRoot: file.projectRoot,
    namePrefix: 'layer',
  });
  return { url: stored.displayUrl, frame };
}

const isVectorFile = ({ relativePath }: ImageFile) => /\.svg$/i.test(relativePath);

/** Whether a save may replace the file. It can't be an SVG, or a cloud file that isn't downloaded yet. */
export const canOverwrite = ({ file, state }: ImageEditor): boolean =>
  !isVectorFile(file) && !isWebUrl(state.opened.url);
