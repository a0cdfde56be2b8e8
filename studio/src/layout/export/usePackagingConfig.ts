import { useEffect, useEffectEvent, useRef, useState } from 'react';
import type { PloqSnapshot } from '#schema';
import { notify } from '#studio/components/notice.tsx';
import { translate } from '#studio/i18n/language.tsx';
import { errorText } from '#studio/platform/errorText.ts';
import { useDocumentView } from '#studio/state/document/openWork.ts';
import {
  changePackagingConfig,
  loadPackagingConfig,
  type PackagingConfig,
  type PackagingEdit,
} from '#studio/state/export/packagingConfig.ts';
import { openSettings } from '#studio/state/files/settingsFile.ts';

/** The props that all export dialogs share. */
export interface ExportDialogProps {
  projectRoot: string;
  snapshot: PloqSnapshot;
  onCancel: () => void;
}

/**
 * The work as it is now, not as it was when the dialog opened: an agent may have edited it since, for instance to mend
 * what made the last export fail.
 */
export const useExportedWork = ({ projectRoot, snapshot: atOpening }: ExportDialogProps): PloqSnapshot =>
  useDocumentView(({ work, snapshot }) => (work.projectRoot === projectRoot && snapshot) || atOpening);

export type PackagingSettings = ReturnType<typeof usePackagingConfig>;

/**
 * Reads and changes the project's packaging settings. Each change is saved at once, since the fields already wait for a
 * pause in typing.
 */
export function usePackagingConfig({ projectRoot, onCancel }: ExportDialogProps, { main: { meta } }: PloqSnapshot) {
  const { title, bundleId } = meta;
  const [config, setConfig] = useState<PackagingConfig>();
  const latest = useRef<PackagingConfig>(undefined);
  /** Changes that aren't written yet. After a failure, the next change writes them too. */
  const unsaved = useRef<readonly PackagingEdit[]>([]);
  const stop = useEffectEvent((error: unknown) => {
    if (latest.current) return;
    notify('error', errorText(error));
    onCancel();
  });
  useEffect(() => {
    let isWanted = true;
    loadPackagingConfig(projectRoot, title, bundleId, openSettings).then(
      (loaded) => isWanted && setConfig((latest.current = loaded)),
      (error: unknown) => isWanted && stop(error),
    );
    return () => void (isWanted = false);
  }, [projectRoot, title, bundleId]);

  async function change(edit: PackagingEdit): Promise<void> {
    if (!latest.current) return;
    setConfig((latest.current = { ...latest.current, ...edit(latest.current) }));
    const edits = (unsaved.current = [...unsaved.current, edit]);
    const makeAll: PackagingEdit = (stored) => edits.reduce((next, each) => ({ ...next, ...each(next) }), stored);
    try {
      await changePackagingConfig(projectRoot, makeAll, title, bundleId);
      unsaved.current = unsaved.current.filter((each) => !edits.includes(each));
    } catch (error) {
      notify(
        'error',
        translate('packaging.settings_unsaved', '打包设置未能保存：{reason}', { reason: errorText(error) }),
        { id: 'packaging-config' },
      );
    }
  }

  const patch = <Key extends 'splash' | 'android' | 'desktop'>(key: Key, fields: Partial<PackagingConfig[Key]>) =>
    void change((current) => ({ [key]: { ...current[key], ...fields } }));

  return { config, change, patch };
}
