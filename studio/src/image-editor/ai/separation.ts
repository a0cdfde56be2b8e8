/** Has AI separate the open picture into layers, and exports, joins or edits these. */
import { notify } from '#studio/components/notice.tsx';
import { type TextValues, translate } from '#studio/i18n/language.tsx';
import { errorText } from '#studio/platform/errorText.ts';
import { fileNameOf } from '#studio/state/files/assetKinds.ts';
import { pollDecompose, submitDecompose } from '#studio/state/images/ai/decompose.ts';
import { deliverLayers } from '#studio/state/images/ai/delivery.ts';
import { type PlacedAiLayer, placeAiLayers } from '#studio/state/images/ai/placement.ts';
import { recoverPendingTasks } from '#studio/state/images/ai/recovery.ts';
import type { Size } from '#studio/state/images/pictures.ts';
import { persistImageBlob, persistLayerImageBlob, readImageBlob } from '#studio/state/images/projectImages.ts';
import { setActiveTab } from '../core/commands.ts';
import type { ImageEditor } from '../core/ImageEditor.ts';
import { appendStickerLayers } from '../core/layerEdits.ts';
import { resolveAiSourceImage } from '../core/render.ts';
import { type EditorSession, safeClose } from '../core/session.ts';
import { type EditorState, openedFrameOf } from '../core/state.ts';
import { composeLayersToPngBlob } from '../layers/compose.ts';
import { DEFAULT_CROP_RECT, fitCropRectToPercentRatio } from '../layers/crop.ts';
import { createLayerId, patchLayer, type StickerLayer } from '../layers/records.ts';
import type { Frame } from '../layers/reframe.ts';
import { reportClientErrorFromCatch } from './errorReports.ts';
import type { AiLayerEntry, Separation } from './records.ts';
import { projectIdOf } from './textTasks.ts';

const text = (key: string, fallback: string, values?: TextValues) =>
  translate(`canvas.image_node.ai_layers.${key}`, fallback, values);

/**
 * Merges the patch into the separation as it stands at the moment of the call, so fields that the
 * patch leaves out, such as the prompt, survive each step of a run.
 */
export const setSeparation = (editor: ImageEditor, patch: Partial<Separation>): void =>
  editor.set(({ separation }) => ({ separation: { ...separation, ...patch } }));

export const isBusy = ({ status }: Separation): boolean => status === 'submitting' || status === 'processing';

const placeOf = ({ file }: ImageEditor) => ({
  projectRoot: file.projectRoot,
  sourceName: fileNameOf(file.relativePath),
});

/**
 * Takes the status from `submitting` to `processing`, and `followTask` then sets `ready`. The busy
 * check and the first status change have no `await` between them, so a second click can't start a
 * second task.
 */
export async function runSeparation(editor: ImageEditor): Promise<void> {
  const { separation } = editor.state;
  if (isBusy(separation)) return;
  setSeparation(editor, { status: 'submitting', error: '', layers: [], stage: null, startedAt: Date.now() });
  try {
    // The frame is taken together with the picture, because the author may go on cropping while
    // the task runs, and the layers belong to the picture as it was sent.
    const { url: image, frame } = await resolveAiSourceImage(editor);
    // If the editor closed while the picture was being prepared, this ends the run before a task
    // is submitted.
    editor.signal.throwIfAborted();
    const names = { sourceName: placeOf(editor).sourceName, projectId: projectIdOf(editor.file) };
    // The prompt comes from the state that was read at the start, so edits made while the picture
    // was being prepared don't reach this task.
    const taskId = await submitDecompose({ image, prompt: separation.prompt, ...names });
    setSeparation(editor, { status: 'processing', stage: 'processing' });
    await followTask(editor, taskId, image, { frame });
  } catch (error) {
    fail(editor, error);
  }
}

