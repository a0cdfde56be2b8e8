/** The rows of the layout dialog. Most read and write the field that they are given. */
import type { ReactNode } from 'react';
import type { InteractionAnchor, PloqResources } from '#schema';
import { Checkbox } from '#studio/components/inputs/Checkbox.tsx';
import { SegmentedControl } from '#studio/components/inputs/choices.tsx';
import { ColorPickerInput } from '#studio/components/inputs/ColorPickerInput.tsx';
import { DebouncedNumberField } from '#studio/components/inputs/DebouncedFields.tsx';
import { RowSelect } from '#studio/components/inputs/RowSelect.tsx';
import { SliderInput } from '#studio/components/inputs/SliderInput.tsx';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import { UnityComponent } from '#studio/components/inspector/UnityComponent.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { VideoAssetPicker } from '#studio/layout/assets/VideoAssetPicker.tsx';
import { type FieldOf, useLayout, useLayoutDraft, useLayoutField, useLayoutText } from './layoutDraft.ts';

/** An option to choose. `text` is a dictionary key without its `inspector.interaction` prefix, and the Chinese text. */
type Choice<Value extends string = string> = Readonly<{ value: Value; text: readonly [key: string, text: string] }>;

/**
 * Also serves as the alignment choices of PropAnchorEditor. The const assertion keeps the values
 * as literals, so that useChoices passes on 'left' or 'right' and not just a string.
 */
export const TEXT_ALIGN_OPTS = [
  { value: 'left', text: ['layout_align_left', '靠左'] },
  { value: 'center', text: ['layout_align_center', '居中'] },
  { value: 'right', text: ['layout_align_right', '靠右'] },
] as const;

export const BG_FIT_OPTS = [
  { value: 'cover', text: ['layout_fit_cover', '铺满'] },
  { value: 'contain', text: ['layout_fit_contain', '完整显示'] },
  { value: 'fill', text: ['layout_fit_fill', '拉伸'] },
  { value: 'repeat', text: ['layout_fit_repeat', '平铺'] },
  { value: 'center', text: ['layout_fit_center', '原图居中'] },
] as const;

/**
 * PreviewCountdownBar uses each value except 'overlay-edge' as the name of a CSS property. A new
 * value that isn't a CSS side therefore needs its own branch there.
 */
export const COUNTDOWN_POS_OPTS = [
  { value: 'top', text: ['layout_pos_top', '顶部'] },
  { value: 'bottom', text: ['layout_pos_bottom', '底部'] },
  { value: 'overlay-edge', text: ['layout_pos_edge', '全屏边缘'] },
] as const;

const EXPAND_OPTS = [
  { value: 'downward', text: ['layout_expand_down', '向下顺排'] },
  { value: 'center-out', text: ['layout_expand_center', '居中扩散'] },
  { value: 'upward', text: ['layout_expand_up', '向上逆排'] },
] as const;

/**
 * What the rows for one field share. FieldOf lets only layout fields whose type fits Value
 * through, so a number row can't be given a color field.
 */
interface FieldProps<Value> {
  field: FieldOf<Value>;
  label: string;
  fallback: Value;
  disabled?: boolean;
}

/**
 * Starts collapsed unless defaultOpen is set, since the flag is inverted for UnityComponent.
 */
export function LayoutGroup(props: { title: string; defaultOpen?: boolean; children: ReactNode }) {
  return (
    <UnityComponent appearance="card" title={props.title} defaultCollapsed={!props.defaultOpen}>
      {props.children}
    </UnityComponent>
  );
}

interface PropNumberProps extends FieldProps<number> {
  min?: number;
  max: number;
  unit?: string;
  /** Replaces the unit while the value is 0. */
  hintAtZero?: string;
}

/**
 * The rest, such as min, max and disabled, goes to the slider unchanged. With hintAtZero 'auto', a
 * value of 0 shows 'auto' and a value of 5 shows '5' with the unit. Without a hint, 0 keeps the
 * unit too.
 */
