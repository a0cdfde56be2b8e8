/*
 * Lets the user choose which scenes get a cover from their video, runs the extraction, and shows
 * its progress and outcome. The dialog moves from idle to running, then to completed or error, and
 * an error can be retried with the same options. The choices and the start button count the
 * pending scenes from the shown snapshot, while the run itself works on the open work, which may
 * change meanwhile. Closing the dialog by unmounting it aborts the run.
 */
import clsx from 'clsx';
import { CircleAlert, CircleCheck, Film, LoaderCircle, Sparkles } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import type { PloqSnapshot } from '#schema';
import { DialogWindow } from '#studio/components/dialog/DialogWindow.tsx';
import { Checkbox } from '#studio/components/inputs/Checkbox.tsx';
import { ProgressBar } from '#studio/components/ProgressBar.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { errorText } from '#studio/platform/errorText.ts';
import { useOpenWork, useShownWork } from '#studio/state/document/openWork.ts';
import { fileNameOf } from '#studio/state/files/assetKinds.ts';
import { type CoversProgress, type CoversResult, executeAutoExtractCovers } from './extractCovers.ts';
import { type CoverOptions, findPending, scanVideoScenes } from './sceneCovers.ts';

interface AutoExtractCoverDialogProps {
  /** The chapter for which the dialog was opened. */
  chapterId: string;
  /** Called when the chapter `chapterId` has got a new cover. */
  onChapterCover?: (coverAssetId: string) => void;
  onCancel: () => void;
}

/**
 * Each status carries just the data that its view needs, so progress can't be read from a
 * completed run, nor a message from a running one.
 */
type Run =
  | { status: 'idle' }
  | ({ status: 'running' } & CoversProgress)
  | ({ status: 'completed' } & CoversResult)
  | { status: 'error'; message: string };

/** Makes covers for scenes from the first frames of their videos. */
export function AutoExtractCoverDialog({ chapterId, onChapterCover, onCancel }: AutoExtractCoverDialogProps) {
  const { t } = useLanguage();
  const work = useOpenWork();
  const snapshot = useShownWork();
  // Begins with the narrowest choice: this chapter alone, with existing covers kept. The options
  // stay in state after a failure, so a retry uses them again.
  const [options, setOptions] = useState<CoverOptions>({
    chapterId,
    skipExistingCover: true,
    syncFirstSceneToChapterCover: true,
  });
  const [run, setRun] = useState<Run>({ status: 'idle' });
  // A ref and not state, since replacing the controller needs no redraw and the cleanup must see
  // the newest one.
  const running = useRef<AbortController>(null);
  // Reads the ref at unmount, not at mount, when it is still null. The aborted run then rejects
  // before it writes any cover.
  useEffect(() => () => running.current?.abort(), []);
  // Stands after all hooks, since their number must not depend on whether a work is shown.
  if (!snapshot) return null;

  // Reads the open work and not `snapshot`, which inside a running start() stays the one from the
  // render where the run began and would hide the new cover.
  const chapterCover = () => work.current?.chapters.find(({ unitId }) => unitId === chapterId)?.coverImageAssetId;
  // Notes the chapter's cover, runs the extraction, then compares. Any failure leaves by
  // rejection, which onStart turns into the error view.
  async function start(): Promise<void> {
    running.current = new AbortController();
    const before = chapterCover();
    const show = (progress: CoversProgress) => setRun({ status: 'running', ...progress });
    const result = await executeAutoExtractCovers(work, options, show, running.current.signal);
    // Reached only when every video failed. If some succeed, the run completes and Summary lists
    // the rest.
    if (!result.success) throw new Error(t('dialog.auto_cover.extract_failed', '提取失败，请检查视频源文件'));
    const after = chapterCover();
    // The cover may stay as it was, for example when the run covers all chapters but this one
    // keeps its own. Then the caller hears nothing.
    if (after && after !== before) onChapterCover?.(after);
    setRun({ status: 'completed', ...result });
  }
  // The click handler can't await, so rejections are caught here. This includes an error thrown by
  // onChapterCover.
  const onStart = () => void start().catch((error: unknown) => setRun({ status: 'error', message: errorText(error) }));

  // Fine for plain comparisons, but the views below test run.status itself, since only that
  // narrows `run` to the variant whose fields they spread.
  const { status } = run;
  // During a run, the mask and Escape don't close the window, so a stray click can't end it. The
  // cancel button still works.
  return (
    <DialogWindow
      title={t('dialog.auto_cover.title', '自动提取视频首帧封面')}
      icon={<Sparkles />}
      width={440}
      height="fit-content"
      maskClosable={status !== 'running'}
      escClosable={status !== 'running'}
      onClose={onCancel}
      footer={
        <>
          <StudioButton variant={status === 'completed' ? 'primary' : 'secondary'} onClick={onCancel}>
            {status === 'completed' && t('common.done', '完成')}
            {status === 'error' && t('common.close', '关闭')}
            {(status === 'idle' || status === 'running') && t('common.cancel', '取消')}
          </StudioButton>
          {(status === 'idle' || status === 'error') && (
            <StudioButton variant="primary" disabled={findPending(snapshot, options).scenes === 0} onClick={onStart}>
              {status === 'idle' ? t('dialog.auto_cover.start_btn', '开始提取') : t('common.retry', '重试')}
            </StudioButton>
          )}
        </>
      }
    >
      {run.status === 'idle' && <Choices {...{ snapshot, chapterId, options }} onChange={setOptions} />}
      {run.status === 'running' && <Progress {...run} />}
      {run.status === 'completed' && <Summary {...run} />}
      {run.status === 'error' && (
        <p className="flex items-center gap-2 text-err" role="alert">
          <CircleAlert size={16} className="flex-none" />
          {run.message}
        </p>
      )}
    </DialogWindow>
  );
}

