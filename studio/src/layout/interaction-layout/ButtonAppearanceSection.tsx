/*
 * Builds the part of the layout dialog that styles the option buttons, with one group for size and
 * text and another for background, border, shadow, sound and hover. The rows name fields of the
 * shared layout draft and reach them through hooks and controls, so no values pass between the row
 * components. Where one setting decides whether another applies, the row component reads the
 * deciding field from the draft and hides or disables the dependent row. The resources are handed
 * down just to the rows that pick an image or a sound.
 */
import type { PloqResources } from '#schema';
import { STUDIO_TOKEN } from '#studio/components/studioToken.ts';
import {
  BG_FIT_OPTS,
  ColorField,
  LayoutGroup,
  PropAsset,
  PropColor,
  PropNumber,
  PropSelect,
  PropShadowOffset,
  PropToggleRow,
  TEXT_ALIGN_OPTS,
} from './controls.tsx';
import { useLayout, useLayoutField, useLayoutText } from './layoutDraft.ts';

interface Pool {
  resources: PloqResources | null;
}

/** The settings of an option button. */
export function ButtonAppearanceSection({ resources }: Pool) {
  const text = useLayoutText();
  return (
    <>
      <LayoutGroup title={text('layout_group_button', '选项按钮')} defaultOpen>
        <SizeAndTextRows />
      </LayoutGroup>
      <LayoutGroup title={text('layout_group_appearance', '外观细节')}>
        <BackgroundRows resources={resources} />
        <BorderRows resources={resources} />
        <ShadowRows />
        <PropAsset
          field="optionClickSound"
          label={text('layout_option_click_sound', '点击音效')}
          kind="audios"
          resources={resources}
        />
        <HoverRows />
      </LayoutGroup>
    </>
  );
}

/**
 * Zero has a meaning of its own in two of these rows, told by their hints: a height of 0 leaves
 * the default height, and a line clamp of 0 cuts nothing off.
 */
function SizeAndTextRows() {
  const text = useLayoutText();
  // With percent sizing the buttons divide the row's width among them, so the row for a fixed
  // pixel width is left out. The mode is chosen in MenuRows, where pixels are the fallback; an
  // unset mode gives false here and the width row shows, which agrees with that.
  const sharesWidth = useLayout(({ optionsSizing }) => optionsSizing === 'percent');
  return (
    <>
      {!sharesWidth && (
        <PropNumber
          field="optionWidth"
          label={text('layout_option_width', '宽度')}
          min={20}
          max={1080}
          fallback={100}
        />
      )}
      <PropNumber
        field="optionHeight"
        label={text('layout_option_height', '高度')}
        max={400}
        fallback={0}
        hintAtZero={text('layout_height_default', '默认高')}
      />
      <PropNumber field="optionPadding" label={text('layout_option_padding_only', '内边距')} max={60} fallback={16} />
      <PropNumber field="optionRadius" label={text('layout_option_radius', '圆角')} max={60} fallback={12} />
      <PropNumber
        field="optionFontSize"
        label={text('layout_option_font_size', '文字字号')}
        min={10}
        max={32}
        fallback={14}
      />
      <PropSelect
        field="optionTextAlign"
        label={text('layout_text_align', '文字对齐')}
        options={TEXT_ALIGN_OPTS}
        fallback="left"
      />
      <PropNumber
        field="optionLineClamp"
        label={text('layout_line_clamp', '多行隐藏')}
        max={10}
        fallback={0}
        unit={text('layout_slider_lines', '行')}
        hintAtZero={text('layout_slider_no_clamp', '不截断')}
      />
      <PropColor field="optionTextColor" label={text('layout_option_text_color', '文字颜色')} fallback="#f5f5f7" />
    </>
  );
}

/**
 * Turning the background off disables its colour, but the image picker stays usable because it
 * doesn't depend on isShown.
 */
function BackgroundRows({ resources }: Pool) {
  const text = useLayoutText();
  const [isShown, setShown] = useLayoutField<boolean>('optionShowBackground', true);
  // The fit mode concerns an image, so its row appears once one is chosen and goes away when the
  // image is cleared.
  const hasImage = useLayout(({ optionBackgroundImage }) => Boolean(optionBackgroundImage));
  const label = text('layout_option_show_bg', '显示背景');
  return (
    <>
      <PropToggleRow label={label} checked={isShown} onChange={setShown}>
        <ColorField field="optionBackgroundColor" label={label} fallback="#2c2c2e" disabled={!isShown} />
      </PropToggleRow>
      <PropAsset
        field="optionBackgroundImage"
        label={text('layout_option_bg_image', '背景图')}
        kind="images"
        resources={resources}
      />
      {hasImage && (
        <PropSelect
          field="optionBgFit"
          label={text('layout_option_bg_fit', '背景裁剪模式')}
          options={BG_FIT_OPTS}
          fallback="cover"
        />
      )}
    </>
  );
}

