/*
 * Draws a scene of the story as a card on the canvas, in one of three forms. SceneNode sorts the
 * exits by time once and hands the same list to the form it picks: SceneShell while the card is
 * culled, SceneTile in the map view, SceneCard otherwise. All three place their handles through
 * TargetHandle and ExitsRail, so that connections find the same places whichever form is drawn.
 * Timeline and ExitsRail both read that sorted list, and thus show the exits in one order.
 */
import { Clock } from 'lucide-react';
import { memo, useMemo } from 'react';
import { handleTime, sceneLength } from '#core';
import type { PloqHandle } from '#schema';
import { useLanguage } from '#studio/i18n/language.tsx';
import { findEndExit, round2 } from '#studio/state/edits/endExits.ts';
import { SourceHandle, TargetHandle } from '../ConnectionHandles.tsx';
import { NodeFlexLayer } from '../culling/NodeFlexLayer.tsx';
import { useSoftCulling } from '../culling/softCulling.tsx';
import type { SceneNodeData } from '../graph/model.ts';
import { sceneNodePropsEqual, type StoryNodeProps } from '../graph/redraw.ts';
import { NodeMediaEmptyHint } from '../media/NodeMediaEmptyHint.tsx';
import { NodeVideoPreview } from '../media/NodeVideoPreview.tsx';
import { NodeVideoUploadButton } from '../media/videoUpload.tsx';
import { useIsMapView } from './mapView.ts';
import { useHandleRemeasure } from './remeasure.ts';
import { StoryCard } from './StoryCard.tsx';

type SceneNodeProps = StoryNodeProps<SceneNodeData>;

/** The card of a scene: its video, and the moments at which the story can leave it. */
function SceneNode({ id, data }: SceneNodeProps) {
  const { handles } = data;
  // A handle without a timestamp counts as 0 and comes first. The sort makes a new array, as the
  // handles belong to the node's data, and it runs again only when that array is replaced.
  const exits = useMemo(() => handles.toSorted((a, b) => (a.timestamp ?? 0) - (b.timestamp ?? 0)), [handles]);
  // The key holds the ids in sorted order, so adding, removing or reordering exits triggers a new
  // measurement. A changed timestamp that leaves the order alone does not, as the slots keep their
  // sequence.
  useHandleRemeasure(id, exits.map((exit) => exit.id).join(','));
  const Card = useIsMapView() ? SceneTile : SceneCard;
  // Every hook has to run before this choice, or the order of hooks would differ between a shell
  // and a full card.
  return useSoftCulling(id) ? <SceneShell exits={exits} /> : <Card id={id} data={data} exits={exits} />;
}

/**
 * Redraws are decided by sceneNodePropsEqual, so a field that a card newly reads must also count
 * in that comparison, or the card can go stale.
 */
export const MemoizedSceneNode = memo(SceneNode, sceneNodePropsEqual);

/** Stands in for a card that is out of view, with the same size and handles, so that connections stay in place. */
function SceneShell({ exits }: { exits: readonly PloqHandle[] }) {
  return (
    <div className="story-node kind-scene is-shell" data-node-shell="scene">
      <TargetHandle />
      <ExitsRail exits={exits} />
    </div>
  );
}

/**
 * The empty list of sides leaves out the hover strips, and ExitsRail gets no scene, so the exits
 * have handles but no times. Without a video or cover the media slot is dropped altogether.
 */
function SceneTile({ id, data, exits }: SceneNodeProps & { exits: readonly PloqHandle[] }) {
  const mark = storyMark(data);
  return (
    <StoryCard id={id} data={data} handleSides={[]}>
      <TargetHandle />
      {(data.videoUrl || data.coverUrl) && (
        <NodeFlexLayer nodeId={id} className="sn-media-slot" placeholderClassName="sn-media-placeholder">
          <NodeVideoPreview videoSrc={data.videoUrl} previewAssetId={data.videoAssetId} posterUrl={data.coverUrl} />
        </NodeFlexLayer>
      )}
      {mark && <CornerDot kind={mark} />}
      <ExitsRail exits={exits} />
    </StoryCard>
  );
}

/**
 * While there is no video URL, the title row offers an upload button and the media slot falls back
 * to the summary, or to a hint if that is empty too.
 */
function SceneCard({ id, data, exits }: SceneNodeProps & { exits: readonly PloqHandle[] }) {
  const { t } = useLanguage();
  const mark = storyMark(data);
  return (
    <StoryCard id={id} data={data} className={mark ? `is-${mark}` : undefined}>
      <div className="sn-title-row">
        <span className="sn-title">{data.label}</span>
        {!data.videoUrl && <NodeVideoUploadButton nodeId={id} />}
      </div>
      <TargetHandle />
      <NodeFlexLayer nodeId={id} className="sn-media-slot" placeholderClassName="sn-media-placeholder">
        <NodeVideoPreview
          videoSrc={data.videoUrl}
          previewAssetId={data.videoAssetId}
          posterUrl={data.coverUrl}
          fallback={
            data.videoUrl ? undefined : data.summary ? (
              <p>{data.summary}</p>
            ) : (
              <NodeMediaEmptyHint
                title={t('canvas.media_empty_drop', '拖入视频到这里')}
                hint={t('canvas.media_empty_pick', '或点右上角「选取视频」')}
              />
            )
          }
          cornerBadges={mark && <CornerDot kind={mark} />}
        />
      </NodeFlexLayer>
      <Timeline data={data} exits={exits} />
      <ExitsRail exits={exits} timesOf={data} />
    </StoryCard>
  );
}

