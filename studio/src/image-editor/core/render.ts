/** The edit as one picture. */
import { bakeEffects } from '#studio/state/images/bake.ts';
import { cropPicture, encodeCanvas, loadBlobImage, shrinkPicture } from '#studio/state/images/pictures.ts';
import { isWebUrl, persistImageBlob } from '#studio/state/images/projectImages.ts';
import { flattenLayers } from '../layers/flatten.ts';
import { reframed } from '../layers/reframe.ts';
import type { ImageEditor, ImageFile } from './ImageEditor.ts';
import { currentImage, type EditorState, hasAnyEffect, hasPendingCrop, isCropped, shownScale } from './state.ts';

export const isUnchanged = (state: EditorState): boolean => !hasAnyEffect(state) && !isCropped(state);

/** Renders the edit; without any effect, the current image's own bytes. Rejects when the editor closes meanwhile. */
export async function renderEdit(editor: ImageEditor): Promise<Blob> {
  const { state, signal } = editor;
  const { url } = currentImage(state);
  if (!hasAnyEffect(state)) return asRaster(await editor.fetchImageAsBlob(url));
  const image = await editor.loadPicture(url);
  const isCropPending = hasPendingCrop(state);
  const edit = isCropPending ? reframed(state.edit, state.cropRect) : state.edit;
  // Drawings keep the scale at which they were made, whichever tab is open now.
  const scale = shownScale(state);
  return bakeEffects(isCropPending ? cropPicture(image, state.cropRect) : image, edit, {
    drawLayers: (pen) =>
      flattenLayers(pen, edit, { width: pen.canvas.width * scale, height: pen.canvas.height * scale }),
    signal,
  });
}

export const isVectorPicture = ({ type }: Blob): boolean => type === 'image/svg+xml';

/** Stored pictures get the ending of a raster file, under which a drawing would never load again. */
export const asRaster = async (blob: Blob): Promise<Blob> =>
  isVectorPicture(blob) ? encodeCanvas(shrinkPicture(await loadBlobImage(blob))) : blob;

/** What the AI tools are sent: the picture as the author sees it. */
export async function resolveAiSourceImage(editor: ImageEditor): Promise<string> {
  const { state, file } = editor;
  if (isUnchanged(state) && !isVectorFile(file)) return state.opened.url;
  const stored = await persistImageBlob(await renderEdit(editor), {
    projectRoot: file.projectRoot,
    namePrefix: 'layer',
  });
  return stored.displayUrl;
}

const isVectorFile = ({ relativePath }: ImageFile) => /\.svg$/i.test(relativePath);

/** A drawing can't take the pixels of an edit, and a cloud draft's picture that is still online would arrive over them. */
export const canOverwrite = ({ file, state }: ImageEditor): boolean =>
  !isVectorFile(file) && !isWebUrl(state.opened.url);
