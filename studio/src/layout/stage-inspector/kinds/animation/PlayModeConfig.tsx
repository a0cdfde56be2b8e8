/*
 * Renders the playback controls of an animation: mode, speed, and the rows that the chosen mode
 * needs. The same controls serve two layouts, which differ in wording and in whether speed presets
 * are shown. Values come from the caller and changes go back to it, while the entity only tells
 * which file is played. In the segmented mode the file's address and format are handed to the
 * frame timeline, which returns a complete set of segment times.
 */
import { detectAnimationFormat } from '#core';
import { resolveAssetUrl, type StageAnimatedProps, type StageEntity } from '#schema';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import { type TranslateFn, useLanguage } from '#studio/i18n/language.tsx';
import { PresetChipRow } from '#studio/layout/inspector/declarative/controls/PresetChipRow.tsx';
import { MAX_SECONDS } from '../../card/edits.ts';
import { Measure, optionsOf, Select, SelectRow } from '../../card/rows.tsx';
import { useCardSurroundings } from '../../card/surroundings.ts';
import { animationAssetOf } from './frameMetadata.ts';
import { AnimationFrameTimeline } from './FrameTimeline.tsx';

/**
 * Leaves out the asset and the format, which these controls read but never change.
 */
export type PlayModeValues = Pick<
  StageAnimatedProps,
  'playMode' | 'speed' | 'endBehavior' | 'freezeTimeSec' | 'segmentedConfig'
>;

const standard = (t: TranslateFn) => t('stage.kinds.start_end', '标准播放 (从头到尾)');
/**
 * Both layouts offer the same three modes. The outer keys also define the type of layoutMode, so a
 * new layout starts here.
 */
const playModes = (t: TranslateFn) => ({
  unity_rows: optionsOf({
    standard: standard(t),
    segmented_loop: t('stage.kinds.intro_once_then', '分段循环 (进场播1次，主体区间Loop)'),
    frozen_init: t('stage.kinds.still_until_signal', '初始定格 (等待信号触发或接管)'),
  }),
  compact_card: optionsOf({
    standard: standard(t),
    segmented_loop: t('stage.kinds.intro_then_loop', '分段循环 (进场+主体Loop)'),
    frozen_init: t('stage.kinds.still', '初始定格 (静止等待)'),
  }),
});
/**
 * Offered in the standard mode only. Choosing freeze_at_time also brings up the field for its
 * time.
 */
const endBehaviors = (t: TranslateFn) =>
  optionsOf({
    loop: t('stage.kinds.loop_2', '无限循环播放 (Loop)'),
    freeze_last_frame: t('stage.kinds.hold_last_frame', '停留在最后一帧 (定格)'),
    freeze_first_frame: t('stage.kinds.hold_first_frame', '停留在第一帧'),
    freeze_at_time: t('stage.kinds.hold_time', '停留在指定时间点'),
  });
/**
 * All presets lie within the 0.1 to 5 that the number field accepts.
 */
const SPEEDS = [0.5, 0.75, 1, 1.5, 2].map((value) => ({ value, label: `${value}x` }));

interface PlayModeConfigProps {
  /** The sticker whose animation is played. */
  entity: StageEntity;
  values: PlayModeValues;
  /** Rows in the sticker's own inspector, or a compact card in an action that switches the mode. */
  layoutMode: keyof ReturnType<typeof playModes>;
  /**
   * Gets only the changed field, such as a speed of 1.5, and leaves merging to the caller. A moved
   * cut replaces segmentedConfig as a whole.
   */
  onChange: (change: Partial<PlayModeValues>) => void;
}

/**
 * The mode decides which rows follow: segmented_loop shows the timeline, with the cut at 1 second
 * if none is stored, standard shows the end behavior, and frozen_init shows neither. Switching
 * modes sends only playMode, so the settings of hidden rows are not reset here.
 */
export function StageAnimationPlayModeConfig({ entity, values, layoutMode, onChange }: PlayModeConfigProps) {
  const { t } = useLanguage();
  const { resources } = useCardSurroundings();
  // Taken from the sticker, because values carries no asset.
  const asset = animationAssetOf(entity);
  const isCard = layoutMode === 'compact_card';
  const speedLabel = isCard ? t('stage.kinds.speed', '播放倍速:') : t('stage.inspector.speed', '播放倍速');
  const endLabel = isCard ? t('stage.kinds.end', '播完:') : t('stage.inspector.end_behavior', '播放结束');
  // Shared by the chips and the number field. A chip lights up within 0.01 of the current speed,
  // so 1.005 still marks 1x, while 1.1 marks none.
  const setSpeed = (speed: number) => onChange({ speed });
  return (
    <>
      <SelectRow
        label={isCard ? t('stage.kinds.mode_2', '播放模式:') : t('stage.inspector.play_mode', '播放模式')}
        value={values.playMode}
        options={playModes(t)[layoutMode]}
        onChange={(playMode) => onChange({ playMode })}
      />
      <PropertyRow label={speedLabel}>
        {isCard && (
          <PresetChipRow
            options={SPEEDS}
            isActive={(speed) => Math.abs(speed - values.speed) < 0.01}
            onSelect={setSpeed}
          />
        )}
        <Measure
          ariaLabel={speedLabel}
          unit={isCard ? 'x' : '0.1x ~ 5.0x'}
          min={0.1}
          max={5}
          step={0.1}
          value={values.speed}
          onCommit={setSpeed}
        />
      </PropertyRow>
      {values.playMode === 'segmented_loop' && (
        <AnimationFrameTimeline
          assetUrl={resolveAssetUrl(resources, 'images', asset)}
          format={detectAnimationFormat(asset) === 'pag' ? 'pag' : 'lottie'}
          introEndSec={values.segmentedConfig?.introEndSec ?? 1}
          onChange={(segmentedConfig) => onChange({ segmentedConfig })}
        />
      )}
      {values.playMode === 'standard' && (
        <PropertyRow label={endLabel}>
          <Select
            ariaLabel={endLabel}
            value={values.endBehavior}
            options={endBehaviors(t)}
            onChange={(endBehavior) => onChange({ endBehavior })}
          />
          {values.endBehavior === 'freeze_at_time' && (
            <Measure
              title={t('stage.kinds.hold', '定格时间点 (秒)')}
              unit="s"
              min={0}
              max={MAX_SECONDS}
              step={0.1}
              value={values.freezeTimeSec}
              onCommit={(freezeTimeSec) => onChange({ freezeTimeSec })}
            />
          )}
        </PropertyRow>
      )}
    </>
  );
}
