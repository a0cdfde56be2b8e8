/** Renders turned and mirrored pictures, and effects that CSS can't show exactly, after a pause in the changes. */
import { lengthUnitOf } from '#studio/state/images/adjustments.ts';
import { drawEffects } from '#studio/state/images/bake.ts';
import { shrinkPicture } from '#studio/state/images/pictures.ts';
import type { ImageEditor } from './ImageEditor.ts';
import { currentImage, type EditorState, needsPixelPreview } from './state.ts';

const QUIET_MS = 120;
const MAX_PREVIEW_SIDE = 2048;

/** The state that the preview depends on. Layers are drawn over it, so moving one needs no new preview. */
function inputsOf(state: EditorState): unknown[] {
  const { adjust, filterPreset, transform } = state.edit;
  return [needsPixelPreview(state) && currentImage(state), adjust, filterPreset, transform];
}

export function keepPixelPreview(editor: ImageEditor): void {
  let inputs = inputsOf(editor.state);
  let baking = new AbortController();
  /** Kept for the next preview, since shrinking a large photograph is slow. */
  let small: { of: string; canvas: HTMLCanvasElement } | undefined;

  async function bake(signal: AbortSignal): Promise<void> {
    const { url, width } = currentImage(editor.state);
    const side = Math.min(MAX_PREVIEW_SIDE, Math.round(Math.max(innerWidth, innerHeight) * devicePixelRatio));
    if (small?.of !== url) small = { of: url, canvas: shrinkPicture(await editor.loadPicture(url), side) };
    const lengthUnit = (lengthUnitOf(editor.state.opened) * small.canvas.width) / width;
    const { canvas } = await drawEffects(small.canvas, editor.state.edit, { lengthUnit, signal });
    if (!signal.aborted) editor.set({ bakedPreview: canvas });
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
