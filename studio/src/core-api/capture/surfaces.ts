/** Checks that a screenshot shows one surface, whole and alone. The main process asks before and after taking it. */
import type { CaptureSurface, SurfaceInspection, SurfaceReport } from '#studio/platform/desktopBridge.ts';

type Refuse = (reason: string) => never;
type Problem = 'pageHidden' | 'notOne' | 'outside' | 'hidden' | 'transformed' | 'clipped';

interface SurfaceKind {
  marker: string;
  reasons: Record<Problem, string>;
  covered: (by: string) => string;
  checkReady?: (surface: HTMLElement, refuse: Refuse) => void;
  describe: (surface: HTMLElement, refuse: Refuse) => Record<string, unknown>;
}

const SURFACES: Record<CaptureSurface, SurfaceKind> = {
  stage: {
    marker: 'data-stage-pan-surface',
    reasons: {
      pageHidden: '窗口不可见，请打开舞台窗口',
      notOne: '请打开唯一的 StageViewEditor 编辑监视器（非试玩模式）',
      outside: '舞台超出窗口，请先 fit/适配舞台',
      hidden: '舞台隐藏、透明或被裁切，请恢复正常显示',
      transformed: '舞台变换不支持完整截图',
      clipped: '舞台被缩放/滚动裁切，请先 fit/适配舞台',
    },
    covered: () => '舞台被界面遮挡，请关闭弹窗/浮层后重试',
    describe: ({ dataset }, refuse) => {
      const { stageTargetType: targetType, stageTargetId: targetId } = dataset;
      if (!targetType || !targetId) refuse('舞台目标尚未就绪');
      const number = (text?: string) => readNumber(text) ?? refuse('舞台元数据尚未就绪');
      return {
        targetType,
        targetId,
        nodeId: targetType === 'interaction' || targetType === 'ending' ? targetId : null,
        chapterIndex: number(dataset.stageChapterIndex),
        endingVariant: (targetType?.startsWith('ending') && dataset.stageEndingVariant) || null,
        deviceWidth: number(dataset.stageDeviceWidth),
        deviceHeight: number(dataset.stageDeviceHeight),
        currentTime: number(dataset.stageCurrentTime),
        scale: number(dataset.stageScale),
      };
    },
  },
  preview: {
    marker: 'data-preview-pan-surface',
    reasons: {
      pageHidden: '窗口不可见，请打开 Studio 窗口',
      notOne: '请打开唯一的扩展预览视口（皮肤预览 → 左上角渲染目标选择扩展视图）',
      outside: '预览视口超出窗口，请先收起侧栏或调整窗口',
      hidden: '预览视口隐藏、透明或被裁切，请恢复正常显示',
      transformed: '预览视口变换不支持完整截图',
      clipped: '预览视口被缩放/滚动裁切，请先调整窗口',
    },
    covered: (by) => `预览视口被界面遮挡（遮挡元素 ${by}），请关闭弹窗/浮层后重试`,
    checkReady: ({ dataset }, refuse) => {
      if (dataset.previewReady !== 'true') refuse('预览宿主尚未就绪，请稍后重试');
      if (!dataset.previewModule) refuse('预览模块尚未挂载，请先打开扩展视图');
      if (!dataset.previewTargetKind) refuse('预览目标尚未就绪，请稍后重试');
    },
    describe: ({ dataset, clientWidth, clientHeight }, refuse) => {
      if (Math.min(clientWidth, clientHeight) < 1) refuse('预览视口尺寸尚未就绪');
      return {
        module: dataset.previewModule,
        extensionId: dataset.previewExtensionId || null,
        viewId: dataset.previewViewId || null,
        targetKind: dataset.previewTargetKind,
        targetId: dataset.previewTargetId || null,
        viewportWidth: clientWidth,
        viewportHeight: clientHeight,
      };
    },
  },
  simulator: {
    marker: 'data-simulator-capture-surface',
    reasons: {
      pageHidden: '窗口不可见，请打开 Studio 窗口',
      notOne: '请打开唯一的试玩视口（中间视口切到「试玩」）',
      outside: '试玩屏幕超出窗口，请先 fit/适配设备缩放',
      hidden: '试玩屏幕隐藏、透明或被裁切，请恢复正常显示',
      transformed: '试玩屏幕变换不支持完整截图',
      clipped: '试玩屏幕被缩放/滚动裁切，请先 fit/适配设备缩放',
    },
    covered: (by) => `试玩屏幕被界面遮挡（遮挡元素 ${by}），请关闭弹窗/浮层后重试`,
    describe: ({ dataset, clientWidth, clientHeight }, refuse) => {
      const number = (text?: string) => readNumber(text) ?? refuse('试玩设备元数据尚未就绪');
      return {
        deviceWidth: number(dataset.simulatorDeviceWidth),
        deviceHeight: number(dataset.simulatorDeviceHeight),
        viewportWidth: clientWidth,
        viewportHeight: clientHeight,
      };
    },
  },
};