export function PropNumber({ field, label, fallback, unit = 'px', hintAtZero, ...slider }: PropNumberProps) {
  const [value, set] = useLayoutField(field, fallback);
  return (
    <PropertyRow label={label}>
      <SliderInput {...slider} title={label} value={value} unit={(value === 0 && hintAtZero) || unit} onChange={set} />
    </PropertyRow>
  );
}

interface PropSelectProps extends FieldProps<string> {
  options: readonly Choice[];
}

/**
 * Turns choices into options with labels in the current language. Value stays generic, so the
 * onChange of a control gets the narrow type back.
 */
function useChoices<Value extends string>(choices: readonly Choice<Value>[]) {
  const text = useLayoutText();
  return choices.map((choice) => ({ value: choice.value, label: text(...choice.text) }));
}

/**
 * For fields that hold one of a fixed set of strings. The current value is also the placeholder.
 */
export function PropSelect({ field, label, fallback, options, ...select }: PropSelectProps) {
  const choices = useChoices(options);
  const [value, set] = useLayoutField(field, fallback);
  return (
    <PropertyRow label={label}>
      <RowSelect
        {...select}
        options={choices}
        ariaLabel={label}
        value={value}
        placeholder={value}
        menuMinWidth={140}
        onChange={set}
      />
    </PropertyRow>
  );
}

/**
 * Both inputs share one value from the draft, so a change in either shows in the other. The text
 * is written on each change without a check of its format. An emptied text stays empty and doesn't
 * bring back the fallback, which replaces only an absent value.
 */
export function ColorField({ field, label, fallback, disabled }: FieldProps<string>) {
  const [value, set] = useLayoutField(field, fallback);
  return (
    <>
      <ColorPickerInput value={value} disabled={disabled} onChange={set} />
      <input
        className="studio-input"
        aria-label={label}
        placeholder="#rrggbb"
        spellCheck={false}
        value={value}
        disabled={disabled}
        onChange={(event) => set(event.target.value)}
      />
    </>
  );
}

/**
 * ColorField has no row of its own, so that it can also stand inside another row, next to other
 * controls.
 */
export function PropColor(props: FieldProps<string>) {
  return (
    <PropertyRow label={props.label}>
      <ColorField {...props} />
    </PropertyRow>
  );
}

/**
 * A stored false wins over a fallback of true, because only an absent value is replaced.
 */
export function PropCheck({ field, label, fallback }: FieldProps<boolean>) {
  const [checked, set] = useLayoutField(field, fallback);
  return (
    <PropertyRow label={label}>
      <Checkbox label={label} checked={checked} onChange={set} />
    </PropertyRow>
  );
}

/**
 * Unlike the rows for one field, this one doesn't touch the draft: the caller holds the tick and
 * decides what a change writes.
 */
interface PropToggleRowProps {
  label: string;
  checked: boolean;
  onChange: (checked: boolean) => void;
  children: ReactNode;
}

/** A row whose label is a tick box. */
export function PropToggleRow({ label, checked, onChange, children }: PropToggleRowProps) {
  return (
    <div className="prop-row">
      <Checkbox checked={checked} onChange={onChange}>
        {label}
      </Checkbox>
      <div className="prop-control">{children}</div>
    </div>
  );
}

/**
 * X and Y are separate fields of the layout. Changing one writes only that one, so after X is set,
 * a Y that was absent stays absent and its 4 is only shown.
 */
export function PropShadowOffset({ label }: { label: string }) {
  const [x, setX] = useLayoutField<number>('optionShadowOffsetX', 0);
  const [y, setY] = useLayoutField<number>('optionShadowOffsetY', 4);
  const range = { className: 'unity-input', min: -50, max: 50 };
  return (
    <PropertyRow label={label}>
      <DebouncedNumberField {...range} ariaLabel="X" value={x} onCommit={setX} />
      <span className="unity-unit">×</span>
      <DebouncedNumberField {...range} ariaLabel="Y" value={y} onCommit={setY} />
      <span className="unity-unit">px</span>
    </PropertyRow>
  );
}

