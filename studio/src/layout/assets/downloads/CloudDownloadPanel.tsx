import clsx from 'clsx';
import { Download, FolderOpen, RotateCw, X } from 'lucide-react';
import { memo, useState } from 'react';
import { EmptyPanel } from '#studio/components/EmptyPanel.tsx';
import { ProgressBar } from '#studio/components/ProgressBar.tsx';
import { IconButton, StudioButton } from '#studio/components/StudioButton.tsx';
import { type TranslateFn, useLanguage } from '#studio/i18n/language.tsx';
import {
  abortTask,
  cancelAllDownloads,
  clearFinishedDownloads,
  isClearable,
  retryTask,
} from '#studio/state/downloads/queue.ts';
import {
  type CloudDownloadTask,
  isUnfinished,
  tasksForProject,
  useCloudDownloadCenter,
} from '#studio/state/downloads/store.ts';
import { formatFileSize } from '#studio/state/media/formatMedia.ts';
import { onFirstClick } from '#studio/components/doubleClick.ts';

/** Not all rows are drawn at once, since a cloud folder can bring thousands of downloads. */
const ROWS_AT_A_TIME = 200;

interface CloudDownloadPanelProps {
  projectRoot: string;
  /** Shows a downloaded file. Must stay the same function, or all rows render again. */
  onOpen: (relativePath: string) => void;
}

/** Lists the downloads of the open project, and those without a project. */
export function CloudDownloadPanel({ projectRoot, onOpen }: CloudDownloadPanelProps) {
  const { t } = useLanguage();
  const tasks = tasksForProject(useCloudDownloadCenter().tasks, projectRoot);
  const [renderCap, setRenderCap] = useState(ROWS_AT_A_TIME);
  const count = tasks.filter(isUnfinished).length;
  const title = t('left_sidebar.resources.cloud_download_list', '下载列表');
  return (
    <>
      <header className="flex flex-none items-baseline justify-between px-3 py-2">
        <h3 className="font-medium">{title}</h3>
        {count > 0 && (
          <span className="text-xs text-muted tabular-nums">
            {t('left_sidebar.resources.cloud_dl_active_count', '{count} 个进行中', { count })}
          </span>
        )}
      </header>
      {tasks.length === 0 ? (
        <EmptyPanel icon={<Download />} title={t('left_sidebar.resources.cloud_dl_empty', '暂无下载任务')} />
      ) : (
        <div className="min-h-0 flex-[1_1_0] overflow-y-auto">
          <ul aria-label={title}>
            {tasks.slice(0, renderCap).map((task) => (
              <TaskRow key={task.requestId} task={task} onOpen={onOpen} />
            ))}
          </ul>
          {tasks.length > renderCap && (
            <StudioButton variant="ghost" className="w-full" onClick={() => setRenderCap(renderCap + ROWS_AT_A_TIME)}>
              {t('left_sidebar.resources.cloud_dl_more', '还有 {count} 条', { count: tasks.length - renderCap })}
            </StudioButton>
          )}
        </div>
      )}
      <footer className="flex flex-none justify-end gap-1 px-2 py-1.5">
        <StudioButton
          variant="ghost"
          size="compact"
          disabled={count === 0}
          onClick={() => cancelAllDownloads(projectRoot)}
        >
          {t('left_sidebar.resources.cloud_dl_cancel_all', '全部取消')}
        </StudioButton>
        <StudioButton
          variant="ghost"
          size="compact"
          disabled={!tasks.some(isClearable)}
          onClick={() => clearFinishedDownloads(projectRoot)}
        >
          {t('left_sidebar.resources.cloud_dl_clear', '清除已完成')}
        </StudioButton>
      </footer>
    </>
  );
}

const TaskRow = memo(function TaskRow({
  task,
  onOpen,
}: { task: CloudDownloadTask } & Pick<CloudDownloadPanelProps, 'onOpen'>) {
  const { t } = useLanguage();
  const { requestId, name, phase, origin, completedBytes, totalBytes, destDirRelative, resultRelativePath } = task;
  const isActive = isUnfinished(task);
  const hasFailed = phase === 'error';
  const hasStopped = hasFailed || phase === 'cancelled';
  const size =
    totalBytes > 0
      ? `${formatFileSize(completedBytes) || '0 B'}/${formatFileSize(totalBytes)}`
      : formatFileSize(completedBytes);
  const percent = totalBytes > 0 ? Math.round((completedBytes / totalBytes) * 100) : Number(phase === 'done') * 100;
  const status = taskStatus(task, t);
  return (
    <li className="download-row">
      <div className="flex h-6 items-center gap-1.5">
        <Download size={13} className="flex-none text-faint" />
        <span className="asset-row-name" title={name}>
          {name}
        </span>
        {!hasFailed && <small className="text-muted">{status}</small>}
        {resultRelativePath && !isActive && (
          <IconButton
            label={t('left_sidebar.resources.cloud_dl_open', '在资源池中打开')}
            onClick={() => onOpen(resultRelativePath)}
          >
            <FolderOpen />
          </IconButton>
        )}
        {isActive && (
          <IconButton
            label={t('left_sidebar.resources.cloud_dl_cancel_one', '取消')}
            onClick={onFirstClick(() => abortTask(requestId))}
          >
            <X />
          </IconButton>
        )}
        {hasFailed && origin === 'cloud' && (
          <IconButton label={t('left_sidebar.resources.cloud_dl_retry', '重试')} onClick={() => retryTask(requestId)}>
            <RotateCw />
          </IconButton>
        )}
      </div>
      {hasFailed && <p className="text-xs text-err wrap-anywhere">{status}</p>}
      <div className="flex items-baseline gap-2 text-xs text-faint">
        <span className="asset-row-name" title={destDirRelative}>
          {destDirRelative}
        </span>
        <small>{size}</small>
      </div>
      <div className={clsx('mt-1', hasStopped && 'opacity-40')}>
        <ProgressBar percent={percent} tone={isActive || hasStopped ? 'busy' : 'ok'} />
      </div>
    </li>
  );
});

function taskStatus({ phase, speedBps, error }: CloudDownloadTask, t: TranslateFn): string {
  if (phase === 'queued') return t('left_sidebar.resources.cloud_dl_queued', '排队中');
  if (phase === 'done') return t('left_sidebar.resources.cloud_dl_done', '已完成');
  if (phase === 'skipped') return t('left_sidebar.resources.cloud_dl_skipped', '已存在');
  if (phase === 'cancelled') return t('left_sidebar.resources.cloud_dl_cancelled', '已取消');
  if (phase === 'error') return error || t('left_sidebar.resources.cloud_dl_failed', '失败');
  return speedBps > 0 ? `${formatFileSize(speedBps)}/s` : t('left_sidebar.resources.cloud_dl_downloading', '下载中');
}
