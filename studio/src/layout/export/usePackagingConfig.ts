import { useEffect, useRef, useState } from 'react';
import type { PloqSnapshot } from '#schema';
import { notify } from '#studio/components/notice.tsx';
import { translate } from '#studio/i18n/language.tsx';
import { errorText } from '#studio/platform/errorText.ts';
import { useDocumentView } from '#studio/state/document/openWork.ts';
import {
  loadPackagingConfig,
  type PackagingConfig,
  savePackagingConfig,
} from '#studio/state/export/packagingConfig.ts';

/** What the export menu hands to each of its dialogs. */
export interface ExportDialogProps {
  projectRoot: string;
  snapshot: PloqSnapshot;
  onCancel: () => void;
}

/** An agent can edit the work while the dialog is open, as when it mends what made the last try fail. */
export const useExportedWork = ({ projectRoot, snapshot: atOpening }: ExportDialogProps): PloqSnapshot =>
  useDocumentView(({ work, snapshot }) => (work.projectRoot === projectRoot && snapshot) || atOpening);

export type PackagingSettings = ReturnType<typeof usePackagingConfig>;

/** Each change is saved at once: the fields wait for a pause themselves, and hand in their last edit even as the dialog closes. */
export function usePackagingConfig(projectRoot: string, { main: { meta } }: PloqSnapshot) {
  const [config, setConfig] = useState<PackagingConfig>();
  const latest = useRef<PackagingConfig>(undefined);
  useEffect(() => {
    let isWanted = true;
    void loadPackagingConfig(projectRoot, meta.title, meta.bundleId).then((loaded) => {
      if (isWanted) setConfig((latest.current = loaded));
    });
    return () => void (isWanted = false);
  }, [projectRoot, meta.title, meta.bundleId]);

  function change(edit: (config: PackagingConfig) => Partial<PackagingConfig>): void {
    if (!latest.current) return;
    const next = { ...latest.current, ...edit(latest.current) };
    setConfig((latest.current = next));
    savePackagingConfig(projectRoot, next).catch((error: unknown) =>
      notify(
        'error',
        translate('packaging.settings_unsaved', '打包设置未能保存：{reason}', { reason: errorText(error) }),
        { id: 'packaging-config' },
      ),
    );
  }

  const patch = <Key extends 'splash' | 'android' | 'desktop'>(key: Key, fields: Partial<PackagingConfig[Key]>) =>
    change((current) => ({ [key]: { ...current[key], ...fields } }));

  return { config, change, patch };
}
