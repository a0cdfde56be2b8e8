/** Renders turned and mirrored pictures, and effects that CSS can't show exactly, after a pause in the changes. */
import { lengthUnitOf } from '#studio/state/images/adjustments.ts';
import { drawEffects } from '#studio/state/images/bake.ts';
import { cropPicture, cropRegion, shrinkPicture } from '#studio/state/images/pictures.ts';
import { clearPart } from './cropping.ts';
import type { ImageEditor } from './ImageEditor.ts';
import { currentImage, type EditorState, hasPendingCrop, needsPixelPreview, shownSize } from './state.ts';

const QUIET_MS = 120;
const MAX_PREVIEW_SIDE = 2048;

/** The state that the preview depends on. Layers are drawn over it, so moving one needs no new preview. */
function inputsOf(state: EditorState): unknown[] {
  const { adjust, filterPreset, transform } = state.edit;
  // The preview has up to twice the pixels that the screen shows, so it is drawn anew when these have doubled.
  const doublings = Math.ceil(Math.log2(shownSize(state).width));
  return [needsPixelPreview(state) && currentImage(state), adjust, filterPreset, transform, doublings];
}

export function keepPixelPreview(editor: ImageEditor): void {
  let inputs = inputsOf(editor.state);
  let baking = new AbortController();
  /** Kept for the next preview, since shrinking a large photograph is slow. */
  let base: { of: string; canvas: HTMLCanvasElement } | undefined;

  async function bake(signal: AbortSignal): Promise<void> {
    const { url, width } = currentImage(editor.state);
    const side = Math.min(MAX_PREVIEW_SIDE, Math.round(Math.max(innerWidth, innerHeight) * devicePixelRatio));
    if (base?.of !== side + url) base = { of: side + url, canvas: shrinkPicture(await editor.loadPicture(url), side) };
    const { state } = editor;
    const [unit, scale] = [lengthUnitOf(state.opened), base.canvas.width / width];
    const options = { lengthUnit: unit * scale, signal };
    // A pixel of a smaller preview stands for several grains of the file, which together are weaker than one.
    const grain = state.edit.adjust.grain * Math.min(1, scale * Math.max(1, unit / 2));
    const effects = { ...state.edit, adjust: { ...state.edit.adjust, grain } };
    const pen = await drawEffects(base.canvas, effects, options);
    if (hasPendingCrop(state)) {
      // A save crops first, so that a vignette lies in the corners of what is left.
      const part = cropPicture(base.canvas, state.cropRect);
      const { canvas } = await drawEffects(part, effects, options);
      const { x, y } = cropRegion(pen.canvas, clearPart(state));
      pen.clearRect(x, y, canvas.width, canvas.height);
      pen.drawImage(canvas, x, y);
    }
    // The page shrinks a canvas smoothly only to half its size.
    const shown = shownSize(state);
    const mostPixels = 2 * devicePixelRatio * Math.max(shown.width, shown.height);
    if (!signal.aborted) editor.set({ bakedPreview: shrinkPicture(pen.canvas, mostPixels) });
  }

  editor.subscribe(() => {
    const { state } = editor;
    const next = inputsOf(state);
    if (next.every((input, index) => input === inputs[index])) return;
    inputs = next;
    baking.abort();
    baking = new AbortController();
    editor.set({ bakedPreview: null });
    if (!needsPixelPreview(state)) return;

    const signal = AbortSignal.any([baking.signal, editor.signal]);
    setTimeout(() => {
      if (signal.aborted) return;
      // The CSS preview stays. A save shows such errors to the author.
      bake(signal).catch((error: unknown) => signal.aborted || console.warn('[imageEditor] 预览烘焙失败:', error));
    }, QUIET_MS);
  });
}