interface PropAssetProps {
  field: FieldOf<string>;
  label: string;
  /**
   * Selects the part of the resources to choose from, and tells the picker which kind it shows.
   */
  kind: 'images' | 'audios';
  resources: PloqResources | null;
}

export function PropAsset({ field, label, kind, resources }: PropAssetProps) {
  const { t } = useLanguage();
  // Read before the check for resources, since hooks must run in the same order on every render.
  const [value, set] = useLayoutField<string>(field, '');
  return (
    <PropertyRow label={label}>
      {resources ? (
        <VideoAssetPicker root={resources[kind]} kind={kind} value={value} onChange={set} />
      ) : (
        <span className="prop-status">{t('common.resources_not_loaded', '资源池未加载')}</span>
      )}
    </PropertyRow>
  );
}

/**
 * The anchors shown while the layout has none: options grow upward from the line at 100%, the
 * title downward from the line at 0%. Unlike the fallbacks of single fields, these values are
 * stored with the first change.
 */
const ANCHOR_DEFAULTS = {
  optionsAnchor: { originLine: 100, expandDirection: 'upward', offset: 0, align: 'center' },
  titleAnchor: { originLine: 0, expandDirection: 'downward', offset: 0, align: 'center' },
} as const;

interface PropAnchorEditorProps {
  field: keyof typeof ANCHOR_DEFAULTS;
  disabled?: boolean;
  /**
   * Locks only the alignment, while `disabled` locks all four controls.
   */
  disableAlign?: boolean;
}

/** Edits where a block stands on the screen. */
export function PropAnchorEditor({ field, disabled = false, disableAlign = false }: PropAnchorEditorProps) {
  const text = useLayoutText();
  const originLabel = text('layout_origin_line', '起点线');
  const offsetLabel = text('layout_anchor_offset', '距离偏移');
  const directions = useChoices(EXPAND_OPTS);
  const sides = useChoices(TEXT_ALIGN_OPTS);
  const { get, update } = useLayoutDraft();
  // The defaults are merged outside the selector. Inside it, each read would make a new object,
  // which useLayout must not get. An absent anchor spreads to nothing and leaves the defaults.
  const anchor = { ...ANCHOR_DEFAULTS[field], ...useLayout((layout) => layout[field]) };
  // The draft merges only top-level fields, so the whole anchor is written and not just the
  // changed part. With no titleAnchor stored, an offset of 20 stores originLine 0, 'downward',
  // offset 20 and 'center'. It starts from get() and not from the rendered anchor, so that two
  // changes before a redraw both stay.
  const change = (part: Partial<InteractionAnchor>) =>
    update({ [field]: { ...ANCHOR_DEFAULTS[field], ...get()[field], ...part } });
  return (
    <>
      <PropertyRow label={originLabel}>
        <SliderInput
          title={originLabel}
          unit="%"
          value={anchor.originLine}
          disabled={disabled}
          onChange={(originLine) => change({ originLine })}
        />
      </PropertyRow>
      <PropertyRow label={text('layout_expand_direction', '展开方向')}>
        <SegmentedControl
          options={directions}
          value={anchor.expandDirection}
          disabled={disabled}
          onChange={(expandDirection) => change({ expandDirection })}
        />
      </PropertyRow>
      <PropertyRow label={offsetLabel}>
        <SliderInput
          title={offsetLabel}
          unit="px"
          min={-500}
          max={500}
          value={anchor.offset}
          disabled={disabled}
          onChange={(offset) => change({ offset })}
        />
      </PropertyRow>
      <PropertyRow label={text('layout_anchor_align', '水平对齐')}>
        <SegmentedControl
          options={sides}
          value={anchor.align}
          disabled={disabled || disableAlign}
          onChange={(align) => change({ align })}
        />
      </PropertyRow>
    </>
  );
}
