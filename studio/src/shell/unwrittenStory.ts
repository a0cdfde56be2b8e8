/** Keeps edits on this computer when their folder can't be written, and offers them at the next opening. */
import { useEffect } from 'react';
import type { PloqSnapshot } from '#schema';
import { markNewerStory } from '#studio/core-api/knownWork.ts';
import { translate } from '#studio/i18n/language.tsx';
import { unwrittenPresets } from '#studio/layout/stage/session/presetWrites.ts';
import { getProjectBridge, type UnwrittenStory } from '#studio/platform/desktopBridge.ts';
import { dialogRegistry } from '#studio/registries/registries.ts';
import { prepareChapterTexts } from '#studio/state/bundle/chapterText.ts';
import { packPloqEntries } from '#studio/state/bundle/pack.ts';
import { openDocument, type OpenWork } from '#studio/state/document/openWork.ts';
import { newOriginalsFolder, tellOfKeptFiles } from '#studio/state/files/originals.ts';
import { ingestStory } from '#studio/state/saving/readProject.ts';
import { projectSaveController } from '#studio/state/saving/saveController.ts';
import { getSaveStatus, onSaved } from '#studio/state/saving/saveStatus.ts';
import { unwrittenTexts, unwrittenTextsIn } from '#studio/state/saving/TextFileDraft.ts';
import { askAboutCopy, tell } from './copiedWork.ts';

let stopFollowing = () => {};

/** Keeps the open work's unwritten edits. Returns false if that fails or an earlier work has unwritten texts. */
export async function keepUnwrittenStory(): Promise<boolean> {
  const { work } = openDocument;
  const { projectRoot, current } = work;
  if (!projectRoot || !current) return false;
  const bridge = getProjectBridge();
  const texts = unwrittenTextsIn(projectRoot);
  const isAll = Object.keys(texts).length === unwrittenTexts.size;
  try {
    await prepareChapterTexts(current.chapters);
    // Leave out presets of an earlier work, which may still wait for a folder that doesn't respond.
    const presets = [...unwrittenPresets].filter((preset) => preset.work === work).map(({ edited }) => edited);
    const others = { ...texts, ...Object.fromEntries(presets) };
    await bridge.keepUnwritten(projectRoot, { files: Object.fromEntries(packPloqEntries(current)), others });
  } catch (error) {
    console.warn('[project] 未写入的修改未能另存:', error);
    return false;
  }
  stopFollowing();
  stopFollowing = onSaved(() => {
    stopFollowing();
    if (openDocument.work === work) bridge.dropUnwritten(projectRoot).catch(tell);
  });
  return isAll;
}

/** Copies unsaved edits to `.HV/originals` before a newer version is loaded, since saving them would replace it. */
export async function makeWayForNewerStory(staying: AbortSignal): Promise<void> {
  const { work } = openDocument;
  const { projectRoot } = work;
  if (!projectRoot || ['idle', 'saved'].includes(getSaveStatus().status)) return;
  if (!(await markNewerStory(projectRoot)) || staying.aborted) return;
  const { current } = work;
  if (!current) return;
  // Stop the pending save first: it may fall due while the copy is written, and would replace the newer version.
  projectSaveController.giveUp(projectRoot);
  // The author may stay in the open version instead, when the folder takes too long.
  const goOnSaving = () => work.current && projectSaveController.schedule(projectRoot, work.current);
  staying.addEventListener('abort', goOnSaving);
  const folder = await keepStory(projectRoot, current).catch((error: unknown) => {
    goOnSaving();
    throw error;
  });
  if (staying.aborted) return;
  const text = translate('save.edits_kept', '载入新版本前尚未保存的修改保留在作品文件夹的 {folder} 中。', { folder });
  tellOfKeptFiles(text, projectRoot, folder);
  // The author may have gone on editing meanwhile.
  if (work.current && work.current !== current) await makeWayForNewerStory(staying);
}

/** Copies a story to `.HV/originals`, without files that are the same in `others`. Returns the new folder. */
async function keepStory(projectRoot: string, story: PloqSnapshot, others: UnwrittenStory['files'] = {}) {
  const folder = newOriginalsFolder();
  await prepareChapterTexts(story.chapters);
  for (const [path, text] of packPloqEntries(story)) {
    if (others[path] !== text) await getProjectBridge().writeTextFile(`${projectRoot}/${folder}/${path}`, text);
  }
  return folder;
}

/** Offers kept edits, or else asks about a copied folder. Not both, since a new work id could hide the edits. */
export function useOpeningQuestions(desktopMode: boolean, projectRoot: string | null): void {
  useEffect(() => {
    if (!desktopMode || !projectRoot) return;
    const { work } = openDocument;
    offerUnwrittenStory(work, projectRoot)
      .then((isOffered) => (isOffered ? undefined : askAboutCopy(work, projectRoot)))
      .catch(tell);
  }, [desktopMode, projectRoot]);
}

async function offerUnwrittenStory(work: OpenWork, projectRoot: string): Promise<boolean> {
  const bridge = getProjectBridge();
  const kept = await bridge.findUnwritten(projectRoot);
  if (!kept || openDocument.work !== work) return false;
  const [keptAt, savedAt] = [kept.keptAt, kept.savedAt].map((time) => new Date(time).toLocaleString());
  dialogRegistry.open('builtin.dialog.confirm', {
    title: translate('save.unwritten.title', '恢复没有写入的修改？'),
    message: translate(
      'save.unwritten.message',
      '上次离开这部作品时，它的文件夹无法写入，修改保存在了这台电脑上（{keptAt}）。文件夹中的版本保存于 {savedAt}。',
      { keptAt: keptAt!, savedAt: savedAt! },
    ),
    detail: translate('save.unwritten.detail', '恢复后，文件夹中现在的版本会保留在 .HV/originals 中。'),
    confirmLabel: translate('save.unwritten.restore', '恢复修改'),
    alwaysAllowLabel: translate('save.unwritten.discard', '丢弃修改'),
    cancelLabel: translate('save.unwritten.later', '以后再说'),
    onConfirm: () => void restore(work, projectRoot, kept).catch(tell),
    onAlwaysAllow: () => void bridge.dropUnwritten(projectRoot).catch(tell),
  });
  return true;
}

/** Restores the kept edits. Deletes their copy only when the folder has them. */
async function restore(work: OpenWork, projectRoot: string, { files, others }: UnwrittenStory): Promise<void> {
  const bridge = getProjectBridge();
  const { snapshot } = await ingestStory(new Map(Object.entries(files)));
  if (!work.current) return;
  await keepStory(projectRoot, work.current, files);
  work.edit(() => snapshot, { description: translate('save.unwritten.restore', '恢复修改') });
  await projectSaveController.flush(projectRoot);
  for (const [path, text] of Object.entries(others)) await bridge.writeTextFile(`${projectRoot}/${path}`, text);
  // If the author has left the work meanwhile, the copy may hold later edits, so it stays.
  if (openDocument.work === work) await bridge.dropUnwritten(projectRoot);
}
