/*
 * Edits a canvas: its aspect ratio and its rotation. The chips and the slider both lead to
 * `shapeCanvas`, which builds one patch for `canvasConfig` and the transform, because the rotation
 * is kept in both. Each edit runs on the latest canvas, so a change of ratio keeps the current
 * angle and the reverse. `canvasRatioOf` gives the ratio wherever one is read, including the
 * labels of the anchor select in the transform section.
 */
import { StageCanvasConfigSchema, type StageCanvasPresetRatio, type StageEntity } from '#schema';
import { SliderInput } from '#studio/components/inputs/SliderInput.tsx';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import { type TranslateFn, useLanguage } from '#studio/i18n/language.tsx';
import { PresetChipRow } from '#studio/layout/inspector/declarative/controls/PresetChipRow.tsx';
import type { StickerPatch } from '#studio/state/stages/stickers.ts';
import type { StickerSectionProps } from '../card/edits.ts';
import { Note, optionsOf, Section } from '../card/rows.tsx';

/**
 * The keys are the stored ratios, shown on the chips as they are; the translated names appear in
 * the tooltips.
 */
const presetRatios = (t: TranslateFn) =>
  optionsOf({
    '9:19.5': t('stage.kinds.phone_upright', '现代手机全面屏竖屏'),
    '16:9': t('stage.kinds.widescreen', '横屏标准宽屏 (1920×1080)'),
    '9:16': t('stage.kinds.upright_video', '竖屏短剧/短视频 (1080×1920)'),
    '4:3': t('stage.kinds.classic', '传统经典画幅 (1440×1080)'),
    '3:4': t('stage.kinds.classic_upright', '经典竖幅'),
    '1:1': t('stage.kinds.square', '正方形画幅 (1080×1080)'),
    '21:9': t('stage.kinds.cinema', '宽银幕电影画幅'),
    '19.5:9': t('stage.kinds.phone_lying', '现代手机全面屏'),
  });

const orientationPresets = (t: TranslateFn) => [
  { label: t('stage.kinds.normal', '0° 标准'), value: 0 },
  { label: t('stage.kinds.text', '90° 翻转'), value: 90 },
  { label: t('stage.kinds.text_2', '180° 倒转'), value: 180 },
  { label: t('stage.kinds.text_3', '270° 侧转'), value: 270 },
];

/**
 * A canvas without a config counts as 16:9. The next rotation then writes that ratio into its
 * config.
 */
export const canvasRatioOf = ({ canvasConfig }: StageEntity): StageCanvasPresetRatio =>
  canvasConfig?.aspectRatio ?? '16:9';

/**
 * Rounds first and wraps after: 359.6 becomes 360 and then 0. In the other order it would end as
 * 360, which is no valid orientation.
 */
const wholeDegrees = (rotation: number) => Math.round(rotation) % 360;

/** Sets the ratio and rotation. The format takes only 0, 90, 180 and 270 as orientation, so any other becomes 0. */
function shapeCanvas(canvas: StageEntity, aspectRatio: StageCanvasPresetRatio, rotation: number): StickerPatch {
  // The schema holds orientations as strings, hence `String`. An angle of 89.7 gives "90", while
  // 45 fails the parse and falls back to "0".
  const orientation = StageCanvasConfigSchema.shape.orientation.catch('0').parse(String(wholeDegrees(rotation)));
  // The exact angle still goes into the transform, so at 45 degrees the orientation is "0" and the
  // rotation 45. The config is built from both arguments, so a caller must pass the current value
  // of the one that it doesn't change.
  return { canvasConfig: { aspectRatio, orientation }, transform: { ...canvas.transform, rotation } };
}

/** A canvas is a frame to which other stickers are anchored; viewers never see it. */
export function StageCanvasInspector({ entity, update }: StickerSectionProps) {
  const { t } = useLanguage();
  const ratio = canvasRatioOf(entity);
  const { rotation } = entity.transform;
  const setRatio = (next: StageCanvasPresetRatio) =>
    update((latest) => {
      const patch = shapeCanvas(latest, next, latest.transform.rotation);
      // Choosing a ratio also locks the proportions. Replacing the patch's transform loses
      // nothing, since it was built with the latest rotation anyway.
      return { ...patch, transform: { ...latest.transform, lockAspectRatio: true } };
    });
  // Serves both the chips, which send quarter turns, and the slider, which goes up to 360. At 360
  // the chip for 0 is the pressed one, because `wholeDegrees` wraps.
  const rotate = (degrees: number) => update((latest) => shapeCanvas(latest, canvasRatioOf(latest), degrees));
  const rotationLabel = t('stage.inspector.canvas_rotation', '旋转方向');
  return (
    <Section title={t('stage.inspector.group_canvas_properties', '画布基准属性')}>
      <PropertyRow label={t('stage.inspector.canvas_aspect_ratio', '画幅比例')}>
        <div className="grid w-full grid-cols-4 gap-0.75">
          {presetRatios(t).map(({ value, label }) => (
            <button
              key={value}
              type="button"
              className="preset-chip min-w-0 px-0"
              title={`${value} - ${label}`}
              aria-pressed={value === ratio}
              onClick={() => setRatio(value)}
            >
              {value}
            </button>
          ))}
        </div>
        <Note>
          {t('stage.kinds.frame_fitted_into', '当前选定画幅 ({ratio})：与素材同逻辑，自动在容器内等比 Contain 适配', {
            ratio,
          })}
        </Note>
      </PropertyRow>
      <PropertyRow label={rotationLabel}>
        <div className="w-full [&_.preset-chip]:basis-1/3">
          <PresetChipRow
            options={orientationPresets(t)}
            isActive={(degrees) => degrees === wholeDegrees(rotation)}
            onSelect={rotate}
          />
        </div>
        <SliderInput title={rotationLabel} max={360} unit="°" value={Math.round(rotation)} onChange={rotate} />
      </PropertyRow>
      <div className="prop-note [&_b]:font-semibold [&_b]:text-text">
        <b>{t('stage.kinds.what_canvas', '定位基准托盘说明')}</b>
        <p>
          {t('stage.kinds.frame_other_stickers', '• 本组件作为画幅参考系，')}
          <b>{t('stage.kinds.always_lowest_layer', '物理层级永远置底')}</b>
          {t('stage.kinds.invisible_play', '，运行时对外不可见。')}
        </p>
        <p>
          {t('stage.kinds.like_video', '• 与视频素材完全相同的几何逻辑，')}
          <b>{t('stage.kinds.fills_device_chosen', '自动按选定画幅等比适配填满设备')}</b>。
        </p>
        <p>
          {t(
            'stage.kinds.canvas_anchor_hint',
            '• 其他贴片的【定位基准】选择相对于本画布后，将在该画框内等比缩放与自适应。',
          )}
        </p>
      </div>
    </Section>
  );
}
