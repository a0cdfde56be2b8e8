/** Separates pictures into layers in the background. The agent gets a report, and can also ask for the state. */
import { type TextValues, translate } from '#studio/i18n/language.tsx';
import { errorText } from '#studio/platform/errorText.ts';
import { assertReadableProjectPath } from '#studio/state/files/projectPaths.ts';
import { type AiLayerResult, pollDecompose, submitDecompose } from '#studio/state/images/ai/decompose.ts';
import { deliverLayers } from '#studio/state/images/ai/delivery.ts';
import { placeAiLayers } from '#studio/state/images/ai/placement.ts';
import { aiLayerAssetDirectory } from '#studio/state/images/projectImages.ts';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import { createStudioFsBridge } from '#studio/state/operations/projectFiles.ts';
import { StudioApiError } from '#studio/state/operations/studioApi.ts';
import { toProjectFileUrl } from '#studio/state/saving/projectFileUrl.ts';
import { agentBridgeDispatcher } from '../agent-bridge/dispatcher.ts';
import { resolveLocalUrl } from '../assets/assets.ts';
import { fileNameOf } from '#studio/state/files/assetKinds.ts';

export const DEFAULT_SEPARATION_WAIT_MS = 20_000;
export const MAX_SEPARATION_WAIT_MS = 60_000;
/** The longest wait in one call: outside clients time out soon after. */
const LONGEST_ANSWER_MS = 50_000;

interface Source {
  path: string;
  projectRoot: string;
}

type Separated = Awaited<ReturnType<typeof materializeResult>>;

/** The source picture of each task, by task id, for the life of the page. */
const separationContext = new Map<string, Source>();
/**
 * Complete results by task id, so that asking again neither saves nor measures again.
 */
const separationResults = new Map<string, unknown>();

/**
 * Returns as soon as the backend has accepted the task. The source is stored first, so that later
 * queries can do without a path.
 */
export async function separateLayers(request: { path: string; prompt?: string }, context: StudioExecutionContext) {
  const path = assertReadableProjectPath(request.path);
  const image = resolveLocalUrl(path, context);
  const taskId = await submitDecompose({ image, sourceName: fileNameOf(path), prompt: request.prompt });
  const source = { path, projectRoot: context.projectRoot };
  separationContext.set(taskId, source);
  // Deliberately not awaited. Failures of the task or of saving become part of the message, so
  // what is caught here is a report that couldn't be delivered.
  watchAndNotify(taskId, source, context).catch((error: unknown) => console.warn('[image] 未能通知智能体:', error));
  return { taskId };
}

export async function getSeparationTask(
  { taskId, path, waitMs = DEFAULT_SEPARATION_WAIT_MS }: { taskId: string; path?: string; waitMs?: number },
  context: StudioExecutionContext,
) {
  // Comes before any use of the path, so a finished task answers even when none is given.
  if (separationResults.has(taskId)) return separationResults.get(taskId);
  const known = separationContext.get(taskId);
  const sourcePath = path ? assertReadableProjectPath(path) : known?.path;

  // A waitMs of 60000 is cut to 50000 here; the default of 20000 stays.
  const waited = AbortSignal.timeout(Math.min(waitMs, LONGEST_ANSWER_MS));
  const signal = AbortSignal.any([waited, ...(context.signal ? [context.signal] : [])]);
  let stage: string | null = null;
  let result: AiLayerResult;
  try {
    // Keeps the last stage told, so that an answer after a timeout or a failure can still name it.
    result = await pollDecompose(taskId, { signal, onStage: (told) => (stage = told) });
  } catch (error) {
    // Has to come first: a call cancelled by its caller must throw, not pass for a running or
    // failed task. After that, an expired wait means the task is still running, and any other
    // error that it failed.
    context.signal?.throwIfAborted();
    return waited.aborted ? { status: 'running', stage } : { status: 'failed', stage, error: errorText(error) };
  }
  // Checked only now, since just the saving needs the source. Running and failed tasks are
  // answered without it.
  if (!sourcePath) {
    throw new StudioApiError(
      'INVALID_PARAM',
      '缺少源图 path，无法物化分层产物（任务上下文已失效，请传入源图相对路径）',
    );
  }
  // The project the task was submitted from wins over that of the asking call, so the layers land
  // beside their source.
  return materializeResult(taskId, result, { path: sourcePath, projectRoot: (known ?? context).projectRoot }, stage);
}

