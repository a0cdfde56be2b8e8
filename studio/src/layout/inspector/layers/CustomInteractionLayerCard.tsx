/*
 * Renders the card of one interaction layer mounted on a node. The layer's texts pass through
 * useLayerTexts, which translates those of official extensions, and its schema then decides
 * between a settings form and a notice that there is nothing to set. Removing the layer and
 * changing its settings both run through the same attempt, whose refusal appears at the foot of
 * the card.
 */
import { useMemo } from 'react';
import type { PloqResources, PloqSnapshot } from '#schema';
import { UnityComponent } from '#studio/components/inspector/UnityComponent.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import type { InteractionLayer } from '#studio/player-extensibility/mounts/interactionLayers.ts';
import { officialHelp, officialName, officialSchema } from '#studio/player-extensibility/mounts/officialTexts.ts';
import type { ExtensionViewMounts } from '#studio/player-extensibility/mounts/useExtensionViewMounts.ts';
import { CardAlert, CardTitle, NoSchemaConfigNotice, useRefusal } from './cardParts.tsx';
import { LayerInspectorRenderer } from './LayerInspectorRenderer.tsx';

/**
 * Each entry holds the translation key, the fallback text and the CSS class, in this order, since
 * the card reads them by position. A further status besides "mounted" needs an entry here, or the
 * lookup by status no longer compiles.
 */
const ABNORMAL_STATUS_TEXT = {
  unmounted: ['inspector.interaction.layer_disabled_hint', '已停用：保留配置，不参与装载', 'is-warning'],
  conflict: [
    'inspector.interaction.layer_conflict_hint',
    '槽位冲突：本节点已有其它启用的交互游戏层，请先卸载旧层',
    'is-error',
  ],
} as const;

export interface CustomInteractionLayerCardProps {
  layer: InteractionLayer;
  nodeId: string;
  mounts: ExtensionViewMounts;
  resources?: PloqResources | undefined;
  snapshot: PloqSnapshot;
}

/** A layer's texts: those of official extensions come from the dictionaries, all others from the extension. */
function useLayerTexts({ extensionId, kind, name, help, schema }: InteractionLayer) {
  const { t } = useLanguage();
  // Depends on the single fields and not on the layer object, so a new layer object with the same
  // fields doesn't translate again or hand a new schema to the form.
  return useMemo(() => {
    if (kind !== 'official') return { name, help, schema };
    // Help and schema may be absent and are passed on as they are then, so the fallbacks in the
    // card still apply.
    return {
      name: officialName(t, { id: extensionId, name }),
      help: help && officialHelp(t, extensionId, help),
      schema: schema && officialSchema(t, extensionId, schema),
    };
  }, [t, extensionId, kind, name, help, schema]);
}

/** A game layer on the node: its settings, and a warning if its extension is off or in conflict with another. */
export function CustomInteractionLayerCard({
  layer,
  nodeId,
  mounts,
  ...surroundings
}: CustomInteractionLayerCardProps) {
  const { t } = useLanguage();
  const { refusal, attempt } = useRefusal();
  // For removal, an official layer is identified by extension and node, any other by extension and
  // binding. Changes to the settings go by the binding for both kinds.
  const { extensionId, bindingId, kind, status, config } = layer;
  const { name, help: ownHelp, schema } = useLayerTexts(layer);
  const abnormal = status === 'mounted' ? undefined : ABNORMAL_STATUS_TEXT[status];
  // An empty help text also falls back to the general one, which is why this is || and not ??.
  const help =
    ownHelp ||
    t(
      'inspector.component_help.custom_layer',
      '此组件由已安装的交互层扩展提供，下方配置由扩展定义；仅在扩展停用、槽位冲突或代码缺失时才会提示状态，正常挂载时不占版面。',
    );
  return (
    <UnityComponent
      title={<CardTitle name={name} badge={t('inspector.interaction.custom_layer_tag', '交互游戏层')} tone="accent" />}
      help={`${help}\n${t('inspector.interaction.layer_id_label', '扩展 ID')}：${extensionId}`}
      onRemove={() =>
        attempt(() =>
          kind === 'official'
            ? mounts.unmountInteractionLayer(extensionId, nodeId)
            : mounts.removeMount(extensionId, bindingId),
        )
      }
    >
      {abnormal && <p className={`layer-status ${abnormal[2]}`}>{t(abnormal[0], abnormal[1])}</p>}
      {schema ? (
        <LayerInspectorRenderer
          extensionId={extensionId}
          schema={schema}
          config={config}
          nodeId={nodeId}
          {...surroundings}
          onChange={(change) => attempt(() => mounts.updateBindingConfig(extensionId, bindingId, change))}
        />
      ) : (
        <NoSchemaConfigNotice />
      )}
      <CardAlert>{refusal}</CardAlert>
    </UnityComponent>
  );
}
