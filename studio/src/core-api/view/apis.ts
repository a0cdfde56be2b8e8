/** Steers what the author sees, and takes a picture of the stage editor. None of it changes the work. */
import { z } from 'zod';
import { EndingTypeSchema, type PloqSnapshot } from '#schema';
import { defineStudioApi, type StudioApiDefinition, StudioApiError } from '#studio/state/operations/studioApi.ts';
import {
  dispatchStageCapturePrepare,
  dispatchViewSelectNode,
  dispatchViewSwitchViewport,
  getViewportTabMirror,
} from '#studio/state/view/requests.ts';
import type { StageEditorRequest } from '#studio/state/view/navigation.ts';
import { openStageEditor } from '#studio/state/view/openStageEditor.ts';
import {
  imageResult,
  isPageHidden,
  requireCamera,
  saveCapture,
  twoFrames,
  waitUntilAtRest,
  withCleanCapture,
} from '../capture/screenshots.ts';
import { findSurfaces, inspectVisibleSurface } from '../capture/surfaces.ts';
import { waitUntil } from '../waiting.ts';

const chapterIndex = z.number().optional().describe('只在该章节（从 0 起）查找；省略则查找整个工程');

/**
 * All fields are optional, since an empty address has a meaning for the screenshot: the stage that
 * is open now. view.openStageEditor refuses it instead.
 */
const stageAddress = z.object({
  nodeId: z.string().optional().describe('交互节点或场景节点的 ID'),
  chapterIndex,
  targetType: z.literal('loading').optional().describe('传 loading 指作品的开始画面'),
  endingSlot: EndingTypeSchema.optional().describe('场景节点的结局槽位；省略则按场景的结局类型'),
});

/**
 * Returns the first node with this id together with the chapter it was found in. If onlyIn is
 * given, a node that exists only in another chapter counts as not found.
 */
function findNode({ chapters }: PloqSnapshot, nodeId: string, onlyIn: number | undefined, advice = '') {
  for (const [index, { interactions, scenes }] of chapters.entries()) {
    // Without onlyIn the comparison holds for each chapter. With onlyIn 1 it is false for chapter
    // 0, whose nodes are then not searched.
    const node = (onlyIn ?? index) === index && [...interactions, ...scenes].find(({ id }) => id === nodeId);
    if (node) return { node, chapterIndex: index };
  }
  throw new StudioApiError('NODE_NOT_FOUND', `未找到节点 ${nodeId}${advice}`);
}

/**
 * The chapter is null for the loading screen, which belongs to none.
 */
type AddressedStage = StageEditorRequest & { chapterIndex: number | null };

/** Null when the call names no stage. */
function findStage(work: PloqSnapshot, address: z.output<typeof stageAddress>, advice?: string): AddressedStage | null {
  // Checked first, so targetType wins when a nodeId is given as well.
  if (address.targetType)
    return { targetType: 'loading', targetId: 'loading', targetLabel: '开始画面', chapterIndex: null };
  if (!address.nodeId) return null;
  const { node, chapterIndex } = findNode(work, address.nodeId, address.chapterIndex, advice);
  const target = { targetId: node.id, targetLabel: node.label, chapterIndex };
  // The handles field tells the two kinds of node apart: a node without it is an interaction, and
  // one with it is a scene, whose stage is an ending.
  if (!('handles' in node)) return { targetType: 'interaction', ...target };
  // An explicit slot wins over the scene's own ending type.
  return { targetType: 'ending', ...target, endingVariant: address.endingSlot ?? node.endingType };
}

/**
 * Reads what the editor has put on the page, not what was requested, so it turns true only when
 * the target is really there. Without a stage surface it is false.
 */
function isShown({ targetType, targetId, endingVariant }: AddressedStage): boolean {
  const shown = findSurfaces('stage')[0]?.dataset;
  // A target without an ending variant accepts whichever one is shown.
  const isSameEnding = !endingVariant || shown?.stageEndingVariant === endingVariant;
  return shown?.stageTargetType === targetType && shown.stageTargetId === targetId && isSameEnding;
}

