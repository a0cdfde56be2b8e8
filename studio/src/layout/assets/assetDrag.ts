/** What a drag of project files carries, for the canvas, the pickers and the tree to read. */
import { getProjectBridge } from '#studio/platform/desktopBridge.ts';
import { KIND_EXTENSIONS, matchesKindExtension } from '#studio/state/files/assetKinds.ts';
import type { FsTreeNode } from './fsTree.ts';

export const MOVE_MIME = 'text/vts-local-move';

/** Only a single file can become the medium of a scene or of a setting. `duration` is in seconds. */
export function writeAssetDrag(data: DataTransfer, nodes: readonly FsTreeNode[], duration = 0): void {
  data.effectAllowed = 'copyMove';
  data.setData(MOVE_MIME, JSON.stringify(nodes.map(({ path }) => path)));
  const [file] = nodes;
  if (nodes.length !== 1 || !file || file.isDir) return;
  data.setData('text/vts-asset-id', file.relativePath);
  data.setData('text/vts-asset-name', file.name);
  if (duration > 0) data.setData('text/vts-asset-duration', String(duration));
  for (const kind of Object.keys(KIND_EXTENSIONS)) {
    if (matchesKindExtension(file, kind)) data.setData(`text/vts-asset-kind-${kind}`, '1');
  }
}

/** The absolute paths that are dragged. They need checking, for any program may have written them. */
export function readMovedPaths(data: DataTransfer): string[] {
  try {
    const paths: unknown = JSON.parse(data.getData(MOVE_MIME));
    return Array.isArray(paths) ? paths.filter((path) => typeof path === 'string') : [];
  } catch {
    return [];
  }
}

/** Files from outside the studio. A drag that began on a picture of the page may list files too. */
export const carriesDiskFiles = ({ types }: DataTransfer): boolean =>
  types.includes('Files') && !types.includes(MOVE_MIME);

export const diskPathsOf = (files: Iterable<File>): string[] =>
  [...files].map((file) => getProjectBridge().getPathForFile(file)).filter(Boolean);
