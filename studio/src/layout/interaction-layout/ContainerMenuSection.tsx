/*
 * Builds the dialog's groups for what lies around the option buttons. The row components take no
 * props; they meet in the layout draft, which they read with selectors and write through the field
 * hooks and controls, or in one case through update. Some settings govern others: the sizing mode
 * decides about the width cap and the alignment, and the countdown and title switches disable the
 * rows that depend on them. The sizing chosen here also reaches ButtonAppearanceSection, which
 * drops its fixed width in percent mode.
 */
import { SegmentedControl } from '#studio/components/inputs/choices.tsx';
import { DebouncedNumberField } from '#studio/components/inputs/DebouncedFields.tsx';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import { STUDIO_TOKEN } from '#studio/components/studioToken.ts';
import {
  ColorField,
  COUNTDOWN_POS_OPTS,
  LayoutGroup,
  PropAnchorEditor,
  PropCheck,
  PropColor,
  PropNumber,
  PropSelect,
  PropToggleRow,
  TEXT_ALIGN_OPTS,
} from './controls.tsx';
import { useLayout, useLayoutDraft, useLayoutField, useLayoutText } from './layoutDraft.ts';

/** The settings for what surrounds the buttons: their rows, the countdown, the prompt and the overlay on the video. */
export function ContainerMenuSection() {
  const text = useLayoutText();
  return (
    <>
      <LayoutGroup title={text('layout_group_options', '选项菜单')} defaultOpen>
        <PerRowLimit />
        <MenuRows />
      </LayoutGroup>
      <LayoutGroup title={text('layout_group_countdown', '倒计时样式')}>
        <CountdownRows />
      </LayoutGroup>
      <LayoutGroup title={text('layout_group_title', '标题块')}>
        <TitleRows />
      </LayoutGroup>
      <LayoutGroup title={text('layout_group_overlay', '弹窗容器')}>
        <OverlayRows />
      </LayoutGroup>
    </>
  );
}

/**
 * Two inputs edit the same count: the segments offer 0 to 4, while the number field goes up to 8.
 * With 6 entered, no segment has that value. Typed entries are rounded because the count is of
 * whole buttons, so 2.6 is stored as 3.
 */
function PerRowLimit() {
  const text = useLayoutText();
  const [count, setCount] = useLayoutField<number>('optionsPerRow', 1);
  const label = text('layout_per_row', '每行上限');
  // Zero is a mode of its own here, not an empty row: one row with as many columns as there are
  // options.
  const oneRow = {
    value: 0,
    label: text('layout_per_row_split', '平分一行'),
    description: text('layout_per_row_split_desc', '几个选项就几列，平分撑满整行'),
  };
  return (
    <PropertyRow label={label}>
      <SegmentedControl
        options={[oneRow, ...[1, 2, 3, 4].map((value) => ({ value, label: value }))]}
        value={count}
        onChange={setCount}
        trailing={
          <DebouncedNumberField
            className="unity-input"
            ariaLabel={label}
            title={label}
            min={0}
            max={8}
            value={count}
            onCommit={(entry) => setCount(Math.round(entry))}
          />
        }
      />
    </PropertyRow>
  );
}

function MenuRows() {
  const text = useLayoutText();
  const [sizing, setSizing] = useLayoutField<string>('optionsSizing', 'px');
  // A cap of 0 means no limit, and a missing one is read as 0. Under a cap the buttons may not
  // fill the row, which leaves room to align them.
  const isCapped = useLayout(({ optionMaxWidth = 0 }) => optionMaxWidth > 0);
  const sizings = [
    {
      value: 'percent',
      label: text('layout_sizing_percent', '百分百'),
      description: text(
        'layout_sizing_percent_desc',
        '每行按该行选项数等分容器宽度撑满（残行同样铺满不留缺口）；可用最大宽度封顶（如单按钮 60% 屏宽）',
      ),
    },
    {
      value: 'px',
      label: text('layout_sizing_px', '像素'),
      description: text('layout_sizing_px_desc', '按钮使用「选项按钮」里的固定像素宽度，块按水平对齐落位'),
    },
  ];
  // Alignment is disabled while percent sizing has no cap, since the buttons then fill the row.
  // With pixel sizing it is available whatever optionMaxWidth holds: changing the mode here hides
  // the cap's row but doesn't reset the cap.
  return (
    <>
      <div data-hint-anchor="interaction-options-sizing">
        <PropertyRow label={text('layout_options_sizing', '宽度模式')}>
          <SegmentedControl options={sizings} value={sizing} onChange={setSizing} />
        </PropertyRow>
      </div>
      {sizing === 'percent' && (
        <PropNumber
          field="optionMaxWidth"
          label={text('layout_max_width', '最大宽度')}
          max={1080}
          fallback={0}
          hintAtZero={text('layout_max_width_unlimited', '不限制')}
        />
      )}
      <PropNumber field="optionMargin" label={text('layout_margin', '选项间距')} max={120} fallback={12} />
      <PropAnchorEditor field="optionsAnchor" disableAlign={sizing === 'percent' && !isCapped} />
      <PropCheck
        field="hideDisabledOptions"
        label={text('layout_hide_disabled_options', '隐藏不可选按钮')}
        fallback={false}
      />
    </>
  );
}

