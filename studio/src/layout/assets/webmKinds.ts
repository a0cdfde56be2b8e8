/** A WebM file may hold a video or only a sound: its streams tell. */
import { resolveProjectAsset } from '#studio/state/files/assetResolvers.ts';
import { getFileExtension } from '#studio/state/files/assetKinds.ts';
import { toProjectFileUrl } from '#studio/state/saving/projectFileUrl.ts';
import type { FsFile, FsFolder, FsTreeNode } from './fsTree.ts';

const PROBE_LIMIT_MS = 12_000;

type WebmKind = 'videos' | 'audios';

/** A file that is written anew has another size or time. */
const known = new Map<string, WebmKind>();

async function probeWebm(projectRoot: string, { path, relativePath, size, mtimeMs }: FsFile): Promise<WebmKind | null> {
  const key = [path, size, mtimeMs].join(':');
  const kind = known.get(key) ?? (await lookAtStreams(addressOf(projectRoot, relativePath)));
  if (kind) known.set(key, kind);
  return kind;
}

const addressOf = (projectRoot: string, relativePath: string): string =>
  resolveProjectAsset(projectRoot, relativePath) || toProjectFileUrl(projectRoot, relativePath);

function lookAtStreams(address: string): Promise<WebmKind | null> {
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