/**
 * Saves the layers, measures where they lie on the source, and builds the answer. The watch and a
 * query can both be in here for one task, and nothing in this function keeps them apart: sharing
 * the saving is left to deliverLayers.
 */
async function materializeResult(taskId: string, result: AiLayerResult, source: Source, stage: string | null) {
  const { path, projectRoot } = source;
  const sourceName = fileNameOf(path);
  const base = sourceName.replace(/\.[^.]*$/, '');
  // For "poster.v2.png" the base is "poster.v2", as only the last extension goes. The layers are
  // then "poster.v2", "poster.v2-2", "poster.v2-3".
  const nameOf = (index: number) => (index === 0 ? base : `${base}-${index + 1}`);
  const order = { taskId, layerImages: result.layerImages, projectRoot, sourceName, nameOf };
  const { urls, assetPaths, localizeFailed } = await deliverLayers(order);
  // Gives undefined for a layer whose address belongs to none of the saved files.
  const fileOf = (url: string) => assetPaths.find((file) => toProjectFileUrl(projectRoot, file) === url);
  const files = createStudioFsBridge(projectRoot);
  // Reads the files, since pictures can't be loaded by address once their work is closed.
  const readable = async (url: string, file = fileOf(url)) => {
    const bytes = file && (await files.readBinaryFileIfExists(file));
    return bytes ? URL.createObjectURL(new Blob([new Uint8Array(bytes)])) : url;
  };
  // The path is passed along because the source isn't among the saved layers, where fileOf would
  // look for it.
  const original = await readable(toProjectFileUrl(projectRoot, path), path);
  const pictures = await Promise.all(urls.map((url) => readable(url)));
  const { layers } = await placeAiLayers(pictures, result, original);
  // Only after placing, which still needs the addresses. Revoking one that isn't an object URL
  // does nothing.
  [original, ...pictures].forEach((url) => URL.revokeObjectURL(url));
  const done = {
    status: 'done',
    stage,
    directory: aiLayerAssetDirectory(sourceName),
    assetPaths,
    localizeFailed,
    layers: layers.map(({ isBase, xPct, yPct, widthPct }, i) => ({
      name: nameOf(i),
      // Finds the file by address: files are numbered differently, so a layer's name may be another layer's file name.
      path: fileOf(urls[i]!),
      isBase,
      xPct,
      yPct,
      widthPct,
    })),
  };
  // An incomplete result isn't cached, so that the next call tries to save the missing layers again.
  if (!localizeFailed) separationResults.set(taskId, done);
  return done;
}

const text = (key: string, fallback: string, values?: TextValues) =>
  translate(`canvas.image_node.ai_report.${key}`, fallback, values);

/**
 * Turns success and failure alike into one message for the agent. It polls without a signal, so
 * the time limits of a query don't end it.
 */
async function watchAndNotify(taskId: string, source: Source, context: StudioExecutionContext): Promise<void> {
  const message = await pollDecompose(taskId)
    .then(async (result) => describeLayers(source.path, await materializeResult(taskId, result, source, null)))
    .catch((error: unknown) =>
      text('failed', '【AI 分层失败】源图「{path}」的分层任务未成功：{reason}。请如实告知用户。', {
        path: source.path,
        reason: errorText(error) || text('unknown_reason', '未知原因'),
      }),
    );
  await agentBridgeDispatcher.report(message, text('sender', 'AI 分层任务'), context);
}

/**
 * Writes the report, with the layers from bottom to top. A layer without a saved file is listed by
 * its name, and percentages are rounded, so 33.3 becomes 33.
 */
const describeLayers = (path: string, { layers, directory, assetPaths, localizeFailed }: Separated): string =>
  [
    text('done', '【AI 分层完成】源图「{path}」已拆成 {count} 个图层。', { path, count: layers.length }),
    text('directory', '产物目录：{directory}', { directory }),
    text('files', '产物文件：'),
    assetPaths.map((file) => `  - ${file}`).join('\n'),
    text('geometry', '各层几何（底→顶）：'),
    ...layers.map(({ name, path: file = name, xPct, yPct, widthPct }, index) => {
      const [x, y, width] = [xPct, yPct, widthPct].map(Math.round);
      return `  ${index + 1}. ${fileNameOf(file)}${text('place', '（位置 {x}%,{y}%，宽 {width}%）', { x, y, width })}`;
    }),
    ...(localizeFailed ? [text('some_unsaved', '注意：部分图层未成功落盘，可重试。')] : []),
    text('next', '请把结果播报给用户，或用 stage_addEntity 按几何铺回画面。'),
  ].join('\n');
