/** Draws stickers. The core decides how they look; playback and what only authors see are added here. */
import { type ComponentType, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import {
  drawAnimation,
  drawButton,
  drawCounter,
  drawImage,
  drawProgress,
  drawQte,
  drawVideo,
  hasBackgroundFill,
} from '#core';
import { fitButtonLabel, whenCutOff } from '#core/drawing/index.ts';
import { findAssetAddress, type StageEntityType } from '#schema';
import { translate, useLanguage } from '#studio/i18n/language.tsx';
import { DotLottiePlayerAdapter, PagPlayerAdapter } from '#studio/layout/assets/animation/adapters.ts';
import { errorText } from '#studio/platform/errorText.ts';
import { Drawn } from './Drawn.tsx';
import { MissingPicture, Placeholder } from './Placeholder.tsx';
import { StagePolygonEntity } from './StagePolygonEntity.tsx';
import type { StageEntityProps } from './stickerProps.ts';

/**
 * Draws buttons, and also stickers whose type has no entry in `RENDERERS`.
 */
function StageButtonEntity(props: StageEntityProps) {
  const frame = useRef<HTMLElement>(null);
  const { text, paint, geometry } = props;
  const { pixelW, pixelH, scaledFontSize } = geometry;
  // A layout effect runs before the browser paints, so the label is not seen at its unfitted size.
  // The listed values are those that can change the fit.
  useLayoutEffect(() => fitButtonLabel(frame.current!), [text, paint, pixelW, pixelH, scaledFontSize]);
  const hasPicture = paint.backgroundType === 'image' && props.mediaUrl;
  return (
    <Drawn drawing={drawButton(props)} ref={frame}>
      {hasPicture && <MissingPicture of={props} />}
    </Drawn>
  );
}

function StageImageEntity(props: StageEntityProps) {
  const { t } = useLanguage();
  // Only an author is told that the picture is unset, and only when no background fill is there to
  // be seen instead.
  const unset = props.editor && !hasBackgroundFill(props.entity) && (
    <Placeholder of={props} note={t('stage.monitor.no_image', '图片未配置资源')} />
  );
  return <Drawn drawing={drawImage(props)}>{props.mediaUrl ? <MissingPicture of={props} /> : unset}</Drawn>;
}

function StageProgressEntity(props: StageEntityProps) {
  const hasPicture = props.paint.backgroundType === 'image' && props.mediaUrl;
  return <Drawn drawing={drawProgress(props)}>{hasPicture && <MissingPicture of={props} />}</Drawn>;
}

const StageQteEntity = (props: StageEntityProps) => <Drawn drawing={drawQte(props)} />;
const StageCounterEntity = (props: StageEntityProps) => <Drawn drawing={drawCounter(props)} />;

/** Holds the failure of an attempt to play. Another `runKey` means another attempt, which has no failure yet. */
function useFailure(runKey: string): [string, (text: string) => void] {
  // Key and text are stored together and compared on each render. The old text therefore vanishes
  // in the very render that brings a new key, with no effect to clear it.
  const [failure, setFailure] = useState({ runKey, text: '' });
  return [failure.runKey === runKey ? failure.text : '', (text) => setFailure({ runKey, text })];
}

/** A muted video, independent of the playhead. */
function StageVideoEntity(props: StageEntityProps) {
  const { t } = useLanguage();
  const { entity, mediaUrl, posterUrl } = props;
  // On unless switched off explicitly, so also for an entity without video settings.
  const autoplay = entity.video?.autoplay !== false;
  const frame = useRef<HTMLElement>(null);
  const [failure, setFailure] = useFailure(`${autoplay} ${mediaUrl}`);
  // The setter is a new function on each render. As a dependency of the effect below it would
  // restart the video each time; as an effect event it need not be listed.
  const fail = useEffectEvent(setFailure);
  useEffect(() => {
    // The element comes with the drawing, not from this component, so it has to be looked up in
    // the frame.
    const clip = frame.current!.querySelector('video');
    if (!clip) return undefined;
    // Cleared by a failure and by the cleanup. Pausing a clip makes a pending `play()` reject, and
    // this flag keeps that rejection from being shown as a failure or from replacing the first
    // message.
    let isCurrent = true;
    const giveUp = () => {
      isCurrent = false;
      clip.pause();
      fail(translate('stage.monitor.video_cant_loaded_check_asset', '视频加载失败，请检查素材或变量 URL'));
    };
    clip.onerror = giveUp;
    const stopWatching = whenCutOff(clip, giveUp);
    // A rejection that comes with a media error is left to `onerror`, which has its own message.
    if (autoplay)
      clip
        .play()
        .catch(
          (error: unknown) =>
            isCurrent &&
            !clip.error &&
            fail(errorText(error) || translate('stage.monitor.video_cant_played', '视频播放失败')),
        );
    // Also runs before a new address or autoplay setting takes effect, so that the old attempt
    // cannot report into the new one.
    return () => {
      isCurrent = false;
      clip.onerror = null;
      stopWatching();
      clip.pause();
    };
  }, [mediaUrl, autoplay]);

  // Muted in a copy, so the author's own setting stays as it is. Browsers commonly let a muted
  // video start without a user's gesture.
  const silent = entity.video ? { ...entity, video: { ...entity.video, muted: true } } : entity;
  // A poster alone is enough for the video to count as set.
  const isUnset = props.editor && !mediaUrl && !posterUrl;
  const note = failure || (isUnset ? t('stage.monitor.no_video', '视频未配置资源') : '');
  return (
    <Drawn drawing={drawVideo({ ...props, entity: silent })} ref={frame}>
      {note && <Placeholder of={props} note={note} isFailure={!isUnset} />}
    </Drawn>
  );
}

const ADAPTERS = { lottie: DotLottiePlayerAdapter, pag: PagPlayerAdapter };

/**
 * One effect makes the adapter and loads the file; the later ones pass settings to the loaded
 * player. A setting listed in the first effect costs a reload when it changes, while one in the
 * later effects does not.
 */
function StageAnimationEntity(props: StageEntityProps) {
  const { t } = useLanguage();
  const { entity, geometry, resources, isDragged } = props;
  const kind = entity.type === 'pag' ? 'pag' : 'lottie';
  // The animation's own asset comes before the background asset, and `mediaUrl` serves only when
  // neither is set.
  const assetId = entity.animated?.assetId || entity.visual.backgroundAssetId;
  const url = assetId ? findAssetAddress(resources, assetId) : props.mediaUrl;
  const {
    autoplay,
    playMode,
    endBehavior = 'loop',
    freezeTimeSec,
    speed = 1,
    segmentedConfig,
    variableBinding,
  } = entity.animated ?? {};
  const { imageFit: fit } = entity.visual;
  const { pixelW, pixelH } = geometry;
  /** An animation that follows a variable shows the frame for the variable's value, and never plays. */
  const gauge = variableBinding?.variableName ? props.ratio : undefined;
  // Compared with undefined, since a ratio of 0 is a real value that must also stop the playback.
  const playsByItself = autoplay !== false && gauge === undefined;

  const frame = useRef<HTMLElement>(null);
  const [player, setPlayer] = useState<DotLottiePlayerAdapter | PagPlayerAdapter>();
  const [failure, setFailure] = useFailure(url);
  const fail = useEffectEvent(setFailure);
  // Size and fit are read here without being dependencies, so resizing a sticker does not load its
  // animation again.
  const readSize = useEffectEvent(() => ({ initialWidth: pixelW, initialHeight: pixelH, fit }));
  useEffect(() => {
    if (!url) return undefined;
    const adapter = new ADAPTERS[kind]({
      autoplay: playsByItself,
      playMode,
      endBehavior,
      freezeTimeSec,
      ...readSize(),
    });
    // The player is put into state only after loading. That change runs the effects below, which
    // give it its speed, segments, fit, progress and size.
    adapter.load(url, frame.current!).then(
      () => setPlayer(adapter),
      (error: unknown) => fail(errorText(error) || translate('stage.monitor.animation_cant_loaded', '动效加载失败')),
    );
    // The adapter belongs to this run of the effect and is destroyed with it, even if it is still
    // loading.
    return () => adapter.destroy();
  }, [kind, url, playsByItself, playMode, endBehavior, freezeTimeSec]);

  // Progress is set only for a gauge; otherwise the position is left to the playback.
  useEffect(() => {
    player?.setSpeed(speed);
    player?.setSegmentedConfig(segmentedConfig);
    player?.setScaleMode(fit);
    if (gauge !== undefined) player?.setProgress(gauge);
  }, [player, speed, segmentedConfig, fit, gauge]);
  // A large canvas is costly to make, so it is stretched while a handle is dragged.
  useEffect(() => {
    // The end of the drag changes `isDragged`, which runs this once more with the final size.
    if (!isDragged) player?.resize(pixelW, pixelH);
  }, [player, pixelW, pixelH, isDragged]);

  const note = url
    ? failure
    : t('stage.monitor.no_animation_chosen', '{value} 动效未配置资源', { value: kind === 'pag' ? 'PAG' : 'Lottie' });
  // A canvas keeps the last frame that was drawn on it, so another file gets a new canvas.
  return (
    <Drawn key={url} drawing={drawAnimation(props)} ref={frame}>
      {note && <Placeholder of={props} note={note} isFailure={!!url} />}
    </Drawn>
  );
}

const RENDERERS: Partial<Record<StageEntityType, ComponentType<StageEntityProps>>> = {
  image: StageImageEntity,
  video: StageVideoEntity,
  progress: StageProgressEntity,
  qte: StageQteEntity,
  counter: StageCounterEntity,
  lottie: StageAnimationEntity,
  pag: StageAnimationEntity,
  polygon: StagePolygonEntity,
};

/**
 * A type gets the same component on each call, so React keeps a sticker's player and failure
 * between renders.
 */
export const getStageEntityRenderer = (type: StageEntityType) => RENDERERS[type] ?? StageButtonEntity;
