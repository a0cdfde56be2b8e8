/**
 * An editor extension runs with all of the studio's rights, and a work from somebody else may bring one. It stays off until
 * this user has said yes. That yes is kept outside the project, whose folder travels. It holds for one folder: not for another
 * that claims the same id, nor for one that comes to lie at the same path later.
 */
import type { TreeNode } from '#studio/platform/desktopBridge.ts';
import { readStoredText, storeText } from '#studio/platform/storedText.ts';
import { hasRuntimeManifest } from '#studio/state/files/assetFiles.ts';

const keyOf = (folderPath: string, id: string) =>
  `halvenor:ext_dev_consent:${JSON.stringify([folderPath.replace(/[\\/]+/g, '/'), id])}`;

const yesTo = (folder: TreeNode | null | undefined) => `yes:${(folder?.isDir && folder.createdMs) || 0}`;

export const hasDevExtensionConsent = (folder: TreeNode, id: string): boolean =>
  readStoredText(keyOf(folder.path, id)) === yesTo(folder);

/** A yes to a runtime extension, which only the player runs, is none to editor code that takes its place. */
export async function grantDevExtensionConsent(folderPath: string, manifest: { id: string }): Promise<void> {
  if (hasRuntimeManifest(manifest)) return;
  const folder = await globalThis.vantoroDesktop?.project.readDirTreeIfExists(folderPath);
  storeText(keyOf(folderPath, manifest.id), yesTo(folder));
}
