/*
 * Renders an inspector field whose value is a reference to an asset. A disabled field shows the
 * reference as read-only text, or a dash if empty; otherwise a picker browses the folder for the
 * asset type and reports through onChange. Resetting is offered only if the schema has a non-empty
 * default.
 */
import type { PloqAssetFolder } from '#schema';
import { VideoAssetPicker } from '#studio/layout/assets/VideoAssetPicker.tsx';
import { resolvePropertyHelp } from '#studio/components/inspector/context.ts';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import type { FieldControlProps } from './fieldControl.ts';

/** Stands in where the work has no assets of a kind. */
export const EMPTY_FOLDER: PloqAssetFolder = { id: 'empty', name: 'empty', assets: [], children: [] };

/**
 * Maps a schema's asset type to the key of its folder in the context's resources, which the picker
 * also receives as its kind.
 */
const KINDS = { audio: 'audios', image: 'images', video: 'videos' } as const;

export function AssetPickerFieldControl({ schema, value, disabled, onChange, context }: FieldControlProps) {
  const kind = KINDS[schema.assetType ?? 'video'];
  // A value that isn't a string, such as undefined, counts as no reference.
  const reference = typeof value === 'string' ? value : '';
  return (
    <PropertyRow label={schema.label} tooltip={schema.tooltip} help={resolvePropertyHelp(schema, value, context)}>
      {disabled ? (
        <input className="studio-input" aria-label={schema.label} value={reference || '—'} title={reference} readOnly />
      ) : (
        <VideoAssetPicker
          root={context.resources?.[kind] ?? EMPTY_FOLDER}
          value={reference}
          kind={kind}
          onChange={onChange}
          searchPlaceholder={schema.placeholder}
          emptyLabel={schema.emptyLabel}
          scope={schema.assetScope}
          resetLabel={context.t('inspector.extView.reset_default', '重置为默认值')}
          onReset={schema.defaultValue ? () => onChange(schema.defaultValue) : undefined}
        />
      )}
    </PropertyRow>
  );
}
