/** Tells the author when another program, such as a sync or version control, has changed the open story. */
import { useEffect } from 'react';
import { dismissNotice, notify } from '#studio/components/notice.tsx';
import { translate } from '#studio/i18n/language.tsx';
import { getProjectBridge } from '#studio/platform/desktopBridge.ts';
import { errorText } from '#studio/platform/errorText.ts';
import { followStoryLooks } from '#studio/registries/signals/storyFiles.ts';
import { openDocument } from '#studio/state/document/openWork.ts';
import { tellOfKeptFile } from '#studio/state/files/originals.ts';
import { onSaved } from '#studio/state/saving/saveStatus.ts';
import { switchToFolder } from './switchWork.ts';

const NOTICE = 'changed-elsewhere';

/** Shows a notice while the story's files have changes by others that aren't loaded here. */
export function useChangesElsewhere(desktopMode: boolean, projectRoot: string | null): void {
  useEffect(() => {
    if (!desktopMode || !projectRoot) return undefined;
    let told: string | null = null;
    const look = async () => {
      let problem = '';
      const mark = getProjectBridge().markOutsideChanges(projectRoot);
      const found = await mark.catch((error: unknown) => (problem = errorText(error)));
      if (found === told || openDocument.work.projectRoot !== projectRoot) return;
      told = found;
      if (problem) notify('warning', problem, { id: NOTICE, duration: Infinity });
      else if (found) tellOfNewVersion(projectRoot);
      else dismissNotice(NOTICE);
    };
    const lookNow = () => void look();
    window.addEventListener('focus', lookNow);
    const stopFollowing = followStoryLooks(lookNow);
    const stopWatching = getProjectBridge().onDirChanged(lookNow);
    const stopFollowingSaves = onSaved(() => told && lookNow());
    return () => {
      window.removeEventListener('focus', lookNow);
      stopFollowing();
      stopWatching();
      stopFollowingSaves();
      dismissNotice(NOTICE);
    };
  }, [desktopMode, projectRoot]);
}

/** Tells the author where replaced or deleted files were kept. */
export function useKeptFileNotices(desktopMode: boolean): void {
  useEffect(() => (desktopMode ? getProjectBridge().onFileKept(tellOfKeptFile) : undefined), [desktopMode]);
}

function tellOfNewVersion(projectRoot: string): void {
  const title = openDocument.current?.main.meta.title ?? '';
  const load = () => switchToFolder(projectRoot, title).catch((error: unknown) => notify('error', errorText(error)));
  const text = translate('save.newer_elsewhere', '「{title}」的文件在别处被改动过，这里显示的是之前的版本。', {
    title,
  });
  notify('warning', text, {
    id: NOTICE,
    duration: Infinity,
    action: { label: translate('save.load_newer', '载入新版本'), run: () => void load() },
  });
}
