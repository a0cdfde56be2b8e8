/** Shared functions for screenshots of the stage, the preview and the simulator. */
import { decodeBase64ToBytes } from '#studio/platform/base64.ts';
import type { Capture, CaptureSurface, VantoroDesktop } from '#studio/platform/desktopBridge.ts';
import { errorText } from '#studio/platform/errorText.ts';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import { StudioApiError } from '#studio/state/operations/studioApi.ts';
import { delay } from '../waiting.ts';
import { findCaptureOverlays, findSurfaces } from './surfaces.ts';

const CAPTURE_DIR = 'agent-uploads/captures';

/** Gives a function that asks the main process for a screenshot. */
export function requireCamera(code: string, subject: string) {
  const desktop = globalThis.vantoroDesktop;
  if (!desktop) throw new StudioApiError(`${code}_DESKTOP_ONLY`, `${subject}仅支持桌面端`);
  return (take: (desktop: VantoroDesktop) => Promise<Capture>) =>
    take(desktop).catch((error: unknown) => Promise.reject(new Error(errorText(error), { cause: error })));
}

export const isPageHidden = (): boolean => document.visibilityState !== 'visible';

/** Waits for two animation frames; false when they don't come in time. */
export function twoFrames(timeoutMs: number): Promise<boolean> {
  const painted = new Promise<boolean>((done) => requestAnimationFrame(() => requestAnimationFrame(() => done(true))));
  return Promise.race([painted, delay(timeoutMs).then(() => false)]);
}

const REST_TIMEOUT_MS = 5000;

/** Waits up to 5 s for a surface to stop moving: after it was opened or fitted, it may be animated into its place. */
export async function waitUntilAtRest(name: CaptureSurface): Promise<void> {
  const placeOf = () => JSON.stringify(findSurfaces(name)[0]?.getBoundingClientRect());
  const isGliding = () =>
    document.getAnimations().some(({ effect, playState }) => {
      const target = effect instanceof KeyframeEffect ? effect.target : null;
      return playState === 'running' && target?.contains(findSurfaces(name)[0] ?? null);
    });
  for (const deadline = Date.now() + REST_TIMEOUT_MS; Date.now() < deadline;) {
    const before = placeOf();
    await delay(100);
    if ((await twoFrames(deadline - Date.now())) && placeOf() === before && !isGliding()) return;
  }
}

const BUSY: Record<CaptureSurface, string> = {
  stage: 'STAGE_CAPTURE_BUSY: 舞台截图正在进行',
  preview: 'PREVIEW_CAPTURE_BUSY: 预览截图正在进行',
  simulator: 'SIMULATOR_CAPTURE_BUSY: 试玩截图正在进行',
};
const capturing = new Set<CaptureSurface>();

/** Takes a screenshot while editing aids, notices and hints are hidden. */
export async function withCleanCapture(surface: CaptureSurface, take: () => Promise<Capture>): Promise<Capture> {
  if (capturing.has(surface)) throw new Error(BUSY[surface]);
  capturing.add(surface);
  const restorers = findCaptureOverlays(surface).map(({ style }) => {
    const [value, priority] = [style.getPropertyValue('visibility'), style.getPropertyPriority('visibility')];
    style.setProperty('visibility', 'hidden', 'important');
    return () => style.setProperty('visibility', value, priority);
  });
  try {
    return await take();
  } finally {
    for (const restore of restorers) restore();
    capturing.delete(surface);
  }
}

/** Makes the result of a screenshot operation. The image is kept apart from the data, which a model reads as text. */
export function imageResult({ dataUrl, ...metadata }: Capture, savedPath?: string) {
  return { kind: 'image-result', data: { ...metadata, ...(savedPath && { savedPath }) }, images: [{ url: dataUrl }] };
}

/** Saves a screenshot in the project, so that it outlasts the conversation. Gives its path, or undefined on failure. */
export async function saveCapture(
  { dataUrl }: Capture,
  name: string,
  context: StudioExecutionContext,
  warning: string,
): Promise<string | undefined> {
  if (!context.fs.writeBinaryFile) return undefined;
  const path = `${CAPTURE_DIR}/${name.replace(/[^\w-]/g, '-')}-${Date.now()}.png`;
  try {
    await context.fs.writeBinaryFile(path, decodeBase64ToBytes(dataUrl.slice(dataUrl.indexOf(',') + 1)));
    return path;
  } catch (error) {
    context.log('warn', warning, { error: errorText(error) });
    return undefined;
  }
}
