import { Checkbox } from '#studio/components/inputs/Checkbox.tsx';
import { NumericPresetInput } from '#studio/components/inputs/choices.tsx';
import { ColorPickerInput } from '#studio/components/inputs/ColorPickerInput.tsx';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { type TranslateFn, useLanguage } from '#studio/i18n/language.tsx';
import type { UpdateSticker } from '../../card/edits.ts';
import { AssetRow, ColorRow, Fold, Measure, optionsOf, Select, SelectRow } from '../../card/rows.tsx';
import { useCardSurroundings } from '../../card/surroundings.ts';
import { fits, type LookProps, nineSliceFit, pixelPresets } from '../look/containerRows.tsx';
import { NineSliceEditor } from '../look/NineSliceEditor.tsx';

/**
 * Quick choices in pixels. The input that uses them also takes a custom size from 8 to 72.
 */
const FONT_SIZES = [12, 14, 16, 20].map((value) => ({ value, label: String(value) }));
/**
 * A function rather than a constant, because the labels depend on the current language. The keys
 * are the values written to `fontWeight`.
 */
const weights = (t: TranslateFn) =>
  optionsOf({
    normal: t('stage.kinds.regular', '常规'),
    medium: t('stage.kinds.medium', '中粗'),
    bold: t('stage.kinds.bold', '粗体'),
  });
const alignments = (t: TranslateFn) =>
  optionsOf({
    left: t('stage.kinds.left', '左对齐'),
    center: t('stage.kinds.center', '居中对齐'),
    right: t('stage.kinds.right', '右对齐'),
  });
/**
 * 0 stands for no limit. Being falsy, it takes the "any" label, while 3 is shown as "3 行".
 */
const lineClamps = (t: TranslateFn) =>
  [0, 1, 2, 3, 4, 5, 6].map((value) => ({
    value,
    label: value ? t('stage.kinds.text_4', '{value} 行', { value }) : t('stage.kinds.any', '不限'),
  }));

/**
 * Each control here writes one field, so two edits in a row do not carry along stale copies of
 * each other's values.
 */
export function TextRows({ visual, restyle }: LookProps) {
  const { t } = useLanguage();
  // The fallbacks differ on purpose of the operator: `||` on the font colour replaces an empty
  // string as well as a missing value, while `??` on the padding replaces a missing value alone.
  // So a padding of 0 stays 0 and matches the "无" preset, and a missing one is shown as 8. A
  // missing line clamp is shown as 0, which is the unlimited choice.
  return (
    <>
      <PropertyRow label={t('stage.inspector.typography', '字号')}>
        <NumericPresetInput
          presets={FONT_SIZES}
          min={8}
          max={72}
          unit="px"
          title={t('stage.kinds.custom_font_size', '自定义字号 (px)')}
          value={visual.fontSize}
          onChange={(fontSize) => restyle({ fontSize })}
        />
      </PropertyRow>
      <PropertyRow label={t('stage.kinds.weight_color', '字重与颜色')}>
        <Select
          ariaLabel={t('stage.kinds.weight', '字重')}
          title={t('stage.kinds.weight', '字重')}
          value={visual.fontWeight}
          options={weights(t)}
          onChange={(fontWeight) => restyle({ fontWeight })}
        />
        <ColorPickerInput value={visual.fontColor || '#ffffff'} onChange={(fontColor) => restyle({ fontColor })} />
      </PropertyRow>
      <SelectRow
        label={t('stage.inspector.text_align', '文字对齐')}
        value={visual.textAlign}
        options={alignments(t)}
        onChange={(textAlign) => restyle({ textAlign })}
      />
      <PropertyRow label={t('stage.inspector.padding', '内边距')}>
        <NumericPresetInput
          presets={pixelPresets(t('stage.kinds.none', '无'), 4, 8, 12, 20)}
          max={500}
          unit="px"
          title={t('stage.kinds.room_between_text', '文字与按钮边缘的内边距 (px)')}
          value={visual.padding ?? 8}
          onChange={(padding) => restyle({ padding })}
        />
      </PropertyRow>
      <SelectRow
        label={t('stage.inspector.line_clamp', '最大行数')}
        title={t('stage.kinds.longer_text_cut', '文字超出最大行数后截断；不限 = 自动换行')}
        value={visual.lineClamp ?? 0}
        options={lineClamps(t)}
        onChange={(lineClamp) => restyle({ lineClamp })}
      />
    </>
  );
}