/**
 * A border has two modes, and the image decides between them: with optionBorderImage set the last
 * row edits the slice, without it the colour. No mode is stored, so there is nothing to keep in
 * step with the image. The status text goes on naming the mode while the border is off and the
 * rows below the toggle are gone.
 */
function BorderRows({ resources }: Pool) {
  const text = useLayoutText();
  const [isShown, setShown] = useLayoutField<boolean>('optionShowBorder', true);
  const hasImage = useLayout(({ optionBorderImage }) => Boolean(optionBorderImage));
  return (
    <>
      <PropToggleRow label={text('layout_option_show_border', '显示边框')} checked={isShown} onChange={setShown}>
        <span className="prop-status">
          {hasImage ? text('layout_border_mode_image', '九宫格图片边框') : text('layout_border_mode_color', '纯色边框')}
        </span>
      </PropToggleRow>
      {isShown && (
        <>
          <PropAsset
            field="optionBorderImage"
            label={text('layout_option_border_image', '边框图 (九宫格)')}
            kind="images"
            resources={resources}
          />
          <PropNumber
            field="optionBorderWidth"
            label={text('layout_option_border_width', '边框宽度')}
            max={40}
            fallback={0}
            hintAtZero={text('layout_slider_none', '无')}
          />
          {hasImage ? (
            <PropNumber
              field="optionBorderSlice"
              label={text('layout_option_border_slice', '九宫格切片')}
              max={100}
              fallback={0}
              hintAtZero={text('layout_slider_match_border', '同边框')}
            />
          ) : (
            <PropColor
              field="optionBorderColor"
              label={text('layout_option_border_color', '边框颜色')}
              fallback="rgba(255, 255, 255, 0.15)"
            />
          )}
        </>
      )}
    </>
  );
}

/**
 * The dependent rows are removed while the shadow is off, not disabled like the background's
 * colour. The fallback is off, whereas background and border fall back to on.
 */
function ShadowRows() {
  const text = useLayoutText();
  const [isShown, setShown] = useLayoutField<boolean>('optionShowShadow', false);
  return (
    <>
      <PropToggleRow label={text('layout_option_show_shadow', '显示阴影')} checked={isShown} onChange={setShown}>
        <span className="prop-status">{isShown ? text('layout_on', '已开启') : text('layout_off', '已关闭')}</span>
      </PropToggleRow>
      {isShown && (
        <>
          <PropNumber
            field="optionShadowBlur"
            label={text('layout_option_shadow_blur', '阴影模糊')}
            max={60}
            fallback={12}
          />
          <PropShadowOffset label={text('layout_option_shadow_offset', '阴影偏移 (X/Y)')} />
          <PropColor
            field="optionShadowColor"
            label={text('layout_option_shadow_color', '阴影颜色')}
            fallback="rgba(0, 0, 0, 0.3)"
          />
        </>
      )}
    </>
  );
}

function HoverRows() {
  const text = useLayoutText();
  // Compares with false so that a layout without the setting counts as having a border, the same
  // fallback as in BorderRows. A plain truth test would disable the hover colour while the border
  // toggle shows as on.
  const hasBorder = useLayout(({ optionShowBorder }) => optionShowBorder !== false);
  // The hover shadow has no toggle: a blur that is 0 or unset turns it off, and its colour stays
  // disabled until a blur is set.
  const hasShadow = useLayout(({ optionHoverShadowBlur }) => Boolean(optionHoverShadowBlur));
  return (
    <>
      <PropColor
        field="optionHoverBorderColor"
        label={text('layout_option_hover_border_color', '悬浮边框颜色')}
        fallback={STUDIO_TOKEN.accent}
        disabled={!hasBorder}
      />
      <PropNumber
        field="optionHoverShadowBlur"
        label={text('layout_option_hover_shadow_blur', '悬浮阴影模糊')}
        max={60}
        fallback={0}
        hintAtZero={text('layout_slider_off', '关闭')}
      />
      <PropColor
        field="optionHoverShadowColor"
        label={text('layout_option_hover_shadow_color', '悬浮阴影颜色')}
        fallback="rgba(255, 255, 255, 0.6)"
        disabled={!hasShadow}
      />
    </>
  );
}
