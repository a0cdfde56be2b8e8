import { useMemo } from 'react';
import type { ConfigSchema, PloqResources, PloqSnapshot } from '#schema';
import { changedFields, changesFor } from '#studio/components/inspector/paths.ts';
import type { AssetScope } from '#studio/layout/assets/VideoAssetPicker.tsx';
import { defaultConfigFromSchema } from '#studio/player-extensibility/mounts/configFields.ts';
import { collectInteractionExits, findInteractionNode } from '#studio/player-extensibility/mounts/nodeMounts.ts';
import type * as RuntimeExtensionService from '#studio/player-extensibility/mounts/runtimeExtensionService.ts';
import { STUDIO_HOST_CAPABILITIES } from '#studio/registries/host-inspector/registry.ts';
import { openDocument } from '#studio/state/document/openWork.ts';
import { settingsFolderOf } from '#studio/state/files/extensionSources.ts';
import { InspectorSchemaRenderer } from '../InspectorSchemaRenderer.tsx';
import { attachChapterInfo } from '../interaction/nodeFacts.ts';
import { fieldToProperty, LayerFieldsContext, withWholeVectors } from './configProperties.tsx';

export interface LayerInspectorRendererProps {
  extensionId: string;
  schema: ConfigSchema;
  config: Record<string, unknown>;
  /** The interaction in whose inspector the form is; empty elsewhere. */
  nodeId: string;
  resources?: PloqResources | undefined;
  snapshot: PloqSnapshot;
  onChange: (change: RuntimeExtensionService.ConfigChange) => void;
}

/** Limits a project extension's settings to files in its own folder. Other extensions may use the whole project. */
function assetScopeOf({ runtimeExtensions }: PloqSnapshot, extensionId: string): AssetScope | undefined {
  const extension = runtimeExtensions?.find(({ id }) => id === extensionId);
  return extension && { dir: settingsFolderOf(extension), knownRefs: Object.keys(extension.assets) };
}

/** Completes the settings before they are stored: views don't get the defaults of missing settings. */
function storedConfig(schema: ConfigSchema, config: Record<string, unknown>): Record<string, unknown> {
  const defaults = defaultConfigFromSchema(Object.entries(schema).map(([key, field]) => ({ ...field, key })));
  // Keeps the empty text of a removed asset only where a default would take its place.
  const isChosen = ([key, value]: [string, unknown]) =>
    value !== undefined && (value !== '' || schema[key]?.type !== 'asset' || key in defaults);
  return { ...defaults, ...Object.fromEntries(Object.entries(config).filter(isChosen)) };
}

/** The form for a view's settings, used by all panes that edit them. */
export function LayerInspectorRenderer({
  extensionId,
  schema,
  config,
  nodeId,
  resources,
  snapshot,
  onChange,
}: LayerInspectorRendererProps) {
  const { properties, fields, hostNodeData } = useMemo(() => {
    const assetScope = assetScopeOf(snapshot, extensionId);
    return {
      properties: Object.entries(schema).flatMap(([key, field]) => fieldToProperty(key, field, assetScope)),
      fields: { schema, exits: collectInteractionExits(snapshot, nodeId) },
      hostNodeData: attachChapterInfo(findInteractionNode(snapshot, nodeId) ?? { id: nodeId }, snapshot),
    };
  }, [extensionId, schema, snapshot, nodeId]);
  const shown = useMemo(() => withWholeVectors(schema, config), [schema, config]);
  return (
    <LayerFieldsContext value={fields}>
      <InspectorSchemaRenderer
        components={[{ id: 'interaction-layer-config', type: 'flat', properties }]}
        data={shown}
        nodeId={nodeId}
        nodeKind="interaction"
        resources={resources}
        snapshot={snapshot}
        hostCapabilities={STUDIO_HOST_CAPABILITIES}
        hostNodeData={hostNodeData}
        onUpdateNode={(record) => {
          if (Object.keys(changedFields(shown, record)).length === 0) return;
          onChange((stored) => storedConfig(schema, { ...stored, ...changesFor(stored, shown, record) }));
          openDocument.showLatest();
        }}
      />
    </LayerFieldsContext>
  );
}
