/** Commands on project files that leave them unchanged. */
import { notify } from '#studio/components/notice.tsx';
import { showFolder } from '#studio/components/showFolder.ts';
import type { TranslateFn } from '#studio/i18n/language.tsx';
import { getProjectBridge } from '#studio/platform/desktopBridge.ts';
import { errorText } from '#studio/platform/errorText.ts';
import { mediaKindOf } from '#studio/platform/mediaKinds.ts';
import { dialogRegistry } from '#studio/registries/registries.ts';
import { isStaticImageFile, isSupportedPreviewFile } from '#studio/state/files/assetKinds.ts';
import { createKeyedImageAsset, type KeyMode } from '#studio/state/files/keyedImage.ts';
import { createStudioFsBridge } from '#studio/state/operations/projectFiles.ts';
import { previewFile } from '#studio/state/view/preview.ts';
import type { AssetPool } from './fileChanges.ts';
import type { FsFile, FsTreeNode } from './fsTree.ts';

const tellFailure = (error: unknown) => void notify('error', errorText(error));

/** Opens a file in the preview, if that can show its kind. */
export function openInPreview({ name, relativePath }: FsFile): void {
  if (isSupportedPreviewFile(name)) previewFile(relativePath);
}

/** The text that refers to a file in a message to the AI assistant. */
export function mentionOf(relativePath: string): string {
  if (/\.(?:docx?|md|txt|pdf)$/i.test(relativePath)) return `@docs/${relativePath}`;
  if (/\.(?:[jt]sx?|json|s?css|html|vue|ya?ml|xml)$/i.test(relativePath)) return `@code/${relativePath}`;
  return `@assets/${relativePath}`;
}

export function copyPathsAsText(nodes: readonly FsTreeNode[], form: 'path' | 'relativePath'): void {
  navigator.clipboard.writeText(nodes.map((node) => node[form]).join('\n')).catch(tellFailure);
}

/** Opens a folder in the system's file manager, or shows a file in its folder there. */
export function showInFileManager({ path, isDir }: Pick<FsTreeNode, 'path' | 'isDir'>): void {
  if (isDir) void showFolder(path);
  else getProjectBridge().revealInFileManager(path).catch(tellFailure);
}

/** Whether the conversion for the web is offered for a file. */
export const isMedia = ({ isDir, name }: FsTreeNode): boolean =>
  !isDir && (mediaKindOf(name) !== 'other' || isStaticImageFile(name));

export function openTranscodeDialog({ projectRoot, refresh }: AssetPool, nodes: readonly FsTreeNode[]): void {
  const targetNodes = nodes.filter(isMedia);
  if (targetNodes.length === 0) return;
  dialogRegistry.open('builtin.dialog.transcodeMedia', { projectRoot, targetNodes, onRefreshProject: refresh });
}

let keyingJobs = 0;

/** Saves a copy of a picture without its black or white background. */
export async function runRemoveImageBackground(
  { projectRoot, refresh }: AssetPool,
  { relativePath }: FsTreeNode,
  mode: KeyMode,
  t: TranslateFn,
): Promise<void> {
  const notice = { id: `remove-background-${++keyingJobs}` };
  notify('loading', t('left_sidebar.resources.remove_bg_running', '正在生成透明 PNG…'), notice);
  try {
    const fs = createStudioFsBridge(projectRoot);
    const { path } = await createKeyedImageAsset(fs, relativePath, mode, { cacheScope: projectRoot });
    notify('success', t('left_sidebar.resources.remove_bg_done', '已生成 {path}', { path }), notice);
    await refresh();
  } catch (error) {
    const message = errorText(error);
    notify('error', t('left_sidebar.resources.remove_bg_failed', '生成透明 PNG 失败：{message}', { message }), notice);
  }
}
