import { notify } from '#studio/components/notice.tsx';
import { showFolder } from '#studio/components/showFolder.ts';
import { translate } from '#studio/i18n/language.tsx';
import { getProjectBridge } from '#studio/platform/desktopBridge.ts';
import { openDocument } from '../document/openWork.ts';
import { fileNameOf } from './assetKinds.ts';

/** Long enough for a name that the author may want to look up. */
export const ORIGINALS_NOTICE_MS = 30_000;

/** A new folder in the project, for texts as they were before something else took their place. */
export const newOriginalsFolder = (): string => `.HV/originals/${new Date().toISOString().replaceAll(':', '-')}`;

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

/** The same for a file that is no text, given as Base64. */
export async function keepOriginalBytes(projectRoot: string, path: string, base64: string): Promise<string> {
  const kept = `${newOriginalsFolder()}/${path}`;
  await getProjectBridge().writeBinaryFile(`${projectRoot}/${kept}`, base64);
  return kept;
}

interface OverwrittenText {
  /** What the file held when it was read or written here last. */
  known: string;
  /** What it holds now. */
  found: string;
}

/** Writes over a text file. What somebody else has put there since is kept, and told of. */
export async function writeOver(
  projectRoot: string,
  path: string,
  text: string,
  { known, found }: OverwrittenText,
): Promise<void> {
  const kept = found !== known && found !== text && (await keepOriginal(projectRoot, path, found));
  await getProjectBridge().writeTextFile(`${projectRoot}/${path}`, text);
  if (kept) tellOfOutsideChanges(projectRoot, kept);
}

/** Keeps a file or a whole folder instead of deleting it. Gives its new path in the project; none where there is nothing. */
export const moveToOriginals = (projectRoot: string, path: string): Promise<string | undefined> =>
  bringToOriginals(projectRoot, path, (source, folder) => getProjectBridge().movePaths([source], folder, projectRoot));

/** The same for a file that another is about to replace. It stays until then, for the disk may refuse the other. */
export const copyToOriginals = (projectRoot: string, path: string): Promise<string | undefined> =>
  bringToOriginals(projectRoot, path, (source, folder) => getProjectBridge().copyPaths([source], folder));

async function bringToOriginals(
  projectRoot: string,
  path: string,
  bring: (source: string, folder: string) => Promise<unknown>,
): Promise<string | undefined> {
  const source = `${projectRoot}/${path}`;
  if (!(await globalThis.vantoroDesktop?.project.pathExists(source))) return undefined;
  const kept = `${newOriginalsFolder()}/${path}`;
  await bring(source, `${projectRoot}/${kept.slice(0, kept.lastIndexOf('/'))}`);
  return kept;
}

/** Nothing else tells where the kept files lie, so the notice stays until the author closes it. */
export function tellOfKeptFiles(text: string, projectRoot: string, place: string): void {
  notify('warning', text, {
    id: `kept-files ${projectRoot}`,
    duration: Infinity,
    action: {
      label: translate('common.reveal_in_folder', '打开文件夹'),
      run: () => void showFolder(`${projectRoot}/${place}`),
    },
  });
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
