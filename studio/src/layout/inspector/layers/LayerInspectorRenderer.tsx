import { useMemo } from 'react';
import type { ConfigSchema, PloqResources, PloqSnapshot } from '#schema';
import { changedFields, changesFor } from '#studio/components/inspector/paths.ts';
import type { AssetScope } from '#studio/layout/assets/VideoAssetPicker.tsx';
import { collectInteractionExits, findInteractionNode } from '#studio/player-extensibility/mounts/nodeMounts.ts';
import type * as RuntimeExtensionService from '#studio/player-extensibility/mounts/runtimeExtensionService.ts';
import { STUDIO_HOST_CAPABILITIES } from '#studio/registries/host-inspector/registry.ts';
import { openDocument } from '#studio/state/document/openWork.ts';
import { InspectorSchemaRenderer } from '../InspectorSchemaRenderer.tsx';
import { attachChapterInfo } from '../interaction/nodeFacts.ts';
import { fieldToProperty, LayerFieldsContext, withWholeVectors } from './configProperties.tsx';

export interface LayerInspectorRendererProps {
  schema: ConfigSchema;
  config: Record<string, unknown>;
  /** The interaction that the view is for; empty for a view of the whole work. */
  nodeId: string;
  resources?: PloqResources | undefined;
  snapshot: PloqSnapshot;
  /** For extensions whose sources lie in the project. */
  assetScope?: AssetScope | undefined;
  onChange: (change: RuntimeExtensionService.ConfigChange) => void;
}

/** The settings of a mounted view. */
export function LayerInspectorRenderer({
  schema,
  config,
  nodeId,
  resources,
  snapshot,
  assetScope,
  onChange,
}: LayerInspectorRendererProps) {
  const { properties, fields, hostNodeData } = useMemo(
    () => ({
      properties: Object.entries(schema).flatMap(([key, field]) => fieldToProperty(key, field, assetScope)),
      fields: { schema, exits: collectInteractionExits(snapshot, nodeId) },
      hostNodeData: attachChapterInfo(findInteractionNode(snapshot, nodeId) ?? { id: nodeId }, snapshot),
    }),
    [schema, snapshot, nodeId, assetScope],
  );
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
          onChange((stored) => ({ ...stored, ...changesFor(stored, shown, record) }));
          openDocument.showLatest();
        }}
      />
    </LayerFieldsContext>
  );
}
