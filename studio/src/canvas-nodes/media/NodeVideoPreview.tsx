import { type ReactNode, useEffect, useState } from 'react';
import { logicalAssetPath } from '#schema';
import { IconFont } from '#studio/components/icons/IconFont.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { dialogRegistry } from '#studio/registries/registries.ts';
import { useIsMissing, useLoadFailure } from '#studio/state/files/missingFiles.ts';
import { useProjectRoot } from '#studio/state/files/projectRoot.tsx';
import { useNodeVideoThumbnail } from '#studio/state/media/firstFrames.ts';
import { usePerfState } from '#studio/state/performance/knobs.ts';
import { openAssetPreview } from '#studio/state/view/assetPreview.ts';
import { useHoverPlayback } from './hoverPlayback.ts';
import { NodeMediaEmptyHint } from './NodeMediaEmptyHint.tsx';
import { PreviewControls } from './PreviewControls.tsx';
import { useIsUndecodable } from './undecodable.ts';

/** How long a card waits before it asks for a still, so that cards which only pass through the view ask for none. */
const SETTLE_DELAY_MS = 200;

interface NodeVideoPreviewProps {
  /** Empty without a video. */
  videoSrc: string;
  previewAssetId?: string | undefined;
  posterUrl?: string | undefined;
  /** Shown in place of a video that is missing or can't be loaded. */
  fallback?: ReactNode;
  cornerBadges?: ReactNode;
}

/** The picture on a story card, or its video, which can play while the pointer rests on it. */
export function NodeVideoPreview({ fallback, cornerBadges, ...video }: NodeVideoPreviewProps) {
  const { t } = useLanguage();
  const { videoSrc } = video;
  const [cannotLoad, onError] = useLoadFailure(videoSrc);
  // If the video is missing, no cover or still is shown either, since it would hide the loss.
  const hasFailed = useIsMissing(videoSrc) || cannotLoad;
  return (
    <>
      {videoSrc && !hasFailed ? (
        <PlayableVideo key={videoSrc} {...video} onError={onError} />
      ) : (
        <>
          {/* A scene without a video shows its cover, as it does in the player. */}
          {!hasFailed && video.posterUrl && <Poster src={video.posterUrl} />}
          <div className="sn-summary" data-failed={hasFailed || undefined} ref={keepWheelWhileScrolling}>
            {fallback ?? (
              <NodeMediaEmptyHint
                title={
                  hasFailed
                    ? t('canvas.card.video_failed', '（视频资源加载失败）')
                    : t('canvas.card.video_none', '（暂无视频关联）')
                }
              />
            )}
          </div>
        </>
      )}
      {cornerBadges}
    </>
  );
}

interface PlayableVideoProps extends Pick<NodeVideoPreviewProps, 'videoSrc' | 'previewAssetId' | 'posterUrl'> {
  onError: () => void;
}

function PlayableVideo({ videoSrc, previewAssetId, posterUrl, onError }: PlayableVideoProps) {
  const { t } = useLanguage();
  const { firstFrame, nodeHoverPlay } = usePerfState().knobs;
  const playback = useHoverPlayback(videoSrc, nodeHoverPlay);
  const { isHovered, isArmed, isPlaying } = playback;
  const isSettled = useIsSettled();
  const projectRoot = useProjectRoot();
  const isWanted = isSettled && !posterUrl && (firstFrame === 'mount' || (firstFrame === 'hover' && isHovered));
  const still = useNodeVideoThumbnail(videoSrc, projectRoot, isWanted, onError);
  const poster = posterUrl || still;
  const isUndecodable = useIsUndecodable(videoSrc, isSettled && Boolean(poster), Boolean(still));
  const convert = () => {
    const targetNodes = [{ isDir: false, relativePath: logicalAssetPath(previewAssetId ?? '') }];
    dialogRegistry.open('builtin.dialog.transcodeMedia', { projectRoot, targetNodes });
  };
  const enlarge = () => {
    playback.pause();
    openAssetPreview({ assetId: previewAssetId, url: videoSrc });
  };
  return (
    <div className="sn-video" {...playback.hoverHandlers}>
      {poster && <Poster src={poster} />}
      {/* The video element is created only when needed, since hundreds of idle ones would slow the canvas down. */}
      {isArmed && !isUndecodable && (
        <video
          ref={playback.bindVideo}
          muted
          playsInline
          crossOrigin="anonymous"
          preload="none"
          poster={poster}
          onError={onError}
          {...playback.videoHandlers}
        />
      )}
      {isUndecodable && (
        <button
          className="sn-undecodable nodrag"
          title={t('canvas.card.undecodable_hint', '点击转码；导出作品时会自动转换')}
          onClick={convert}
        >
          {t('canvas.card.undecodable', '本机无法解码画面，转码为 H.264 后即可播放')}
        </button>
      )}
      {isHovered && !isUndecodable && <PreviewControls playback={playback} onEnlarge={enlarge} />}
      {!isPlaying && !isUndecodable && (
        <span className="sn-play-badge" title={t('canvas.card.hover_to_play', '点按可触发悬浮播放')}>
          <IconFont name="bofang" size={16} color="var(--color-text)" />
        </span>
      )}
    </div>
  );
}

/** Hides a picture that fails to load: imported bundles may name covers that they don't contain. */
function Poster({ src }: { src: string }) {
  const [isMissing, onError] = useLoadFailure(src);
  return isMissing ? null : <img src={src} alt="" draggable={false} decoding="async" onError={onError} />;
}

function useIsSettled(): boolean {
  const [isSettled, setIsSettled] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setIsSettled(true), SETTLE_DELAY_MS);
    return () => clearTimeout(timer);
  }, []);
  return isSettled;
}

/** Lets the wheel scroll a long synopsis. At its ends, and over a short one, the wheel zooms the canvas. */
function keepWheelWhileScrolling(pane: HTMLElement | null) {
  if (!pane) return undefined;
  const keep = (event: WheelEvent) => {
    const room = pane.scrollHeight - pane.clientHeight;
    const isMovable = event.deltaY > 0 ? room - pane.scrollTop > 1 : pane.scrollTop > 1;
    if (room > 2 && isMovable) event.stopPropagation();
  };
  pane.addEventListener('wheel', keep, { passive: true });
  return () => pane.removeEventListener('wheel', keep);
}