/** Ways to fit a picture that themes offer. Here they are listed only while in use, and can't be chosen. */
const themeFits = (t: TranslateFn) =>
  optionsOf({ repeat: t('stage.kinds.repeat', '平铺 (Repeat)'), center: t('stage.kinds.center_2', '居中 (Center)') });

/**
 * The chosen background type decides which rows follow. Changing the type sends `backgroundType`
 * alone, so the colours, angle and picture set for another type are not cleared by the switch.
 */
export function BackgroundRows({ visual, restyle, update }: LookProps & { update: UpdateSticker }) {
  const { t } = useLanguage();
  const { resources } = useCardSurroundings();
  // A plain fill and the start of a gradient share this one field, so both pickers show the same
  // colour. An empty string falls back too, since a picker needs a colour to show.
  const color = visual.backgroundColor || '#2c2c2e';
  const setColor = (backgroundColor: string) => restyle({ backgroundColor });
  // `backgroundFit` wins when it is set, and `imageFit` counts otherwise. The result drives the
  // selected option, the extra theme option and whether the nine-slice editor appears, so these
  // three agree.
  const fit = visual.backgroundFit ?? visual.imageFit;
  // The picture rows wait for `resources` as well as for the type "image", so nothing appears for
  // a picture until the assets are there. With a fit of "repeat" the list holds contain, cover,
  // fill, repeat and nine_slice. With "cover" both theme fits are filtered out and four choices
  // remain.
  return (
    <>
      <SelectRow
        label={t('stage.inspector.bg_type', '背景材质')}
        value={visual.backgroundType}
        options={optionsOf({
          none: t('stage.inspector.bg_none', '完全透明 (HUD/无底板)'),
          color: t('stage.inspector.bg_color_fill', '纯色填充'),
          gradient: t('stage.inspector.bg_gradient', '渐变填充'),
          image: t('stage.inspector.bg_image', '贴图图片'),
        })}
        onChange={(backgroundType) => restyle({ backgroundType })}
      />
      {visual.backgroundType === 'color' && (
        <ColorRow label={t('stage.inspector.bg_color_pick', '背景颜色')} value={color} onChange={setColor} />
      )}
      {visual.backgroundType === 'gradient' && (
        <PropertyRow label={t('stage.inspector.gradient_colors', '渐变色 (起/止/角)')}>
          <ColorPickerInput value={color} onChange={setColor} />
          <ColorPickerInput
            value={visual.gradientColorEnd || '#1c1c1e'}
            onChange={(gradientColorEnd) => restyle({ gradientColorEnd })}
          />
          <Measure
            title={t('stage.kinds.gradient_angle', '渐变角度 (0~360°)')}
            unit="°"
            min={0}
            max={360}
            value={visual.gradientAngle}
            onCommit={(gradientAngle) => restyle({ gradientAngle })}
          />
        </PropertyRow>
      )}
      {visual.backgroundType === 'image' && resources && (
        <>
          <AssetRow
            label={t('stage.inspector.bg_asset', '图片资产')}
            kind="images"
            value={visual.backgroundAssetId}
            onChange={(backgroundAssetId) => restyle({ backgroundAssetId })}
          />
          <SelectRow
            label={t('stage.inspector.image_fit', '填充模式')}
            value={fit}
            options={[...fits(t), ...themeFits(t).filter(({ value }) => value === fit), nineSliceFit(t)]}
            onChange={(imageFit) => {
              // The option in use is still in the list and could be picked again, so the handler
              // drops the two theme fits. Contain, cover, fill and nine_slice get through and are
              // written to `imageFit`.
              if (imageFit !== 'repeat' && imageFit !== 'center') restyle({ imageFit });
            }}
          />
          {fit === 'nine_slice' && <NineSliceEditor visual={visual} update={update} />}
        </>
      )}
    </>
  );
}

/**
 * Extras of a button that start folded away. A colour doubles as the on/off switch here: an empty
 * `shadowColor` means no shadow, and there is no separate flag. Ticking the box writes black, and
 * clearing it writes an empty string but leaves blur and offsets alone, so they return when the
 * shadow is switched on again.
 */
