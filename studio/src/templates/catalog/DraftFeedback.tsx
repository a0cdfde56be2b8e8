/*
 * Turns the state of a draft into a progress panel and an error banner. The two are decided
 * separately: a failed download keeps its last progress above the banner, while a failed online
 * opening, which has no progress, shows the banner alone.
 */
import { Banner } from '#studio/components/Banner.tsx';
import { ProgressBar } from '#studio/components/ProgressBar.tsx';
import { type TranslateFn, useLanguage } from '#studio/i18n/language.tsx';
import { formatBytes } from '../formatBytes.ts';
import type { DraftProgress, DraftState } from './useDraftMaking.ts';

/** Shows the progress of making a draft, and the error if it failed. */
export function DraftFeedback({
  state,
  describeError,
}: {
  state: DraftState;
  describeError: (error: unknown) => string;
}) {
  const failed = state.failedId !== undefined;
  return (
    <>
      {state.progress && <WelcomeTemplateDownloadProgress progress={state.progress} failed={failed} />}
      {failed && <Banner tone="err" text={describeError(state.error)} />}
    </>
  );
}

function WelcomeTemplateDownloadProgress({ progress, failed }: { progress: DraftProgress; failed: boolean }) {
  const { t } = useLanguage();
  const { phase, completedBytes, totalBytes } = progress;
  // With a total of 0 the percent stays undefined and only the bytes are shown. Anything above the
  // total is capped at 100.
  const percent = totalBytes > 0 ? Math.min(100, (completedBytes / totalBytes) * 100) : undefined;
  // Failure wins over the phase. Assets at 100% read as committing, since the draft is still being
  // made after the last byte.
  const label = labelsOf(t)[failed ? 'failed' : phase === 'assets' && percent === 100 ? 'committing' : phase];
  const bytes = `${formatBytes(completedBytes)} / ${formatBytes(totalBytes)}`;
  // Rounding down keeps 999 of 1000 bytes at 99%, so 100% isn't shown early.
  const amount = percent === undefined ? bytes : `${bytes} · ${Math.floor(percent)}%`;
  return (
    <div className="flex flex-col gap-2 rounded-lg border border-line bg-panel p-3">
      <div className="flex justify-between gap-4">
        <p role="status">{label}</p>
        <p className="text-muted tabular-nums">{amount}</p>
      </div>
      <ProgressBar percent={percent} tone={failed ? 'err' : 'busy'} label={label} valueText={`${label} · ${amount}`} />
    </div>
  );
}

const labelsOf = (t: TranslateFn) => ({
  manifest: t('templateDownload.manifest', '正在获取模版清单…'),
  assets: t('templateDownload.assets', '正在下载素材…'),
  committing: t('templateDownload.committing', '正在创建草稿…'),
  opening: t('templateDownload.opening', '正在打开草稿…'),
  ready: t('templateDownload.ready', '草稿已就绪'),
  failed: t('templateDownload.failed', '操作失败，已保留最后进度'),
});
