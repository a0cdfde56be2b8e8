import { notify } from '#studio/components/notice.tsx';
import { showFolder } from '#studio/components/showFolder.ts';
import { translate } from '#studio/i18n/language.tsx';
import { getProjectBridge, type KeptFile } from '#studio/platform/desktopBridge.ts';
import { openDocument } from '../document/openWork.ts';
import { fileNameOf } from './assetKinds.ts';

/** Long enough to read a notice about kept or restored files. */
export const ORIGINALS_NOTICE_MS = 30_000;

const ORIGINALS = '.HV/originals';

/** Returns a new folder's path in the project, for files that are about to be replaced or deleted. */
export const newOriginalsFolder = (): string => `${ORIGINALS}/${new Date().toISOString().replaceAll(':', '-')}`;

/**
 * Saves a copy of a text that is about to be replaced or deleted for good. Returns the copy's path in the project;
 * undefined in a page without project files.
 */
export async function keepOriginal(projectRoot: string, path: string, text: string): Promise<string | undefined> {
  const files = globalThis.vantoroDesktop?.project;
  const kept = `${newOriginalsFolder()}/${path}`;
  await files?.writeTextFile(`${projectRoot}/${kept}`, text);
  return files && kept;
}

/** Moves a file or folder to the originals instead of deleting it. Returns its new path; undefined if missing. */
export async function moveToOriginals(projectRoot: string, path: string): Promise<string | undefined> {
  const source = `${projectRoot}/${path}`;
  if (!(await globalThis.vantoroDesktop?.project.pathExists(source))) return undefined;
  const kept = `${newOriginalsFolder()}/${path}`;
  await getProjectBridge().movePaths([source], `${projectRoot}/${kept.slice(0, kept.lastIndexOf('/'))}`, projectRoot);
  return kept;
}

/**
 * Shows where kept files are. The notice stays until the author closes it, since the place is shown nowhere else. A
 * later notice of the same kind replaces it, since both open the same folder.
 */
export function tellOfKeptFiles(text: string, projectRoot: string, place: string): void {
  notify('warning', text, {
    id: `kept-files ${projectRoot} ${text.replace(place, '')}`,
    duration: Infinity,
    action: {
      label: translate('common.reveal_in_folder', '打开文件夹'),
      run: () => void showFolder(`${projectRoot}/${ORIGINALS}`),
    },
  });
}

/** Tells of a file that the main process has kept when it was replaced or deleted. */
export function tellOfKeptFile({ projectRoot, place, isDeleted }: KeptFile): void {
  if (!isDeleted) return tellOfOutsideChanges(projectRoot, place);
  const text = translate('save.kept_deleted', '系统回收站无法接收删除的文件，它们移到了作品文件夹的 {folder}。', {
    folder: place,
  });
  tellOfKeptFiles(text, projectRoot, place);
}

/** Tells of changes from elsewhere that a save has replaced. `place` is the path of their copy or of its folder. */
export function tellOfOutsideChanges(projectRoot: string, place: string): void {
  const { projectRoot: openRoot, current } = openDocument.work;
  const title = (openRoot === projectRoot && current?.main.meta.title) || fileNameOf(projectRoot);
  const text = translate(
    'save.changed_elsewhere',
    '「{title}」的文件在别处被改动过。此处的修改已保存，别处的版本保留在作品文件夹的 {folder} 中。',
    { title, folder: place },
  );
  tellOfKeptFiles(text, projectRoot, place);
}

/** Tells that missing or damaged story files were restored from their copies. */
export function tellOfLastGoodFiles(): void {
  const text = translate('save.brought_back', '作品缺少部分文件，已从上次保存时的副本中补回。');
  notify('warning', text, { duration: ORIGINALS_NOTICE_MS });
}
