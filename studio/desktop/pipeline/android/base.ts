// The base: an Android app without a work, from which every package is made.
import { mkdir, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { renameWithRetries } from '../../project/strictWrite.ts';
import { writeWhole } from '../../project/wholeFiles.ts';
import { createQueue } from '../../bridge/queue.ts';
import type { AndroidBaseStatus, AndroidBaseVariant } from '../../bridge/records.ts';
import { type BaseRequest, downloadBase, fetchManifest, manifestItems } from '../baseDownload.ts';
import { buildHostProgram, findResource, type Installation } from '../installation.ts';
import { megabytes, withSlashes } from '../shippedFiles.ts';
import { messageOf } from '../../unknownValues.ts';

const BASE_MANIFEST_PATH = 'bases/manifest.json';
const LEGACY_HOST_MANIFEST_PATH = 'player-host/manifest.json';

/**
 * Items are read as partial records, so any of these fields may be missing.
 */
interface AndroidBaseManifestItem {
  id: string;
  target: string;
  enabled: boolean;
  storedName: string;
  fileName: string;
  size: number;
  sha256: string;
}

/**
 * The result becomes part of a file name, so any other value throws before a path is built.
 * Leaving the variant out gives 'base' and thus android-base-template.apk; 'diagnostic' gives
 * android-diagnostic-template.apk.
 */
export function baseNameOf(variant: AndroidBaseVariant = 'standard'): string {
  if (variant !== 'standard' && variant !== 'diagnostic') throw new Error('不支持的 Android 基座类型');
  return variant === 'standard' ? 'base' : variant;
}

const templateFilename = (variant?: AndroidBaseVariant): string => `android-${baseNameOf(variant)}-template.apk`;
const cachedPath = ({ userDataFolder }: Installation, variant?: AndroidBaseVariant): string =>
  join(userDataFolder, 'bases/android', templateFilename(variant));

export async function checkAndroidBaseTemplateStatus(
  app: Installation,
  variant?: AndroidBaseVariant,
): Promise<AndroidBaseStatus> {
  const shipped = findResource(app, `templates/${templateFilename(variant)}`);
  // The order is the precedence: the environment variable, then the shipped template, then the
  // downloaded one. A path that is unset, unreadable, not a regular file or empty is passed over,
  // and the next one is tried.
  for (const path of [process.env.VANTORO_ANDROID_BASE_TEMPLATE, shipped, cachedPath(app, variant)]) {
    const state = path ? await stat(path).catch(() => null) : null;
    if (!path || !state?.isFile() || state.size === 0) continue;
    return {
      available: true,
      path: withSlashes(path),
      sizeBytes: state.size,
      version: `v1.0.0-${baseNameOf(variant)}`,
    };
  }
  return { available: false };
}

/** Tells the export dialog about the base. A studio run from its sources builds missing or outdated bases first. */
export async function inspectAndroidBase(app: Installation, variant?: AndroidBaseVariant): Promise<AndroidBaseStatus> {
  // A failed build is only logged, so a base that is already there can still be reported.
  await buildHostProgram(app, 'templates').catch((error: unknown) => console.warn('[androidBase]', messageOf(error)));
  return checkAndroidBaseTemplateStatus(app, variant);
}

const downloads = createQueue();

/** Downloads the standard base if there is none. A cached one is never compared with the manifest again. */
export const ensureAndroidBaseTemplate = (app: Installation, request: BaseRequest): Promise<void> =>
  downloads(async () => {
    // Checked inside the queued task and not before it, so that a task that runs after a finished
    // download finds the file and returns.
    if ((await checkAndroidBaseTemplateStatus(app)).available) return;
    request.onProgress({ phase: 'manifest', percent: 2, detail: '正在读取云端基座清单' });
    const items = await fetchBaseManifest(request, BASE_MANIFEST_PATH).catch((cause: unknown) => {
      const advice = '请检查网络后重试，或联系管理员确认已上传基座。';
      throw new Error(`读取 Android 基座清单失败（${messageOf(cause)}）。${advice}`, { cause });
    });
    // The first match in the manifest's order wins. A missing `enabled` counts as enabled, since
    // only an explicit false excludes an item, and an item without a matching target can still
    // qualify through its id.
    const item = items.find(
      ({ id, target, enabled }) => enabled !== false && (target === 'android' || id?.includes('android')),
    );
    if (!item) throw new Error('云端尚未登记 Android 基座，请联系管理员在「基座管理」中上传后重试');

    const { storedName, fileName, size, sha256 } = item;
    const file = cachedPath(app);
    await mkdir(dirname(file), { recursive: true });
    // Covers the gaps an item may have: without a `storedName` the path is built from `fileName`,
    // and without a size the text shows '?'.
    const base = {
      path: storedName || `bases/android/${fileName}`,
      size,
      sha256,
      name: 'Android 基座',
      sizeText: size ? megabytes(size) : '?',
      percents: { download: 85, verify: 92 },
    };
    // The download goes to an unfinished file that gets its final name only once whole. Written
    // directly, a partial download would pass the status check, which accepts any non-empty file,
    // and would never be fetched again.
    await writeWhole(
      dirname(file),
      (unfinished) => downloadBase(request, base, unfinished),
      (whole) => renameWithRetries(whole, file),
    );
    request.onProgress({ phase: 'verify', percent: 100, detail: 'Android 基座已就位' });
  });

async function fetchBaseManifest(request: BaseRequest, path: string): Promise<Partial<AndroidBaseManifestItem>[]> {
  const answer = await fetchManifest(request, path, 15_000);
  if (answer.ok) return manifestItems(answer);
  // Only a 404 for the current manifest leads to the older path. The comparison with `path` ends
  // the recursion after one step: a 404 there too falls through to the error below.
  if (answer.status === 404 && path === BASE_MANIFEST_PATH)
    return fetchBaseManifest(request, LEGACY_HOST_MANIFEST_PATH);
  throw new Error(`读取基座清单失败（HTTP ${answer.status}）：${path}`);
}