function CountdownRows() {
  const text = useLayoutText();
  // The colour toggle has no field of its own, so it writes countdownColor directly. Switching it
  // on puts in the warning colour, which means that a colour picked earlier doesn't come back.
  const { update } = useLayoutDraft();
  // A missing setting counts as shown, in line with the checkbox's fallback. The checkbox itself
  // doesn't take this flag, or a hidden countdown could not be switched on again from here.
  const disabled = useLayout(({ showCountdown }) => showCountdown === false);
  // Whether the toggle is on is derived from the stored colour, so the two can't disagree.
  const hasColor = useLayout(({ countdownColor }) => Boolean(countdownColor));
  const colorLabel = text('layout_countdown_use_color', '自定义颜色');
  return (
    <>
      <PropCheck field="showCountdown" label={text('layout_show_countdown', '显示倒计时')} fallback />
      <PropSelect
        field="countdownPosition"
        label={text('layout_countdown_pos', '流秒条位置')}
        options={COUNTDOWN_POS_OPTS}
        fallback="top"
        disabled={disabled}
      />
      <PropNumber
        field="countdownHeight"
        label={text('layout_countdown_height', '流秒条高度')}
        min={1}
        max={20}
        fallback={1}
        disabled={disabled}
      />
      <PropNumber
        field="countdownMargin"
        label={text('layout_countdown_margin', '流秒条边距')}
        max={64}
        fallback={0}
        hintAtZero={text('layout_slider_flush', '贴边')}
        disabled={disabled}
      />
      <PropToggleRow
        label={colorLabel}
        checked={hasColor}
        onChange={(isOn) => update({ countdownColor: isOn ? STUDIO_TOKEN.warn : '' })}
      >
        <ColorField field="countdownColor" label={colorLabel} fallback={STUDIO_TOKEN.warn} disabled={disabled} />
      </PropToggleRow>
    </>
  );
}

function TitleRows() {
  const text = useLayoutText();
  // As with the countdown, an unset value counts as shown, and the checkbox stays usable while the
  // rows below it are disabled.
  const disabled = useLayout(({ showTitle }) => showTitle === false);
  return (
    <>
      <PropCheck field="showTitle" label={text('layout_show_title', '显示标题')} fallback />
      <PropAnchorEditor field="titleAnchor" disabled={disabled} />
      <PropNumber
        field="titleFontSize"
        label={text('layout_font_size', '提词字号')}
        min={10}
        max={48}
        fallback={18}
        disabled={disabled}
      />
      <PropColor
        field="titleTextColor"
        label={text('layout_prompt_text_color', '提示文本颜色')}
        fallback="#f5f5f7"
        disabled={disabled}
      />
      <PropSelect
        field="titleTextAlign"
        label={text('layout_text_align', '文字对齐')}
        options={TEXT_ALIGN_OPTS}
        fallback="center"
        disabled={disabled}
      />
    </>
  );
}

function OverlayRows() {
  const text = useLayoutText();
  // Off unless the layout says otherwise. The toggle governs just the colour; padding and blur
  // stay editable because they don't depend on isShown.
  const [isShown, setShown] = useLayoutField<boolean>('overlayShowBackground', false);
  const label = text('layout_overlay_show_bg', '显示背景');
  return (
    <>
      <PropNumber field="overlayPadding" label={text('layout_overlay_padding', '容器内边距')} max={128} fallback={24} />
      <PropToggleRow label={label} checked={isShown} onChange={setShown}>
        <ColorField field="overlayBackgroundColor" label={label} fallback="#000000" disabled={!isShown} />
      </PropToggleRow>
      <PropNumber
        field="overlayBlur"
        label={text('layout_overlay_blur', '背景模糊')}
        max={40}
        fallback={4}
        hintAtZero={text('layout_slider_none', '无')}
      />
    </>
  );
}
