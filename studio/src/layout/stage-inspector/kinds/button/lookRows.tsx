import { Checkbox, ColorPickerInput, NumericPresetInput } from '#studio/components/inputs/index.ts';
import { PropertyRow } from '#studio/components/inspector/index.ts';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import type { UpdateSticker } from '../../card/edits.ts';
import { AssetRow, ColorRow, Fold, Measure, optionsOf, Select, SelectRow } from '../../card/rows.tsx';
import { useCardSurroundings } from '../../card/surroundings.ts';
import { FITS, type LookProps, NINE_SLICE_FIT, pixelPresets } from '../look/containerRows.tsx';
import { NineSliceEditor } from '../look/NineSliceEditor.tsx';

const FONT_SIZES = [12, 14, 16, 20].map((value) => ({ value, label: String(value) }));
const WEIGHTS = optionsOf({ normal: '常规', medium: '中粗', bold: '粗体' });
const ALIGNMENTS = optionsOf({ left: '左对齐', center: '居中对齐', right: '右对齐' });
const LINE_CLAMPS = [0, 1, 2, 3, 4, 5, 6].map((value) => ({ value, label: value ? `${value} 行` : '不限' }));

export function TextRows({ visual, restyle }: LookProps) {
  const { t } = useLanguage();
  return (
    <>
      <PropertyRow label={t('stage.inspector.typography', '字号')}>
        <NumericPresetInput
          presets={FONT_SIZES}
          min={8}
          max={72}
          unit="px"
          title="自定义字号 (px)"
          value={visual.fontSize}
          onChange={(fontSize) => restyle({ fontSize })}
        />
      </PropertyRow>
      <PropertyRow label="字重与颜色">
        <Select
          ariaLabel="字重"
          title="字重"
          value={visual.fontWeight}
          options={WEIGHTS}
          onChange={(fontWeight) => restyle({ fontWeight })}
        />
        <ColorPickerInput value={visual.fontColor || '#ffffff'} onChange={(fontColor) => restyle({ fontColor })} />
      </PropertyRow>
      <SelectRow
        label={t('stage.inspector.text_align', '文字对齐')}
        value={visual.textAlign}
        options={ALIGNMENTS}
        onChange={(textAlign) => restyle({ textAlign })}
      />
      <PropertyRow label={t('stage.inspector.padding', '内边距')}>
        <NumericPresetInput
          presets={pixelPresets('无', 4, 8, 12, 20)}
          max={500}
          unit="px"
          title="文字与按钮边缘的内边距 (px)"
          value={visual.padding ?? 8}
          onChange={(padding) => restyle({ padding })}
        />
      </PropertyRow>
      <SelectRow
        label={t('stage.inspector.line_clamp', '最大行数')}
        title="文字超出最大行数后截断；不限 = 自动换行"
        value={visual.lineClamp ?? 0}
        options={LINE_CLAMPS}
        onChange={(lineClamp) => restyle({ lineClamp })}
      />
    </>
  );
}

/** Only a theme gives these: they are listed while they hold, and can't be chosen. */
const THEME_FITS = optionsOf({ repeat: '平铺 (Repeat)', center: '居中 (Center)' });

export function BackgroundRows({ visual, restyle, update }: LookProps & { update: UpdateSticker }) {
  const { t } = useLanguage();
  const { resources } = useCardSurroundings();
  const color = visual.backgroundColor || '#2c2c2e';
  const setColor = (backgroundColor: string) => restyle({ backgroundColor });
  const fit = visual.backgroundFit ?? visual.imageFit;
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
            title="渐变角度 (0~360°)"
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
            options={[...FITS, ...THEME_FITS.filter(({ value }) => value === fit), NINE_SLICE_FIT]}
            onChange={(imageFit) => {
              if (imageFit !== 'repeat' && imageFit !== 'center') restyle({ imageFit });
            }}
          />
          {fit === 'nine_slice' && <NineSliceEditor visual={visual} update={update} />}
        </>
      )}
    </>
  );
}

export function StageButtonAdvancedVisual({ visual, restyle }: LookProps) {
  const { t } = useLanguage();
  const { shadowColor, hoverBorderColor, hoverShadowColor, borderAssetId = '', clickSoundAssetId = '' } = visual;
  const isInUse = Boolean(shadowColor || hoverBorderColor || hoverShadowColor || borderAssetId || clickSoundAssetId);
  return (
    <Fold title="高级配置" isInUse={isInUse}>
      <PropertyRow label={t('stage.inspector.shadow', '投影')}>
        <Checkbox checked={Boolean(shadowColor)} onChange={(isOn) => restyle({ shadowColor: isOn ? '#000000' : '' })}>
          启用
        </Checkbox>
        {shadowColor && (
          <>
            <ColorPickerInput value={shadowColor} onChange={(color) => restyle({ shadowColor: color })} />
            <div className="sticker-line w-full">
              <Measure
                title="阴影模糊 (px)"
                min={0}
                max={200}
                value={visual.shadowBlur ?? 0}
                onCommit={(shadowBlur) => restyle({ shadowBlur })}
              />
              <Measure
                title="水平偏移 (px)"
                min={-100}
                max={100}
                value={visual.shadowX ?? 0}
                onCommit={(shadowX) => restyle({ shadowX })}
              />
              <Measure
                title="垂直偏移 (px)"
                min={-100}
                max={100}
                value={visual.shadowY ?? 0}
                onCommit={(shadowY) => restyle({ shadowY })}
              />
            </div>
          </>
        )}
      </PropertyRow>
      <PropertyRow label="悬停边框色">
        <ColorPickerInput
          value={hoverBorderColor || visual.borderColor || '#ffffff'}
          onChange={(color) => restyle({ hoverBorderColor: color })}
        />
        <StudioButton
          size="compact"
          title="清除悬停边框色，悬停时沿用普通边框色"
          onClick={() => restyle({ hoverBorderColor: '' })}
        >
          清除
        </StudioButton>
      </PropertyRow>
      <PropertyRow label="悬停阴影">
        <ColorPickerInput
          value={hoverShadowColor || '#ffffff'}
          onChange={(color) => restyle({ hoverShadowColor: color })}
        />
        <Measure
          title="悬停阴影模糊 (px)"
          min={0}
          max={200}
          value={visual.hoverShadowBlur ?? 0}
          onCommit={(hoverShadowBlur) => restyle({ hoverShadowBlur })}
        />
        <StudioButton
          size="compact"
          title="清除悬停阴影，悬停时沿用普通阴影"
          onClick={() => restyle({ hoverShadowColor: '', hoverShadowBlur: 0 })}
        >
          清除
        </StudioButton>
      </PropertyRow>
      <AssetRow
        label="边框贴图"
        kind="images"
        value={borderAssetId}
        onChange={(id) => restyle({ borderAssetId: id })}
      />
      {borderAssetId && (
        <PropertyRow label="切片">
          <Measure
            title="边框贴图九宫格切片 (px)"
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
