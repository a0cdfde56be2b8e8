/*
 * Shows a scene's length next to the measured length of its video and lets the author correct it.
 * useVideoDuration measures in the background and reports a number, null or undefined;
 * describeSceneDuration turns that state and the current length into a status text and an optional
 * fix. The same state decides whether the chips and the number field appear. The fix button, the
 * chips and the number field all save through write, which applies the minimum.
 */
import clsx from 'clsx';
import { useEffect, useState } from 'react';
import { sceneLength } from '#core';
import { type PloqResources, resolveSceneVideoUrl } from '#schema';
import { DebouncedNumberField } from '#studio/components/inputs/DebouncedFields.tsx';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import type { CustomControlProps } from '#studio/components/inspector/schema.ts';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import type { TranslateFn } from '#studio/i18n/language.tsx';
import { useProjectRoot } from '#studio/state/files/projectRoot.tsx';
import { roundVideoDurationSeconds } from '#studio/state/media/durationProbe.ts';
import { measureSceneVideo } from '#studio/state/media/sceneVideo.ts';
import { asText, firstNumber } from '../declarative/controls/fieldControl.ts';
import { PresetChipRow } from '../declarative/controls/PresetChipRow.tsx';

const SCENE_DURATION_PRESETS = [5, 10, 15, 30] as const;

/** Seconds by which the length of a scene and of its video may differ without a warning. */
const ALIGN_EPSILON = 0.05;

/**
 * Used when neither the scene nor the schema gives a length, and written by the button that
 * repairs a length of zero.
 */
const FIXED_DURATION = 15;

/**
 * Compares with a tolerance because lengths are fractions: 5.0004 lights the chip for 5, 5.01
 * doesn't.
 */
const isNumericPresetActive = (value: unknown, preset: number): boolean =>
  typeof value === 'number' && Number.isFinite(value) && Math.abs(value - preset) < 0.001;

/**
 * For display only: 12.34 is shown as 12.3, while the fix writes the unrounded seconds.
 */
const oneDecimal = (seconds: number): number => Math.round(seconds * 10) / 10;

/**
 * The length of the scene's video in seconds. Null if it can't be read; undefined while it is being read, or without a
 * video.
 */
function useVideoDuration(videoAssetId: string, resources: PloqResources | undefined): number | null | undefined {
  // Kept together with the id and address that were measured, so that a result can be matched to
  // the video now shown.
  const [probe, setProbe] = useState<{ videoAssetId: string; address: string; seconds: number | null }>();
  const address = videoAssetId ? resolveSceneVideoUrl(resources, videoAssetId) : '';
  const projectRoot = useProjectRoot();
  useEffect(() => {
    if (!address) return undefined;
    // A measurement may finish after the video was changed or the field was unmounted. The cleanup
    // clears this flag, so the late result is dropped.
    let isCurrent = true;
    void measureSceneVideo(resources, projectRoot, videoAssetId).then((seconds) => {
      // A length of 0 or NaN becomes null, so it counts as unreadable rather than as a video of no
      // length.
      if (isCurrent) setProbe({ videoAssetId, address, seconds: roundVideoDurationSeconds(seconds) || null });
    });
    return () => void (isCurrent = false);
  }, [videoAssetId, address, resources, projectRoot]);
  if (!videoAssetId) return undefined;
  // Nothing can be measured without an address, so this reports a failure; undefined would leave
  // the field waiting forever.
  if (!address) return null;
  // Right after a change of video the state still holds the old probe. Comparing both parts gives
  // undefined until the new one arrives, so the old length is never shown for the new video.
  return probe?.videoAssetId === videoAssetId && probe.address === address ? probe.seconds : undefined;
}

