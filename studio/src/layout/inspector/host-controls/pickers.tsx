/*
 * Supplies inspector controls that a schema can name by id. The branch, prop and variable pickers
 * turn a list from the node or the snapshot into dropdown items, put an entry for no choice in
 * front, and share one row that narrows the stored value to text. The icon picker draws its own
 * row. A pick goes straight to the host's onChange, so nothing is kept here. The ids become known
 * to the registry only once the register function at the end has been called.
 */
import { getPropCategoryLabel } from '#schema';
import { IconPicker } from '#studio/components/icons/IconPicker.tsx';
import { RowSelect } from '#studio/components/inputs/RowSelect.tsx';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import { translate } from '#studio/i18n/language.tsx';
import { translateReport } from '#studio/i18n/reports.ts';
import { type HostInspectorProps, registerHostInspectorComponent } from '#studio/registries/host-inspector/registry.ts';

interface PickerDropdownProps {
  label: string;
  value: string;
  items: { value: string; label: string }[];
  onChange: (value: string) => void;
}

/**
 * A function rather than a constant, so that the text is looked up at each render and not once
 * when the module loads.
 */
const unspecified = () => translate('inspector.host.unspecified', '未指定');

/**
 * The stored id itself serves as the placeholder while there is one, for instance the id of a
 * branch that is no longer among the items.
 */
function PickerDropdown({ label, value, items, onChange }: PickerDropdownProps) {
  return (
    <RowSelect
      ariaLabel={label}
      value={value}
      options={items}
      placeholder={value || unspecified()}
      menuMinWidth={180}
      onChange={onChange}
    />
  );
}

const textOf = (value: unknown) => (typeof value === 'string' ? value : '');

interface PickerRowProps extends Omit<PickerDropdownProps, 'value'> {
  value: unknown;
  help?: string | undefined;
}

/**
 * The rest is spread after the value but can't replace it, because value and help have already
 * been taken out of it.
 */
function PickerRow({ value, help, ...rest }: PickerRowProps) {
  return (
    <PropertyRow label={rest.label} help={help}>
      <PickerDropdown value={textOf(value)} {...rest} />
    </PropertyRow>
  );
}

/** Picks one of the interaction's branches. */
function OptionPickerHost({ value, onChange, node, config, label, context: { t } }: HostInspectorProps) {
  // Only a literal true counts; a config without the field, or with the text 'true', gives the
  // plain unspecified entry.
  const isRandom = config.allowRandom === true;
  const none = isRandom ? t('inspector.host.random_option', '未命中时随机选择（保持沉浸）') : unspecified();
  const help = t(
    'inspector.host.random_option_help',
    '没有连接云端模型的作品（如导出的网页）不会随机选择，而是请玩家换个说法，或直接选择。',
  );
  const items = node.options.map(({ id, text }) => ({ value: id, label: text || id }));
  return (
    <PickerRow
      label={label ?? t('inspector.host.option', '分支')}
      value={value}
      items={[{ value: '', label: none }, ...items]}
      help={isRandom && !value ? help : undefined}
      onChange={onChange}
    />
  );
}

/**
 * The default label reads the context, so context has to stand before label in this pattern.
 */
function PropPickerHost({
  value,
  onChange,
  context,
  label = context.t('inspector.host.prop', '物证'),
}: HostInspectorProps) {
  // Without a snapshot the list is empty and only the unspecified entry remains.
  const items = (context.snapshot?.variables.props ?? []).map(({ id, name, category }) => ({
    value: id,
    label: context.t('inspector.host.prop_of_category', '{name}（{category}）', {
      name,
      category: translateReport(getPropCategoryLabel(category)),
    }),
  }));
  return (
    <PickerRow
      label={label}
      value={value}
      items={[{ value: '', label: unspecified() }, ...items]}
      onChange={onChange}
    />
  );
}

function VariablePickerHost({ value, onChange, context, config, label }: HostInspectorProps) {
  const { t } = context;
  // With numericOnly the type of the initial value decides: a variable that starts at 3 stays, one
  // that starts at '3' is dropped. The name is stored and the display name only shown, so changing
  // the latter keeps the choice.
  const items = (context.snapshot?.variables.importantInfo ?? [])
    .filter(({ initialValue }) => config.numericOnly !== true || typeof initialValue === 'number')
    .map(({ name, displayName }) => ({ value: name, label: displayName || name }));
  return (
    <PickerRow
      label={label ?? t('inspector.host.variable', '变量')}
      value={value}
      items={[{ value: '', label: t('inspector.host.no_variable', '不扣减') }, ...items]}
      onChange={onChange}
    />
  );
}

function IconPickerHost({ value, onChange, config, label, context: { t } }: HostInspectorProps) {
  const name = textOf(value);
  return (
    <PropertyRow label={label ?? t('inspector.host.icon', '图标')}>
      <IconPicker value={name} onChange={onChange} size={typeof config.size === 'number' ? config.size : 28} />
      <span className="prop-caption">{name || t('inspector.host.no_icon', '（未选择）')}</span>
    </PropertyRow>
  );
}

export function registerPickerHostInspectors(): void {
  registerHostInspectorComponent({ id: 'option-picker', title: '分支选择', render: OptionPickerHost });
  registerHostInspectorComponent({ id: 'prop-picker', title: '物证选择', render: PropPickerHost });
  registerHostInspectorComponent({ id: 'variable-picker', title: '变量选择', render: VariablePickerHost });
  registerHostInspectorComponent({ id: 'icon-picker', title: '图标选择', render: IconPickerHost });
}
