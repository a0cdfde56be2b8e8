/*
 * Chooses what lies under the stickers from the session's media type and URL: nothing, a note, a
 * picture or a video. A video is attached to the session's transport controller for as long as it
 * is mounted, and its length goes into the session once the metadata has arrived. A failed load is
 * remembered by the mounted component and shows a message over the content box until other media
 * are mounted.
 */
import { useEffect, useRef, useState } from 'react';
import type { StageBox } from '#core';
import { notify } from '#studio/components/notice.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { releaseVideo } from '#studio/state/media/decodeFirstFrame.ts';
import { getStageSession, useStageSession } from '../session/session.ts';

/** The video or picture under the stickers. It is stretched over the content box, which has the same proportions. */
export function StageMonitorVideoLayer({ contentBox, scale }: { contentBox: StageBox; scale: number }) {
  const { t } = useLanguage();
  const url = useStageSession((session) => session.bgMediaUrl);
  const type = useStageSession((session) => session.bgMediaType);
  const stageKey = useStageSession((session) => session.stageKey);
  if (type === 'none') return null;
  // The device around this layer is drawn with a CSS scale, so dividing by it keeps the text at 12
  // screen pixels: at a scale of 0.5 it is set to 24.
  const fontSize = 12 / scale;
  if (!url)
    return (
      <p className="stage-background-note inset-0 text-muted" style={{ fontSize }}>
        {t('stage.monitor.nothing_behind_stage', '无关联底图媒体')}
      </p>
    );
  const Media = type === 'image' ? Picture : Film;
  // The key remounts the media for another stage or URL, which clears a failure or a finished load
  // left over from the one before.
  return <Media key={`${stageKey} ${url}`} url={url} box={contentBox} fontSize={fontSize} />;
}

interface MediaProps {
  url: string;
  box: StageBox;
  fontSize: number;
}

function Failure({ box, fontSize, text }: MediaProps & { text: string }) {
  return (
    <p className="stage-background-note text-err" role="alert" style={{ ...box, fontSize }}>
      {text}
    </p>
  );
}

function Picture(props: MediaProps) {
  const { t } = useLanguage();
  const [hasFailed, setHasFailed] = useState(false);
  if (hasFailed) return <Failure {...props} text={t('stage.monitor.image_failed', '图片加载失败，请检查素材')} />;
  return (
    <img
      className="stage-background"
      src={props.url}
      alt={t('stage.monitor.background', '背景')}
      style={props.box}
      onError={() => setHasFailed(true)}
    />
  );
}

function Film(props: MediaProps) {
  const { t } = useLanguage();
  const { url, box } = props;
  const film = useRef<HTMLVideoElement>(null);
  const [state, setState] = useState<'loading' | 'loaded' | 'failed'>('loading');
  useEffect(() => {
    const video = film.current!;
    const { transportController } = getStageSession();
    video.src = url;
    transportController.attachMedia(video);
    return () => {
      // The controller has to let go of the element before its media is released, or it would
      // still hold a video that is being torn down.
      transportController.attachMedia(null);
      releaseVideo(video);
    };
  }, [url]);

  function reportDuration(): void {
    const { duration } = film.current!;
    // An unknown length is NaN and an endless stream gives Infinity; neither may reach the
    // session.
    if (Number.isFinite(duration)) getStageSession().setMediaDuration(duration);
  }
  // The video element stays mounted but transparent, so the ref and the effect's cleanup still
  // have it.
  function reportFailure(): void {
    setState('failed');
    notify('error', t('stage.monitor.video_cant_loaded', '视频加载失败'), {
      id: 'stage-media-error',
      description: t('stage.monitor.check_file_format', '请检查素材文件或媒体格式'),
    });
  }
  return (
    <>
      <video
        ref={film}
        className="stage-background transition-opacity duration-150"
        style={{ ...box, opacity: state === 'loaded' ? 1 : 0 }}
        muted
        playsInline
        preload="auto"
        onLoadedMetadata={reportDuration}
        onLoadedData={() => setState('loaded')}
        onError={reportFailure}
      />
      {state === 'failed' && (
        <Failure {...props} text={t('stage.monitor.video_cant_loaded_check', '视频加载失败，请检查素材')} />
      )}
    </>
  );
}
