import { notify } from '#studio/components/notice.tsx';
import { showFolder } from '#studio/components/showFolder.ts';
import { translate } from '#studio/i18n/language.tsx';
import { getProjectBridge, type KeptFile } from '#studio/platform/desktopBridge.ts';
import { openDocument } from '../document/openWork.ts';
import { fileNameOf } from './assetKinds.ts';

/** Long enough for a name that the author may want to look up. */
export const ORIGINALS_NOTICE_MS = 30_000;

const ORIGINALS = '.HV/originals';

/** A new folder in the project, for texts as they were before something else took their place. */
export const newOriginalsFolder = (): string => `${ORIGINALS}/${new Date().toISOString().replaceAll(':', '-')}`;

/**
 * Keeps a text that another is about to replace, where nothing else can bring it back. Gives its path in the project; none in
 * a page without project files.
 */
export async function keepOriginal(projectRoot: string, path: string, text: string): Promise<string | undefined> {
  const files = globalThis.vantoroDesktop?.project;
  const kept = `${newOriginalsFolder()}/${path}`;
  await files?.writeTextFile(`${projectRoot}/${kept}`, text);
  return files && kept;
}

/** Keeps a file or a whole folder instead of deleting it. Gives its new path in the project; none where there is nothing. */
export async function moveToOriginals(projectRoot: string, path: string): Promise<string | undefined> {
  const source = `${projectRoot}/${path}`;
  if (!(await globalThis.vantoroDesktop?.project.pathExists(source))) return undefined;
  const kept = `${newOriginalsFolder()}/${path}`;
  await getProjectBridge().movePaths([source], `${projectRoot}/${kept.slice(0, kept.lastIndexOf('/'))}`, projectRoot);
  return kept;
}

/**
 * Nothing else tells where the kept files lie, so the notice stays until the author closes it. A later one of the same kind takes
 * its place: the folder that it opens has what was kept before too.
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

/** The main process has kept what a page's call would have replaced or deleted. */
export function tellOfKeptFile({ projectRoot, place, isDeleted }: KeptFile): void {
  if (!isDeleted) return tellOfOutsideChanges(projectRoot, place);
  const text = translate('save.kept_deleted', '系统回收站无法接收删除的文件，它们移到了作品文件夹的 {folder}。', {
    folder: place,
  });
  tellOfKeptFiles(text, projectRoot, place);
}

/** `place` is where the other version lies in the project now. */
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

/** Files of the story were missing or damaged, and their copies in the project took their place. */
export function tellOfLastGoodFiles(): void {
  const text = translate('save.brought_back', '作品缺少部分文件，已从上次保存时的副本中补回。');
  notify('warning', text, { duration: ORIGINALS_NOTICE_MS });
}
