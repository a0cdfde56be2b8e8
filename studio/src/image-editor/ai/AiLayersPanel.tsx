/** The panel that has AI separate the picture into layers. It shows the progress of the task, and then the layers. */
import { Layers, LoaderCircle, WandSparkles } from 'lucide-react';
import { useEffect, useState } from 'react';
import { Banner } from '#studio/components/Banner.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { LAYER_DECOMPOSE_MODEL_KEY } from '#studio/state/images/ai/decompose.ts';
import { useEditorState, useSession, useTexts } from '../views/context.ts';
import { Field } from '../views/panels/controls.tsx';
import { AiLayerList } from './AiLayerList.tsx';
import { AiLayersPreview } from './AiLayersPreview.tsx';
import { useCreditCost } from './pricing.tsx';
import type { Separation } from './records.ts';
import {
  applyLayersToEditor,
  collectPaidTasks,
  composeToNewAsset,
  exportAllLayers,
  isBusy,
  runSeparation,
  setSeparation,
} from './separation.ts';

/**
 * Everything shown here comes from `state.separation`, and the buttons only start functions that
 * change it. The start button turns secondary once there are layers, because applying them is then
 * the main step. The list, the preview and the export buttons depend only on there being layers,
 * so layers that are still in the record stay visible during a new run.
 */
export function AiLayersPanel() {
  const session = useSession();
  const { editor } = session;
  const t = useTexts('image_node.ai_layers');
  const separation = useEditorState((state) => state.separation);
  const { status, error, prompt, layers, isExporting } = separation;
  // Locks the prompt and the start button together, so that neither a second run nor a changed
  // prompt can come from here while a task is under way. It also decides whether the progress line
  // is mounted.
  const busy = isBusy(separation);
  const cost = useCreditCost(LAYER_DECOMPOSE_MODEL_KEY);
  // Runs when the panel mounts and when the editor changes, not on each change of the separation.
  // `void` drops the promise, because React takes whatever an effect returns for its cleanup
  // function.
  useEffect(() => void collectPaidTasks(editor), [editor]);

  // Used only while busy, so any status other than 'submitting' may read as processing.
  const busyLabel =
    status === 'submitting' ? t('status_submitting', '提交中...') : t('status_processing', '分层处理中...');
  return (
    <>
      <h3 className="flex items-center gap-1.5 font-semibold">
        <WandSparkles size={14} className="text-accent" />
        {t('title', 'AI 智能分层')}
      </h3>
      <p className="image-hint -mt-1.5">
        {t(
          'intro_hint',
          '将图片一次性拆分为可独立编辑的透明图层：底图作为背景铺满，元素保持原始比例，可在预览图拖拽或微调位置。',
        )}
      </p>
      {error && (
        <Banner tone="err" text={error} retryLabel={t('retry', '重试')} onRetry={() => runSeparation(editor)} />
      )}
      <Field label={t('prompt_label', '提示词（可选）')}>
        <textarea
          className="studio-input"
          rows={2}
          aria-label={t('prompt_label', '提示词（可选）')}
          placeholder={t('prompt_placeholder', '描述希望如何分层，如：前景人物、中景道具、背景')}
          disabled={busy}
          value={prompt}
          onChange={(event) => setSeparation(editor, { prompt: event.target.value })}
        />
        <p className="image-hint">
          {t(
            'prompt_hint',
            '留空会把画面里的主要元素逐个拆开，层数可能偏多；只想拆出主体时请写明，如：只要电话和背景两层。',
          )}
        </p>
      </Field>
      <StudioButton
        variant={layers.length > 0 ? 'secondary' : 'primary'}
        disabled={busy}
        onClick={() => runSeparation(editor)}
      >
        {busy ? <LoaderCircle className="animate-spin" /> : <Layers />}
        {busy ? busyLabel : t('action_start', '开始智能分层')}
      </StudioButton>
      {busy && <ProgressLine {...separation} />}
      <p className="image-hint">
        {t('cost_hint', '预扣 {cost} 积分，完成后按实际输出图层数与分辨率结算（多退少补）', { cost })}
      </p>
      {layers.length > 0 && (
        <>
          <AiLayersPreview separation={separation} />
          <AiLayerList separation={separation} />
          <fieldset className="flex min-w-0 flex-col gap-1.5" disabled={isExporting}>
            <StudioButton onClick={() => exportAllLayers(session)}>
              {t('export_all', '导出全部图层为本地素材')}
            </StudioButton>
            <StudioButton onClick={() => composeToNewAsset(editor)}>
              {t('compose_new_node', '合成可见图层为新素材')}
            </StudioButton>
            <StudioButton variant="primary" onClick={() => applyLayersToEditor(editor)}>
              {t('compose_replace', '铺入图层，继续编辑')}
            </StudioButton>
          </fieldset>
        </>
      )}
    </>
  );
}

/**
 * Gives each stage of the task its text key and the Chinese fallback. The key type admits null so
 * that a stage not yet set can be looked up directly; it finds nothing and gets the default in
 * ProgressLine.
 */
const STAGES = new Map<string | null, [key: string, label: string]>([
  ['submitted', ['stage_submitted', '已提交']],
  ['upstream_created', ['stage_upstream', '已进入生成队列']],
  ['processing', ['stage_processing', '生成中']],
  ['succeeded', ['stage_succeeded', '完成，正在入素材']],
]);

/**
 * Mounted only while a separation is busy, so its timer runs no longer than that.
 */
function ProgressLine({ stage, startedAt }: Separation) {
  const t = useTexts('image_node.ai_layers');
  // `Date.now` is passed without a call, so React calls it once for the first value and not on
  // each render.
  const [now, setNow] = useState(Date.now);
  // The elapsed time depends on the clock and not on the record, so the line has to redraw itself
  // every second even when no new stage arrives.
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, []);
  // A null or unknown stage reads as still being submitted.
  const [key, label] = STAGES.get(stage) ?? ['stage_submitting', '提交中'];
  // Both times are in milliseconds: started at 10000 and now 13900 gives 3. `now` can be up to a
  // second old and so lie before startedAt; 9500 would give -1, which is raised to 0.
  const seconds = Math.max(0, Math.floor((now - startedAt) / 1000));
  return (
    <p className="text-center text-xs text-accent tabular-nums">
      {t('progress_line', '{stage} · 已耗时 {seconds}s', { stage: t(key, label), seconds })}
    </p>
  );
}
