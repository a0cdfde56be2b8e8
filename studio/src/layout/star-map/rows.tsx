/** The rows of the star map's pane. Most read and write the field that they are given. */
import type { ReactNode } from 'react';
import type { PloqButtonConfig } from '#schema';
import { Checkbox } from '#studio/components/inputs/Checkbox.tsx';
import { NumericPresetInput, SegmentedControl } from '#studio/components/inputs/choices.tsx';
import { ColorPickerInput } from '#studio/components/inputs/ColorPickerInput.tsx';
import { DebouncedNumberField, DebouncedTextField } from '#studio/components/inputs/DebouncedFields.tsx';
import { RowSelect } from '#studio/components/inputs/RowSelect.tsx';
import { SliderInput } from '#studio/components/inputs/SliderInput.tsx';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import { WorkAssetPicker } from '#studio/layout/assets/WorkAssetPicker.tsx';
import { type FieldOf, useStarMap } from './starMapFields.ts';

/**
 * One name yields both dictionary keys of a row: `border_width` is looked up for the tooltip and
 * `border_width_short` for the label.
 */
interface Labelled {
  /** The tooltip's key in the dictionaries. The label's key adds `_short`. */
  name: string;
  /**
   * The Chinese text that stands in when the dictionaries lack the tooltip, and through the
   * tooltip also the label.
   */
  label: string;
}

/**
 * Admits only fields whose values fit `Value`. The rows write with a computed key, `{ [field]:
 * value }`, whose type no longer tells which field it is, so this is where field and value are
 * matched.
 */
type FieldRow<Value> = Labelled & { field: FieldOf<Value> };

/**
 * Looks up the tooltip first, because the label falls back to its translation rather than to the
 * Chinese text. A language that has `node_size` but no `node_size_short` thus shows the same
 * translated text in both places.
 */
function useRowTexts({ name, label }: Labelled) {
  const { text } = useStarMap();
  const tooltip = text(name, label);
  return { label: text(`${name}_short`, tooltip), tooltip };
}

/**
 * Takes `children` out so that just the name and label go to the lookup. The other rows wrap
 * themselves in this one and call `useRowTexts` again only when their input needs a text too.
 */
export function Row({ children, ...texts }: Labelled & { children: ReactNode }) {
  return <PropertyRow {...useRowTexts(texts)}>{children}</PropertyRow>;
}

/**
 * Saves without `isAdjusting`, so each click is its own undo step.
 */
export function CheckRow({ field, ...texts }: FieldRow<boolean>) {
  const { starMap, setItem } = useStarMap();
  const { tooltip } = useRowTexts(texts);
  return (
    <Row {...texts}>
      <Checkbox label={tooltip} checked={starMap[field]} onChange={(isOn) => setItem({ [field]: isOn })} />
    </Row>
  );
}

/**
 * Commits with `isAdjusting`. The undo key contains the field names, such as
 * `star-map:lockedLabel,visible`, so typing in two different fields isn't joined into one step.
 * The placeholder is only passed to the input; an emptied field is saved as an empty string.
 */
export function TextRow({ field, placeholder, ...texts }: FieldRow<string> & { placeholder?: string }) {
  const { starMap, setItem } = useStarMap();
  const { label } = useRowTexts(texts);
  return (
    <Row {...texts}>
      <DebouncedTextField
        ariaLabel={label}
        placeholder={placeholder}
        value={starMap[field]}
        onCommit={(typed) => setItem({ [field]: typed }, true)}
      />
    </Row>
  );
}

interface NumberFieldProps {
  field: FieldOf<number>;
  title: string;
  min: number;
  max: number;
  /** Stands before the field. */
  mark?: string;
}

/**
 * Has no `Row` of its own, so that two can stand side by side in one, as width and height do.
 * `range` carries `min` and `max` to the input.
 */
export function NumberField({ field, title, mark, ...range }: NumberFieldProps) {
  const { starMap, setItem } = useStarMap();
  return (
    <span className="prop-measure">
      {mark && <span className="unity-unit">{mark}</span>}
      <DebouncedNumberField
        {...range}
        className="unity-input"
        title={title}
        ariaLabel={title}
        value={starMap[field]}
        onCommit={(value) => setItem({ [field]: value }, true)}
      />
    </span>
  );
}