/** Fetches the results of tasks that ended while no editor waited, and shows a task that is still running. */
export async function collectPaidTasks(editor: ImageEditor): Promise<void> {
  const { recovered, expired, tasks } = await recoverPendingTasks(editor.file.projectRoot);
  // The recovery takes time, and a closed editor should get neither notices nor a running task.
  if (editor.signal.aborted) return;
  if (recovered) notify('success', text('toast_recovered', '已恢复 {count} 个已付费图层到素材', { count: recovered }));
  if (expired) {
    notify('warning', text('toast_expired', '{count} 个已付费图层结果已过期（24 小时内未领取）', { count: expired }));
  }
  // Only the first unfinished task is shown, since the state has room for one. The status is
  // checked after the `await`, because the author may have started a new separation in the
  // meantime, which this one would overwrite.
  const running = tasks.find(({ status }) => status === 'processing' || status === 'submitted');
  if (!running || editor.state.separation.status !== 'idle') return;
  const { taskId, stage = null, createdAt = Date.now(), sourceName } = running;
  setSeparation(editor, { status: 'processing', stage, startedAt: createdAt });
  // The opened picture stands in for the one that was sent. No frame is passed on, so `followTask`
  // has to assume one.
  await followTask(editor, taskId, editor.state.opened.url, { sourceName }).catch((error: unknown) =>
    fail(editor, error),
  );
}

/** Waits for the task and shows its layers. If the editor closes before, `collectPaidTasks` fetches them later. */
async function followTask(
  editor: ImageEditor,
  taskId: string,
  sentImage: string,
  sent: { frame?: Frame; sourceName?: string | undefined },
): Promise<void> {
  const onStage = (stage: string | null) => setSeparation(editor, { stage });
  const result = await pollDecompose(taskId, { signal: editor.signal, onStage });
  // Stands while the layers are delivered and placed. The patch that sets `ready` clears it again.
  onStage('succeeded');
  // The background counts as the first layer, so index 1 is called 图层 2.
  const nameOf = (index: number) =>
    index === 0
      ? text('layer_base_name', '背景底图')
      : text('layer_default_name', '图层 {index}', { index: index + 1 });
  // The name kept with a recovered task wins over that of the open file. A missing or empty name
  // spreads to nothing and leaves the open file's name.
  const place = { ...placeOf(editor), ...(sent.sourceName && { sourceName: sent.sourceName }) };
  const { urls, localizeFailed } = await deliverLayers({ taskId, layerImages: result.layerImages, nameOf, ...place });
  const { layers, base } = await placeAiLayers(urls, result, sentImage);
  // `origin` keeps the first placement, while the outer fields take the edits of the panel. The
  // ids count from `layer-1` in every result, so they are unique only within one separation.
  const entries = layers.map((layer, i) => ({
    ...layer,
    origin: layer,
    id: `layer-${i + 1}`,
    name: nameOf(i),
    visible: true,
    opacity: 1,
  }));
  // The layers and their `base` are set in one step, since `offsetOf` and `setOffset` would
  // compute wrong pixels from a pair that doesn't belong together.
  setSeparation(editor, {
    status: 'ready',
    stage: null,
    taskId,
    base,
    layers: entries,
    sentFrame: sent.frame ?? frameLike(editor.state, base),
  });
  if (localizeFailed) {
    notify(
      'warning',
      text('toast_layers_not_persisted', '部分图层本地化失败，仍为上游临时地址，请先导出到本地素材或合成'),
    );
  }
}

/** The frame for a task from an earlier session. Only its picture's ratio is known, so a centred crop is assumed. */
function frameLike(state: EditorState, { width, height }: Size): Frame {
  // The crop is measured in percent of the opened picture, so the wanted ratio is divided by that
  // picture's own. With a base of 800×800 and an opened picture of 1600×900 this gives 1 / 1.778 =
  // 0.5625, and a part of 56.25% by 100% is 900×900 pixels, which is square again.
  const ratio = width / height / (state.opened.width / state.opened.height);
  return { ...openedFrameOf(state), part: fitCropRectToPercentRatio(DEFAULT_CROP_RECT, ratio) };
}

function fail(editor: ImageEditor, error: unknown): void {
  // `throwIfAborted` ends up here too, and closing the editor is no failure to report.
  if (editor.signal.aborted) return;
  reportClientErrorFromCatch(error, 'AI分层/submit');
  setSeparation(editor, { status: 'error', error: errorText(error) || text('error_submit_failed', '提交失败') });
}

export const updateAiLayer = (editor: ImageEditor, id: string, patch: Partial<AiLayerEntry>): void =>
  setSeparation(editor, { layers: patchLayer(editor.state.separation.layers, id, patch) });

/** The distance from the background's centre to the layer's, in whole pixels. */
export const offsetOf = ({ xPct, yPct }: PlacedAiLayer, base: Size) => ({
  x: Math.round((xPct / 100 - 0.5) * base.width),
  y: Math.round((yPct / 100 - 0.5) * base.height),
});

