/** Drives the module host that the skin preview shows. Nothing here changes the work. */
import { z } from 'zod';
import type { ModuleAddress } from '#core';
import { defineStudioApi, type StudioApiDefinition, StudioApiError } from '#studio/state/operations/studioApi.ts';
import { imageResult, isPageHidden, requireCamera, twoFrames, withCleanCapture } from '../capture/screenshots.ts';
import { getPreviewHostBridge, type PreviewHostBridge } from '../previewHost.ts';
import { getRecentPreviewDiagnostics, MAX_DIAGNOSTICS } from './diagnostics.ts';
import { openExtension } from './openExtension.ts';

/**
 * Spread into the operations that change what the preview shows. Their write class is a side
 * effect on the session, apart from the `workspace` class that edits of the work carry.
 */
const CONTROL = { category: 'preview', access: 'mutation', writeClass: 'session-side-effect' } as const;
const QUERY = { category: 'preview', access: 'query', writeClass: 'read' } as const;
/**
 * Goes into a result as data. Only the screenshot operation turns a missing host into a thrown
 * error, through `requireMountedHost`.
 */
const NO_HOST = 'no active preview host: open the module inspector viewport first';
/**
 * Serves both as the default wait of `preview.capture` and as the fixed wait of the check before a
 * screenshot.
 */
const STRUCTURE_TIMEOUT_MS = 3000;

/**
 * Has no default, so a list that was left out stays absent. That differs from an empty list:
 * without `liveEdgeIds` the extension uses its fallback, as the description tells the caller.
 */
const ids = (meaning: string) => z.array(z.string()).optional().describe(meaning);

const progress = z
  .object({
    visitedNodeIds: ids('已探索的节点（防剧透与进度显示）'),
    exploredEdgeIds: ids('已探索的连线（活线与死线的绘制）'),
    liveEdgeIds: ids('权威的活线，用宿主的连线 ID。只有传了它才能验证活线的绘制；不传时扩展走回退逻辑，不会从足迹推导'),
    activeNodeIds: ids('运行期已挂载的节点，不是当前位置'),
    currentNodeId: z.string().nullable().optional().describe('唯一的当前位置：交互节点优先于场景卡'),
    chapterIndex: z.int().min(0).optional().describe('当前章节，写入时间线的章节序号'),
  })
  .optional()
  .describe('注入预览进度，覆盖宿主剧情数据里的进度字段，不必真的试玩就能验证进度显示');

/**
 * The fields are flat, and those that depend on the kind are optional, so the schema accepts a
 * scene without a `nodeId`. `resolveTarget` does that check afterwards.
 */
const targetParams = z.object({
  module: z
    .string()
    .min(1)
    .describe(
      '模块名：内置的 work.play、starchart、chapterList，或「module:槽位名」指扩展的整模块替换（如 module:starchart）',
    ),
  targetKind: z
    .enum(['work', 'chapter', 'scene', 'interaction', 'stage', 'extensionView'])
    .default('work')
    .describe('目标类型；默认 work，即整部作品'),
  nodeId: z.string().optional().describe('scene 与 interaction 的节点 ID'),
  chapterIndex: z.int().min(0).optional().describe('chapter 的章节序号'),
  bindingId: z.string().optional().describe('stage 与 extensionView 的绑定 ID'),
});

/** Null when the request lacks a field that its kind of target needs. */
function resolveTarget(request: z.output<typeof targetParams>): ModuleAddress['target'] | null {
  // A chapter is compared with undefined because 0 is the first chapter: kind `chapter` with index
  // 0 gives `{ kind, chapterIndex: 0 }`. The ids are tested for truth instead, so an empty id
  // counts as missing.
  const { targetKind: kind, nodeId, chapterIndex, bindingId } = request;
  if (kind === 'work') return { kind };
  if (kind === 'chapter') return chapterIndex === undefined ? null : { kind, chapterIndex };
  if (kind === 'stage' || kind === 'extensionView') return bindingId ? { kind, bindingId } : null;
  // Scenes and interactions are what is left here. Their chapter is optional, and spreading
  // `false` adds no key, so the address then has no `chapterIndex` at all.
  return nodeId ? { kind, nodeId, ...(chapterIndex !== undefined && { chapterIndex }) } : null;
}

