/** Updates an open editor and the layer documents after pictures were renamed or moved. */
import { getProjectBridge, type TreeNode } from '#studio/platform/desktopBridge.ts';
import { isStaticImageFile } from '#studio/state/files/assetKinds.ts';
import { projectAssetUrl } from '#studio/state/files/projectAssetUrl.ts';
import type { PathChange } from '#studio/state/files/renamedPaths.ts';
import { toProjectFileUrl } from '#studio/state/saving/projectFileUrl.ts';
import { DocumentFolder } from './documentFolder.ts';
import type { ImageEditor } from './ImageEditor.ts';
import type { EditorSession } from './session.ts';

/** Gives an open editor its picture's new path, and keeps the edit. Resolves when the layer document has moved too. */
export function moveSession({ editor, layerDocument }: EditorSession, relativePath: string): Promise<void> {
  editor.file = { ...editor.file, relativePath };
  editor.set(({ opened: former, cropHistory }) => {
    const opened = { ...former, url: projectAssetUrl(editor.file.projectRoot, relativePath) };
    return { opened, cropHistory: cropHistory.map((image) => (image === former ? opened : image)) };
  });
  return layerDocument.moveTo(new DocumentFolder(editor.file));
}

/** Updates the addresses of layers whose picture files have moved. */
export function moveLayerSources(editor: ImageEditor, { oldRelPath, newRelPath }: PathChange): void {
  const plain = (url: string) => url.split('?', 1)[0]!;
  const addressOf = (path: string) => plain(toProjectFileUrl(editor.file.projectRoot, path));
  const [from, to] = [addressOf(oldRelPath), addressOf(newRelPath)];
  editor.amend(({ stickerLayers }) => ({
    stickerLayers: stickerLayers.map((layer) =>
      `${plain(layer.src)}/`.startsWith(`${from}/`) ? { ...layer, src: to + layer.src.slice(from.length) } : layer,
    ),
  }));
}

/** Moves the layer documents of a renamed picture or folder. The editor of `openPath` moves its document itself. */
export async function moveDocuments(projectRoot: string, change: PathChange, openPath?: string): Promise<void> {
  const moved = await getProjectBridge().readDirTreeIfExists(`${projectRoot}/${change.newRelPath}`);
  const paths = moved ? filesOf(moved, change.newRelPath) : [];
  const move = async (relativePath: string) => {
    const oldPath = change.oldRelPath + relativePath.slice(change.newRelPath.length);
    const former = new DocumentFolder({ projectRoot, relativePath: oldPath });
    const document = await former.load();
    if (!document) return;
    await new DocumentFolder({ projectRoot, relativePath }).save(document);
    await former.remove('folder');
  };
  await Promise.all(paths.filter((path) => isStaticImageFile(path) && path !== openPath).map(move));
}

const filesOf = (node: TreeNode, path: string): string[] =>
  node.isDir ? node.children.flatMap((child) => filesOf(child, `${path}/${child.name}`)) : [path];