interface ChoicesProps {
  snapshot: PloqSnapshot;
  chapterId: string;
  options: CoverOptions;
  onChange: (options: CoverOptions) => void;
}

function Choices({ snapshot, chapterId, options, onChange }: ChoicesProps) {
  const { t } = useLanguage();
  // Scenes may share a video: three scenes with two different videos give 3 scenes and 2 videos.
  const { scenes, videos } = findPending(snapshot, options);
  // A scope of null means all chapters. The count beside each scope includes scenes that already
  // have a cover, so it can exceed the pending count at the bottom.
  const scopes = [
    [chapterId, t('dialog.auto_cover.scope_current', '仅当前章节')],
    [null, t('dialog.auto_cover.scope_all', '全工程所有章节')],
  ] as const;
  return (
    <div className="media-dialog">
      <p className="text-muted">
        {t(
          'dialog.auto_cover.intro',
          '利用 FFmpeg 毫秒级提取场景视频的第一帧并设为封面，星路图与蓝图将同步呈现画面。已对重复视频自动去重。',
        )}
      </p>
      <fieldset>
        <legend>{t('dialog.auto_cover.scope_label', '提取范围')}</legend>
        {scopes.map(([scope, label]) => (
          <label key={label}>
            <input
              type="radio"
              name="cover-scope"
              checked={options.chapterId === scope}
              onChange={() => onChange({ ...options, chapterId: scope })}
            />
            {label}
            <span className="text-faint">
              ({scanVideoScenes(snapshot, scope).length} {t('dialog.auto_cover.video_nodes', '个视频场景')})
            </span>
          </label>
        ))}
      </fieldset>
      <div className="flex flex-col gap-1.5">
        <Checkbox
          checked={options.skipExistingCover}
          onChange={(skipExistingCover) => onChange({ ...options, skipExistingCover })}
        >
          {t('dialog.auto_cover.skip_existing', '仅对未配置封面的节点生效 (安全模式)')}
        </Checkbox>
        <Checkbox
          checked={options.syncFirstSceneToChapterCover}
          onChange={(syncFirstSceneToChapterCover) => onChange({ ...options, syncFirstSceneToChapterCover })}
        >
          {t('dialog.auto_cover.sync_chapter', '同步将第 1 个场景首帧设为「章节封面」')}
        </Checkbox>
      </div>
      <p className={clsx('media-dialog-box flex items-center gap-2', scenes > 0 ? 'text-accent-strong' : 'text-faint')}>
        <Film size={14} className="flex-none" />
        {scenes > 0
          ? t(
              'dialog.auto_cover.pending_count_dedup',
              '预计将为 {scenes} 个场景配置封面 (共 {videos} 个唯一样本视频)',
              {
                scenes,
                videos: videos.length,
              },
            )
          : t('dialog.auto_cover.no_pending', '当前所选范围内无待提取的视频节点')}
      </p>
    </div>
  );
}

function Progress({ current, total, currentVideoName }: CoversProgress) {
  const { t } = useLanguage();
  // `current` is the video being read, not the number finished: the first of four shows 25% as it
  // starts, and the last shows 100% while it is still read. Progress is reported only from inside
  // the loop over videos, so total is at least 1.
  const percent = Math.round((current / total) * 100);
  return (
    <div className="media-dialog">
      <p className="flex items-center gap-2">
        <LoaderCircle size={14} className="animate-spin text-muted" />
        {t('dialog.auto_cover.extracting', '正在提取视频首帧...')}
        <span className="ml-auto text-muted tabular-nums">{`${current} / ${total} (${percent}%)`}</span>
      </p>
      <ProgressBar percent={percent} />
      <p className="truncate text-xs text-faint">{currentVideoName}</p>
    </div>
  );
}

/**
 * The video count includes covers that were kept and not extracted again. The scene count can be
 * higher, since one cover may serve several scenes.
 */
function Summary({ processedVideosCount: videos, updatedScenesCount: scenes, failedVideos }: CoversResult) {
  const { t } = useLanguage();
  return (
    <div className="flex flex-col items-center gap-1.5 py-2 text-center" role="status">
      <CircleCheck size={28} strokeWidth={1.5} className="text-ok" />
      <strong className="text-base font-semibold">
        {t('dialog.auto_cover.success_title', '封面提取并配置完成！')}
      </strong>
      <p className="text-muted">
        {t('dialog.auto_cover.summary_dedup', '已成功提取 {videos} 个视频首帧，为 {scenes} 个场景节点配置了封面。', {
          videos,
          scenes,
        })}
      </p>
      {failedVideos.length > 0 && (
        <p className="line-clamp-4 text-warn wrap-anywhere">
          {t('dialog.auto_cover.failed_videos', '{count} 个视频无法提取：{names}', {
            count: failedVideos.length,
            names: failedVideos.map(fileNameOf).join(', '),
          })}
        </p>
      )}
    </div>
  );
}
