/** A WebM file may hold a video or only a sound: its streams tell. */
import { getFileExtension } from '#studio/state/files/assetKinds.ts';
import { projectAssetUrl } from '#studio/state/files/projectAssetUrl.ts';
import type { FsFile, FsFolder, FsTreeNode } from './fsTree.ts';

const PROBE_LIMIT_MS = 12_000;

export type WebmKind = 'videos' | 'audios';

/** Failures too: one bad file would delay every refresh. A file that is written anew has another size or time. */
const known = new Map<string, Promise<WebmKind | null>>();

function probeWebm(projectRoot: string, { path, relativePath, size, mtimeMs }: FsFile): Promise<WebmKind | null> {
  const key = [path, size, mtimeMs].join(':');
  const kind = known.get(key) ?? lookAtStreams(projectAssetUrl(projectRoot, relativePath));
  known.set(key, kind);
  return kind;
}

/** Null when the file can't be read, or not soon enough. */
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
    // Lets go of the file.
    media.removeAttribute('src');
    media.load();
  });
}

/** Says of each WebM file in the tree what it holds; everything else stays the same object. */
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
