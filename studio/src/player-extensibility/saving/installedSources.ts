/** Collects the whole folder of an installed extension, so that the work can be edited where it isn't installed. */
import { EXTENSIONS_DEV_DIR } from '#studio/extensibility/workspace/devState.ts';
import { translate } from '#studio/i18n/language.tsx';
import { decodeBase64ToBytes } from '#studio/platform/base64.ts';
import type { VantoroDesktop } from '#studio/platform/desktopBridge.ts';
import { isRuntimeSourceTextFile, suffixOf } from '#studio/state/files/assetFiles.ts';
import { byPath, type SourceArchive } from '#studio/state/files/extensionSources.ts';
import { normalizeRuntimePath } from '#studio/state/files/runtimeManifest.ts';
import { StudioApiError } from '#studio/state/operations/studioApi.ts';

/**
 * The root has depth 0, so files may lie up to 32 folders deep. The limit also ends a walk through
 * folders that contain themselves.
 */
const MAX_DEPTH = 32;
/**
 * Folders count as well as files. Entry 4096 is still taken, and the next one throws.
 */
const MAX_ENTRIES = 4096;
const MAX_FILE_BYTES = 8 * 1024 * 1024;
const MAX_TOTAL_BYTES = 32 * 1024 * 1024;

type SourceBridge = Pick<VantoroDesktop['extensions'], 'readDir' | 'readBinaryFile'>;

/** Keeps a byte order mark, and throws on text that isn't UTF-8. */
const decoder = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true });

/**
 * Reads one entry after the other, since the check of the total relies on `totalBytes` being up to
 * date. The first failure rejects the whole collection, so no partial archive is returned.
 */
export async function collectInstalledRuntimeArtifactSources(
  extensionId: string,
  bridge: SourceBridge | undefined = globalThis.vantoroDesktop?.extensions,
): Promise<SourceArchive> {
  if (!bridge) throw new StudioApiError('RUNTIME_SOURCE_ENUMERATION_MISSING', '已安装扩展缺少完整目录枚举能力');
  const files = new Map<string, SourceArchive['files'][string]>();
  let entryCount = 0;
  let totalBytes = 0;

  // Must run before the size is added to the total. With 30 MiB collected, a file of 3 MiB fails
  // although it is within the limit for one file.
  const assertFits = (size: number) => {
    const fits = Number.isInteger(size) && size >= 0 && size <= MAX_FILE_BYTES && totalBytes + size <= MAX_TOTAL_BYTES;
    if (!fits) throw new Error('扩展源码超过文件或归档大小限制');
  };

  // The listed size is checked first, so that an oversized file isn't read at all. The real length
  // is checked again, since the listing may differ from what is read, and only that length is
  // added.
  const take = async (path: string, listedSize: number) => {
    assertFits(listedSize);
    const base64 = await bridge.readBinaryFile(extensionId, path);
    if (base64 === null) throw new Error(`扩展源码在收集时消失：${path}`);
    const bytes = decodeBase64ToBytes(base64);
    assertFits(bytes.length);
    totalBytes += bytes.length;
    const isText = isRuntimeSourceTextFile(path) || suffixOf(path) === '.svg';
    files.set(
      path,
      isText ? { encoding: 'utf8', content: decode(bytes, path) } : { encoding: 'base64', content: base64 },
    );
  };

  const walk = async (folder: string, depth: number) => {
    if (depth > MAX_DEPTH) throw new Error('扩展源码目录层级过深');
    for (const { name, isDirectory, size } of await bridge.readDir(extensionId, folder)) {
      if (++entryCount > MAX_ENTRIES) throw new Error(`扩展源码条目超过 ${MAX_ENTRIES}`);
      // Refuses empty names, `.`, `..` and names with a separator, which could lead to another
      // folder. A name such as `.config` passes this check.
      if (/^\.{0,2}$|[\\/:]/.test(name) || name.includes('\0')) throw new Error('非法扩展源码文件名');
      const path = normalizeRuntimePath(folder ? `${folder}/${name}` : name);
      await (isDirectory ? walk(path, depth + 1) : take(path, size));
    }
  };

  await walk('', 0);
  return { directory: `${EXTENSIONS_DEV_DIR}/${extensionId}`, files: byPath(files) };
}

/**
 * The decoder's error doesn't say which file failed, so the path is added and the error kept as
 * the cause.
 */
function decode(bytes: Uint8Array, path: string): string {
  try {
    return decoder.decode(bytes);
  } catch (error) {
    throw new Error(
      translate('left_sidebar.extensions.source_not_utf8', '扩展源码不是有效的 UTF-8 文本：{path}', { path }),
      { cause: error },
    );
  }
}
