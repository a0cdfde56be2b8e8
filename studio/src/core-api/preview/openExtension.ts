/** Shows an extension's view in the skin preview, in the same way as when the author chooses it there. */
import type { ModuleProgress } from '#core';
import type { PloqSnapshot } from '#schema';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import { StudioApiError } from '#studio/state/operations/studioApi.ts';
import { requestOpenInspectTarget } from '#studio/state/view/requests.ts';
import { getPreviewHostBridge } from '../previewHost.ts';
import { delay, waitUntil } from '../waiting.ts';
import { clearPreviewDiagnostics, getRecentPreviewDiagnostics } from './diagnostics.ts';

/**
 * The message in `explainTimeout` spells out 15 seconds as text, so both must change together.
 */
const OPEN_PREVIEW_TIMEOUT_MS = 15_000;
const PAINT_MS = 120;

/**
 * Does not mount anything itself. It sends a request to open the view, then polls the registered
 * bridge until a new host reports that view as drawn.
 */
export async function openExtension(
  wanted: { extensionId: string; viewId?: string | undefined; progress?: ModuleProgress | undefined },
  { getSnapshot, signal }: StudioExecutionContext,
) {
  // Makes the entries that `explainTimeout` quotes belong to this attempt. This comes before the
  // view is looked up, so a refused id also empties the list.
  clearPreviewDiagnostics();
  const { extensionId } = wanted;
  const viewId = requireView(getSnapshot(), extensionId, wanted.viewId);
  const token = `ext:${extensionId}:${viewId}`;
  // Must be read before the request, which may register the new host at once. Read later, it could
  // be the new host itself, and `isMounted` would then reject it until the timeout.
  const earlierHost = getPreviewHostBridge();
  requestOpenInspectTarget(token, wanted.progress);
  // Each request opens a new frame, while the old one may still show the same view.
  const isMounted = () => {
    const host = getPreviewHostBridge();
    // The mounted address only tells what was asked for. The view compared below is what the page
    // says it has drawn, so both have to match.
    if (!host?.isReady() || host === earlierHost || host.getMountedAddress()?.module !== token) return false;
    const view = host.getMountedView();
    return view?.extensionId === extensionId && view.viewId === viewId;
  };
  if (!(await waitUntil(isMounted, { timeoutMs: OPEN_PREVIEW_TIMEOUT_MS, everyMs: 80, signal }))) {
    throw new StudioApiError('PREVIEW_HOST_TIMEOUT', explainTimeout(token));
  }
  await delay(PAINT_MS);
  // Catches a cancel during the paint delay, so that the call does not report success after it.
  signal?.throwIfAborted();
  return { opened: true, module: token, target: token, extensionId, viewId };
}

const listIds = (records: readonly { id: string }[]) => records.map(({ id }) => id).join(', ') || '无';

/**
 * An extension is left out only when `enabled` is exactly false; a missing flag counts as enabled.
 */
function requireView({ runtimeExtensions = [] }: PloqSnapshot, extensionId: string, viewId = ''): string {
  const enabled = runtimeExtensions.filter((extension) => extension.enabled !== false);
  const extension = enabled.find(({ id }) => id === extensionId);
  if (!extension) {
    throw new StudioApiError(
      'PREVIEW_EXTENSION_NOT_FOUND',
      `作品内没有可预览的扩展 ${extensionId}（可用：${listIds(enabled)}）。请先 extensions.compile 将扩展保存到作品；皮肤预览是零绑定独立视图测试，不需要也不能绑定交互节点。`,
    );
  }
  // Without a `viewId` the first view matches. An extension with no views fails in both cases, and
  // the message then lists 无.
  const view = extension.views.find(({ id }) => !viewId || id === viewId);
  if (view) return view.id;
  const message = `扩展 ${extensionId} 没有视图 ${viewId}（可用：${listIds(extension.views)}）。`;
  throw new StudioApiError('PREVIEW_VIEW_NOT_FOUND', message);
}

/**
 * Quotes at most eight diagnostics, newest first, so that the cause of a failed mount can reach
 * the caller in the error itself.
 */
function explainTimeout(token: string): string {
  const recent = getRecentPreviewDiagnostics(8).map(({ level, text }) => `[${level}] ${text}`);
  return [
    `预览视口未在 15 秒内挂载 ${token}。请确认扩展已编译成功、未在作品内停用；视图组件渲染异常同样拿不到挂载回执。`,
    recent.length > 0
      ? '最近运行时诊断（更多用 preview.getDiagnostics 回读）：'
      : '本次挂载期间无运行时诊断；可用 preview.getDiagnostics 回读完整诊断。',
    ...recent,
  ].join('\n');
}