/**
 * These values also end up in class names, such as is-failure on the card and on its dot.
 */
type StoryMark = 'start' | 'ending' | 'failure';

/** The mark on a scene's card. A chapter's entry is marked as the start, even if the story ends there. */
function storyMark({ isEntry, canEndStory, endingType }: SceneNodeData): StoryMark | null {
  if (isEntry) return 'start';
  if (!canEndStory) return null;
  if (endingType === 'victory') return 'ending';
  // An ending of another type, or of none, stays unmarked.
  return endingType === 'failure' ? 'failure' : null;
}

function CornerDot({ kind }: { kind: StoryMark }) {
  const { t } = useLanguage();
  const titles = {
    start: t('canvas.card.start_title', '起点 (START)'),
    ending: t('canvas.card.good_ending_title', '好结局 (通关)'),
    failure: t('canvas.card.bad_ending_title', '坏结局 (失败)'),
  };
  return <span className={`sn-corner-dot is-${kind}`} title={titles[kind]} />;
}

/** How long the scene lasts, and when its exits come. */
function Timeline({ data, exits }: { data: SceneNodeData; exits: readonly PloqHandle[] }) {
  const { t } = useLanguage();
  const { duration, videoAssetId } = data;
  // Written as a negation so that an undefined or NaN duration counts as unset too. One exit is
  // enough to get past this: a new scene with duration 0 and an exit at 0 still shows its length.
  if (!(duration > 0) && exits.length === 0) {
    const title = t('canvas.duration_unset_title', '时长无效：播放端无法判定完播，请到节点属性设置停留时长或关联视频');
    return (
      <div className="sn-timeline is-invalid" title={title}>
        <Clock size={11} />
        <span className="truncate">
          {t('canvas.duration_invalid_row', '未设停留 · 在节点属性中设置时长或关联视频')}
        </span>
      </div>
    );
  }
  const length = sceneLength(data) ?? 0;
  // Rounded for the text alone; the markers are placed by the exact length.
  const n = round2(length);
  return (
    <div className="sn-timeline">
      {videoAssetId || exits.length > 0 ? (
        <div className="sn-track">
          {exits.map((exit) => (
            <ExitMarker key={exit.id} label={exit.label} time={handleTime(data, exit, length)} length={length} />
          ))}
        </div>
      ) : (
        <span
          className="sn-still-scene"
          title={t('canvas.still_scene_hint_title', '未关联视频：按停留时长展示封面/梗概后流转')}
        >
          <Clock size={11} />
          {t('canvas.still_scene', '静帧场景')}
        </span>
      )}
      {videoAssetId ? (
        <span
          className="sn-duration"
          title={t('canvas.duration_from_video_title', '时长由视频决定，播放到片尾自动流转')}
        >
          {t('canvas.duration_clip', '片长 {n}s', { n })}
        </span>
      ) : (
        <span className="sn-duration is-stay" title={t('canvas.duration_stay_title', '未关联视频，按这个时长停留')}>
          {t('canvas.duration_stay', '停留 {n}s', { n })}
        </span>
      )}
    </div>
  );
}

function ExitMarker({ label = '', time, length }: { label?: string; time: number; length: number }) {
  // An exit at 3s of 12s sits at 25%, and one at 15s is held at 100%. A length of 0 puts the mark
  // at the left edge instead of dividing by zero.
  const share = length > 0 ? Math.min(1, Math.max(0, time / length)) : 0;
  return <span className="sn-track-mark" style={{ left: `${share * 100}%` }} title={`${round2(time)}s - ${label}`} />;
}

interface ExitsRailProps {
  exits: readonly PloqHandle[];
  /** The scene, if the card shows the times of its exits. */
  timesOf?: SceneNodeData;
}

/** The handles of a scene's exits. A scene without exits has one handle, for connections that leave at its end. */
function ExitsRail({ exits, timesOf }: ExitsRailProps) {
  const { t } = useLanguage();
  if (exits.length === 0) return <SourceHandle />;
  // Looked up only when times are shown. A total duration of 0 is kept, since only a missing one
  // gives way to the duration. The result is compared by identity below, so it has to be an
  // element of this very list.
  const endExit = timesOf && findEndExit(timesOf.id, exits, timesOf.totalDuration ?? timesOf.duration);
  return (
    <div className="sn-exits-rail">
      {exits.map((exit) => (
        <div key={exit.id} className="sn-exit-slot">
          <SourceHandle id={exit.id} />
          {timesOf && (
            <span className="sn-exit-time" title={exit.label || undefined}>
              {exit === endExit ? t('canvas.card.at_end', '播完') : `${round2(exit.timestamp ?? 0)}s`}
            </span>
          )}
        </div>
      ))}
    </div>
  );
}
