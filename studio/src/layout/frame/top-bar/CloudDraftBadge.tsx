import { usePendingCloudAssetCount } from '#studio/state/downloads/usePendingCloudAssetCount.ts';
import { useLanguage } from '#studio/i18n/language.tsx';

/** Marks a work from the cloud, and tells how many of its media are still to be downloaded. */
export function CloudDraftBadge({ projectRoot }: { projectRoot: string }) {
  const { t } = useLanguage();
  const count = usePendingCloudAssetCount(projectRoot);
  if (count === null) return null;
  return (
    <span
      className="flex-none rounded-sm bg-accent-soft px-1.5 text-2xs leading-4 text-accent"
      title={
        count > 0
          ? t('topbar.cloudDraftPending', '云端草稿：{count} 个素材在云端，打包/导出前需下载到本地', { count })
          : t('topbar.cloudDraftLocal', '云端草稿：素材已全部下载到本地')
      }
    >
      {t('topbar.cloudDraft', '云端')}
    </span>
  );
}