/**
 * Longest waits in milliseconds. Running out of time to open a stage or to paint ends the capture
 * with an error, whereas after the waits for the editor and the media it goes on with what is
 * there.
 */
const OPEN_STAGE_TIMEOUT_MS = 10_000;
const EDITOR_TIMEOUT_MS = 3000;
const MEDIA_TIMEOUT_MS = 3000;
const PAINT_TIMEOUT_MS = 1500;

/** Whether the stage has loaded its videos and pictures: until then, a new stage may be black. */
function hasItsMedia(): boolean {
  const [surface] = findSurfaces('stage');
  // A video counts as loading while it seeks or has no frame to show. One without a source or with
  // an error won't get a frame, so it must not hold up the capture.
  const isLoading = (video: HTMLVideoElement) =>
    video.src !== '' && !video.error && (video.seeking || video.readyState < video.HAVE_CURRENT_DATA);
  return (
    ![...(surface?.querySelectorAll('video') ?? [])].some(isLoading) &&
    [...(surface?.querySelectorAll('img') ?? [])].every(({ complete }) => complete)
  );
}

async function showForCapture(stage: AddressedStage, signal: AbortSignal | undefined): Promise<void> {
  // A stage that is already shown isn't opened again, but the loop below still runs and sends it
  // the prepare event.
  if (!isShown(stage)) openStageEditor({ ...stage, isForPicture: true });
  const isReady = () => {
    // Send the event on every pass, since an editor that is still loading doesn't hear it.
    dispatchStageCapturePrepare();
    return isShown(stage);
  };
  if (await waitUntil(isReady, { timeoutMs: OPEN_STAGE_TIMEOUT_MS, everyMs: 150, signal })) return;
  throw notOpened(stage);
}

/**
 * Serves both when the stage didn't open in time and when another one took its place before the
 * picture, so the caller gets the same code and the advice to try again.
 */
function notOpened({ targetId }: AddressedStage): StudioApiError {
  const message = `画面编排未在 ${OPEN_STAGE_TIMEOUT_MS}ms 内打开目标舞台 ${targetId}，请重试`;
  return new StudioApiError('STAGE_CAPTURE_TARGET_TIMEOUT', message);
}

/** Waits until the stage editor has loaded, if its tab is open. */
function waitForEditor(signal: AbortSignal | undefined): Promise<boolean> {
  // True at once when another tab is open, since no stage editor is then expected to appear.
  const isThere = () => getViewportTabMirror() !== 'stage' || findSurfaces('stage').length > 0;
  return waitUntil(isThere, { timeoutMs: EDITOR_TIMEOUT_MS, everyMs: 150, signal });
}

export const stageCaptureApis: StudioApiDefinition[] = [
  defineStudioApi({
    id: 'stage.captureScreenshot',
    category: 'stage',
    access: 'query',
    writeClass: 'read',
    title: '查看舞台截图',
    description:
      '截取 StageViewEditor 编辑监视器的真实画面。传 nodeId/chapterIndex（或 targetType=loading）会自动打开该节点的画面编排并适配缩放，否则截取当前打开的舞台。截图保存在工程的 agent-uploads/captures/ 并返回 savedPath，上下文压缩后仍可再次查看。画面是第 0 秒的缩小图，用来看布局；要看清文字或之后出现的贴片，请试玩到该处再用 simulator_captureScreenshot。仅桌面端可用；不改变选中状态与作品数据。',
    parameters: stageAddress.strict(),
    execute: async (address, context) => {
      const camera = requireCamera('STAGE_CAPTURE', '舞台截图');
      if (isPageHidden()) throw new StudioApiError('STAGE_CAPTURE_WINDOW_HIDDEN', '请打开舞台窗口');
      context.signal?.throwIfAborted();
      // Null here means that no stage was named, and the picture is of whichever one is open.
      const stage = findStage(context.getSnapshot(), address);
      await (stage ? showForCapture(stage, context.signal) : waitForEditor(context.signal));
      // The result is ignored on purpose of the flow: after the limit, the picture shows whatever
      // has loaded by then.
      await waitUntil(hasItsMedia, { timeoutMs: MEDIA_TIMEOUT_MS, everyMs: 150, signal: context.signal });
      await waitUntilAtRest('stage');
      const capture = await withCleanCapture('stage', async () => {
        if (!(await twoFrames(PAINT_TIMEOUT_MS)))
          throw new Error('STAGE_CAPTURE_WINDOW_HIDDEN: 窗口未能完成绘制，请打开舞台');
        // The author or another call may have opened something else meanwhile.
        if (stage && !isShown(stage)) throw notOpened(stage);
        inspectVisibleSurface('stage');
        return camera((desktop) => desktop.captureStageScreenshot());
      });
      // A call cancelled during the capture ends here, before saveCapture is asked to store the
      // picture.
      context.signal?.throwIfAborted();
      const name = String(capture.targetId);
      return imageResult(capture, await saveCapture(capture, name, context, '截图落盘失败（不影响本次回传）'));
    },
  }),
];

