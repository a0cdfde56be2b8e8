import { useCallback, useEffect, useMemo } from 'react';
import { notify } from '#studio/components/notice.tsx';
import { translate } from '#studio/i18n/language.tsx';
import { errorText } from '#studio/platform/errorText.ts';
import { useSignalStore } from '#studio/platform/signalStore.ts';
import { TextFileDraft } from '#studio/state/saving/TextFileDraft.ts';
import type { ProjectFileProps } from '../viewerParts.tsx';

/** A text file for editing. What is pending is written when the view leaves the file, whichever way. */
export function useDebouncedFileSave({ projectRoot, relativePath }: ProjectFileProps) {
  const draft = useMemo(() => TextFileDraft.of(projectRoot, relativePath), [projectRoot, relativePath]);
  const flush = useCallback(() => {
    // The status bar may be gone by the time of a failure.
    const warn = (error: unknown) =>
      notify(
        'error',
        translate('viewport.preview.file_save_failed', '「{name}」保存失败：{reason}', {
          name: relativePath,
          reason: errorText(error),
        }),
        { id: `unsaved:${relativePath}` },
      );
    draft.flush().catch(warn);
  }, [draft, relativePath]);

  useEffect(() => {
    if (draft.state.get().loading) void draft.reloadFromDisk();
    const stopFollowing = globalThis.vantoroDesktop?.project.onDirChanged(() => void draft.followDisk());
    return () => {
      stopFollowing?.();
      flush();
    };
  }, [draft, flush]);

  const state = useSignalStore(draft.state);
  return {
    ...state,
    isDirty: state.content !== state.baseline,
    setContent: draft.setContent,
    saveNow: () => void draft.saveNow(),
    reloadFromDisk: () => void draft.reloadFromDisk(),
    flush,
  };
}
