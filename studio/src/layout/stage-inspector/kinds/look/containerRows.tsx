/*
 * Holds the look controls that several sticker inspectors share, along with the option lists for
 * fits and pixel sizes. Components take the shown look and a `restyle` callback, and `lookOf`
 * makes that pair from a sticker's `update`. The common rows cover corners, border, opacity, blur
 * and normalisation, and each control sends back just the field it changed.
 */
import type { StageVisualConfig } from '#schema';
import { Checkbox } from '#studio/components/inputs/Checkbox.tsx';
import { NumericPresetInput } from '#studio/components/inputs/choices.tsx';
import { ColorPickerInput } from '#studio/components/inputs/ColorPickerInput.tsx';
import { DebouncedRangeField } from '#studio/components/inputs/DebouncedFields.tsx';
import { SliderInput } from '#studio/components/inputs/SliderInput.tsx';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import { STUDIO_TOKEN } from '#studio/components/studioToken.ts';
import { type TranslateFn, useLanguage } from '#studio/i18n/language.tsx';
import type { UpdateSticker } from '../../card/edits.ts';
import { Fold, optionsOf } from '../../card/rows.tsx';

export interface LookProps {
  /** The shown look, which for a button may be the theme's. */
  visual: StageVisualConfig;
  /** Called with the changed fields alone, which the session adds to the look. */
  restyle: (change: Partial<StageVisualConfig>) => void;
}

/**
 * Adapts a sticker's `update` to the narrower `restyle`.
 */
export const lookOf = (visual: StageVisualConfig, update: UpdateSticker): LookProps => ({
  visual,
  // Passes a plain object, which suits fields replaced as a whole. An edit inside a nested value,
  // such as one side of `nineSlice`, needs the function form of `update` instead.
  restyle: (change) => update({ visual: change }),
});

/**
 * The fits that need no further settings. Callers add the nine-slice choice, and any extra ones,
 * themselves.
 */
export const fits = (t: TranslateFn) =>
  optionsOf({
    contain: t('stage.kinds.fit', '等比适应 (Contain)'),
    cover: t('stage.kinds.fill_crop', '裁剪填满 (Cover)'),
    fill: t('stage.kinds.stretch', '拉伸填满 (Fill)'),
  });
/**
 * Kept apart from `fits` so that a caller can put other options before it. `as const` keeps the
 * value as the literal 'nine_slice' instead of widening it to string.
 */
export const nineSliceFit = (t: TranslateFn) =>
  ({ value: 'nine_slice', label: t('stage.kinds.slice_2', '九宫格拉伸 (9-Slice)') }) as const;

/**
 * Puts a named zero before the sizes: `pixelPresets('无', 1, 2, 4)` gives 0 as "无", then "1px",
 * "2px" and "4px".
 */
export const pixelPresets = (zeroLabel: string, ...sizes: number[]) => [
  { value: 0, label: zeroLabel },
  ...sizes.map((value) => ({ value, label: `${value}px` })),
];

/** Rows for the look of all stickers but canvases. */
export function StageCommonContainerVisual({
  visual,
  restyle,
  hideBorderAndRadius,
}: LookProps & { hideBorderAndRadius?: boolean }) {
  // Leaving out `hideBorderAndRadius` shows the corner and border rows. A border without a colour
  // shows the studio's accent in the picker, and that colour is stored only once the author picks
  // it.
  const { t } = useLanguage();
  const blurLabel = t('stage.inspector.blur', '高斯模糊');
  // Normalisation counts as the resting state of the filter group, so the fold is marked as in use
  // when it is switched off or when there is blur. A blur of 0 with normalisation on leaves it
  // unmarked. The number beside the blur slider is the value from the look, so it follows a
  // commit, not the drag itself.
  return (
    <>
      {!hideBorderAndRadius && (
        <>
          <PropertyRow label={t('stage.inspector.border_radius', '圆角')}>
            <NumericPresetInput
              presets={pixelPresets(t('stage.kinds.square_2', '直角'), 4, 8, 16)}
              unit="px"
              title={t('stage.kinds.custom_corner_radius', '自定义圆角 (px)')}
              value={visual.borderRadius}
              onChange={(borderRadius) => restyle({ borderRadius })}
            />
          </PropertyRow>
          <PropertyRow label={t('stage.kinds.border', '边框/描边')}>
            <NumericPresetInput
              presets={pixelPresets(t('stage.kinds.none', '无'), 1, 2, 4)}
              max={20}
              unit="px"
              title={t('stage.kinds.custom_border_width', '自定义边框粗细 (px)')}
              value={visual.borderWidth}
              onChange={(borderWidth) => restyle({ borderWidth })}
            />
            <ColorPickerInput
              value={visual.borderColor || STUDIO_TOKEN.accent}
              onChange={(borderColor) => restyle({ borderColor })}
            />
          </PropertyRow>
        </>
      )}
      <PropertyRow label={t('stage.inspector.opacity', '不透明度')}>
        <SliderInput
          isPercentage
          title={t('stage.kinds.opacity', '调节不透明度 (0~100%)')}
          value={visual.opacity}
          onChange={(opacity) => restyle({ opacity })}
        />
      </PropertyRow>
      <Fold
        title={t('stage.kinds.filters_rendering', '高级滤镜与渲染')}
        isInUse={visual.blur > 0 || !visual.normalizeVisual}
        openLabel={t('stage.kinds.show', '展开滤镜')}
      >
        <PropertyRow label={blurLabel}>
          <DebouncedRangeField
            ariaLabel={blurLabel}
            max={50}
            value={visual.blur}
            onCommit={(blur) => restyle({ blur })}
          />
          <output className="unity-unit">{visual.blur}px</output>
        </PropertyRow>
        <PropertyRow label={t('stage.inspector.normalize_visual', '视觉归一化')}>
          <Checkbox checked={visual.normalizeVisual} onChange={(normalizeVisual) => restyle({ normalizeVisual })}>
            {visual.normalizeVisual
              ? t('stage.kinds.on_scales', '已开启 (1080p等比缩放)')
              : t('stage.kinds.off', '已关闭 (绝对像素)')}
          </Checkbox>
        </PropertyRow>
      </Fold>
    </>
  );
}
