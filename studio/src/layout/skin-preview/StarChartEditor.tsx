import { Check, Grid3x3, Maximize, Minus, Move, Plus, RotateCcw, SquarePlus, Type, Workflow } from 'lucide-react';
import { type ReactNode, useRef, useState } from 'react';
import type { StarChartEvent, StarChartProps } from '#core';
import type { PloqSnapshot } from '#schema';
import { SegmentedControl } from '#studio/components/inputs/index.ts';
import { IconButton, StudioButton, type StudioButtonProps } from '#studio/components/StudioButton.tsx';
import { useOpenWork } from '#studio/state/document/openWork.ts';
import {
  deleteStarChartRegion,
  getStarChartOrientation,
  moveStarChartNode,
  resizeStarChartRegion,
} from '#studio/state/star-map/edits.ts';
import { focusChapterNode } from '#studio/state/view/navigation.ts';
import { selectChapter, useView } from '#studio/state/view/viewState.ts';
import { StarChartBackgroundMenu } from './BackgroundMenu.tsx';
import { StarChartPlayerFrame, type ZoomCommand } from './StarChartPlayerFrame.tsx';
import { useStarChartEdits } from './useStarChartEdits.ts';

const PREVIEW_MODES = [
  { value: 'full', label: '全貌透视', description: '全貌透视：点亮所有分支路线，便于策划审校全图' },
  { value: 'fog', label: '玩家迷雾', description: '玩家视角：检验未解锁节点的防剧透与迷雾覆盖效果' },
] as const;

const FLOWS = [
  { value: 'horizontal', label: '横向流向', description: '横向排版：从左向右横向故事演进（大屏/标准排版）' },
  { value: 'vertical', label: '纵向流向', description: '纵向排版：从上向下纵向故事演进（适合短剧/竖屏排版）' },
] as const;

interface StarChartEditorProps {
  snapshot: PloqSnapshot;
  /** Another one loads the page anew. */
  surfaceKey: string;
}

/** The star chart as players will see it, under the tools that arrange it. */
export function StarChartEditor({ snapshot, surfaceKey }: StarChartEditorProps) {
  const { projectRoot } = useOpenWork();
  const edits = useStarChartEdits();
  const frame = useRef<{ zoom: (command: ZoomCommand) => void }>(null);
  const [previewMode, setPreviewMode] = useState<StarChartProps['previewMode']>('full');
  const [isEditingLayout, setEditingLayout] = useState(false);
  const [zoomPercent, setZoomPercent] = useState(100);
  const chapterIndex = useView((view) => view.selectedChapterIndex);
  const activeNodeId = useView((view) => view.selectedNode?.id ?? null);
  const { starMap } = snapshot.variables;
  const { showEdgeLabels, nodePositions } = starMap.presentation;
  const orientation = getStarChartOrientation(starMap);

  const follow = (event: StarChartEvent) => {
    if (event.type === 'STARCHART_ZOOM_CHANGED' && typeof event.zoomPercent === 'number') {
      globalThis.__vantoroPerf?.mark?.('starchart:zoom', { zoom: event.zoomPercent });
      setZoomPercent(event.zoomPercent);
    }
    if (event.type === 'STARCHART_NODE_MOVED') edits.edit((work) => moveStarChartNode(work, event.nodeId, event));
    if (event.type === 'STARCHART_REGION_CHANGED')
      edits.edit((work) => resizeStarChartRegion(work, event.regionId, event.rect));
    if (event.type === 'STARCHART_REGION_DELETED')
      edits.edit((work) => deleteStarChartRegion(work, event.regionId), '已删除分幕底板');
    if (event.type === 'STARCHART_FOCUS_NODE') focusChapterNode(event.nodeId);
    if (event.type === 'STARCHART_CHAPTER_CHANGED' && snapshot.chapters[event.chapterIndex])
      selectChapter(event.chapterIndex);
  };

  return (
    <>
      <div className="skin-bar">
        <SegmentedControl options={PREVIEW_MODES} value={previewMode} onChange={setPreviewMode} />
        <SegmentedControl options={FLOWS} value={orientation} onChange={edits.changeOrientation} />
        <ZoomControls percent={zoomPercent} zoom={(command) => frame.current?.zoom(command)} />
        <div className="skin-bar-group ml-auto">
          <Tool
            icon={isEditingLayout ? <Check /> : <Move />}
            title={isEditingLayout ? '退出排版，返回浏览对焦模式' : '开启自由排版模式：可自由拖拽节点微调坐标'}
            aria-pressed={isEditingLayout}
            onClick={() => setEditingLayout(!isEditingLayout)}
          >
            {isEditingLayout ? '完成排版' : '自由排版'}
          </Tool>
          <Tool
            icon={<Type />}
            title={showEdgeLabels ? '隐藏连线分支选项文字' : '在连线上显示分支选项文字'}
            aria-pressed={showEdgeLabels}
            onClick={edits.toggleEdgeLabels}
          >
            选项文案
          </Tool>
          {Object.keys(nodePositions).length > 0 && (
            <Tool
              icon={<RotateCcw />}
              title="清除所有手动拖拽微调的节点坐标，恢复原生 40px 自动排版"
              onClick={edits.resetLayout}
            >
              重置排版
            </Tool>
          )}
          <StarChartBackgroundMenu starMap={starMap} />
        </div>
      </div>
      <div className="skin-surface">
        <StarChartPlayerFrame
          key={surfaceKey}
          ref={frame}
          {...{ snapshot, projectRoot, chapterIndex, activeNodeId, previewMode, isEditingLayout, orientation }}
          onEvent={follow}
        />
        {isEditingLayout && (
          <div className="skin-layout-tools">
            <Tool
              icon={<Workflow />}
              variant="secondary"
              title="一键提取战略蓝图节点排版构型，无缝映射到星路图再进行精修"
              onClick={edits.syncBlueprint}
            >
              同步蓝图排版
            </Tool>
            <Tool icon={<Grid3x3 />} title="将已微调的节点坐标吸附对齐到 20px 网格" onClick={edits.snapToGrid}>
              磁吸网格
            </Tool>
            <Tool icon={<SquarePlus />} title="在路径图上添加剧情分幕区域底板" onClick={edits.addRegion}>
              添加分幕
            </Tool>
          </div>
        )}
      </div>
    </>
  );
}

function Tool({ icon, children, ...button }: StudioButtonProps & { icon: ReactNode }) {
  return (
    <StudioButton variant="ghost" size="compact" {...button}>
      {icon}
      {children}
    </StudioButton>
  );
}

function ZoomControls({ percent, zoom }: { percent: number; zoom: (command: ZoomCommand) => void }) {
  return (
    <div className="skin-bar-group">
      <IconButton label="缩小视口 (支持 Ctrl + 鼠标滚轮)" onClick={() => zoom('STARCHART_ZOOM_OUT')}>
        <Minus />
      </IconButton>
      <Tool
        icon={null}
        className="w-12 tabular-nums"
        title="重置缩放为 100% 居中"
        onClick={() => zoom('STARCHART_RESET_ZOOM')}
      >
        {percent}%
      </Tool>
      <IconButton label="放大视口 (支持 Ctrl + 鼠标滚轮)" onClick={() => zoom('STARCHART_ZOOM_IN')}>
        <Plus />
      </IconButton>
      <Tool
        icon={<Maximize />}
        title="适应全景：自动计算最佳缩放并居中所有节点"
        onClick={() => zoom('STARCHART_FIT_VIEW')}
      >
        适应全景
      </Tool>
    </div>
  );
}
