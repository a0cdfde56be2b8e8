/** Rows and sections for the cards of stickers, made of the UI kit's widgets. */
import clsx from 'clsx';
import { Check, Info, Plus, Trash2, TriangleAlert } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { onFirstClick } from '#studio/components/doubleClick.ts';
import { ColorPickerInput } from '#studio/components/inputs/ColorPickerInput.tsx';
import { DebouncedNumberField, type DebouncedNumberFieldProps } from '#studio/components/inputs/DebouncedFields.tsx';
import { RowSelect, type RowSelectOption, type RowSelectProps } from '#studio/components/inputs/RowSelect.tsx';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import { UnityComponent, type UnityComponentProps } from '#studio/components/inspector/UnityComponent.tsx';
import { IconButton, StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { VideoAssetPicker, type VideoAssetPickerProps } from '#studio/layout/assets/VideoAssetPicker.tsx';
import { useCardSurroundings } from './surroundings.ts';

/**
 * Turns a table of labels into select options in the table's order: `{ a: 'A' }` with group "g"
 * gives one option with value "a", label "A" and group "g". Typing the table as a Record makes a
 * forgotten value a compile error.
 */
export const optionsOf = <Value extends string>(
  labels: Record<Value, string>,
  group?: string,
): RowSelectOption<Value>[] =>
  (Object.entries(labels) as [Value, string][]).map(([value, label]) => ({ value, label, group }));

interface SectionProps extends Pick<UnityComponentProps, 'title' | 'help' | 'defaultCollapsed' | 'children'> {
  /** The section's state in a word, shown even while the section is collapsed. */
  status?: string;
  /**
   * Adds the accent class to the status; has no effect without one.
   */
  isActive?: boolean;
}

/**
 * A collapsible card section. The status sits in the header's actions, outside the children, which
 * is why it can stay visible when they are hidden.
 */
export function Section({ status, isActive, ...section }: SectionProps) {
  const summary = status && <span className={clsx('section-status', isActive && 'is-active')}>{status}</span>;
  return <UnityComponent {...section} showChevron headerActions={summary} />;
}

/** A select that shows a stored value even if it isn't offered, such as a deleted variable. */
export function Select<Value>({ ariaLabel, ...select }: RowSelectProps<Value> & { ariaLabel: string }) {
  // The placeholder is the stored value as text, and it comes before the spread, so a caller's own
  // placeholder wins.
  return <RowSelect placeholder={String(select.value)} ariaLabel={ariaLabel} {...select} />;
}

/**
 * The label is used twice, as the row's visible text and as the select's accessible name.
 */
export function SelectRow<Value>({ label, ...select }: RowSelectProps<Value> & { label: string }) {
  return (
    <PropertyRow label={label}>
      <Select ariaLabel={label} {...select} />
    </PropertyRow>
  );
}

/** A short number field that stays on one line with the words around it. */
export function Measure({ before, unit, ...field }: DebouncedNumberFieldProps & { before?: string; unit?: string }) {
  // The accessible name is the title, or else the word before the field, unless the caller passes
  // `ariaLabel`. `className` must follow the spread: there it adds to "unity-input", whereas the
  // spread alone would replace it.
  return (
    <span className="prop-measure">
      {before && <span className="unity-unit">{before}</span>}
      <DebouncedNumberField
        ariaLabel={field.title ?? before}
        {...field}
        className={clsx('unity-input', field.className)}
      />
      {unit && <span className="unity-unit">{unit}</span>}
    </span>
  );
}

interface ColorRowProps {
  label: string;
  value: string;
  onChange: (color: string) => void;
  /** Replaces the colour's text while the colour is transparent. */
  clearCaption?: string;
}

export function ColorRow({ label, value, onChange, clearCaption }: ColorRowProps) {
  // An empty value counts as transparent too. The picker is then given "transparent", while the
  // caption shows `clearCaption`, or the raw value if there is none.
  const isClear = !value || value === 'transparent';
  return (
    <PropertyRow label={label}>
      <ColorPickerInput value={value || 'transparent'} onChange={onChange} />
      <span className="prop-caption">{(isClear && clearCaption) || value}</span>
    </PropertyRow>
  );
}

/** A row to pick an asset. Absent if the work has no pool of assets. */
export function AssetRow({ label, ...picker }: Omit<VideoAssetPickerProps, 'root'> & { label?: string }) {
  // The hook runs before the early return, since React needs the same hooks in the same order on
  // each render.
  const { resources } = useCardSurroundings();
  if (!resources) return null;
  return (
    <PropertyRow label={label}>
      <VideoAssetPicker root={picker.kind === 'audios' ? resources.audios : resources.images} {...picker} />
    </PropertyRow>
  );
}

/**
 * The keys are also the tones that `Note` accepts, so a new tone starts here. A hint has no icon.
 */
const NOTE_ICONS = { hint: null, info: <Info />, ok: <Check />, warning: <TriangleAlert /> };

/**
 * A short remark in a card. Just the warning tone gets the alert role, which makes screen readers
 * announce it when it appears.
 */
export function Note({ tone = 'hint', children }: { tone?: keyof typeof NOTE_ICONS; children: ReactNode }) {
  return (
    <p className="sticker-note" data-tone={tone} role={tone === 'warning' ? 'alert' : undefined}>
      {NOTE_ICONS[tone]}
      <span>{children}</span>
    </p>
  );
}

interface FoldProps {
  title: string;
  /** Whether a setting inside is in use. Then the fold starts open, and says so while it is closed. */
  isInUse?: boolean;
  /**
   * Replaces the default words shown on a closed fold whose settings are in use.
   */
  inUseLabel?: string;
  /**
   * Replaces the default words shown on a closed fold with nothing in use.
   */
  openLabel?: string;
  children: ReactNode;
}

/**
 * Shows its children on demand. They are unmounted while the fold is closed, so any local state
 * inside them is lost on closing.
 */
export function Fold({ title, isInUse = false, inUseLabel, openLabel, children }: FoldProps) {
  const { t } = useLanguage();
  // `isInUse` sets the state on the first render only. If it changes later, the label and accent
  // follow, but the fold neither opens nor closes by itself.
  const [isOpen, setIsOpen] = useState(isInUse);
  const closedLabel = isInUse
    ? (inUseLabel ?? t('stage.inspector.use', '配置中 (已生效)'))
    : (openLabel ?? t('stage.inspector.show', '展开'));
  return (
    <>
      <button type="button" className="sticker-fold" aria-expanded={isOpen} onClick={() => setIsOpen(!isOpen)}>
        <span>{title}</span>
        <span className={clsx(isInUse && !isOpen && 'text-accent')}>
          {isOpen ? t('stage.inspector.hide', '收起') : closedLabel}
        </span>
      </button>
      {isOpen && <div className="sticker-box">{children}</div>}
    </>
  );
}

interface ListHeadProps {
  children: ReactNode;
  addLabel: string;
  addTitle?: string;
  canAdd?: boolean;
  onAdd: () => void;
}

/**
 * The head of an editable list: the caller's content, then a button to add an item. With `canAdd`
 * false the button stays visible but disabled, and `addTitle` can give the reason.
 */
export function ListHead({ children, addLabel, addTitle, canAdd = true, onAdd }: ListHeadProps) {
  return (
    <div className="sticker-list-head">
      {children}
      <StudioButton variant="ghost" size="compact" title={addTitle} disabled={!canAdd} onClick={onAdd}>
        <Plus />
        {addLabel}
      </StudioButton>
    </div>
  );
}

/**
 * `onClick` is taken out of the props, so the button receives just the handler wrapped by
 * `onFirstClick`.
 */
export function DeleteButton({ onClick, ...button }: { label: string; disabled?: boolean; onClick: () => void }) {
  return (
    <IconButton {...button} onClick={onFirstClick(onClick)}>
      <Trash2 />
    </IconButton>
  );
}
