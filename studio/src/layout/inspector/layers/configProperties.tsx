/** Builds the inspector rows for the settings of a view. */
import { createContext, useContext } from 'react';
import type { ConfigField, ConfigSchema } from '#schema';
import { parseToRgba, rgbaToCss } from '#studio/components/inputs/colors.ts';
import type { CustomControlProps, PropertyControlSchema } from '#studio/components/inspector/schema.ts';
import type { AssetScope } from '#studio/layout/assets/VideoAssetPicker.tsx';
import type { InteractionExit } from '#studio/player-extensibility/mounts/nodeMounts.ts';
import { ColorFieldControl } from '../declarative/controls/TypedFieldControls.tsx';
import { ExtensionConfigTableField } from './ExtensionConfigTableField.tsx';

/** The view's schema and the interaction's exits, for custom controls. */
export const LayerFieldsContext = createContext<{ schema: ConfigSchema; exits: readonly InteractionExit[] }>({
  schema: {},
  exits: [],
});

/**
 * Returns a list because a vector takes two rows, one for each axis; the other types give one. The
 * key of a row is the path under which the form reads and writes the value.
 */
export function fieldToProperty(key: string, field: ConfigField, assetScope?: AssetScope): PropertyControlSchema[] {
  const { label, description: help } = field;
  const row = { key, label, help, defaultValue: 'default' in field ? field.default : undefined };
  switch (field.type) {
    case 'number': {
      const { min, max, step } = field;
      // A slider needs both ends. With only one of them the row is a number input, which still
      // gets that limit.
      const type = min !== undefined && max !== undefined ? 'slider' : 'number';
      return [{ ...row, type, min, max, step }];
    }
    case 'string':
      return [{ ...row, type: 'text', placeholder: field.placeholder }];
    case 'boolean':
      return [{ ...row, type: 'toggle' }];
    case 'color':
      return [{ ...row, type: 'custom', render: HexColorControl }];
    case 'select':
      return [{ ...row, type: 'select', options: field.options }];
    case 'asset':
      return [{ ...row, type: 'asset', assetType: field.accept ?? 'image', assetScope }];
    case 'host':
      return [{ ...row, type: 'host', host: field.host }];
    case 'vec2':
      // The vector `place` becomes the rows `place.x` and `place.y`. `row` is spread first, so
      // that the key, label and default of the axis replace those of the whole vector.
      return (['x', 'y'] as const).map((axis) => ({
        ...row,
        key: `${key}.${axis}`,
        label: `${label} ${axis.toUpperCase()}`,
        defaultValue: field.default?.[axis],
        type: 'number',
      }));
    case 'table':
      return [{ ...row, type: 'custom', render: TableControl }];
  }
}

function TableControl({ value, onChange, schema: { key } }: CustomControlProps) {
  // A custom control is given its row but not the exits or the table's columns, so both come from
  // the context. The row's key is the setting's key, which makes the lookup work.
  const { schema, exits } = useContext(LayerFieldsContext);
  const field = schema[key];
  return (
    field?.type === 'table' && (
      <ExtensionConfigTableField field={field} value={value} exits={exits} onChange={onChange} />
    )
  );
}

/** Edits a colour. A view's settings allow only hexadecimal digits, so the picker's `rgba()` is converted. */
function HexColorControl({ value, onChange, ...row }: CustomControlProps) {
  // A setting without a colour stays empty instead of being parsed.
  const shown = typeof value === 'string' && value ? rgbaToCss(parseToRgba(value)) : '';
  return (
    <ColorFieldControl {...row} value={shown} disabled={false} onChange={(color) => onChange(toHexColor(color))} />
  );
}

/** Converts a colour to hexadecimal digits. An empty text becomes undefined, so the default applies. */
function toHexColor(color: unknown): unknown {
  if (color === '') return undefined;
  // Only `rgb()`, `rgba()` and `transparent` are converted. Other texts pass unchanged, so
  // `#ff8800` is kept, and a name such as `tomato` is left for the settings check to refuse.
  if (typeof color !== 'string' || !/^(rgba?\(|transparent$)/.test(color)) return color;
  const { r, g, b, a } = parseToRgba(color);
  // Alpha goes from 0 to 1 and is scaled to a byte: `rgba(255, 0, 0, 0.5)` gives 127.5, rounded to
  // 128, and so `#ff000080`. The padding keeps two digits for parts below 16.
  return `#${[r, g, b, a * 255].map((part) => Math.round(part).toString(16).padStart(2, '0')).join('')}`;
}

/** Adds the missing number of each vector, so that an edit of one number stores both. */
export function withWholeVectors(schema: ConfigSchema, config: Record<string, unknown>): Record<string, unknown> {
  // Later spreads win: zeros, then the default, then what is stored. With the default `{ x: 1, y:
  // 2 }` and a stored `{ y: 7 }` the result is `{ x: 1, y: 7 }`. A missing default or setting adds
  // nothing.
  const vectors = Object.entries(schema).flatMap(([key, field]) =>
    field.type === 'vec2' ? [[key, { x: 0, y: 0, ...field.default, ...(config[key] as object | undefined) }]] : [],
  );
  return { ...config, ...Object.fromEntries(vectors) };
}