/** The text about a scene's length, and the correction that a button offers. */
function describeSceneDuration(
  duration: number,
  hasVideo: boolean,
  videoSeconds: number | null | undefined,
  t: TranslateFn,
): { text: string; isWarning?: boolean; fix?: { label: string; seconds: number } } {
  // While the video is being measured, only the plain length is shown, so no mismatch warning
  // flashes up first.
  if (hasVideo && videoSeconds === undefined) return { text: `${oneDecimal(duration)}s` };
  if (hasVideo && typeof videoSeconds === 'number') {
    const n = oneDecimal(videoSeconds);
    const scene = oneDecimal(duration);
    const fix = { label: t('inspector.scene.duration_align_video', '对齐视频 {n}s', { n }), seconds: videoSeconds };
    // 2.04 against 2 passes as equal; 12 against 2 gives the warning. Both carry the fix, and the
    // component decides whether its button is needed.
    if (Math.abs(duration - videoSeconds) <= ALIGN_EPSILON) {
      return { text: t('inspector.scene.duration_from_video', '{n}s · 来自视频', { n: scene }), fix };
    }
    return {
      isWarning: true,
      text: t('inspector.scene.duration_mismatch', '场景时长 {scene}s 与视频 {video}s 不一致，播放以场景时长为准', {
        scene,
        video: n,
      }),
      fix,
    };
  }
  // Reached only without a video or when its length can't be read, so no measured length can stand
  // in for a zero.
  if (duration <= 0) {
    return {
      isWarning: true,
      text: t('inspector.scene.duration_zero_warn', '时长无效：播放端无法判定完播，请设置停留时长或关联视频'),
      fix: { label: t('inspector.scene.duration_fix_zero', '设为 15 秒'), seconds: FIXED_DURATION },
    };
  }
  if (hasVideo) return { text: t('inspector.scene.duration_hint_probe_failed', '未能读取视频时长，可手动填写') };
  return { text: t('inspector.scene.duration_hint_estimate', '未关联视频，按这个时长停留') };
}

/** Shows how long a scene lasts. The author can set the length if there is no video, or its length can't be read. */
export function SceneDurationField({ schema, value, context }: CustomControlProps) {
  const { t, getValue, updateFields, resources } = context;
  // This is the stored length, whereas duration below is how long the scene lasts. The two can
  // differ, so the fix button and write compare with the stored one.
  const totalDuration = firstNumber(value, schema.defaultValue, FIXED_DURATION);
  const videoAssetId = asText(getValue('videoAssetId'));
  const videoSeconds = useVideoDuration(videoAssetId, resources);
  // Null and undefined both go in as undefined: either way there is no measured length. A scene
  // without any length becomes 0 and gets the warning.
  const duration = sceneLength({ videoAssetId, totalDuration }, videoSeconds ?? undefined) ?? 0;
  const hasVideo = videoAssetId !== '';
  const status = describeSceneDuration(duration, hasVideo, videoSeconds, t);

  const write = (seconds: number) => {
    // A 0 typed by the author becomes 0.01 with the schema used here. An unchanged value is not
    // written, and both length fields go into one update so that they stay equal.
    const next = Math.max(schema.min ?? -Infinity, seconds);
    if (next !== totalDuration) updateFields({ totalDuration: next, duration: next });
  };
  // The chips and number field stay hidden while a video is still being measured, since its length
  // may yet make them needless. The infinite debounce keeps a timer from saving a half-typed
  // number, such as the 1 of 15.
  return (
    <PropertyRow label={schema.label} tooltip={schema.tooltip} help={undefined}>
      <p
        className={clsx('prop-status w-full', status.isWarning && 'is-warning')}
        role={status.isWarning ? 'alert' : undefined}
      >
        {status.text}
      </p>
      {/* A scene that only follows its video has no length in which exits could be set. */}
      {status.fix && Math.abs(status.fix.seconds - totalDuration) > ALIGN_EPSILON && (
        <StudioButton size="compact" onClick={() => write(status.fix!.seconds)}>
          {status.fix.label}
        </StudioButton>
      )}
      {(!hasVideo || videoSeconds === null) && (
        <>
          <PresetChipRow
            options={SCENE_DURATION_PRESETS.map((seconds) => ({ label: `${seconds}${schema.unit}`, value: seconds }))}
            isActive={(preset) => isNumericPresetActive(duration, preset)}
            onSelect={write}
          />
          <span className="prop-measure min-w-24 flex-1">
            <DebouncedNumberField
              value={duration}
              onCommit={write}
              debounceMs={Infinity}
              min={schema.min}
              max={schema.max}
              step={schema.step}
              ariaLabel={schema.label}
            />
            <span className="unity-unit">{schema.unit}</span>
          </span>
        </>
      )}
    </PropertyRow>
  );
}
