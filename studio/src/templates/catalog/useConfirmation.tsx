/*
 * Holds the template that an author has asked to use until they confirm or cancel, and builds the
 * dialog for it. The caller has to render the dialog and can use pending to disable its buttons.
 */
import { useState } from 'react';
import type { CatalogItem } from '#studio/auth/template-service/catalog.ts';
import { ConfirmDialog } from '#studio/components/dialog/ConfirmDialog.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { formatBytes } from '../formatBytes.ts';
import type { IsCurrent } from './useTemplateList.ts';

/** Asks before a template's media are downloaded. The question closes when the list is searched, paged or refreshed. */
export function useTemplateUseConfirmation(isCurrent: IsCurrent, download: (item: CatalogItem) => void) {
  const { t } = useLanguage();
  const [target, setTarget] = useState<{ item: CatalogItem; isCurrent: IsCurrent }>();
  // The list makes a new isCurrent for each load, so comparing the stored function with the
  // present one drops an outdated question without an effect to reset it.
  const item = target?.isCurrent === isCurrent ? target.item : undefined;
  const dialog = item && (
    <ConfirmDialog
      open
      title={t('welcomeTemplates.confirmTitle', '使用模版？')}
      message={t('welcomeTemplates.confirmMessage', '将下载「{title}」的素材并创建独立本地草稿，修改不会影响原模版。', {
        title: item.title,
      })}
      detail={t('welcomeTemplates.confirmSize', '素材大小：{bytes}', { bytes: formatBytes(item.assetBytes) })}
      confirmLabel={t('welcomeTemplates.confirmUse', '下载并创建草稿')}
      onCancel={() => setTarget(undefined)}
      onConfirm={() => {
        // Cleared first, so that the dialog is gone while the download runs.
        setTarget(undefined);
        download(item);
      }}
    />
  );
  return {
    request: (asked: CatalogItem) => setTarget({ item: asked, isCurrent }),
    pending: item !== undefined,
    dialog,
  };
}
