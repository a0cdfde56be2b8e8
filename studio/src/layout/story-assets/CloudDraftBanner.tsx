import { Cloud } from 'lucide-react';
import { useLanguage } from '#studio/i18n/language.tsx';
import { usePendingCloudAssetCount } from '#studio/state/downloads/usePendingCloudAssetCount.ts';

/** Says how many of a cloud draft's media still lie online. */
export function CloudDraftBanner({ projectRoot }: { projectRoot: string }) {
  const { t } = useLanguage();
  const count = usePendingCloudAssetCount(projectRoot);
  if (count === null) return null;
  return (
    <p className="flex gap-1.5 rounded-md bg-accent-soft px-2 py-1.5 text-xs">
      <Cloud size={14} className="mt-px flex-none text-accent" />
      {count > 0
        ? t(
            'welcomeTemplates.cloudBannerPending',
            '云端草稿：{count} 个素材在云端，可在线编辑与预览；打包/导出前需下载到本地。',
            { count },
          )
        : t('welcomeTemplates.cloudBannerAllLocal', '云端草稿：素材已全部下载到本地。')}
    </p>
  );
}
