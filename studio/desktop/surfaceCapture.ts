// Takes screenshots of the whole stage, preview or simulator for AI tools.
import { setTimeout as sleep } from 'node:timers/promises';
import type { Capture, CaptureSurface, SurfaceInspection, SurfaceReport } from './bridge/records.ts';
import type { DesktopRuntime, DesktopWindow, Rectangle } from './runtime/index.ts';
import { isStudioPage } from './windows.ts';
import { isRecord } from './unknownValues.ts';

const MAX_BYTES = 5 * 1024 * 1024;
const MAX_PIXELS = 16 * 1024 * 1024;
const MAX_SIDE = 8192;
const FIRST_FRAME_MS = 1500;

type Refuse = (reason: string) => never;

export function registerSurfaceCaptureHandlers({ channels, schemes }: DesktopRuntime): void {
  const busySenders = new Set<DesktopWindow>();
  for (const surface of ['stage', 'preview', 'simulator'] as const) {
    const refuse: Refuse = (reason) => {
      throw new Error(`${surface.toUpperCase()}_CAPTURE_${reason}`);
    };
    channels.handle(`${surface}:capture-screenshot`, async (from: DesktopWindow, ...args: unknown[]) => {
      const checkSender = () => {
        const isTrusted = !from.isDestroyed && from.hasPage && isStudioPage(from.address, schemes.pageOrigin);
        if (!isTrusted) refuse('UNTRUSTED_SENDER');
      };
      checkSender();
      const { mayWake } = parseRequestOptions(args) ?? refuse('NO_ARGUMENTS: 不接受 rect/file/path/URL');
      if (busySenders.has(from)) refuse('BUSY');
      busySenders.add(from);
      try {
        if (!(await from.state()).minimised) return await captureSurface(from, surface, checkSender, refuse);
        if (!mayWake) refuse('WINDOW_HIDDEN: 请打开 Studio 窗口');
        return await from.whilePainting(async () => {
          const frame = from.run<boolean>('new Promise((done) => requestAnimationFrame(() => done(true)))');
          if (!(await Promise.race([frame, sleep(FIRST_FRAME_MS, false)]))) {
            refuse('NO_FRAME: 窗口未能恢复绘制（锁屏或远程会话断开时无法截图）');
          }
          return { ...(await captureSurface(from, surface, checkSender, refuse)), woken: true };
        });
      } finally {
        busySenders.delete(from);
      }
    });
  }
}

/** Reads a request's options. Any but `window` gives null, so that a page can't choose the captured area. */
function parseRequestOptions(args: unknown[]): { mayWake: boolean } | null {
  const [options = {}] = args;
  if (args.length > 1 || !isRecord(options)) return null;
  const { window = 'auto', ...others } = options as { window?: unknown };
  if (Object.keys(others).length > 0 || (window !== 'auto' && window !== 'require-visible')) return null;
  return { mayWake: window === 'auto' };
}

async function captureSurface(
  window: DesktopWindow,
  surface: CaptureSurface,
  checkSender: () => void,
  refuse: Refuse,
): Promise<Capture> {
  const inspect = async () => {
    const report = await window.run<SurfaceReport>(`__vantoroInspectSurface(${JSON.stringify(surface)})`);
    checkSender();
    if ('refusal' in report) throw new Error(report.refusal);
    return report;
  };
  const before = await inspect();
  const captureBounds = validateSurfaceCaptureRect(before.inspection, before.page, refuse);
  const png = Buffer.from(await window.capture(captureBounds));
  checkSender();
  if (JSON.stringify(await inspect()) !== JSON.stringify(before)) refuse('CHANGED: 画面正在变化，请暂停后重试');

  if (png.length < 24) refuse('EMPTY');
  const [width, height] = [png.readUInt32BE(16), png.readUInt32BE(20)];
  if (width * height < 1 || width * height > MAX_PIXELS) refuse('SIZE_LIMIT');
  if (png.length > MAX_BYTES) refuse('DATA_LIMIT: 截图过大，请缩小预览视口');
  return {
    ...before.inspection,
    captureBounds,
    captureCoordinateSpace: 'webContents-dip',
    woken: false,
    dataUrl: `data:image/png;base64,${png.toString('base64')}`,
    width,
    height,
    mimeType: 'image/png',
  };
}

/** Returns the surface's rectangle, cut to whole pixels. */
function validateSurfaceCaptureRect(
  { bounds, pixelRatio }: SurfaceInspection,
  page: { width: number; height: number },
  refuse: Refuse,
): Rectangle {
  if (!(pixelRatio > 0) || bounds.width * bounds.height * pixelRatio ** 2 > MAX_PIXELS) refuse('SIZE_LIMIT');
  const [right, bottom] = [bounds.x + bounds.width, bounds.y + bounds.height];
  const isOnPage = bounds.x >= 0 && bounds.y >= 0 && right <= page.width && bottom <= page.height;
  if (!(isOnPage && bounds.width >= 1 && bounds.height >= 1)) refuse('INVALID_RECT');
  const [x, y] = [Math.ceil(bounds.x), Math.ceil(bounds.y)];
  const [width, height] = [Math.floor(right) - x, Math.floor(bottom) - y];
  if (Math.min(width, height) < 1 || Math.max(width, height) > MAX_SIDE) refuse('SIZE_LIMIT');
  return { x, y, width, height };
}
