/*
 * Edits a setting whose value is a list of rows, with one cell for each column of the field. The
 * stored value comes in untyped and is reduced to proper rows first; each edit then builds a new
 * list from these and hands it whole to onChange, so nothing is kept here between renders. If a
 * column refers to exits, the rows for exits that have none yet can be added in one go.
 */
import { X } from 'lucide-react';
import type { CSSProperties } from 'react';
import { type ConfigField, type ConfigTableColumn, isPlainObject } from '#schema';
import { onFirstClick } from '#studio/components/doubleClick.ts';
import { DebouncedNumberField, DebouncedTextField } from '#studio/components/inputs/DebouncedFields.tsx';
import { RowSelect } from '#studio/components/inputs/RowSelect.tsx';
import { ToggleSwitch } from '#studio/components/inputs/ToggleSwitch.tsx';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import { IconButton, StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import type { InteractionExit } from '#studio/player-extensibility/mounts/nodeMounts.ts';
import { asText } from '../declarative/controls/fieldControl.ts';

/**
 * Values stay unknown because the columns are defined by the extension; Cell checks each one
 * before showing it.
 */
type Row = Record<string, unknown>;

export interface ExtensionConfigTableFieldProps {
  field: Extract<ConfigField, { type: 'table' }>;
  value: unknown;
  exits: readonly InteractionExit[];
  onChange: (rows: Row[]) => void;
}

/**
 * Anything but a list counts as empty, and entries that aren't plain objects are left out: [{ a: 1
 * }, null] becomes [{ a: 1 }]. The next edit stores the list without them.
 */
const rowsOf = (value: unknown): Row[] =>
  Array.isArray(value) ? value.filter((row): row is Row => isPlainObject(row)) : [];

/** A setting that is a list of rows. A column may name exits of the interaction. */
export function ExtensionConfigTableField({ field, value, exits, onChange }: ExtensionConfigTableFieldProps) {
  const { t } = useLanguage();
  const rows = rowsOf(value);

  // Only the first column of type "option" counts for generating rows and for finding unused
  // exits; further ones are filled by hand.
  const exitColumn = field.columns.find(({ type }) => type === 'option')?.key;
  const isUsed = ({ id }: InteractionExit) => exitColumn && rows.some((row) => row[exitColumn] === id);
  // With exits a, b and c and one row for b, this leaves a and c, and the button appends a row for
  // each of them after the existing ones. Once it is empty the button is disabled, so a second
  // click adds no duplicates.
  const unusedExits = exits.filter((exit) => !isUsed(exit));
  // Takes the place of the field's description while there is no exit to choose; empty rows can
  // still be added.
  const noExits =
    exitColumn && exits.length === 0
      ? t('inspector.extView.table_no_exits', '本节点还没有舞台出口，请先在分支路径列表添加分支。')
      : undefined;
  const removeLabel = t('inspector.extView.table_remove_row', '移除行');
  return (
    <>
      <PropertyRow label={field.label} help={noExits ?? field.description}>
        <StudioButton size="compact" onClick={() => onChange([...rows, {}])}>
          {t('inspector.extView.table_add_row', '添加行')}
        </StudioButton>
        {exitColumn && exits.length > 0 && (
          <StudioButton
            size="compact"
            disabled={unusedExits.length === 0}
            onClick={() => onChange([...rows, ...unusedExits.map(({ id }) => ({ [exitColumn]: id }))])}
          >
            {t('inspector.extView.table_generate_from_exits', '按本节点出口生成行')}
          </StudioButton>
        )}
        {rows.length === 0 && (
          <small className="truncate text-muted">{t('inspector.extView.table_empty', '还没有数据行')}</small>
        )}
      </PropertyRow>
      {rows.length > 0 && (
        <div className="config-table" style={{ '--columns': field.columns.length } as CSSProperties}>
          {field.columns.map(({ key, label }) => (
            <span key={key} title={label}>
              {label}
            </span>
          ))}
          {rows.map((row, index) => (
            // Remounts the fields when a row is removed, so its half-typed text never ends up in the next row.
            <div key={`${rows.length}/${index}`} role="group" aria-label={`${field.label} ${index + 1}`}>
              {field.columns.map((column) => (
                <Cell
                  key={column.key}
                  column={column}
                  value={row[column.key]}
                  exits={exits}
                  onChange={(cell) => onChange(rows.with(index, { ...row, [column.key]: cell }))}
                />
              ))}
              <IconButton label={removeLabel} onClick={onFirstClick(() => onChange(rows.toSpliced(index, 1)))}>
                <X />
              </IconButton>
            </div>
          ))}
        </div>
      )}
    </>
  );
}

/**
 * Sums up an exit for the tooltip and skips what it has none of: two conditions, no effects and
 * one sticker give "离开 · 条件 2 · 贴片 1". An exit that isn't found gives no tooltip.
 */
function exitSummary(exit: InteractionExit | undefined): string | undefined {
  if (!exit) return undefined;
  const held = Object.entries({ 条件: exit.requiredConditions, 效果: exit.variableEffects, 贴片: exit.boundEntityIds });
  return [exit.name, ...held.flatMap(([name, { length }]) => (length > 0 ? `${name} ${length}` : []))].join(' · ');
}

interface CellProps {
  column: ConfigTableColumn;
  value: unknown;
  exits: readonly InteractionExit[];
  onChange: (value: unknown) => void;
}

/**
 * Picks the control by the column's type. A new row is an empty object, so its cells start with an
 * undefined value and each case has to cope with that.
 */
function Cell({ column: { type, label }, value, exits, onChange }: CellProps) {
  const { t } = useLanguage();
  switch (type) {
    // A value that isn't a number is shown as 0, but the row keeps what it had until a number is
    // committed.
    case 'number':
      return (
        <DebouncedNumberField
          value={typeof value === 'number' ? value : 0}
          onCommit={onChange}
          debounceMs={Infinity}
          ariaLabel={label}
        />
      );
    // Only true itself switches it on; a stored 1 or "true" shows as off.
    case 'boolean':
      return <ToggleSwitch checked={value === true} onChange={onChange} label={label} />;
    // Stores the exit's id and shows its name, so renaming a branch leaves the rows valid.
    case 'option':
      return (
        <RowSelect
          value={value}
          options={exits.map(({ id, name }) => ({ value: id, label: name }))}
          onChange={onChange}
          ariaLabel={label}
          title={exitSummary(exits.find(({ id }) => id === value))}
          placeholder={t('inspector.extView.select_placeholder', '请选择')}
        />
      );
    case 'string':
      return <DebouncedTextField value={asText(value)} onCommit={onChange} ariaLabel={label} />;
  }
}