const readNumber = (text?: string) => (text && Number.isFinite(Number(text)) ? Number(text) : undefined);

const marked = (attribute: string) => [...document.querySelectorAll<HTMLElement>(`[${attribute}="true"]`)];

export const findSurfaces = (name: CaptureSurface): HTMLElement[] => marked(SURFACES[name].marker);

/** Finds the elements that must not be in a screenshot, such as editing aids, notices and hints. */
export const findCaptureOverlays = (name: CaptureSurface): HTMLElement[] => [
  ...marked(`data-${name}-capture-helper`),
  ...marked('data-capture-helper'),
];

/** Describes a surface for its screenshot. Throws the first reason why it can't be captured. */
export function inspectVisibleSurface(name: CaptureSurface): SurfaceInspection {
  const { reasons, covered, checkReady, describe } = SURFACES[name];
  const refuse: Refuse = (reason) => {
    throw new Error(`${name.toUpperCase()}_NOT_CAPTURABLE: ${reason}`);
  };
  if (document.visibilityState !== 'visible') refuse(reasons.pageHidden);
  const [surface, ...others] = findSurfaces(name).filter(
    (element) => element.getBoundingClientRect().width > 0 && getComputedStyle(element).visibility === 'visible',
  );
  if (!surface || others.length > 0) refuse(reasons.notOne);
  if (findCaptureOverlays(name).some((overlay) => getComputedStyle(overlay).visibility !== 'hidden')) {
    refuse('截图辅助层尚未隐藏，请重试');
  }
  checkReady?.(surface, refuse);

  const box = surface.getBoundingClientRect();
  const { x, y, width, height } = box;
  const isInWindow = x >= 0 && y >= 0 && box.right <= innerWidth && box.bottom <= innerHeight;
  if (!(isInWindow && width >= 1 && height >= 1)) refuse(reasons.outside);
  const problem = findDisplayProblem(surface, box);
  if (problem) refuse(reasons[problem]);
  const cover = findCover(surface, box);
  if (cover) refuse(covered([cover.localName + (cover.id && `#${cover.id}`), ...cover.classList].join('.')));
  return {
    ...describe(surface, refuse),
    pixelRatio: devicePixelRatio,
    bounds: { x, y, width, height },
    coordinateSpace: 'webContents-css-pixels',
    complete: true,
  };
}

function findDisplayProblem(surface: HTMLElement, box: DOMRect): Problem | undefined {
  for (let element: HTMLElement | null = surface; element; element = element.parentElement) {
    const style = getComputedStyle(element);
    const isPlain = style.opacity === '1' && style.clipPath === 'none' && style.filter === 'none';
    if (style.display === 'none' || style.visibility !== 'visible' || !isPlain) return 'hidden';
    const { is2D, a, b, c, d } = new DOMMatrixReadOnly(style.transform);
    if (!is2D || b !== 0 || c !== 0 || a <= 0 || d <= 0) return 'transformed';
    if (element !== surface && clips(element, style, box)) return 'clipped';
  }
  return undefined;
}

const CLIP_TOLERANCE_PX = 0.1;

function clips(ancestor: HTMLElement, { overflowX, overflowY }: CSSStyleDeclaration, box: DOMRect): boolean {
  const outer = ancestor.getBoundingClientRect();
  const cuts = (start: 'left' | 'top', side: 'width' | 'height', layout: number, border: number, inner: number) => {
    const scale = layout > 0 ? outer[side] / layout : 1;
    const from = outer[start] + border * scale;
    return Math.max(from - box[start], box[start] + box[side] - from - inner * scale) > CLIP_TOLERANCE_PX;
  };
  const { offsetWidth, offsetHeight, clientLeft, clientTop, clientWidth, clientHeight } = ancestor;
  return (
    (overflowX !== 'visible' && cuts('left', 'width', offsetWidth, clientLeft, clientWidth)) ||
    (overflowY !== 'visible' && cuts('top', 'height', offsetHeight, clientTop, clientHeight))
  );
}

/** Finds a visible element that overlaps the surface, above or below it. Boxes are checked first, as that is faster. */
function findCover(surface: HTMLElement, box: DOMRect): Element | undefined {
  const overlaps = ({ left, right, top, bottom }: DOMRect) =>
    left < box.right && right > box.left && top < box.bottom && bottom > box.top;
  return [...document.body.querySelectorAll('*')].find((element) => {
    if (surface.contains(element) || element.contains(surface)) return false;
    return (
      [...element.getClientRects()].some(overlaps) &&
      element.checkVisibility({ opacityProperty: true, visibilityProperty: true })
    );
  });
}

declare global {
  /** Called by the main process. */
  var __vantoroInspectSurface: (name: CaptureSurface) => SurfaceReport;
}

globalThis.__vantoroInspectSurface = (name) => {
  try {
    return { inspection: inspectVisibleSurface(name), page: { width: innerWidth, height: innerHeight } };
  } catch (error) {
    return { refusal: (error as Error).message };
  }
};
