/** Commands on the whole edit, for toolbar, panels and keys. */
import { translate } from '#studio/i18n/language.tsx';
import { ask } from '#studio/registries/ask.ts';
import type { TransformSettings } from '#studio/state/images/adjustments.ts';
import type { LeavingRequest } from '#studio/state/saving/lastWrites.ts';
import { canStepCrop, clearPart, type HistoryStep, stepCrop } from './cropping.ts';
import { hasDrawing } from '../layers/drawing.ts';
import { reframed } from '../layers/reframe.ts';
import type { ImageEditor } from './ImageEditor.ts';
import { type EditorState, type EditorTab, frameOf, hasPendingCrop, isLocked, NOTHING_BEING_DRAWN } from './state.ts';
import { editorText } from './texts.ts';

export const setActiveTab = (editor: ImageEditor, activeTab: EditorTab): void =>
  editor.set({ activeTab, ...(activeTab !== 'draw' && NOTHING_BEING_DRAWN) });

/** On the crop tab, undo and redo go through the crops before other changes. */
const stepsCrop = (state: EditorState, step: HistoryStep) => state.activeTab === 'crop' && canStepCrop(state, step);

const canStepEdit = (state: EditorState, step: HistoryStep): boolean =>
  step === 'undo' ? state.canUndoEdit : state.canRedoEdit;

export const canStep = (state: EditorState, step: HistoryStep): boolean =>
  !isLocked(state) && (stepsCrop(state, step) || canStepEdit(state, step));

export function stepHistory(editor: ImageEditor, step: HistoryStep): void {
  if (!canStep(editor.state, step)) return;
  if (stepsCrop(editor.state, step)) stepCrop(editor, step);
  else editor.stepEditHistory(step);
}

export const askAuthor = (key: string, question: string, request?: LeavingRequest): Promise<boolean> =>
  ask(
    {
      title: translate('viewport.tab.media_edit', '素材编辑'),
      message: editorText(key, question),
      detail: request?.reason,
      // Without a request, the author has asked for this, though a file or folder had to be read or chosen first.
      isUnasked: request !== undefined,
    },
    request?.signal,
  );

/**
 * Turns and mirrors the picture together with its layers. Texts ignore a turn, so that a title stays on top and fits,
 * also within a pending crop.
 */
export const transformPicture = (editor: ImageEditor, transform: TransformSettings): void =>
  editor.change((edit) => {
    const { state } = editor;
    const turned = { ...state, edit: { ...edit, transform } };
    const changed = { ...reframed(edit, frameOf(state), frameOf(turned)), transform };
    if (transform.rotation === edit.transform.rotation) return changed;
    const [from, to] = [clearPart(state), clearPart(turned)];
    const [across, down] = [to.width / from.width, to.height / from.height];
    const textLayers = edit.textLayers.map((layer) => ({
      ...layer,
      xPct: to.x + (layer.xPct - from.x) * across,
      yPct: to.y + (layer.yPct - from.y) * down,
      fontSizePct: layer.fontSizePct * across,
    }));
    return { ...changed, textLayers };
  });

/** Fits the picture into an area of another size. The drawing is measured in screen pixels, so it is scaled with it. */
export function fitPictureInto(editor: ImageEditor, bounds: EditorState['bounds']): void {
  const { state } = editor;
  editor.amend(
    (edit) => {
      if (!hasDrawing(edit)) return {};
      const after = frameOf({ ...state, edit, bounds });
      const { drawPaths, drawShapes, drawTextLabels } = reframed(edit, frameOf({ ...state, edit }), after);
      return { drawPaths, drawShapes, drawTextLabels };
    },
    { bounds },
  );
}

export async function toggleBackgroundVisibility(editor: ImageEditor): Promise<void> {
  const question = '启用透明背景后，当前裁剪框会在保存时被忽略。是否继续？';
  if (hasPendingCrop(editor.state) && !(await askAuthor('transparent_bg_confirm', question))) return;
  editor.change(({ bgHidden }) => ({ bgHidden: !bgHidden }));
}