/** The names of usual values, by their keys in the dictionaries. */
const VALUE_NAMES = {
  tier_compact: '紧凑',
  tier_standard: '标准',
  tier_striking: '醒目',
  tier_loose: '宽松',
  corner_square: '直角',
  corner_soft: '微圆',
  corner_round: '圆形',
  width_thin: '细线',
  width_bold: '加粗',
};

/**
 * Turns `{ tier_compact: 4, tier_loose: 14 }` into two presets with translated labels. The presets
 * keep the order in which the keys are written. It is a hook because of the translation, so call
 * it unconditionally.
 */
export function useNamedValues(values: Partial<Record<keyof typeof VALUE_NAMES, number>>) {
  const { text } = useStarMap();
  return Object.entries(values).map(([name, value]) => ({
    label: text(name, VALUE_NAMES[name as keyof typeof VALUE_NAMES]),
    value,
  }));
}

/**
 * Needs no translation and so isn't a hook: `pixels(9, 11)` gives the labels `9px` and `11px` with
 * the values 9 and 11.
 */
export const pixels = (...values: number[]) => values.map((value) => ({ label: `${value}px`, value }));

interface PresetRowProps extends FieldRow<number> {
  presets: readonly { label: string; value: number }[];
  min?: number;
  max: number;
}

/**
 * Names `name` and `label` separately so that the rest, which is spread into the input, holds just
 * the presets and the limits.
 */
export function PresetRow({ field, name, label, ...input }: PresetRowProps) {
  const { starMap, setItem } = useStarMap();
  const { tooltip } = useRowTexts({ name, label });
  return (
    <Row name={name} label={label}>
      <NumericPresetInput
        {...input}
        title={tooltip}
        unit="px"
        value={starMap[field]}
        onChange={(value) => setItem({ [field]: value })}
      />
    </Row>
  );
}

export interface Tier {
  /** The text's key in the dictionaries, and the Chinese text. */
  name: string;
  label: string;
  /** The size in figures, for the tooltip. */
  size?: string;
  /**
   * What choosing the tier writes, in a single edit.
   */
  patch: Partial<PloqButtonConfig>;
  /** The fields that tell whether this tier is in use; without them, all fields of the patch. */
  signs?: readonly FieldOf<number | boolean>[];
}

/**
 * Returns the first tier whose signs all equal the star map's values, or undefined when the values
 * were set by hand to something else. Every sign should also be in the patch: for one that isn't,
 * the star map's value is compared with undefined. An empty `signs` list would match always.
 */
export function findTier(tiers: readonly Tier[], starMap: Partial<PloqButtonConfig>): Tier | undefined {
  return tiers.find(({ patch, signs = Object.keys(patch) as (keyof PloqButtonConfig)[] }) =>
    signs.every((field) => starMap[field] === patch[field]),
  );
}

/** Offers tiers, each of which sets several fields at once. */
export function Tiers({ tiers }: { tiers: readonly Tier[] }) {
  const { starMap, setItem, text } = useStarMap();
  return (
    <SegmentedControl
      options={tiers.map((tier) => {
        // The tier object itself is the option's value, and `findTier` returns an object from the
        // same array, so the chosen option is the identical object. A tier with a size gets a
        // description such as `标准 (180×110px)`.
        const label = text(tier.name, tier.label);
        return { value: tier, label, description: tier.size && `${label} (${tier.size})` };
      })}
      value={findTier(tiers, starMap)}
      onChange={({ patch }) => setItem(patch)}
    />
  );
}

/**
 * Saves with `isAdjusting`, so that a run of changes to one colour is undone together.
 */
export function Color({ field, note, title }: { field: FieldOf<string>; note?: string; title?: string }) {
  const { starMap, setItem } = useStarMap();
  return (
    <span className="prop-measure flex-1" title={title}>
      <ColorPickerInput value={starMap[field]} onChange={(color) => setItem({ [field]: color }, true)} />
      {note && <span className="unity-unit">{note}</span>}
    </span>
  );
}

