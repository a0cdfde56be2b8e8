/** Crops the picture. An applied crop replaces the base image, and has its own short undo history. */
import { translate } from '#studio/i18n/language.tsx';
import { errorText } from '#studio/platform/errorText.ts';
import { type CropRect, cropPicture, encodeCanvas } from '#studio/state/images/pictures.ts';
import {
  type AspectRatioPreset,
  DEFAULT_CROP_RECT,
  fitCropRectToPercentRatio,
  getCropPercentRatio,
} from '../layers/crop.ts';
import type { StickerLayer, TextLayer } from '../layers/records.ts';
import { reframed, turnedRect, turnedSize, unturnedRect } from '../layers/reframe.ts';
import { extentOf } from '../layers/transforms.ts';
import type { ImageEditor } from './ImageEditor.ts';
import { croppedPart, currentImage, type EditorState, frameOf, hasPendingCrop, shownSize } from './state.ts';
import { editorText } from './texts.ts';

const MAX_HISTORY = 5;
export const imageLoadError = (): string => editorText('image_not_loaded', '图片加载失败，请重试');

export function percentRatioOf(state: EditorState, preset = state.aspectRatio): number | undefined {
  const { width, height } = turnedSize(currentImage(state), state.edit.transform);
  return getCropPercentRatio(preset, width / height);
}

/** The crop frame on the turned picture. `cropRect` itself is in percent of the unturned picture. */
export const shownCropRect = ({ cropRect, edit }: EditorState): CropRect => turnedRect(cropRect, edit.transform);

/** The part of the turned picture that the view keeps clear. The crop tab has its own frame to drag. */
export const clearPart = (state: EditorState): CropRect =>
  state.activeTab !== 'crop' && hasPendingCrop(state) ? shownCropRect(state) : DEFAULT_CROP_RECT;

/** Moves a new layer from the middle of the picture into that of a pending crop, and shrinks the layer to fit there. */
export function inPendingCrop<Layer extends StickerLayer | TextLayer>(state: EditorState, layer: Layer): Layer {
  if (!hasPendingCrop(state)) return layer;
  const { x, y, width, height } = shownCropRect(state);
  const shown = shownSize(state);
  const scale = Math.min(width / 100, height / extentOf(layer, shown.width / shown.height)[1]);
  const size = 'src' in layer ? { widthPct: layer.widthPct * scale } : { fontSizePct: layer.fontSizePct * scale };
  return { ...layer, ...size, xPct: x + width / 2, yPct: y + height / 2 };
}

export const setShownCropRect = (editor: ImageEditor, rect: CropRect): void =>
  editor.set(({ edit }) => ({ cropRect: unturnedRect(rect, edit.transform) }));

export function setAspectRatio(editor: ImageEditor, aspectRatio: AspectRatioPreset): void {
  const { state } = editor;
  if (aspectRatio === state.aspectRatio) return;
  const { fittedCrop, cropRect, edit } = state;
  // When the author tries several ratios, each is fitted into the frame that they set, not into the last fitted one.
  const from = fittedCrop?.to === cropRect ? fittedCrop.from : cropRect;
  const ratio = percentRatioOf(state, aspectRatio);
  const fitted = ratio && fitCropRectToPercentRatio(turnedRect(from, edit.transform), ratio);
  const to = fitted ? unturnedRect(fitted, edit.transform) : from;
  editor.set({ aspectRatio, cropRect: to, fittedCrop: { from, to } });
}

export async function applyCrop(editor: ImageEditor): Promise<void> {
  const { state } = editor;
  editor.set({ isCropLoading: true, cropError: '' });
  try {
    const canvas = cropPicture(await editor.loadPicture(currentImage(state).url, imageLoadError()), state.cropRect);
    const { width, height } = canvas;
    const cropped = { url: editor.hold(await encodeCanvas(canvas)), width, height, frame: croppedPart(state) };
    const cropHistory = [...state.cropHistory.slice(0, state.cropHistoryIndex + 1), cropped].slice(-MAX_HISTORY);
    showCrop(editor, { cropHistory, cropHistoryIndex: cropHistory.length - 1, cropRect: DEFAULT_CROP_RECT });
    for (const image of state.cropHistory) if (!cropHistory.includes(image)) editor.release(image.url);
  } catch (error) {
    const reason = errorText(error);
    const failure = translate('canvas.image_node.crop_panel.failed', '裁剪失败: {reason}', { reason });
    editor.set({ cropError: reason === imageLoadError() ? reason : failure });
  } finally {
    editor.set({ isCropLoading: false });
  }
}

/** Shows another crop. The layers keep their position on the picture. */
function showCrop(editor: ImageEditor, change: Partial<EditorState>): void {
  const before = editor.state;
  const after = { ...before, ...change };
  editor.amend((edit) => reframed(edit, frameOf({ ...before, edit }), frameOf({ ...after, edit })), change);
}

export type HistoryStep = 'undo' | 'redo';

const indexAfter = (state: EditorState, step: HistoryStep) => state.cropHistoryIndex + (step === 'undo' ? -1 : 1);

export const canStepCrop = (state: EditorState, step: HistoryStep): boolean =>
  indexAfter(state, step) in state.cropHistory;

export function stepCrop(editor: ImageEditor, step: HistoryStep): void {
  if (canStepCrop(editor.state, step)) showCrop(editor, { cropHistoryIndex: indexAfter(editor.state, step) });
}
