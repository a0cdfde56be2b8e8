/*
 * Puts the star chart's player page under a toolbar and carries changes both ways. Preview mode
 * and layout editing are local state handed to the frame as props, zoom commands go through the
 * frame's ref, and changes to the work go through the shared edit hook. In return the frame
 * reports events to `follow`, which stores the zoom, edits the work or moves the selection. The
 * frame gets the work only as the `snapshot` prop, so an edit shows up there once a new snapshot
 * arrives.
 */
import { Check, Grid3x3, Maximize, Minus, Move, Plus, RotateCcw, SquarePlus, Type, Workflow } from 'lucide-react';
import { type ReactNode, useRef, useState } from 'react';
import type { StarChartEvent, StarChartProps } from '#core';
import type { PloqSnapshot } from '#schema';
import { SegmentedControl } from '#studio/components/inputs/choices.tsx';
import { IconButton, StudioButton, type StudioButtonProps } from '#studio/components/StudioButton.tsx';
import { type TranslateFn, translate, useLanguage } from '#studio/i18n/language.tsx';
import { useOpenWork } from '#studio/state/document/openWork.ts';
import {
  deleteStarChartRegion,
  getStarChartOrientation,
  moveStarChartNode,
  placedNodes,
  resizeStarChartRegion,
} from '#studio/state/star-map/edits.ts';
import { focusChapterNode } from '#studio/state/view/navigation.ts';
import { useSelectedNode } from '#studio/state/view/selectedNode.ts';
import { selectChapter, useView } from '#studio/state/view/viewState.ts';
import { StarChartBackgroundMenu } from './BackgroundMenu.tsx';
import { StarChartPlayerFrame, type ZoomCommand } from './StarChartPlayerFrame.tsx';
import { useStarChartEdits } from './useStarChartEdits.ts';

/**
 * The `const` type parameter keeps the literal values, so a control's `onChange` hands back 'full'
 * or 'fog' and not just a string. Each value also names its texts: 'fog' is labelled by
 * `starchart.editor.fog` and described by `starchart.editor.fog_hint`.
 */
const choices = <const Value extends string>(t: TranslateFn, values: readonly Value[]) =>
  values.map((value) => ({
    value,
    label: t(`starchart.editor.${value}`),
    description: t(`starchart.editor.${value}_hint`),
  }));

interface StarChartEditorProps {
  snapshot: PloqSnapshot;
  /** The page is loaded again whenever this changes. */
  surfaceKey: string;
}

