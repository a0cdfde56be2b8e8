/** Finds out whether a WebM file holds a video or only sound. The extension doesn't say, so the file is loaded. */
import { getFileExtension } from '#studio/state/files/assetKinds.ts';
import { projectAssetUrl } from '#studio/state/files/projectAssetUrl.ts';
import type { FsFile, FsFolder, FsTreeNode } from './fsTree.ts';

const PROBE_LIMIT_MS = 12_000;

export type WebmKind = 'videos' | 'audios';

/** Results by path, size and time, so a rewritten file is loaded again. Failures are kept too, as some take long. */
const known = new Map<string, Promise<WebmKind | null>>();

function probeWebm(projectRoot: string, { path, relativePath, size, mtimeMs }: FsFile): Promise<WebmKind | null> {
  const key = [path, size, mtimeMs].join(':');
  const kind = known.get(key) ?? lookAtStreams(projectAssetUrl(projectRoot, relativePath));
  known.set(key, kind);
  return kind;
}

/** Tells video from sound by the size of the picture. Null if the file can't be loaded within the time limit. */
export function lookAtStreams(address: string): Promise<WebmKind | null> {
  const media = document.createElement('video');
  media.preload = 'metadata';
  return new Promise<WebmKind | null>((resolve) => {
    media.onloadedmetadata = () => resolve(media.videoWidth > 0 && media.videoHeight > 0 ? 'videos' : 'audios');
    media.onerror = () => resolve(null);
    setTimeout(() => resolve(null), PROBE_LIMIT_MS);
    media.src = address;
  }).finally(() => {
    media.onerror = null;
    // Releases the file.
    media.removeAttribute('src');
    media.load();
  });
}

/** Sets the `mediaKind` of each WebM file in the tree. */
export async function classifyWebmTree(projectRoot: string, folder: FsFolder): Promise<FsFolder> {
  const classify = async (node: FsTreeNode): Promise<FsTreeNode> => {
    if (node.isDir) return classifyWebmTree(projectRoot, node);
    if (getFileExtension(node.name) !== 'webm') return node;
    const kind = await probeWebm(projectRoot, node);
    const mediaKind = kind ?? (/^temp_audio\//i.test(node.relativePath) ? 'audios' : undefined);
    return { ...node, mediaKind };
  };
  return { ...folder, children: await Promise.all(folder.children.map(classify)) };
}
