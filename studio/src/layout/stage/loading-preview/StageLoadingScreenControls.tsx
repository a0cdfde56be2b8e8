/*
 * Renders a strip with a fold-out picker for the loading state, a slider for the progress and a
 * status text, and nothing while the preview is not enabled. Its own state is just whether it is
 * unfolded. State and progress come from the preview object, and the author's choices go back
 * through `selectState` and `setProgress`, which also pause the transport, so that the choice
 * stays on the screen.
 */
import { Check, ChevronDown, ChevronRight } from 'lucide-react';
import { useState } from 'react';
import { RangeTrack } from '#studio/components/inputs/DebouncedFields.tsx';
import { RowSelect } from '#studio/components/inputs/RowSelect.tsx';
import { InspectorHelpPopover } from '#studio/components/inspector/InspectorHelpPopover.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { translate, type TranslateFn, useLanguage } from '#studio/i18n/language.tsx';
import { loadingPreviewStates } from '#studio/state/export/loadingScreen.ts';
import type { LoadingSimulation } from './simulation.ts';
import type { LoadingScreenPreview } from './useLoadingScreenPreview.ts';

/**
 * Made anew on each render with the current `t`, so that the labels follow the language.
 */
const states = (t: TranslateFn) => loadingPreviewStates(t).map(({ id, label }) => ({ value: id, label }));

/**
 * The order of the checks matters. A completed simulation still has the state 'ready', so
 * `completed` must come first, or the text would go on asking for the start button.
 */
function statusOf({ completed, running, state, started }: LoadingSimulation): string {
  if (completed) return translate('stage.loading.done', '预览完成 · 未进入剧情');
  if (running) return translate('stage.loading.loading', '模拟加载中');
  // Checked before `started`, because reaching 100% stops the run, which would otherwise read as
  // paused.
  if (state === 'ready') return translate('stage.loading.click_start_button', '请点击画面中的开始按钮');
  // A run stopped at 40% is paused; a simulation not played since its last reset is only a
  // preview.
  return started ? translate('stage.loading.paused', '已暂停') : translate('stage.loading.preview_only', '仅预览');
}

/** The strip over the loading screen with which the author steps through the states of loading. */
export function StageLoadingScreenControls({ preview }: { preview: LoadingScreenPreview }) {
  const { t } = useLanguage();
  const [isOpen, setIsOpen] = useState(false);
  // The slider works only in 'loading' and 'ready', because moving it derives the state from the
  // percentage: in 'permission' it would silently leave that state.
  const { enabled, state, progress } = preview;
  // Comes after the hooks, since React needs the same hooks on each render. The strip also returns
  // folded or unfolded as it was left, as long as the component stays mounted.
  if (!enabled) return null;
  return (
    <div
      role="group"
      aria-label={t('stage.loading.simulated_loading', '本幕加载模拟')}
      className="flex flex-none flex-wrap items-center gap-x-3 gap-y-1 border-b border-line bg-panel px-2 py-1 text-xs text-muted"
    >
      <StudioButton
        variant="ghost"
        size="compact"
        title={t('stage.loading.see_which_stickers', '检查加载、授权与错误状态下各贴片的显隐')}
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
      >
        {isOpen ? <ChevronDown /> : <ChevronRight />}
        {t('stage.loading.simulation', '调试预览')}
      </StudioButton>
      {isOpen && (
        <>
          <span className="flex items-center gap-1.5 whitespace-nowrap">
            {t('stage.loading.state', '状态')}
            <RowSelect
              ariaLabel={t('stage.loading.state', '状态')}
              className="w-28"
              title={t('stage.loading.see_what_shows', '检查加载、授权与错误显隐；切换状态会暂停模拟')}
              menuMinWidth={100}
              value={state}
              options={states(t)}
              onChange={preview.selectState}
            />
          </span>
          <span className="flex w-52 items-center gap-1.5 whitespace-nowrap">
            {t('stage.loading.progress', '进度')}
            <RangeTrack
              ariaLabel={t('stage.loading.progress', '进度')}
              title={t('stage.loading.dragging_pauses_simulation', '拖动暂停模拟并检查指定进度；100% 进入待开始状态')}
              disabled={state !== 'loading' && state !== 'ready'}
              value={progress}
              onChange={preview.setProgress}
            />
            <span className="w-8 tabular-nums">{progress}%</span>
          </span>
        </>
      )}
      <span className="ml-auto flex items-center gap-1">
        {preview.completed && <Check size={12} className="text-ok" />}
        <span role="status">{statusOf(preview)}</span>
        <InspectorHelpPopover
          label={t('stage.loading.about_simulation', '模拟说明')}
          text={t(
            'stage.loading.simulation_help',
            '仅创作期临时模拟，不保存至作品。进入本幕不自动推进；底部时间轴播放启动或继续加载，暂停保留进度，复位回到 0% 且不自动运行。编辑显示全部贴片，试用遵循真实显隐。',
          )}
        />
      </span>
    </div>
  );
}
