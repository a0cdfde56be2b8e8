/** Runs the two text tools and puts their results into the layers. */
import { notify } from '#studio/components/notice.tsx';
import { translate } from '#studio/i18n/language.tsx';
import { errorText } from '#studio/platform/errorText.ts';
import { loadImageSize } from '#studio/state/images/pictures.ts';
import { reportFailedWrite } from '../core/DocumentController.ts';
import type { ImageEditor } from '../core/ImageEditor.ts';
import { appendStickerLayers, updateSticker } from '../core/layerEdits.ts';
import { resolveAiSourceImage } from '../core/render.ts';
import type { EditorSession } from '../core/session.ts';
import { currentImage, type EditorState } from '../core/state.ts';
import type { StickerLayer } from '../layers/records.ts';
import { buildExtractStickerLayer, isBackground, isSameExtractUrl, resolveExtractImages } from './extractedLayers.ts';
import type { TextExtractImage } from './records.ts';
import { pollTextExtract, runTextReplace, submitTextExtract } from './textTasks.ts';

const text = (key: string, fallback: string) => translate(`canvas.image_node.text_panel.${key}`, fallback);

const setExtraction = (editor: ImageEditor, patch: Partial<EditorState['extraction']>) =>
  editor.set(({ extraction }) => ({ extraction: { ...extraction, ...patch } }));

/** Saves the layer document at once, which copies paid pictures into the project before they expire. */
const keepAtOnce = ({ layerDocument }: EditorSession) => void layerDocument.flush().catch(reportFailedWrite);

/**
 * One extraction runs at a time in an editor. The outcome is written to the state first, and
 * `applyResults` then reads it from there to make the layers.
 */
export async function handleExtractText(session: EditorSession): Promise<void> {
  const { editor } = session;
  if (editor.state.extraction.isRunning) return;
  setExtraction(editor, { isRunning: true, error: '', progress: '' });
  try {
    const { url: sent, frame: sentFrame } = await resolveAiSourceImage(editor);
    // The boxes are in pixels of the picture that was sent, so its own size is needed. The current
    // image's size is the fallback if it can't be measured.
    const sentSize = (await loadImageSize(sent)) ?? currentImage(editor.state);
    editor.signal.throwIfAborted();
    const taskId = await submitTextExtract(editor, sent);
    // The earlier results go only once the new task is accepted, so a failed submission leaves
    // them in the panel.
    setExtraction(editor, { results: [] });
    const showProgress = (progress: string) => setExtraction(editor, { progress });
    const { images, boxes, loss } = await pollTextExtract(editor, taskId, showProgress);
    const results = resolveExtractImages(images, boxes, sentSize);
    // With no result at all, the error of a lost picture says more than the general message, so it
    // goes first.
    if (results.length === 0) throw loss ?? new Error(text('extract_empty', '未提取到结果'));
    // Some pictures may be lost while others arrived, so an error can stand beside results. This
    // must come before `applyResults`, which looks up the results, their size and their frame in
    // the state.
    setExtraction(editor, { results, sentSize, sentFrame, error: loss ? errorText(loss) : '' });
    applyResults(session, results);
  } catch (error) {
    setExtraction(editor, { error: errorText(error) || text('extract_failed', '文字提取失败') });
  } finally {
    setExtraction(editor, { isRunning: false, progress: '' });
  }
}

/** Adds the chosen results as layers. A repaired background replaces the base image, which is hidden. */
function applyResults(session: EditorSession, chosen: readonly TextExtractImage[]): void {
  const { editor } = session;
  const { results, sentSize, sentFrame } = editor.state.extraction;
  // The index is the place among all results, not among the chosen ones: the third result toggled
  // alone still gets 2. `indexOf` compares objects, so `chosen` must hold the very objects of the
  // state.
  const layers = chosen.map((result) => buildExtractStickerLayer(result, results.indexOf(result), sentSize));
  appendStickerLayers(editor, layers, 'all', sentFrame);
  if (chosen.some((result) => isBackground(result, results.indexOf(result), sentSize))) {
    editor.change({ bgHidden: true });
  }
  keepAtOnce(session);
}

export const isApplied = (layers: readonly StickerLayer[], { url }: TextExtractImage): boolean =>
  layers.some(({ src }) => isSameExtractUrl(src, url));

/**
 * Removes every layer that shows this result's picture. The base image stays hidden only while a
 * layer of some result is left, so it returns when the last one is taken back, and one that was
 * visible stays visible.
 */
function takeBack(session: EditorSession, { url }: TextExtractImage): void {
  const { edit, extraction } = session.editor.state;
  const stickerLayers = edit.stickerLayers.filter(({ src }) => !isSameExtractUrl(src, url));
  const bgHidden = edit.bgHidden && extraction.results.some((result) => isApplied(stickerLayers, result));
  session.editor.change({ stickerLayers, bgHidden });
  keepAtOnce(session);
}

export function toggleTextExtractImage(session: EditorSession, result: TextExtractImage): void {
  if (isApplied(session.editor.state.edit.stickerLayers, result)) takeBack(session, result);
  else applyResults(session, [result]);
}

export function removeTextExtractImage(session: EditorSession, result: TextExtractImage): void {
  const { editor } = session;
  setExtraction(editor, { results: editor.state.extraction.results.filter((other) => other !== result) });
  takeBack(session, result);
}

/** Has AI redraw a layer with other text. The layer keeps its position and width. */
export async function handleReplaceStickerText(
  session: EditorSession,
  layer: StickerLayer,
  original: string,
  replacement: string,
): Promise<void> {
  const { editor } = session;
  // An entry in `replacingProgress` means that the layer is being redrawn. Other layers can be
  // redrawn at the same time.
  if (layer.id in editor.state.replacingProgress) return;
  const [originalText, replacementText] = [original.trim(), replacement.trim()];
  if (!originalText || !replacementText) {
    return void notify('error', text('replace_empty_text', '原文字和替换文字均不能为空'));
  }
  // Without a text, removes this layer's entry and keeps those of the others.
  const showProgress = (progress?: string) =>
    editor.set(({ replacingProgress: { [layer.id]: _own, ...others } }) => ({
      replacingProgress: progress ? { ...others, [layer.id]: progress } : others,
    }));

  // Set before the first `await`, so that a second call for the same layer already finds the
  // entry.
  showProgress('0%');
  try {
    const words = { originalText, replacementText };
    const { url, size } = await runTextReplace(editor, layer.src, words, showProgress);
    // Leaves the layers of a closed editor alone. The `catch` stays silent in that case.
    editor.signal.throwIfAborted();
    // Width by height, so a picture of 400×100 gives 4. The new text may be longer or shorter, so
    // the old ratio can't be kept.
    const aspect = size.width / size.height;
    const names = { name: replacementText, detectedText: replacementText };
    updateSticker(editor, layer.id, { src: url, aspect, ...names, source: 'ai-layer' });
    // `isApplied` finds layers by their picture's address, so the result has to take the new one
    // too. Otherwise the panel would no longer see it as applied. `layer.src` is still the address
    // from before the change.
    const results = editor.state.extraction.results.map((result) =>
      isSameExtractUrl(result.url, layer.src) ? { ...result, url, size, text: replacementText } : result,
    );
    setExtraction(editor, { results });
    notify('success', text('replace_success', '文字修改成功'));
    keepAtOnce(session);
  } catch (error) {
    if (!editor.signal.aborted) notify('error', errorText(error) || text('replace_failed', '文字修改失败'));
  } finally {
    // Also runs after a failure, so that the layer can be tried again.
    showProgress();
  }
}
