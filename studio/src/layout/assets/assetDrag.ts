/** What a drag of project files carries, for the canvas, the pickers and the tree to read. */
import { getProjectBridge } from '#studio/platform/desktopBridge.ts';
import { parseJson } from '#studio/platform/parseJson.ts';
import { KIND_EXTENSIONS, matchesKindExtension } from '#studio/state/files/assetKinds.ts';
import type { FsTreeNode } from './fsTree.ts';

export const MOVE_MIME = 'text/vts-local-move';
/** The paths in the project of several files, of which the canvas makes a scene each. */
export const SEVERAL_MIME = 'text/vts-asset-ids';

/** Only a single file can become the medium of a card or of a setting. `duration` is in seconds. */
export function writeAssetDrag(data: DataTransfer, nodes: readonly FsTreeNode[], duration = 0): void {
  data.effectAllowed = 'copyMove';
  data.setData(MOVE_MIME, JSON.stringify(nodes.map(({ path }) => path)));
  const [file] = nodes;
  const files = nodes.filter(({ isDir }) => !isDir);
  if (files.length > 1) data.setData(SEVERAL_MIME, JSON.stringify(files.map(({ relativePath }) => relativePath)));
  if (nodes.length !== 1 || !file || file.isDir) return;
  data.setData('text/vts-asset-id', file.relativePath);
  data.setData('text/vts-asset-name', file.name);
  if (duration > 0) data.setData('text/vts-asset-duration', String(duration));
  for (const kind of Object.keys(KIND_EXTENSIONS)) {
    if (matchesKindExtension(file, kind)) data.setData(`text/vts-asset-kind-${kind}`, '1');
  }
}

/** The dragged paths. They need checking, for any program may have written them. */
export function readDraggedPaths(data: DataTransfer, type: typeof MOVE_MIME | typeof SEVERAL_MIME): string[] {
  const paths = parseJson(data.getData(type));
  return Array.isArray(paths) ? paths.filter((path) => typeof path === 'string') : [];
}

/** Files from outside the studio. A drag that began on a picture of the page may list files too. */
export const carriesDiskFiles = ({ types }: DataTransfer): boolean =>
  types.includes('Files') && !types.includes(MOVE_MIME);

export const diskPathsOf = (files: Iterable<File>): string[] =>
  [...files].map((file) => getProjectBridge().getPathForFile(file)).filter(Boolean);