export function StageButtonAdvancedVisual({ visual, restyle }: LookProps) {
  const { t } = useLanguage();
  // The asset ids default to an empty string, so the asset rows below get a string even when the
  // field is missing.
  const { shadowColor, hoverBorderColor, hoverShadowColor, borderAssetId = '', clickSoundAssetId = '' } = visual;
  // Sizes are left out of this test, since they show nothing without their colour or picture. A
  // look with `shadowBlur` 12 and an empty `shadowColor` therefore does not count as in use.
  const isInUse = Boolean(shadowColor || hoverBorderColor || hoverShadowColor || borderAssetId || clickSoundAssetId);
  // The hover border picker shows the first colour it finds: its own, then the normal border
  // colour, then white. With no hover colour and a border of #ff0000 it shows #ff0000, though
  // nothing is stored for hover. Clearing the hover shadow resets its blur along with its colour,
  // so an old blur does not come back with the next colour. The slice field appears once a border
  // image is chosen, and shows `borderWidth` while `borderSlice` is missing: a 4 px border gives a
  // slice of 4.
  return (
    <Fold title={t('stage.kinds.advanced', '高级配置')} isInUse={isInUse}>
      <PropertyRow label={t('stage.inspector.shadow', '投影')}>
        <Checkbox checked={Boolean(shadowColor)} onChange={(isOn) => restyle({ shadowColor: isOn ? '#000000' : '' })}>
          {t('stage.kinds.on', '启用')}
        </Checkbox>
        {shadowColor && (
          <>
            <ColorPickerInput value={shadowColor} onChange={(color) => restyle({ shadowColor: color })} />
            <div className="sticker-line w-full">
              <Measure
                title={t('stage.kinds.shadow_blur', '阴影模糊 (px)')}
                min={0}
                max={200}
                value={visual.shadowBlur ?? 0}
                onCommit={(shadowBlur) => restyle({ shadowBlur })}
              />
              <Measure
                title={t('stage.kinds.horizontal_offset', '水平偏移 (px)')}
                min={-100}
                max={100}
                value={visual.shadowX ?? 0}
                onCommit={(shadowX) => restyle({ shadowX })}
              />
              <Measure
                title={t('stage.kinds.vertical_offset', '垂直偏移 (px)')}
                min={-100}
                max={100}
                value={visual.shadowY ?? 0}
                onCommit={(shadowY) => restyle({ shadowY })}
              />
            </div>
          </>
        )}
      </PropertyRow>
      <PropertyRow label={t('stage.kinds.hover_border', '悬停边框色')}>
        <ColorPickerInput
          value={hoverBorderColor || visual.borderColor || '#ffffff'}
          onChange={(color) => restyle({ hoverBorderColor: color })}
        />
        <StudioButton
          size="compact"
          title={t('stage.kinds.clear_border_keeps', '清除悬停边框色，悬停时沿用普通边框色')}
          onClick={() => restyle({ hoverBorderColor: '' })}
        >
          {t('stage.kinds.clear', '清除')}
        </StudioButton>
      </PropertyRow>
      <PropertyRow label={t('stage.kinds.hover_shadow', '悬停阴影')}>
        <ColorPickerInput
          value={hoverShadowColor || '#ffffff'}
          onChange={(color) => restyle({ hoverShadowColor: color })}
        />
        <Measure
          title={t('stage.kinds.blur_hover_shadow', '悬停阴影模糊 (px)')}
          min={0}
          max={200}
          value={visual.hoverShadowBlur ?? 0}
          onCommit={(hoverShadowBlur) => restyle({ hoverShadowBlur })}
        />
        <StudioButton
          size="compact"
          title={t('stage.kinds.clear_shadow_stays', '清除悬停阴影，悬停时沿用普通阴影')}
          onClick={() => restyle({ hoverShadowColor: '', hoverShadowBlur: 0 })}
        >
          {t('stage.kinds.clear', '清除')}
        </StudioButton>
      </PropertyRow>
      <AssetRow
        label={t('stage.kinds.border_image', '边框贴图')}
        kind="images"
        value={borderAssetId}
        onChange={(id) => restyle({ borderAssetId: id })}
      />
      {borderAssetId && (
        <PropertyRow label={t('stage.kinds.slice', '切片')}>
          <Measure
            title={t('stage.kinds.slice_inset_border', '边框贴图九宫格切片 (px)')}
            unit="px"
            min={0}
            max={500}
            value={visual.borderSlice ?? visual.borderWidth}
            onCommit={(borderSlice) => restyle({ borderSlice })}
          />
        </PropertyRow>
      )}
      <AssetRow
        label={t('stage.inspector.click_sound', '点击音效')}
        kind="audios"
        value={clickSoundAssetId}
        onChange={(id) => restyle({ clickSoundAssetId: id })}
      />
    </Fold>
  );
}
