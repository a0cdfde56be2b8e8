/** The data of dragged project files, for drops on the canvas, asset pickers and the tree. */
import { getProjectBridge } from '#studio/platform/desktopBridge.ts';
import { parseJson } from '#studio/platform/parseJson.ts';
import { KIND_EXTENSIONS, matchesKindExtension } from '#studio/state/files/assetKinds.ts';
import type { FsTreeNode } from './fsTree.ts';

export const MOVE_MIME = 'text/vts-local-move';
/** The project paths of several dragged files, of which the canvas makes scenes. */
export const SEVERAL_MIME = 'text/vts-asset-ids';

/** Fills the data of a drag. Only a single file can be dropped on a card or a setting. `duration` is in seconds. */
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

/** Reads the dragged paths. Any program may have written them, so their form is checked. */
export function readDraggedPaths(data: DataTransfer, type: typeof MOVE_MIME | typeof SEVERAL_MIME): string[] {
  const paths = parseJson(data.getData(type));
  return Array.isArray(paths) ? paths.filter((path) => typeof path === 'string') : [];
}

/** Whether files are dragged in from outside. A drag of project files may have the type "Files" too. */
export const carriesDiskFiles = ({ types }: DataTransfer): boolean =>
  types.includes('Files') && !types.includes(MOVE_MIME);

export const diskPathsOf = (files: Iterable<File>): string[] =>
  [...files].map((file) => getProjectBridge().getPathForFile(file)).filter(Boolean);