/**
 * Checks from the outside in: a host is registered, a module was asked for, the host is ready.
 * Each step has its own error code, so a caller can tell whether to open a view first or just to
 * try again.
 */
function requireMountedHost(): PreviewHostBridge {
  const host = getPreviewHostBridge();
  if (!host) {
    const message = '没有活动的预览视口：请先调用 preview.openExtension（或手动打开「皮肤预览」并选择渲染目标）。';
    throw new StudioApiError('PREVIEW_HOST_UNAVAILABLE', message);
  }
  if (!host.getMountedAddress()) {
    throw new StudioApiError('PREVIEW_NOTHING_MOUNTED', '预览视口尚未挂载模块：请先调用 preview.openExtension。');
  }
  if (!host.isReady()) throw new StudioApiError('PREVIEW_HOST_NOT_READY', '预览宿主尚未就绪，请稍后重试。');
  return host;
}

/**
 * Failures take two forms here. Mounting, patching and the structure capture return a flag with an
 * `error` text, while `openExtension` and the screenshot throw a `StudioApiError` with a code.
 */
export const previewApis: StudioApiDefinition[] = [
  defineStudioApi({
    id: 'preview.mountModule',
    ...CONTROL,
    title: '在统一模块宿主挂载模块',
    description:
      '在预览页的统一模块宿主里挂载指定模块。只改变试玩与预览的运行状态，不改作品；没有宿主在线时会明确返回 mounted=false。',
    parameters: targetParams.extend({ progress }),
    // `mountModule` on the host returns nothing, so `mounted: true` means that the address was
    // handed over, not that the view is drawn. `preview.capture` can read back what came of it.
    execute: async (request) => {
      const host = getPreviewHostBridge();
      if (!host) return { mounted: false, error: NO_HOST };
      const target = resolveTarget(request);
      if (!target) return { mounted: false, error: `invalid target for module ${request.module}` };
      // The `progress` key is added only when it was passed, so an address without it carries no
      // override.
      const address = { module: request.module, target, ...(request.progress && { progress: request.progress }) };
      host.mountModule(address);
      return { mounted: true, address };
    },
  }),
  defineStudioApi({
    id: 'preview.patchStory',
    ...CONTROL,
    title: '向模块宿主送达最新快照',
    description: '把当前快照送达模块宿主；按 revision 幂等，宿主已有的版本不会重发。只改变运行状态。',
    parameters: z.object({}),
    execute: async (_, context) => {
      // The optional call gives undefined only when there is no host, since `patchStory` itself
      // returns a string. That is why the next line needs no second look at the bridge.
      const revision = getPreviewHostBridge()?.patchStory(context.getSnapshot());
      return revision === undefined ? { delivered: false, error: NO_HOST } : { delivered: true, revision };
    },
  }),
  defineStudioApi({
    id: 'preview.capture',
    ...QUERY,
    title: '回读模块渲染结构',
    description: '回读宿主的渲染结构（节点树、可见贴片、变量、出口），用来定位哪里不对。不改变任何数据。',
    parameters: z.object({
      timeoutMs: z.int().min(500).max(10_000).default(STRUCTURE_TIMEOUT_MS).describe('等待宿主应答的毫秒数，默认 3000'),
    }),
    execute: async ({ timeoutMs }) => {
      const host = getPreviewHostBridge();
      if (!host) return { captured: false, error: NO_HOST };
      // The host's `capture` gives null both when nothing is mounted and when the page stays
      // silent. Ruling out the first case here lets a null below be reported as a timeout.
      if (!host.getMountedAddress()) return { captured: false, error: 'no module mounted in preview host' };
      const dto = await host.capture(timeoutMs);
      return dto
        ? { captured: true, dto }
        : { captured: false, error: 'capture timed out: preview host did not respond' };
    },
  }),
  defineStudioApi({
    id: 'preview.openExtension',
    ...CONTROL,
    title: '在真实预览视口打开扩展视图',
    description:
      '在 Studio 真实的检视视口（皮肤预览）里打开扩展的视图，所用的框架与挂载协议和作者手动选择渲染目标完全相同，不需要外部浏览器或自制页面。只改变预览的运行状态；扩展未编译、已在作品内停用或没有该视图时会明确失败。',
    parameters: z.object({
      extensionId: z.string().min(1).describe('作品运行扩展中的 ID'),
      viewId: z.string().optional().describe('省略则取扩展的第一个视图'),
      progress,
    }),
    execute: openExtension,
  }),
  defineStudioApi({
    id: 'preview.captureScreenshot',
    ...QUERY,
    title: '查看当前扩展预览截图',
    description:
      '截取检视视口里当前扩展视图的真实渲染画面，返回内联 PNG 及模块、视图与目标的元数据。仅桌面端可用，不接受路径、URL 或裁剪区域。窗口最小化或被其他窗口盖住时也能截取，不会抢走焦点；锁屏或远程桌面断开时会明确失败。不改变选中、缩放与作品数据；图片只在顶层 images，data 只含元数据。',
    parameters: z.strictObject({
      window: z
        .enum(['auto', 'require-visible'])
        .default('auto')
        .describe('auto：需要时唤醒窗口；require-visible：窗口必须已经可见'),
    }),
    // The refusals that need no waiting come first: host, camera, then window. Only after them
    // does the page get its time to answer.
    execute: async ({ window }, { signal }) => {
      const host = requireMountedHost();
      const camera = requireCamera('PREVIEW_CAPTURE', '扩展预览截图');
      // With `auto`, a hidden page passes this point, and the mode goes on to the desktop call
      // below.
      if (window === 'require-visible' && isPageHidden()) {
        throw new StudioApiError('PREVIEW_CAPTURE_WINDOW_HIDDEN', '请打开 Studio 窗口后再截图');
      }
      // Only checks that the page in the frame answers. The returned description isn't used.
      if (!(await host.capture(STRUCTURE_TIMEOUT_MS))) {
        throw new StudioApiError('PREVIEW_STRUCTURE_TIMEOUT', '预览宿主未响应，请稍后重试。');
      }
      // The check above can take up to 3 seconds, so a call that was cancelled meanwhile stops
      // here, before the capture begins.
      signal?.throwIfAborted();
      // The wait for frames and the shot both belong inside this callback, so that the picture is
      // taken while `withCleanCapture` is still in effect.
      const capture = await withCleanCapture('preview', async () => {
        // The wait is short, since a minimised window paints no frames.
        await twoFrames(200);
        return camera((desktop) => desktop.capturePreviewScreenshot({ window }));
      });
      // A cancel during the shot discards the picture, and the caller gets the abort error
      // instead.
      signal?.throwIfAborted();
      return imageResult(capture);
    },
  }),
  defineStudioApi({
    id: 'preview.getDiagnostics',
    ...QUERY,
    title: '回读预览运行时诊断',
    description:
      '回读预览框架转发到 Studio 的扩展运行时诊断（加载与激活错误、视图渲染错误、未捕获的异常与被拒绝的异步操作），最新的在前，供外部智能体查明扩展为何挂载或渲染失败。只读。',
    parameters: z.strictObject({
      level: z.enum(['error', 'warn']).optional().describe('省略则两种都返回'),
      limit: z.int().min(1).max(MAX_DIAGNOSTICS).default(50).describe('默认 50'),
    }),
    // The level is filtered before the limit is applied. With `level: 'error'` and `limit: 5`, the
    // caller gets up to five errors even if ten newer warnings came in after them.
    execute: async ({ level, limit }) => ({ diagnostics: getRecentPreviewDiagnostics(limit, level) }),
  }),
];
