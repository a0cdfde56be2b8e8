/*
 * Tells how many media of a cloud draft are still online and starts their download. The button
 * runs `downloadAll`, which writes its progress into a store keyed by project; the banner reads
 * its project's entry there, so a banner mounted again during a download still shows it as
 * running.
 */
import { Cloud, Download } from 'lucide-react';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { translate, useLanguage } from '#studio/i18n/language.tsx';
import { errorText } from '#studio/platform/errorText.ts';
import { createSignalStore, useSignalStore } from '#studio/platform/signalStore.ts';
import { localizeCloudDraft } from '#studio/state/downloads/localize.ts';
import { usePendingCloudAssetCount } from '#studio/state/downloads/usePendingCloudAssetCount.ts';

/** Download states by project, kept outside the banner since a download may outlive it. */
const downloads = createSignalStore<Record<string, { isRunning?: boolean; error?: string }>>({});

async function downloadAll(projectRoot: string, onLocal: () => void): Promise<void> {
  // Replaces the project's whole entry, so showing a result also ends `isRunning`, and a new start
  // removes the old error.
  const show = (state: { isRunning?: boolean; error?: string }) =>
    downloads.set((all) => ({ ...all, [projectRoot]: state }));
  show({ isRunning: true });
  try {
    const { failures, fullyLocalized } = await localizeCloudDraft(projectRoot);
    // Only the first failure's message is shown, with the count of all: three failures give one
    // line with a 3.
    const [first] = failures;
    const failed = first && { count: failures.length, message: errorText(first.error) };
    show({
      error: failed && translate('welcomeTemplates.localizeFailed', '{count} 个素材下载失败：{message}', failed),
    });
    // Skipped after a partial download, even though some files may have arrived.
    if (fullyLocalized) onLocal();
  } catch (error) {
    show({ error: errorText(error) });
  }
}

/** Shows how many of a cloud draft's media are still online, and downloads them. */
export function CloudDraftBanner({ projectRoot, onLocal }: { projectRoot: string; onLocal: () => void }) {
  const { t } = useLanguage();
  const count = usePendingCloudAssetCount(projectRoot);
  const { isRunning, error } = useSignalStore(downloads)[projectRoot] ?? {};
  // Null hides the banner, whereas 0 still shows that everything is local.
  if (count === null) return null;
  return (
    <div className="flex flex-col gap-1.5 rounded-md bg-accent-soft p-2 text-xs">
      <p className="flex gap-1.5">
        <Cloud size={14} className="mt-px flex-none text-accent" />
        {count > 0
          ? t(
              'welcomeTemplates.cloudBannerPending',
              '云端草稿：{count} 个素材在云端，可在线编辑与预览；打包/导出前需下载到本地。',
              { count },
            )
          : t('welcomeTemplates.cloudBannerAllLocal', '云端草稿：素材已全部下载到本地。')}
      </p>
      {count > 0 && (
        <StudioButton size="compact" disabled={isRunning} onClick={() => void downloadAll(projectRoot, onLocal)}>
          <Download />
          {isRunning
            ? t('welcomeTemplates.cloudBannerDownloading', '下载中…')
            : t('welcomeTemplates.cloudBannerDownloadAll', '下载全部素材')}
        </StudioButton>
      )}
      {error && (
        <p role="alert" className="wrap-anywhere text-err">
          {error}
        </p>
      )}
    </div>
  );
}
