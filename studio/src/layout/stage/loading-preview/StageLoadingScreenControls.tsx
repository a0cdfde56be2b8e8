import { Check, ChevronDown, ChevronRight } from 'lucide-react';
import { useState } from 'react';
import { RangeTrack, RowSelect } from '#studio/components/inputs/index.ts';
import { InspectorHelpPopover } from '#studio/components/inspector/index.ts';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { LOADING_PREVIEW_STATES } from '#studio/state/export/loadingScreen.ts';
import type { LoadingSimulation } from './simulation.ts';
import type { LoadingScreenPreview } from './useLoadingScreenPreview.ts';

const STATES = LOADING_PREVIEW_STATES.map(({ id, label }) => ({ value: id, label }));

function statusOf({ completed, running, state, started }: LoadingSimulation): string {
  if (completed) return '预览完成 · 未进入剧情';
  if (running) return '模拟加载中';
  if (state === 'ready') return '请点击画面中的开始按钮';
  return started ? '已暂停' : '仅预览';
}

/** The strip over the loading screen with which the author steps through the states of the boot. */
export function StageLoadingScreenControls({ preview }: { preview: LoadingScreenPreview }) {
  const [isOpen, setIsOpen] = useState(false);
  const { enabled, state, progress } = preview;
  if (!enabled) return null;
  return (
    <div
      role="group"
      aria-label="本幕加载模拟"
      className="flex flex-none flex-wrap items-center gap-x-3 gap-y-1 border-b border-line bg-panel px-2 py-1 text-xs text-muted"
    >
      <StudioButton
        variant="ghost"
        size="compact"
        title="检查加载、授权与错误状态下各贴片的显隐"
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
      >
        {isOpen ? <ChevronDown /> : <ChevronRight />}
        调试预览
      </StudioButton>
      {isOpen && (
        <>
          <span className="flex items-center gap-1.5 whitespace-nowrap">
            状态
            <RowSelect
              ariaLabel="状态"
              className="w-22"
              title="检查加载、授权与错误显隐；切换状态会暂停模拟"
              menuMinWidth={100}
              value={state}
              options={STATES}
              onChange={preview.selectState}
            />
          </span>
          <span className="flex w-52 items-center gap-1.5 whitespace-nowrap">
            进度
            <RangeTrack
              ariaLabel="进度"
              title="拖动暂停模拟并检查指定进度；100% 进入待开始状态"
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
          label="模拟说明"
          text="仅创作期临时模拟，不保存至作品。进入本幕不自动推进；底部时间轴播放启动或继续加载，暂停保留进度，复位回到 0% 且不自动运行。编辑显示全部贴片，试用遵循真实显隐。"
        />
      </span>
    </div>
  );
}
