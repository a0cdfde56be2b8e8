/** What the blocks of the timeline show. The grid places, moves and stretches them. */
import clsx from 'clsx';
import { type CSSProperties, memo, type MouseEvent, useEffect, useState, useSyncExternalStore } from 'react';
import { cssUrl, getSemanticVar } from '#core';
import { resolveAssetUrl } from '#schema';
import { translate, useLanguage } from '#studio/i18n/language.tsx';
import { createSignalStore } from '#studio/platform/signalStore.ts';
import { isUntimed } from '../session/background.ts';
import { type StageSession, useStageSession } from '../session/session.ts';
import { cutFilmstrip, type FilmstripSpec, planFilmstripFrames, resolveMediaTrackPresentation } from './filmstrip.ts';
import { formatTime, stickerTags, WHOLE_SPAN } from './model.ts';

/**
 * The sticker whose block is being dragged, with its length at this moment; null between drags.
 * While it is set, the wheel neither zooms nor scrolls the timeline.
 */
export const draggedBlock = createSignalStore<{ entityId: string; length: number } | null>(null);

/**
 * `span` is the stage's length in seconds. A still background or none gets the length 0, so its
 * block reads 00:00.00 however long the stage is.
 */
export const MediaBlock = memo(function MediaBlock({ span }: { span: number }) {
  const { t } = useLanguage();
  const background = useStageSession((session) => session.bgContext);
  const { badge, label, length, isStill, filmstrip } = resolveMediaTrackPresentation(background, span, t);
  return (
    <div className={clsx('timeline-block is-media', isStill && 'is-dashed')}>
      {filmstrip && <FilmstripLayer {...filmstrip} />}
      <b>{badge}</b>
      <span>{label}</span>
      <time>{formatTime(length)}</time>
    </div>
  );
});

export const PlaceholderBlock = () => (
  <div className="timeline-block is-placeholder">
    <span>
      {translate('stage.timeline.no_components_yet', '+ 暂无画面组件 · 点击左侧「添加画面组件」即可开始排版')}
    </span>
  </div>
);

/** Whether a sticker begins no earlier than the loop under the stage ends, and so never shows by itself. */
const isBehindLoop = ({ bgContext, entities, duration }: StageSession, entityId: string): boolean =>
  bgContext.mode === 'scene_loop_slice' &&
  entities.some(({ id, timeWindow = WHOLE_SPAN }) => id === entityId && timeWindow.from >= duration);

interface StickerBlockProps {
  entityId: string;
  /** The length at rest; during a drag the block shows another. */
  length: number;
  /**
   * Pass the same function on each render, or `memo` can't spare the block a new one.
   */
  onMenu: (event: MouseEvent, entityId: string) => void;
}

export const StickerBlock = memo(function StickerBlock({ entityId, length, onMenu }: StickerBlockProps) {
  const { t } = useLanguage();
  const sticker = useStageSession(({ entities }) => entities.find(({ id }) => id === entityId));
  const isSelected = useStageSession(({ selectedEntityId }) => selectedEntityId === entityId);
  const isFrozen = useStageSession(({ bgContext }) => isUntimed(bgContext));
  const isNeverSeen = useStageSession((session) => isBehindLoop(session, entityId));
  const resources = useStageSession((session) => session.resources);
  // The snapshot is a plain number, so React renders only the dragged block again. If a 3 s block
  // is stretched to 4.2 s, it shows 4.2 while the others still get their own `length`.
  const shownLength = useSyncExternalStore(draggedBlock.subscribe, () => {
    const dragged = draggedBlock.get();
    return dragged?.entityId === entityId ? dragged.length : length;
  });
  // A sticker can be missing from the session's entities. This return has to stay below the hooks,
  // which React needs in the same order on each render.
  if (!sticker) return null;

  const { tag, role } = stickerTags(t)[sticker.type];
  const title = sticker.name || tag;
  // Being out of sight wins over being frozen, here and in the hint, so that the text agrees with
  // the dashed error look.
  const duration = isNeverSeen
    ? t('stage.timeline.never_seen', '不会出现')
    : isFrozen
      ? t('stage.timeline.always', '全程')
      : formatTime(shownLength);
  const hint = isNeverSeen
    ? t('stage.timeline.behind_loop', '· 开始时间在循环结束之后，游戏里不会出现：拖动它，或点「全程」')
    : isFrozen
      ? t('stage.timeline.there_all_time', '· 定格帧为静态排版（无时序，全程生效）')
      : t('stage.timeline.click_select_drag', '({duration}) · 点击高亮选中 / 拖拽两端调整区间 / 右键合并到其他轨道', {
          duration,
        });
  // The strip below is cut for `length`, not `shownLength`; otherwise each step of a drag would
  // abort the cutting and start it anew.
  const film = sticker.type === 'video' && resolveAssetUrl(resources, 'videos', sticker.video?.assetId ?? '');
  return (
    <div
      className={clsx('timeline-block', isSelected && 'is-selected', isNeverSeen && 'is-dashed')}
      style={{ '--tone': getSemanticVar(isNeverSeen ? 'err' : role) } as CSSProperties}
      title={`[${tag}] ${title} ${hint}`}
      data-timeline-entity={entityId}
      onContextMenu={(event) => onMenu(event, entityId)}
    >
      {film && <FilmstripLayer kind="video" src={film} startSec={0} endSec={length} tile={false} />}
      <b>{tag}</b>
      <span>{title}</span>
      <time>{duration}</time>
    </div>
  );
});

function FilmstripLayer({ kind, src, startSec, endSec, tile }: FilmstripSpec) {
  // `src` tells whose frames these are. `count` is the planned number, not the number that has
  // arrived: 6 s make 8 columns of 12.5% from the first frame on, so none changes its width later.
  const [strip, setStrip] = useState({ src, frames: [] as string[], count: 1 });
  // The dependencies are plain values, so a new but equal spec doesn't restart the cutting. The
  // cleanup aborts it, which lets the queue go on to the next strip.
  useEffect(() => {
    if (kind === 'still') return undefined;
    const cutting = new AbortController();
    // From 0 to 3 s this gives four times, each in the middle of its column: 0.375, 1.125, 1.875
    // and 2.625.
    const times = planFilmstripFrames({ startSec, endSec, tile });
    cutFilmstrip(src, times, (frames) => setStrip({ src, frames, count: times.length }), cutting.signal).catch(
      (error: unknown) => console.warn('[stage] 胶片缩略图生成失败:', error),
    );
    return () => cutting.abort();
  }, [kind, src, startSec, endSec, tile]);

  // After a change of `src`, the state holds the former video's frames until the first new one
  // comes, so they are hidden. If only the times change, the old frames stay until then.
  const frames = kind === 'still' ? [src] : strip.src === src ? strip.frames : [];
  if (tile) return frames[0] && <div className="timeline-filmstrip" style={{ backgroundImage: cssUrl(frames[0]) }} />;
  return (
    <div className="timeline-filmstrip">
      {frames.map((frame, index) => (
        <i key={index} style={{ width: `${100 / strip.count}%`, backgroundImage: cssUrl(frame) }} />
      ))}
    </div>
  );
}
