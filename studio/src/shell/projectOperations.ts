/** Operations on the open work as a whole: open, close, rename, import and export. */
import type { PloqMeta } from '#schema';
import { dismissNotice, notify } from '#studio/components/notice.tsx';
import { translate } from '#studio/i18n/language.tsx';
import { isDesktopRuntime } from '#studio/platform/desktopBridge.ts';
import { dialogRegistry } from '#studio/registries/registries.ts';
import { withMeta } from '#studio/state/document/metaEdits.ts';
import { openDocument } from '#studio/state/document/openWork.ts';
import { downloadPloq } from '#studio/state/document/publishing.ts';
import { browserWorks } from '#studio/state/document/usePloqProject.ts';
import { parsePloqIntoNewProjectFolder, pickProjectFolder } from '#studio/state/saving/projectFolder.ts';
import { closeOpenWork, switchTo, switchToFolder } from './switchWork.ts';

const report = (error: Error) => void notify('error', error);

export function handleOpenProjectFolder(): void {
  const open = async () => {
    const chosen = await pickProjectFolder();
    if (chosen) await switchToFolder(chosen.projectRoot, chosen.title);
  };
  open().catch(report);
}

export function handleCloseProject(): void {
  if (isDesktopRuntime()) closeOpenWork().catch(report);
}

export function handleRenameProject(typed: string): void {
  openDocument.work.edit((work) => {
    const { meta } = work.main;
    const title = newTitle(meta, typed, translate('topbar.untitled_project', '未命名作品'));
    return title ? withMeta(work, { ...meta, title }) : null;
  });
}

/** Returns the new title, or null if it stays the same. A work without a title is shown as untitled. */
function newTitle(meta: PloqMeta, typed: string, untitled: string): string | null {
  const title = typed.trim() || untitled;
  return title === (meta.title.trim() || untitled) ? null : title;
}

/** Shows why a work didn't open. If no other work is open, the canvas shows the reason itself. */
async function tellLoadError(loading: Promise<void>): Promise<void> {
  await loading;
  const { loadError } = browserWorks.state.get();
  if (loadError && openDocument.current) notify('error', loadError);
}

export const openStoredWork = (bundleId: string): void => void tellLoadError(browserWorks.loadFromRecent(bundleId));

export async function handleImportPloq(file: File): Promise<void> {
  if (!isDesktopRuntime()) return tellLoadError(browserWorks.loadBundleFromBrowser(file));
  const notice = notify('loading', translate('topbar.file.parsing', '导入中'), { duration: Infinity });
  await switchTo(() => parsePloqIntoNewProjectFolder(file)).catch(report);
  dismissNotice(notice);
}

/** Opens an export dialog, which needs a project folder. */
function openForWork(dialog: string, props: Record<string, unknown>): void {
  const { projectRoot, current: snapshot } = openDocument.work;
  if (projectRoot && snapshot) dialogRegistry.open(dialog, { ...props, projectRoot, snapshot });
}

export function handleExportPloq(): void {
  const { projectRoot, current } = openDocument.work;
  if (projectRoot) openForWork('builtin.dialog.exportProgress', { mode: 'ploq_bundle' });
  else if (current) downloadPloq(current).catch(report);
}

export const handleExportBuildDist = (): void => openForWork('builtin.dialog.exportProgress', { mode: 'build_dist' });

export const handlePackageAndroid = (): void => openForWork('builtin.dialog.androidPackage', {});
