/*
 * Lets the author submit the open work as a template: title, description and consent go in, and
 * progress, errors and earlier submissions are shown below. `useTemplateSubmission` holds the task
 * itself, while the dialog keeps only the form's values and passes them to `submit`. While media
 * is converted, the transcode panel takes the place of the transfer display. Once the task is
 * locked the fields stay fixed, and the main button becomes a retry if an error occurs.
 */
import { CircleCheck } from 'lucide-react';
import { useState } from 'react';
import { Banner } from '#studio/components/Banner.tsx';
import { DialogWindow } from '#studio/components/dialog/DialogWindow.tsx';
import { Checkbox } from '#studio/components/inputs/Checkbox.tsx';
import { ProgressBar } from '#studio/components/ProgressBar.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { useHintCompletion } from '#studio/settings/onboarding/scheduler.ts';
import { useOpenWork } from '#studio/state/document/openWork.ts';
import { formatBytes } from '../formatBytes.ts';
import { AssetTranscodePanel } from './AssetTranscode.tsx';
import { SubmissionHistory } from './History.tsx';
import type { SubmissionProgress } from './task.ts';
import { useTemplateSubmission } from './useSubmission.ts';

/**
 * While `busy`, the mask, the Escape key and the close button are all blocked. Closing goes
 * through the hook's `close`, which can fail: with `closing` and an error both set, the button
 * offers to try again.
 */
export function TemplateSubmissionDialog({ onClose }: { onClose: () => void }) {
  const { t } = useLanguage();
  const work = useOpenWork();
  const { busy, locked, closing, error, progress, transcodePanel, submit, close } = useTemplateSubmission(
    work,
    onClose,
  );
  // Taken from the open work on the first render only, so later changes to the work don't
  // overwrite what the author typed. A title of nothing but spaces keeps the submit button
  // disabled, but `submit` gets the title untrimmed.
  const [title, setTitle] = useState(work.current?.main.meta.title ?? '');
  const [description, setDescription] = useState('');
  // Starts unticked each time the dialog is mounted, and submitting is impossible until the author
  // ticks it.
  const [consent, setConsent] = useState(false);
  const { uploaded, reused, total, submitted } = progress;
  // Freezes title, description and consent. `busy` covers the running task, and `locked` keeps
  // them frozen between a failure and the retry, so the retry passes the same title and
  // description as the first attempt.
  const disabled = locked || busy;
  useHintCompletion('templateSubmissionSubmitted', submitted);

  return (
    <DialogWindow
      title={t('templateSubmission.title', '投稿到模版')}
      width={620}
      height="min(680px, 88vh)"
      maskClosable={!busy}
      escClosable={!busy}
      onClose={() => void close()}
      footer={
        <>
          <StudioButton disabled={busy} onClick={() => void close()}>
            {closing && error ? t('templateSubmission.retryClose', '重试关闭') : t('common.close', '关闭')}
          </StudioButton>
          <StudioButton
            variant="primary"
            loading={busy}
            disabled={closing || title.trim() === '' || !consent || submitted}
            onClick={() => void submit(title, description)}
          >
            {error && locked ? t('common.retry', '重试') : t('templateSubmission.submit', '上传并提交审核')}
          </StudioButton>
        </>
      }
    >
      <div className="flex flex-col gap-3">
        <p className="text-muted">
          {t(
            'templateSubmission.limits',
            '素材将按 H5 默认档转码（GPU 优先）后上传，大幅缩减体积并支持在线预览边下边播。下载回来的素材即为该转码质量。结构请求最多 1 MiB。',
          )}
        </p>
        <label className="flex flex-col gap-1.5">
          {t('templateSubmission.projectTitle', '确认作品标题')}
          <input
            className="studio-input"
            maxLength={120}
            value={title}
            disabled={disabled}
            onChange={({ target }) => setTitle(target.value)}
          />
        </label>
        <label className="flex flex-col gap-1.5">
          {t('templateSubmission.description', '作品说明')}
          <textarea
            className="studio-input"
            rows={3}
            maxLength={4000}
            value={description}
            disabled={disabled}
            onChange={({ target }) => setDescription(target.value)}
          />
        </label>
        <Checkbox checked={consent} disabled={disabled} onChange={setConsent}>
          {t('templateSubmission.consent', '我确认拥有作品及全部素材的投稿权利，并授权平台审核、展示及作为模版分发。')}
        </Checkbox>
        {locked && (
          <p className="text-xs text-muted">
            {t(
              'templateSubmission.fixedTask',
              '已固定本次工程快照、标题与素材。重试沿用当前任务并跳过已完成素材；关闭后不可恢复任务。处理中暂不能关闭。',
            )}
          </p>
        )}
        {transcodePanel && <AssetTranscodePanel {...transcodePanel} />}
        <p role="status">
          {t('templateSubmission.progress', '已上传 {uploaded} / 已复用 {reused} / 共 {total} 个唯一素材', {
            uploaded,
            reused,
            total,
          })}
        </p>
        {!transcodePanel && <Transfer progress={progress} failed={error !== ''} />}
        {submitted && (
          <p role="status" className="flex items-center gap-2 text-ok">
            <CircleCheck size={14} aria-hidden />
            {t('templateSubmission.pending_review', '待审核')}
          </p>
        )}
        {error && <Banner tone="err" text={error} />}
        <SubmissionHistory busy={busy} submitted={submitted} />
      </div>
    </DialogWindow>
  );
}

/**
 * Shows the bytes moved so far. Success takes precedence in the bar's colour: `submitted` gives
 * 'ok' even if `failed` is set, for instance by an error that came later.
 */
function Transfer({ progress, failed }: { progress: SubmissionProgress; failed: boolean }) {
  const { t } = useLanguage();
  const { phase, uploadedBytes, reusedBytes, totalBytes, submitted, transcodeCurrent, transcodeTotal } = progress;
  // Reused bytes count as done: 333 uploaded and 333 reused of 1,000 give 66.6, shown as 66.
  // Rounding down keeps 100% from appearing before the last byte is counted. With no bytes in
  // total, the division is avoided and the bar jumps from 0 to 100 on submission.
  const percent = Math.floor((totalBytes > 0 ? (uploadedBytes + reusedBytes) / totalBytes : Number(submitted)) * 100);
  // The counts are passed in every phase, whether or not its text uses them.
  const phaseText = t(`templateSubmission.phase_${phase}`, phase, { current: transcodeCurrent, total: transcodeTotal });
  // Used twice: as the visible line under the bar and inside the bar's value text, so both give
  // the same figures.
  const bytes = t('templateSubmission.bytes', '已传输 {uploaded} · 已复用 {reused} · 总计 {total}', {
    uploaded: formatBytes(uploadedBytes),
    reused: formatBytes(reusedBytes),
    total: formatBytes(totalBytes),
  });
  return (
    <div className="flex flex-col gap-1.5 rounded-md border border-line p-3 tabular-nums">
      <div className="flex justify-between">
        <span>{phaseText}</span>
        <span>{percent}%</span>
      </div>
      <ProgressBar
        percent={percent}
        tone={submitted ? 'ok' : failed ? 'err' : 'busy'}
        label={t('templateSubmission.uploadProgress', '素材传输进度')}
        valueText={`${percent}% · ${bytes} · ${phaseText}`}
      />
      <p className="text-xs text-muted">{bytes}</p>
    </div>
  );
}