export const viewApis: StudioApiDefinition[] = [
  defineStudioApi({
    id: 'view.openStageEditor',
    category: 'view',
    access: 'query',
    writeClass: 'read',
    title: '打开节点的画面编排',
    description:
      '把中间视口切到画面编排，并打开节点的舞台编辑监视器（交互舞台、场景的结局卡或开始画面）。nodeId 与 targetType=loading 二选一。编辑贴片后应调用它，让作者实时看到设计；它也是定向舞台截图的第一步。不改变作品数据。',
    parameters: stageAddress.extend({ focusOutputId: z.string().optional().describe('打开后选中绑定到该输出的贴片') }),
    // Separates focusOutputId from the fields that form the address, since findStage takes only
    // those.
    execute: async ({ focusOutputId, ...address }, context) => {
      const stage = findStage(context.getSnapshot(), address, '（graph.getChapter 读取真实 ID）');
      if (!stage) throw new StudioApiError('INVALID_ARGUMENT', '需要 nodeId 或 targetType=loading');
      const { targetType, targetId, chapterIndex, endingVariant } = stage;
      // Only an interaction gets the output to focus; for an ending or the loading screen it is
      // dropped without an error.
      openStageEditor(targetType === 'interaction' ? { ...stage, focusOutputId } : stage);
      // Reports the stage that was resolved, including the chapter and ending the caller may have
      // left out. It doesn't wait for the editor to show it, as the screenshot does.
      return { opened: true, targetType, targetId, chapterIndex, ...(endingVariant && { endingVariant }) };
    },
  }),
  defineStudioApi({
    id: 'view.selectNode',
    category: 'view',
    access: 'query',
    writeClass: 'read',
    title: '在蓝图选中节点',
    description: '把中间视口切到蓝图并选中节点，使它的属性面板可以编辑。不改变作品数据。',
    parameters: z.object({ nodeId: z.string().describe('场景或交互节点的 ID'), chapterIndex }),
    execute: async ({ nodeId, chapterIndex: onlyIn }, context) => {
      // Searching first means that an unknown id is refused before the view is touched, and it
      // supplies the chapter index when the caller gave none.
      const { chapterIndex } = findNode(context.getSnapshot(), nodeId, onlyIn);
      dispatchViewSelectNode({ nodeId, chapterIndex });
      return { selected: true, nodeId, chapterIndex };
    },
  }),
  defineStudioApi({
    id: 'view.switchViewport',
    category: 'view',
    access: 'query',
    writeClass: 'read',
    title: '切换中间视口',
    description:
      '把中间视口切到蓝图、试玩、素材预览或皮肤预览，并核对切换是否真的生效（返回 switched 与 actual）。画面编排需要目标节点，请用 view_openStageEditor。不改变作品数据。',
    parameters: z.object({ tab: z.enum(['blueprint', 'play', 'preview', 'starmap']) }),
    execute: async ({ tab }) => {
      dispatchViewSwitchViewport(tab);
      // The dispatch itself gives no answer, so the open tab is polled for up to three seconds. A
      // switch that doesn't happen is no error: switched is false and actual names the tab that is
      // open.
      const switched = await waitUntil(() => getViewportTabMirror() === tab, { timeoutMs: 3000, everyMs: 150 });
      return { tab, switched, actual: getViewportTabMirror() };
    },
  }),
];