/**
 * Each state has a short note and a longer tooltip. The keys are also parts of dictionary keys,
 * `note_unlocked` and `unlocked` for instance, so renaming one changes the lookup.
 */
const COLOR_STATES = {
  unlocked: ['解锁', '已解锁'],
  highlight: ['高亮', '高亮走过'],
  active: ['激活', '当前激活'],
} as const;

interface ColorPairRowProps extends Labelled {
  fields: readonly [usual: FieldOf<string>, other: FieldOf<string>];
  /** The state in which a node or line has the other colour. */
  state: keyof typeof COLOR_STATES;
}

/**
 * The order of `fields` matters: the first is always marked as the default, the second with the
 * texts of `state`.
 */
export function ColorPairRow({ fields, state, ...texts }: ColorPairRowProps) {
  const { text } = useStarMap();
  const [note, title] = COLOR_STATES[state];
  return (
    <Row {...texts}>
      <Color field={fields[0]} note={text('note_default', '默认')} title={text('default', '默认')} />
      <Color field={fields[1]} note={text(`note_${state}`, note)} title={text(state, title)} />
    </Row>
  );
}

/**
 * Fields with a narrower type than string, such as those of `ScaleModeRow`, fit here too. The
 * options must then offer only values which that field allows.
 */
export function SelectRow({
  field,
  options,
  ...texts
}: FieldRow<string> & { options: { value: string; label: string }[] }) {
  const { starMap, setItem } = useStarMap();
  const { label } = useRowTexts(texts);
  return (
    <Row {...texts}>
      <RowSelect
        ariaLabel={label}
        options={options}
        value={starMap[field]}
        onChange={(value) => setItem({ [field]: value })}
      />
    </Row>
  );
}

/**
 * Supplies the label itself, since its fields share one; `name` still differs, so each field can
 * have its own translation.
 */
export function ScaleModeRow(row: Omit<FieldRow<'cover' | 'contain'>, 'label'>) {
  const { text } = useStarMap();
  const options = [
    { value: 'cover', label: text('scale_cover', '等比裁剪填满 (Cover)') },
    { value: 'contain', label: text('scale_contain', '等比完整缩放 (Contain)') },
  ];
  return <SelectRow {...row} label="填充模式" options={options} />;
}

/**
 * The keys are the kinds handed to the asset picker, each with the dictionary key and fallback for
 * an empty choice.
 */
const EMPTY_LABELS = {
  images: ['no_image', '— 未关联图像 —'],
  videos: ['no_video', '— 未关联视频 —'],
  audios: ['no_music', '— 未关联音频 —'],
} as const;

interface AssetRowProps extends FieldRow<string> {
  kind?: keyof typeof EMPTY_LABELS;
  emptyLabel?: string;
}

/**
 * `emptyLabel` replaces the text of the kind, and even an empty string counts as given because of
 * `??`.
 */
export function AssetRow({ field, kind = 'images', emptyLabel, ...texts }: AssetRowProps) {
  const { starMap, setItem, text } = useStarMap();
  const [key, none] = EMPTY_LABELS[kind];
  return (
    <Row {...texts}>
      <WorkAssetPicker
        kind={kind}
        value={starMap[field]}
        emptyLabel={emptyLabel ?? text(key, none)}
        onChange={(reference) => setItem({ [field]: reference })}
      />
    </Row>
  );
}

/**
 * Passes the stored number to the slider unscaled, so the field holds a percentage, unlike the
 * grey filter's fraction.
 */
export function VolumeRow({ field, ...texts }: FieldRow<number>) {
  const { starMap, setItem } = useStarMap();
  const { tooltip } = useRowTexts(texts);
  return (
    <Row {...texts}>
      <SliderInput
        title={tooltip}
        unit="%"
        value={starMap[field]}
        onChange={(volume) => setItem({ [field]: volume }, true)}
      />
    </Row>
  );
}
