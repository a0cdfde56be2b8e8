import { useCallback, useEffect, useMemo } from 'react';
import { notify } from '#studio/components/notice.tsx';
import { translate } from '#studio/i18n/language.tsx';
import { errorText } from '#studio/platform/errorText.ts';
import { useSignalStore } from '#studio/platform/signalStore.ts';
import { TextFileDraft } from '#studio/state/saving/TextFileDraft.ts';
import type { ProjectFileProps } from '../viewerParts.tsx';

/** Opens a text file for editing. Unsaved text is written when the view closes or shows another file. */
export function useDebouncedFileSave({ projectRoot, relativePath }: ProjectFileProps) {
  const draft = useMemo(() => TextFileDraft.of(projectRoot, relativePath), [projectRoot, relativePath]);
  const flush = useCallback(() => {
    // A notice, since the viewer's status bar may be gone by the time that saving fails.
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