/**
 * The inverse of `offsetOf`. With a base 800 pixels wide, an `x` of 200 is stored as 50 + 25 =
 * 75%, which `offsetOf` turns back into (0.75 - 0.5) * 800 = 200.
 */
export function setOffset(editor: ImageEditor, id: string, { x, y }: { x: number; y: number }): void {
  const { width, height } = editor.state.separation.base;
  updateAiLayer(editor, id, { xPct: 50 + (x / width) * 100, yPct: 50 + (y / height) * 100 });
}

/**
 * Keeps the order of the layers, bottom first, and adds each one's offset in pixels of the base.
 */
export const composeVisible = ({ layers, base }: Pick<Separation, 'layers' | 'base'>, maxEdge?: number) =>
  composeLayersToPngBlob(
    layers.filter(({ visible }) => visible).map((layer) => ({ ...layer, ...offsetOf(layer, base) })),
    { maxEdge },
  );

/** Runs one export at a time, and reports its failure. */
async function output(editor: ImageEditor, name: string, failure: string, work: () => Promise<void>): Promise<void> {
  // Both exports share this flag, so saving the layers and composing them also exclude each other.
  if (editor.state.separation.isExporting) return;
  setSeparation(editor, { isExporting: true });
  try {
    // Awaited here, so that a rejection reaches the `catch` and the flag stays set until the work
    // is done.
    await work();
  } catch (error) {
    reportClientErrorFromCatch(error, `AI分层/${name}`);
    notify('error', errorText(error) || failure);
  } finally {
    setSeparation(editor, { isExporting: false });
  }
}

/**
 * Saves the pictures as they are, hidden layers included, without the panel's position or opacity.
 * They are saved one by one, so if one can't be read, those before it stay saved and the editor
 * stays open.
 */
export const exportAllLayers = (session: EditorSession): Promise<void> =>
  output(session.editor, 'exportLocal', text('toast_export_not_ready', '导出失败，请稍后重试'), async () => {
    const { layers } = session.editor.state.separation;
    for (const { url, name } of layers) {
      const blob = await readImageBlob(url, () => text('layer_unreadable', '图层 {name} 读取失败', { name }));
      await persistLayerImageBlob(blob, placeOf(session.editor));
    }
    notify('success', text('toast_export_success', '已导出 {count} 个图层到本地素材', { count: layers.length }));
    // Not awaited, so `isExporting` is cleared without waiting for the editor to close.
    void safeClose(session);
  });

export const composeToNewAsset = (editor: ImageEditor): Promise<void> =>
  output(editor, 'composeNewAsset', text('error_compose_failed', '合成失败'), async () => {
    const { separation } = editor.state;
    // Returns without throwing, so `output` adds no failure of its own and still clears the flag.
    if (!separation.layers.some(({ visible }) => visible)) {
      return void notify('error', text('toast_no_visible_layer', '当前没有可见图层可合成'));
    }
    const { blob, width, height, scale } = await composeVisible(separation);
    if (scale < 1) notify('info', text('toast_auto_scaled', '已自动缩放为 {width}x{height}', { width, height }));
    const { relativePath: path } = await persistImageBlob(blob, { ...editor.file, namePrefix: 'compose' });
    notify('success', text('toast_compose_saved', '合成图已存为本地素材：{path}', { path }));
  });

/** Adds the layers to the editor with the settings of the panel, and hides the background, which they replace. */
export function applyLayersToEditor(editor: ImageEditor): void {
  // Positions are still those within the picture that was sent, so its frame goes along to
  // `appendStickerLayers`. Layers hidden in the panel aren't dropped but added as hidden ones.
  const { layers, taskId, sentFrame } = editor.state.separation;
  const stickers = layers.map(({ name, url, xPct, yPct, widthPct, opacity, aspect, visible }): StickerLayer => ({
    id: createLayerId('sticker-ai'),
    name,
    src: url,
    xPct,
    yPct,
    widthPct,
    rotation: 0,
    opacity,
    aspect,
    hidden: !visible,
    source: 'ai-layer',
    sourceTaskId: taskId,
  }));
  appendStickerLayers(editor, stickers, 'none', sentFrame);
  editor.change({ bgHidden: true });
  setActiveTab(editor, 'layers');
  const done = '已铺入 {count} 个图层，可直接拖动调整；完成后点「保存」覆盖当前图';
  notify('success', text('toast_applied_layers', done, { count: layers.length }));
}