/** The star chart as viewers will see it, under the tools that arrange it. */
export function StarChartEditor({ snapshot, surfaceKey }: StarChartEditorProps) {
  const { t } = useLanguage();
  const text = (key: string) => t(`starchart.editor.${key}`);
  const { projectRoot } = useOpenWork();
  const edits = useStarChartEdits();
  // Null until the frame has mounted. A zoom command given before that is dropped.
  const frame = useRef<{ zoom: (command: ZoomCommand) => void }>(null);
  // This state and the two below sit outside the keyed frame, so they outlast a reload through
  // `surfaceKey`.
  const [previewMode, setPreviewMode] = useState<StarChartProps['previewMode']>('full');
  const [isEditingLayout, setEditingLayout] = useState(false);
  // Holds what the page last reported, and 100 until its first report. The zoom buttons do not set
  // it themselves.
  const [zoomPercent, setZoomPercent] = useState(100);
  const chapterIndex = useView((view) => view.selectedChapterIndex);
  // No selection is passed on as null, not as undefined.
  const activeNodeId = useSelectedNode(({ id }) => id) ?? null;
  const { starMap } = snapshot.variables;
  const { showEdgeLabels } = starMap.presentation;
  // Read from the map and not kept as state, so the control switches only when the edit has
  // reached the snapshot.
  const orientation = getStarChartOrientation(starMap);

  // Handles what the page reports. An event has one type, so at most one of these branches acts,
  // and an event of another type is ignored.
  const follow = (event: StarChartEvent) => {
    // The frame casts page messages to events without checking their fields, so the number is
    // tested here. A zoom sent as the text '120' would leave the shown percentage as it was.
    if (event.type === 'STARCHART_ZOOM_CHANGED' && typeof event.zoomPercent === 'number') {
      globalThis.__vantoroPerf?.mark?.('starchart:zoom', { zoom: event.zoomPercent });
      setZoomPercent(event.zoomPercent);
    }
    // The event itself is passed as the node's new place. Moves and resizes give `edit` no notice
    // text, unlike the removal of a region, which the user is told about.
    if (event.type === 'STARCHART_NODE_MOVED') edits.edit((work) => moveStarChartNode(work, event.nodeId, event));
    if (event.type === 'STARCHART_REGION_CHANGED')
      edits.edit((work) => resizeStarChartRegion(work, event.regionId, event.rect));
    if (event.type === 'STARCHART_REGION_DELETED')
      edits.edit(
        (work) => deleteStarChartRegion(work, event.regionId),
        translate('starchart.notice.region_removed', '已删除分幕底板'),
      );
    if (event.type === 'STARCHART_FOCUS_NODE') focusChapterNode(event.nodeId);
    // The index comes from the page, so it is checked against the work. With three chapters, index
    // 3 finds nothing and the selection stays where it is.
    if (event.type === 'STARCHART_CHAPTER_CHANGED' && snapshot.chapters[event.chapterIndex])
      selectChapter(event.chapterIndex);
  };

  return (
    <>
      <div className="skin-bar">
        <SegmentedControl options={choices(t, ['full', 'fog'])} value={previewMode} onChange={setPreviewMode} />
        <SegmentedControl
          options={choices(t, ['horizontal', 'vertical'])}
          value={orientation}
          onChange={edits.changeOrientation}
        />
        <ZoomControls percent={zoomPercent} zoom={(command) => frame.current?.zoom(command)} />
        <div className="skin-bar-group ml-auto">
          <Tool
            icon={isEditingLayout ? <Check /> : <Move />}
            title={text(isEditingLayout ? 'arranged_hint' : 'arrange_hint')}
            aria-pressed={isEditingLayout}
            onClick={() => setEditingLayout(!isEditingLayout)}
          >
            {text(isEditingLayout ? 'arranged' : 'arrange')}
          </Tool>
          <Tool
            icon={<Type />}
            title={text(showEdgeLabels ? 'labels_hide' : 'labels_show')}
            aria-pressed={showEdgeLabels}
            onClick={edits.toggleEdgeLabels}
          >
            {text('labels')}
          </Tool>
          {Object.keys(placedNodes(snapshot, chapterIndex)).length > 0 && (
            <Tool icon={<RotateCcw />} title={text('reset_hint')} onClick={edits.resetLayout}>
              {text('reset')}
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
            <Tool icon={<Workflow />} variant="secondary" title={text('sync_hint')} onClick={edits.syncBlueprint}>
              {text('sync')}
            </Tool>
            <Tool icon={<Grid3x3 />} title={text('snap_hint')} onClick={edits.snapToGrid}>
              {text('snap')}
            </Tool>
            <Tool icon={<SquarePlus />} title={text('add_region_hint')} onClick={edits.addRegion}>
              {text('add_region')}
            </Tool>
          </div>
        )}
      </div>
    </>
  );
}

/**
 * The caller's props are spread after the defaults and so win over them: the sync button passes
 * the variant 'secondary' and does not get 'ghost'.
 */
function Tool({ icon, children, ...button }: StudioButtonProps & { icon: ReactNode }) {
  return (
    <StudioButton variant="ghost" size="compact" {...button}>
      {icon}
      {children}
    </StudioButton>
  );
}

/**
 * Only sends commands. The percentage comes from outside, after the page has reported its new
 * zoom, and it doubles as the button that resets the zoom.
 */
function ZoomControls({ percent, zoom }: { percent: number; zoom: (command: ZoomCommand) => void }) {
  const { t } = useLanguage();
  const text = (key: string) => t(`starchart.editor.${key}`);
  return (
    <div className="skin-bar-group">
      <IconButton label={text('zoom_out')} onClick={() => zoom('STARCHART_ZOOM_OUT')}>
        <Minus />
      </IconButton>
      <Tool
        icon={null}
        className="w-12 tabular-nums"
        title={text('zoom_reset')}
        onClick={() => zoom('STARCHART_RESET_ZOOM')}
      >
        {percent}%
      </Tool>
      <IconButton label={text('zoom_in')} onClick={() => zoom('STARCHART_ZOOM_IN')}>
        <Plus />
      </IconButton>
      <Tool icon={<Maximize />} title={text('fit_hint')} onClick={() => zoom('STARCHART_FIT_VIEW')}>
        {text('fit')}
      </Tool>
    </div>
  );
}
